// What LevelBase gives the belts: their points, and the balls of the side arms.
#include "game/level/LevelBase.h"
#include "engine/async/Routine.h"
#include "engine/base/EnumName.h"
#include "engine/base/Format.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/spline/Spline.h"
#include "game/conveyor/ArmsFollower.h"
#include "game/conveyor/Ball.h"
#include "game/conveyor/ConveyorArms.h"
#include "game/conveyor/CustomSplineFollower.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "game/level/MetaLevel.h"
#include <algorithm>

static const LevelData* Level() { return LevelManager::instance ? LevelManager::instance->selectedLevel : nullptr; }
static const std::vector<TypeCreator>& ArmRuns(const LevelData& level, bool isRight) {
    return isRight ? level.rightTypeCreators : level.leftTypeCreators;
}

// ---- points

// Along the path of a side arm; the main belt spreads its points evenly.
static constexpr float ArmPointSpacing = 0.14f;

void LevelBase::SetupConveyorPoints() {
    // The first belt that is not a side arm becomes the main one. The list may hold side arms too,
    // hence the cast; gaps are skipped.
    for (Conveyor* belt : conveyors)
        if (belt && !dynamic_cast<ConveyorArms*>(belt)) {
            conveyor = belt;
            conveyor->_conveyorSpeed = conveyorSpeed;
            break;
        }
    // A single arm takes its side from the sign of its x: -2 makes it the left one, while 0 and
    // above make it the right one. The other side stays as it was.
    if (conveyorArms.size() == 1)
        (conveyorArms[0]->Position().x < 0 ? conveyorarmsLeft : conveyorarmsRight) = conveyorArms[0];
    else if (!conveyorArms.empty()) {
        // With two or more, only their order along x counts, so both may lie on the same side of
        // 0. The outermost two get the sides; one between them gets neither, and so no points
        // below.
        std::sort(conveyorArms.begin(), conveyorArms.end(),
            [](ConveyorArms* a, ConveyorArms* b) { return a->Position().x < b->Position().x; });
        conveyorarmsLeft = conveyorArms.front();
        conveyorarmsRight = conveyorArms.back();
    }
    const LevelData* level = Level();
    // Without a selected level the belts are known by now, but nobody can say how many points they
    // need.
    if (!level) return;
    if (conveyor) {
        conveyor->SetConveyorPointsCount(level->conveyorPointsCount);
        SpawnConveyorFollowers(conveyor, level->conveyorPointsCount, "Main", 0);
    }
    for (bool isRight : {true, false}) {
        ConveyorArms* arm = isRight ? conveyorarmsRight : conveyorarmsLeft;
        if (!arm) continue;
        const int count = isRight ? level->rightConveyorPointsCount : level->leftConveyorPointsCount;
        arm->SetConveyorPointsCount(count);
        if (!arm->conveyorComputer) continue;
        // The same value is passed on as the start of the row, so the lowest position is exactly
        // where point 0 is put.
        arm->minFollowerPosition = arm->followerStartValue;
        SpawnConveyorFollowers(arm, count, isRight ? "Right" : "Left", arm->followerStartValue);
        SpawnArmsBallsNextFrame(arm, isRight);
    }
}

// Replaces all points under the belt's parent by new ones. The old ones go first, so a belt
// without a spline, or a missing prefab, leaves the parent empty. The type decides the follower:
// "Main" spreads its points over the whole spline, anything else gets the fixed spacing of an arm
// from startValue on.
void LevelBase::SpawnConveyorFollowers(Conveyor* belt, int count, const std::string& conveyorType, float startValue) {
    Object* parent = belt ? belt->conveyorPointsParent : nullptr;
    if (!parent) return;
    // From the back, so that a child that leaves the list at once does not shift those still to be
    // visited.
    for (int i = parent->ChildCount() - 1; i >= 0; i--) parent->Child(i)->DestroyNow();
    if (!belt->conveyorComputer) return;
    // Rebuilt before its length is read, because the spacing on the arms is worked out from that
    // length.
    belt->conveyorComputer->Rebuild();
    const float length = belt->conveyorComputer->Length();
    const Template* prefab = LoadAsset<Template>("Prefabs/ConveyorFollower");
    if (!prefab) return;
    const float speed = followerSpeed * 0.1f;   // until the belt has set up its points
    for (int i = 0; i < count; i++) {
        Object* point = prefab->Create(parent);
        point->name = conveyorType + "ConveyorFollower_" + std::to_string(i);
        if (conveyorType != "Main") {
            auto* follower = point->Get<ArmsFollower>();
            if (!follower) follower = point->AddComponent<ArmsFollower>();
            follower->SetSpline(belt->conveyorComputer);
            follower->SetSpeed(speed);
            // Positions are parts of the spline, so the spacing is divided by its length. On a
            // spline 7 long a step is 0.14 / 7 = 0.02, and point 5 lies 0.1 beyond startValue.
            follower->SetPosition(ArmPointSpacing / length * float(i) + startValue);
            follower->StopMovement();
            SetupArmsFollowerData(follower, conveyorType, i);
        } else if (auto* follower = point->Get<CustomSplineFollower>()) {
            // Point 0 leads: it is remembered in the level, and the later points are given it.
            // This needs the loop to begin with 0.
            if (i == 0) firstCustomSpline = follower;
            else follower->firstCustomSpline = firstCustomSpline;
            follower->splineIndex = i;
            follower->distanceBetweenPoints = 1 / float(count);
            follower->followSpeed = speed;
            follower->SetSpline(belt->conveyorComputer);
            // The last point lands on 1: five points lie at 0, 0.25, 0.5, 0.75 and 1. Fewer than
            // two would divide by zero, so a single one lies at 0.
            follower->SetPosition(count < 2 ? 0 : float(i) / float(count - 1));
        }
    }
}

