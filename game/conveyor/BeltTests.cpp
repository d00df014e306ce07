#include "engine/base/Log.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Run.h"
#include "engine/scene/Time.h"
#include "engine/spline/Spline.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/Ball.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/CollectPoint.h"
#include "game/conveyor/ConveyorArms.h"
#include "game/conveyor/ConveyorArmsChecker.h"
#include "game/conveyor/ConveyorValidator.h"
#include "game/conveyor/CustomSplineFollower.h"
#include "game/flow/BusSystem.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "game/level/QuestionMark.h"
#include <doctest/doctest.h>

namespace {
// A belt alone: a level's record, and in place of builder and root two that are switched off and only hold values.
struct BeltGame : Run {
    LevelData level;
    Conveyor* belt = nullptr;
    LevelBase* root;
    int readyEvents = 0;

    BeltGame() : Run({.firstScene = "", .isHeadless = true, .seed = 1}) {
        Object* holder = Object::Create("Level");
        holder->SetActive(false);
        auto* manager = holder->AddComponent<LevelManager>();
        manager->selectedLevel = &level;
        manager->ballPrefab = manager->ballPrefabNew = LoadAsset<Template>("Prefabs/Ball");
        manager->fakeBallPrefab = LoadAsset<Template>("Prefabs/FakeBall");
        LevelManager::instance = manager;
        root = holder->AddComponent<LevelBase>();
        root->followerSpeed = 1;
        LevelBase::instance = root;
    }

    void Play(const char* name, std::vector<TypeCreator> runs, int points) {
        static int* ready;
        ready = &readyEvents;
        BusSystem::OnMainConveyorReady->Add(+[] { ++*ready; });
        level.typeCreators = std::move(runs);
        level.conveyorPointsCount = points;
        belt = LoadAsset<Template>(name)->CreateAs<Conveyor>();
        root->conveyor = belt;
        root->conveyors = {belt};
        belt->SetConveyorPointsCount(points);
        root->SpawnConveyorFollowers(belt, points, "Main", 0);
        Pass(0.1f);
    }

    // The right side arm, with four points for the balls that the level's record gives it.
    ConveyorArms* FillArm() {
        auto* arm = belt->object->GetInChildren<ConveyorArms>();
        arm->SetConveyorPointsCount(4);
        root->SpawnConveyorFollowers(arm, 4, "Right", arm->followerStartValue);
        root->SpawnArmsBalls(arm, level.rightTypeCreators, "Right");
        arm->armsChecker->SetReady();
        return arm;
    }

    void Pass(float seconds) {
        for (float time = 0; time < seconds; time += 0.02f) Frame(0.02f);
    }

    std::string Colours() const {               // of the balls, one letter a point
        std::string letters;
        for (const Object* point : belt->conveyorPoints) {
            const Ball* ball = Conveyor::BallAt(point);
            letters += ball ? " RBGY"[int(ball->ballType)] : '.';
        }
        return letters;
    }
};
}

constexpr BallTypes Red = BallTypes::Red, Blue = BallTypes::Blue, Green = BallTypes::Green;

TEST_CASE("a belt is ready when its balls end on the last point") {
    struct Case {
        std::vector<TypeCreator> runs;
        const char* colours;
        int readyEvents;
    };
    const Case cases[] = {{{{Red, 3}, {Blue, 2}}, "RRRBB", 1}, {{{Red, 4}}, "RRRR.", 0},
        {{{Red, 4}, {Blue, 2}}, "RRRRB", 0}, {{{Red, 5}, {Blue, 1}}, "RRRRR", 1}};
    for (const Case& test : cases) {
        BeltGame game;
        game.Play("Conveyors/Oval", test.runs, 5);
        INFO(test.colours);
        CHECK(game.Colours() == test.colours);
        CHECK(game.readyEvents == test.readyEvents);
        CHECK(game.belt->IsReady == (test.readyEvents > 0));
        CHECK(game.belt->conveyorBalls.size() == 5 - size_t(test.colours[4] == '.'));
    }
}

TEST_CASE("a hidden run has one mark, over its middle") {
    BeltGame game;
    game.Play("Conveyors/Oval", {{Red, 2}, {Blue, 5, true}, {Green, 3}}, 10);
    std::vector<size_t> marked;
    for (size_t i = 0; i < 10; i++)
        if (game.belt->conveyorPoints[i]->GetInChildren<QuestionMark>()) marked.push_back(i);
    CHECK(marked == std::vector<size_t>{4});
    int empty = 0;
    const std::vector<int> units = game.belt->GetBallCounts(empty, 3);
    CHECK(units[size_t(Red)] == 10);
    CHECK(units[size_t(Blue)] == 5);
    game.belt->RevealHiddenBalls(Blue);
    CHECK_FALSE(game.belt->conveyorPoints[4]->GetInChildren<QuestionMark>());
}

