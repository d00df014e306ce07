#pragma once
#include "game/fwd.h"

// Another way to fill a belt: with its own runs, a frame after this was made, and with every step in the log.
// The belt doesn't become ready by it. For trying out belts; the game makes none.
class ConveyorValidator {
public:
    explicit ConveyorValidator(Conveyor* conveyor);

private:
    static void SpawnBalls(Conveyor& belt);
    static void MarkHiddenRun(Conveyor& belt, size_t first, const struct TypeCreator& run);
};
