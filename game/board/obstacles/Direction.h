#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"
#include "game/level/Directions.h"

// One cell of a closed loop on which all buckets move one place on after every move, empty places too.
// Placed by the level builder, stays for the level.
class Direction : public Component {
public:
    void Initialize(CarrierDirection newDirection, int newRow, int newColumn);  // negative: found from where it stands
    void ActivateCarrier();  // turns the loop once, if it can; during a turn, once more after it
    void AssignGroupIDs();  // to its whole loop
    Vector2Int GetCurrentGridPosition() const;
    Vector2Int CalculateTargetGridPosition() const;
    int GroupID() const { return groupID; }

    CarrierDirection direction = CarrierDirection::None;
    int row = 0, column = 0;
    Ref<Grid> currentGrid;
    Ref<Direction> nextCarrier;  // the next cell of the loop
    bool isMoving = false;

private:
    friend struct TypeTableOf<Direction>;
    std::vector<Direction*> Circuit();  // from this one round to the last; none when it doesn't close
    bool HasReservedCell();
    bool CanTurn();
    Routine Turn();
    Bucket* WhatComesAlong() const;
    static void Receive(Grid* cell, Bucket* carried);
    void NudgeArrow() const;
    static void RevealIfFree(Bucket* bucket);

    Ref<Object> visualObj;  // the arrow, set by the template; it lies on the seam to the next cell
    int moveCount = 0;  // turns asked for and not yet done
    int groupID = -1;
};