TEST_CASE("a belt can be tried out with its own runs, which go no further than its points") {
    BeltGame game;
    game.Play("Conveyors/Oval", {}, 5);
    game.belt->typeCreators = {{Red, 2}, {Blue, 4, true}};
    ConveyorValidator validator(game.belt);
    CHECK(game.Colours() == ".....");
    game.Pass(0.1f);
    CHECK(game.Colours() == "RRBBB");
    CHECK(game.belt->conveyorPoints[4]->GetInChildren<QuestionMark>());
    CHECK(game.readyEvents == 0);
}

TEST_CASE("the points of a belt keep their distances, lap after lap") {
    BeltGame game;
    game.Play("Conveyors/Oval", {{Red, 80}}, 80);
    const auto positionOf = [&](size_t index) {
        return game.belt->conveyorPoints[index]->Get<CustomSplineFollower>()->currentPosition;
    };
    const float length = game.belt->conveyorComputer->Length(), before = positionOf(0);
    game.Pass(1);
    CHECK(positionOf(0) - before == doctest::Approx(1 / length).epsilon(0.03));
    float worst = 0;
    for (int lap = 0; lap < 12; lap++) {
        game.Pass(2.9f);
        for (size_t i = 1; i < 80; i++) {
            const float ahead = positionOf(i) - positionOf(0) - float(i) / 80;
            worst = std::max(worst, std::abs(ahead - std::round(ahead)));
        }
    }
    CHECK(worst < 1e-4f);

    const Vector3 stood = game.belt->conveyorPoints[7]->Position();
    Time::SetScale(0);
    game.Pass(0.5f);
    CHECK(game.belt->conveyorPoints[7]->Position() == stood);
}

// A display shows 60 or 120 pictures a second, the belt makes 50 steps.
TEST_CASE("a drawn belt moves evenly from picture to picture") {
    Run run({.firstScene = "", .isHeadless = false, .seed = 1});
    auto* path = Object::Create("Path")->AddComponent<Spline>();
    path->points = {{0, 0, 0}, {0, 0, 2}};
    auto* point = Object::Create("Point")->AddComponent<CustomSplineFollower>();
    point->followSpeed = 1;
    point->SetSpline(path);
    run.Frame(1.0f / 60);
    for (int frame = 0; frame < 30; frame++) {
        const float before = point->Position().z;
        run.Frame(1.0f / 60);
        CHECK(point->Position().z - before == doctest::Approx(1.0f / 60).epsilon(0.02));
    }
}

TEST_CASE("a point on an open path stops at its end") {
    BeltGame game;
    Object* path = Object::Create("Path");
    auto* spline = path->AddComponent<Spline>();
    spline->points = {{0, 0, 0}, {0, 0, 2}};
    auto* point = Object::Create("Point")->AddComponent<CustomSplineFollower>();
    point->loop = false;
    point->followSpeed = 1;
    point->SetSpline(spline);
    game.Pass(3);
    CHECK(point->currentPosition == 1);
    CHECK_FALSE(point->autoMove);
    CHECK(point->Position().z == doctest::Approx(2));
}

// ---- the slots

namespace {
struct SlotRow {
    BucketAreas* row;
    Object* parent;
    std::vector<Bucket*> buckets;

    explicit SlotRow(int count) {
        parent = Object::Create("Slots");
        parent->SetActive(false);
        row = parent->AddComponent<BucketAreas>();
        BucketAreas::instance = row;
        for (int i = 0; i < count; i++) {
            Object* slot = Object::Create("Slot", parent);
            auto* area = slot->AddComponent<Area>();
            auto* bucket = Object::Create("Bucket", slot)->AddComponent<Bucket>();
            area->currentBucket = bucket;
            bucket->isOnArea = true;
            row->waitingAreas.push_back(slot);
            buckets.push_back(bucket);
        }
    }
    void Set(int slot, BallTypes colour, float units) {
        Bucket* bucket = buckets[size_t(slot)];
        bucket->ballType = colour;
        bucket->percent = bucket->fakePercent = units;
    }
};
}

TEST_CASE("a ball goes to a bucket that others have begun to fill, else to the first one") {
    struct Case {
        const char* what;
        float units[3];
        int chosen;
    };
    const Case cases[] = {{"the second has begun", {0, 40, 0}, 1}, {"two have begun", {0, 40, 60}, 1},
        {"none has begun", {0, 0, 0}, 0}, {"the only one that has begun is full", {0, 100, 0}, 0},
        {"all are full", {100, 100, 100}, -1}};
    for (const Case& test : cases) {
        BeltGame game;
        SlotRow slots(3);
        for (int i = 0; i < 3; i++) slots.Set(i, Red, test.units[i]);
        INFO(test.what);
        CHECK(CollectPoint::BucketFor(Red) == (test.chosen < 0 ? nullptr : slots.buckets[size_t(test.chosen)]));
        CHECK(CollectPoint::BucketFor(Blue) == nullptr);
    }

    BeltGame game;
    SlotRow slots(2);
    slots.Set(0, Red, 0);
    slots.Set(1, Green, 0);
    slots.buckets[0]->multiBox.isMultiBox = true;
    slots.buckets[0]->multiBox.bucket = slots.buckets[1];
    slots.buckets[1]->isOnArea = false;
    CHECK(CollectPoint::BucketFor(Red) == nullptr);         // the inner bucket takes its colour first
    CHECK(CollectPoint::BucketFor(Green) == slots.buckets[1]);
}

