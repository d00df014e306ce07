/*
 * Fills a belt from its own typeCreators, with a log entry for what goes wrong. The constructor
 * only checks the belt and puts off the work, which needs nothing from the validator itself, so
 * that object may be gone by then.
 */
#include "game/conveyor/ConveyorValidator.h"
#include "engine/base/EnumName.h"
#include "engine/base/Log.h"
#include "game/conveyor/Conveyor.h"
#include "game/level/LevelManager.h"

ConveyorValidator::ConveyorValidator(Conveyor* conveyor) {
    if (!conveyor) LogError("Conveyor is null. Skipping ConveyorValidator initialization.");
    else if (conveyor->conveyorPoints.empty())
        LogWarning("Conveyor points list is empty or null. Skipping ConveyorValidator initialization.");
    else if (conveyor->typeCreators.empty())
        LogWarning("TypeCreators list is empty or null. Skipping ConveyorValidator initialization.");
    else conveyor->CallLater(0, [conveyor] { SpawnBalls(*conveyor); });
}

void ConveyorValidator::MarkHiddenRun(Conveyor& belt, size_t first, const TypeCreator& run) {
    // The half is rounded down: a run of 5 from point 10 gets its mark at 12. If the belt has just
    // 12 points, the mark is left out, yet the balls that fit are still placed.
    const size_t middle = first + size_t(run.ballCount / 2), count = belt.conveyorPoints.size();
    if (middle >= count) return LogWarning("MidPointCount out of range: {0} >= {1}", middle, count);
    belt.PlaceHiddenMark(middle);
    LogInfo("HiddenMark added at point {0} for hidden ball type {1}", middle, EnumName(run.BallTypes));
}

void ConveyorValidator::SpawnBalls(Conveyor& belt) {
    const Template* prefab = LevelManager::instance ? LevelManager::instance->BallPrefab() : nullptr;
    if (!prefab) return;
    // Counts points across all runs, so each run begins where the one before ended.
    size_t next = 0;
    for (const TypeCreator& run : belt.typeCreators) {
        // A run without balls is left out, as its mark would land on a point of the next run.
        if (run.isHidden && run.ballCount > 0) MarkHiddenRun(belt, next, run);
        for (int i = 0; i < run.ballCount; i++, next++) {
            if (next >= belt.conveyorPoints.size())
                return LogError(
                    "Index out of range: parentCount={0}, conveyorPoints.Count={1}", next, belt.conveyorPoints.size());
            const Object* point = belt.conveyorPoints[next];
            if (!point) return LogError("Conveyor point at index {0} is null.", next);
            if (point->ChildCount() < Conveyor::HolderCount) {
                LogWarning("Conveyor point {0} has insufficient children: {1} < 5", next, point->ChildCount());
                // The point is used up all the same: the run gets one ball fewer, and later runs
                // keep their places.
                continue;
            }
            belt.PlaceBall(prefab, point->Child(0), run);
            if (run.isHidden) LogInfo("Hidden ball spawned at point {0} with type {1}", next, EnumName(run.BallTypes));
        }
    }
}