// Finds the run that a point belongs to by adding up the ball counts until the sum exceeds its
// index. With runs of 3 and 4, point 2 is in the first (3 > 2) and point 3 in the second (7 > 3).
// A point beyond the last run keeps what it had.
void LevelBase::SetupArmsFollowerData(ArmsFollower* follower, const std::string& conveyorType, int followerIndex) {
    if (!Level()) return;
    int total = 0;
    for (const TypeCreator& run : ArmRuns(*Level(), conveyorType == "Right")) {
        total += run.ballCount;
        if (total <= followerIndex) continue;
        follower->SetBallType(run.BallTypes);
        follower->SetHidden(run.isHidden);
        return;
    }
}

// The level is looked up again after the wait instead of being carried across it, and
// SpawnArmsBalls checks the belt once more.
Routine LevelBase::SpawnArmsBallsNextFrame(Ref<Conveyor> belt, bool isRight) {
    co_await NextFrame();
    if (Level()) SpawnArmsBalls(belt, ArmRuns(*Level(), isRight), isRight ? "Right" : "Left");
}

// Lays the runs onto the seats one after another, in the order in which SetupArmsFollowerData
// counts them, so seat n gets the colour of point n. Both must change together. When the seats run
// out, the remaining balls are not made.
void LevelBase::SpawnArmsBalls(
    Conveyor* belt, const std::vector<TypeCreator>& typeCreators, const std::string& conveyorType) {
    Object* seats = belt && belt->object->ChildCount() > 0 ? belt->object->Child(0) : nullptr;
    const Template* prefab = LevelManager::instance ? LevelManager::instance->BallPrefab() : nullptr;
    if (!seats || !prefab) return;
    // The manager needs no check here: without it there would be no prefab, and the method would
    // have returned.
    const MetaLevel* theme = LevelManager::instance->metaLevel();
    int seatIndex = 0;
    for (const TypeCreator& run : typeCreators)
        for (int i = 0; i < run.ballCount && seatIndex < seats->ChildCount(); i++, seatIndex++) {
            Object* seat = seats->Child(seatIndex);
            // Such a seat still uses up one ball of its run, which keeps the later seats in step
            // with their points.
            if (seat->ChildCount() == 0) continue;
            Object* placed = prefab->Create(seat->Child(0));
            placed->name = Format("{0}Ball_{1}_{2}", conveyorType, seatIndex, EnumName(run.BallTypes));
            placed->SetLocalScale(1.5f);
            placed->SetLocalRotation(Quaternion(1, 0, 0, 0));
            if (auto* ball = placed->Get<Ball>()) {
                // A hidden ball keeps its true type here; only its material further down is that
                // of Hidden.
                ball->ballType = run.BallTypes;
                ball->isHidden = run.isHidden;
                ball->AddConveyor(belt);
                placed->SetLocalPosition({0, 0.5f, 0});
                auto* renderer = placed->GetInChildren<MeshRenderer>(true);
                if (renderer && theme)
                    renderer->SetSharedMaterial(theme->BallMaterial(run.isHidden ? BallTypes::Hidden : run.BallTypes));
            }
            // Halves are rounded down: a run of 5 or of 4 has its mark at i = 2, a run of 1 at i =
            // 0. If that seat was skipped above, the run has no mark.
            if (!run.isHidden || i != run.ballCount / 2) continue;  // one question mark in the middle of a hidden run
            if (const auto* mark = LoadAsset<Template>("Prefabs/HiddenMark")) {
                // It hangs on the seat itself, beside the holder of the ball, so it is no child of
                // the ball.
                Object* sign = mark->Create(seat);
                sign->SetLocalPosition({0, 0.35f, 0});
                sign->SetLocalEuler({90, 0, 0});
            }
        }
}

// ---- moving and standing

void LevelBase::StopAllPoints() {
    if (!conveyor) return;
    for (Object* point : conveyor->conveyorPoints)
        if (auto* follower = point ? point->Get<CustomSplineFollower>() : nullptr) follower->autoMove = false;
}

template <class Call>
static void ForEachArmFollower(const std::vector<Ref<ArmsFollower>>& followers, const char* side, Call call) {
    // The side is read from the name that SpawnConveyorFollowers gave the point, such as
    // "RightConveyorFollower_3". A point renamed without its side would no longer start or stop.
    for (ArmsFollower* follower : followers)
        if (follower && follower->object->name.find(side) != std::string::npos) call(follower);
}
void LevelBase::StartRightArmsFollowers() {
    ForEachArmFollower(armsFollowers, "Right", [](ArmsFollower* follower) { follower->StartMovement(); });
}
void LevelBase::StartLeftArmsFollowers() {
    ForEachArmFollower(armsFollowers, "Left", [](ArmsFollower* follower) { follower->StartMovement(); });
}
void LevelBase::StopRightArmsFollowers() {
    ForEachArmFollower(armsFollowers, "Right", [](ArmsFollower* follower) { follower->StopMovement(); });
}
void LevelBase::StopLeftArmsFollowers() {
    ForEachArmFollower(armsFollowers, "Left", [](ArmsFollower* follower) { follower->StopMovement(); });
}
