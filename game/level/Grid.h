#pragma once
#include "engine/base/Event.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"

// One cell of the board: holds at most one bucket, and the flags by which elements close it.
// The level builder creates all cells; they live as long as the level.
class Grid : public Component {
public:
    Bucket* bucket() const { return _bucket; }
    void AssignBucket(Bucket* newBucket);       // none empties the cell; raises onBucketChanged each time
    void SetBucket(Bucket* newBucket);          // the same, and the bucket learns where it stands; never none
    bool IsEmpty() const;                       // no bucket, and nothing that closes the cell
    bool TakesBuckets() const {                 // what moves may stop here, once it is empty
        return canAcceptBucket && boxesAbove == 0;
    }
    void SetGridPosition(int newRow, int newColumn);
    void CheckAndAssignBoxingBox();             // takes the boxing box that stands here, if there is one

    int row = 0, column = 0;                    // row 0 is the front row
    bool isWall = false;
    bool isTunnel = false;                      // filled for good, whatever opens walls
    bool isElevatorGrid = false;
    bool isBarrier = false;                     // raised barriers, obstacle blocks, compasses, rainbow sliders
    bool isLightBlocked = false;
    bool isCageBlocked = false;
    bool canAcceptBucket = true;                // off while an element keeps the cell free
    int boxesAbove = 0;                         // crates, colour and number boxes, candy wrappers
    bool isBoxingBoxGrid = false;
    Ref<ElevatorBase> elevator;
    Ref<BoxingBox> boxingBox;

    Event<Grid*, Bucket*> onBucketChanged;  // this cell and the bucket before; raised before the new one knows its cell

private:
    Ref<Bucket> _bucket;
};