TEST_CASE("slots stand in the middle, also when one comes or goes") {
    BeltGame game;
    Object* row = Object::Create("Row");
    auto* areas = row->AddComponent<BucketAreas>();
    for (int i = 0; i < 4; i++) areas->waitingAreas.push_back(LoadAsset<Template>("Prefabs/WaitingArea")->Create(row));
    const auto places = [&] {
        std::vector<float> x;
        for (const Object* slot : areas->waitingAreas) x.push_back(std::round(slot->LocalPosition().x * 100) / 100);
        return x;
    };
    areas->UpdateWaitingAreaPositions();
    game.Pass(0.6f);
    CHECK(places() == std::vector<float>{-1.5f, -0.5f, 0.5f, 1.5f});
    Area* added = areas->AddNewArea(true);
    REQUIRE(added);
    CHECK(added->Position().x == 6);
    game.Pass(0.6f);
    CHECK(places() == std::vector<float>{-2, -1, 0, 1, 2});
    areas->RemoveArea(added);
    added->object->DestroyNow();
    areas->UpdateWaitingAreaPositions();
    game.Pass(0.6f);
    CHECK(places() == std::vector<float>{-1.5f, -0.5f, 0.5f, 1.5f});
}

// ---- a side arm

TEST_CASE("a free point takes the first ball of a side arm, and the queue steps forward") {
    BeltGame game;
    game.level.rightTypeCreators = {{Red, 2}, {Blue, 2, true}};
    game.Play("Conveyors/OvalRightArm", {{Green, 80}}, 80);
    ConveyorArms* arm = game.FillArm();
    game.Pass(14);
    CHECK(arm->conveyorPoints.size() == 4);     // a full belt passes by

    const Vector3 first = arm->armsChecker->cashPosition[0];
    Conveyor::BallAt(game.belt->conveyorPoints[0])->object->Destroy();
    game.Pass(14);
    CHECK(Conveyor::BallAt(game.belt->conveyorPoints[0])->ballType == Red);
    CHECK(Conveyor::BallAt(game.belt->conveyorPoints[0])->object->LocalPosition() == Vector3(0));
    REQUIRE(arm->conveyorPoints.size() == 3);
    CHECK(glm::distance(arm->conveyorPoints[0]->Position(), first) < 1e-3f);

    for (size_t i : {10, 20, 30}) Conveyor::BallAt(game.belt->conveyorPoints[i])->object->Destroy();
    game.Pass(14);
    CHECK(arm->conveyorPoints.empty());
    CHECK(game.belt->conveyorBalls.size() == 80);
    CHECK(game.belt->GetMatchingBalls(Blue).size() == 2);
    for (const Ball* ball : game.belt->GetMatchingBalls(Blue)) CHECK_FALSE(ball->isHidden);
}

TEST_CASE("a side arm closes the gaps that a booster left, and keeps the order of its balls") {
    BeltGame game;
    game.level.rightTypeCreators = {{Red, 1}, {Green, 1}, {Blue, 1}, {Red, 1}};
    game.Play("Conveyors/OvalRightArm", {{Green, 80}}, 80);
    ConveyorArms* arm = game.FillArm();
    game.Pass(0.1f);
    for (size_t i : {0, 2}) Conveyor::BallAt(arm->conveyorPoints[i])->object->DestroyNow();
    arm->ShiftBallsForward();
    game.Pass(0.5f);
    REQUIRE(arm->conveyorPoints.size() == 2);
    CHECK(Conveyor::BallAt(arm->conveyorPoints[0])->ballType == Green);
    CHECK(Conveyor::BallAt(arm->conveyorPoints[1])->ballType == Red);
    for (size_t i : {0, 1})
        CHECK(glm::distance(arm->conveyorPoints[i]->Position(), arm->armsChecker->cashPosition[i]) < 1e-3f);
}

TEST_CASE("a ball that leaves a side arm while its gaps close leaves no gap at the mouth") {
    BeltGame game;
    game.level.rightTypeCreators = {{Red, 4}};
    game.Play("Conveyors/OvalRightArm", {{Green, 80}}, 80);
    ConveyorArms* arm = game.FillArm();
    game.Pass(0.1f);
    Conveyor::BallAt(arm->conveyorPoints[0])->object->DestroyNow();
    arm->ShiftBallsForward();
    game.Pass(0.1f);
    Object* free = game.belt->conveyorPoints[0];
    Conveyor::BallAt(free)->object->DestroyNow();
    arm->armsChecker->OnPointPassed(free);
    game.Pass(0.5f);
    REQUIRE(arm->conveyorPoints.size() == 2);
    CHECK(glm::distance(arm->conveyorPoints[0]->Position(), arm->armsChecker->cashPosition[0]) < 1e-3f);
}
