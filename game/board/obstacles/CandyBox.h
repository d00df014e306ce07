#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

struct CandyBoxData;

// A chocolate bar that sticks out of its wrapper over the next cells and holds the buckets below. Whenever a cell
// beside it is left empty the wrapper takes in a piece, and the bucket at the far end is free. Placed by the level
// builder.
class CandyBox : public Component, public IBucketBlocker {
public:
    void Initialize(const CandyBoxData& data, Grid* startGrid);
    bool BlockMoveABucket() const override { return true; }

private:
    friend struct TypeTableOf<CandyBox>;
    void PlacePieces(float spacing);
    void AutoListenGrids();
    void ListenGrid(Vector2Int position);
    void ClearListeningGrids();
    void OnGridBucketChanged(Grid* cell, Bucket* previousBucket);
    void Hold(Vector2Int position);
    void Release(int place);
    void TakeInPiece();
    void FinalDestruction();

    Vector2Int startPos{0}, moveDir{0};  // (row, column)
    int remainCandy = 0;
    std::vector<Ref<Bucket>> heldBuckets;  // by place: 0 is the wrapper's
    std::vector<Ref<Grid>> listeningGrids;
    std::vector<Ref<Object>> pieces;  // the nearest to the wrapper first
    Ref<Sequence> sequence;

    // Set by the template
    Ref<Object> rotatePivot;  // unturned, the bar points to the player
    Ref<Object> middleMesh;  // the bar; it slides into the wrapper along its own x
    const Template* piecePrefab = nullptr;
    std::string destructParticle;  // when it is all taken in
};
