#include "app/startup/InitializeManager.h"
#include "engine/render/Material.h"
#include "engine/scene/Assets.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/BucketAreas.h"
#include "game/flow/BusSystem.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

// What a level without a belt of balls does: nothing comes by itself.
static void StartQuietLevel(TestGame& game, const char* board) {
    StartLevel(game, std::string(board) + "\nbelt Oval W20");
}
static Bucket& BucketAt(int row, int column) { return *LevelBase::instance->GridAt(row, column)->bucket(); }
static Area& Slot(int index) { return *BucketAreas::instance->waitingAreas[size_t(index)]->Get<Area>(); }

// Events of the bus, in their order.
namespace {
struct Trace : Living {
    Trace() {
        BusSystem::OnBucketStartedMoving->Add(this, &Trace::OnStarted);
        BusSystem::OnBucketJump->Add(this, &Trace::OnJump);
        BusSystem::OnBucketDestroyStarted->Add(this, &Trace::OnFull);
        BusSystem::onAreaCleared->Add(this, &Trace::OnCleared);
        BusSystem::OnDestroyBucket->Add(this, &Trace::OnGone);
        LevelBase::instance->onMoveDone.Add(this, &Trace::OnMoveDone);
    }
    void WatchCell(int row, int column) {
        LevelBase::instance->GridAt(row, column)->onBucketChanged.Add(this, &Trace::OnCell);
    }
    void OnCell(Grid* cell, Bucket* before) { text += cell->bucket() ? "filled " : before ? "emptied " : "? "; }
    void OnStarted(Bucket* bucket) {
        text += "started" + std::to_string(bucket->row) + std::to_string(bucket->column) + " ";
    }
    void OnMoveDone() { text += "moveDone "; }
    void OnJump() { text += "landed "; }
    void OnFull(Bucket*) { text += "full "; }
    void OnCleared(Area* slot) { text += slot->currentBucket ? "? " : "cleared "; }
    void OnGone() { text += "gone "; }
    std::string text;
};
}

TEST_CASE("the board reacts to a bucket at its launch, not at its landing") {
    TestGame game;
    StartQuietLevel(game, "R .\n. .\nB G");
    Trace trace;
    trace.WatchCell(0, 0);
    game.Do("tap 0 0");
    CHECK(trace.text == "emptied started00 moveDone ");
    game.Wait(0.25f);
    CHECK(Slot(0).currentBucket->isMoving);
    game.Wait(0.1f);
    CHECK(Slot(0).currentBucket->isOnArea);
    CHECK(trace.text == "emptied started00 moveDone landed ");
}

TEST_CASE("a hundred units fill a bucket: it closes, gives its slot back and goes") {
    TestGame game;
    StartQuietLevel(game, "R G");
    game.Do("tap 0 0");
    game.Wait(1);
    Trace trace;
    Bucket* bucket = Slot(0).currentBucket;
    REQUIRE(bucket);
    for (int unit = 0; unit < 100; unit++) {
        CHECK(bucket->CanCollectBalls());
        bucket->fakePercent++;
    }
    CHECK_FALSE(bucket->CanCollectBalls());
    for (int unit = 0; unit < 99; unit++) bucket->IncreasePercent();
    CHECK(trace.text == "");
    bucket->IncreasePercent();
    CHECK(trace.text == "full ");
    game.Wait(0.5f);
    CHECK(trace.text == "full cleared ");
    CHECK(game.Is("slot 0 empty"));
    CHECK(game.Is("buckets 2"));                // it is still to be seen
    game.Wait(0.5f);
    CHECK(trace.text == "full cleared gone ");
    CHECK(game.Is("buckets 1"));
}

TEST_CASE("a bucket goes where it can join another, else to a slot of its colour, else to the first free one") {
    TestGame game;
    StartQuietLevel(game, "R G B");
    const Material* paint = LoadAsset<Material>("toys/Red");
    const auto choice = [](int column) {
        const Object* slot = Area::FindBucketArea(&BucketAt(0, column));
        for (int i = 0; i < 4; i++)
            if (&Slot(i) == (slot ? slot->Get<Area>() : nullptr)) return i;
        return -1;
    };
    CHECK(choice(0) == 0);
    Slot(2).Paint(BallTypes::Red, 3, paint);
    CHECK(choice(0) == 2);
    CHECK(choice(1) == 0);
    CHECK(Area::CountVacantAreasForFailCheck() == 3);       // red ones are still on the board
    Slot(0).Paint(BallTypes::Blue, 1, paint);
    Slot(1).Paint(BallTypes::Blue, 1, paint);
    Slot(3).Paint(BallTypes::Blue, 1, paint);
    CHECK(choice(1) == -1);
    CHECK(choice(2) == 0);
    Slot(1).Paint(BallTypes::Yellow, 1, paint);             // nobody can use this paint, so it goes
    CHECK(Area::CountVacantAreasForFailCheck() == 1);
    CHECK(Slot(1).PaintCount() == 0);
    CHECK(choice(1) == 1);
}

TEST_CASE("whoever holds a bucket must let it go before it can be tapped") {
    struct Holder : Living, IBucketBlocker {
        explicit Holder(bool blocksBoosters) : blocksBoosters(blocksBoosters) {}
        bool BlockMoveABucket() const override { return blocksBoosters; }
        bool blocksBoosters;
    };
    TestGame game;
    StartQuietLevel(game, "R G");
    Bucket& bucket = BucketAt(0, 0);
    Holder soft(false), hard(true);
    bucket.BlockByFeature(&soft);
    bucket.BlockByFeature(&soft);
    bucket.SetAroundBuckets();
    CHECK(game.Is("not free 0 0"));
    CHECK(bucket.canMovedByBooster());
    bucket.BlockByFeature(&hard);
    CHECK_FALSE(bucket.canMovedByBooster());
    bucket.ReleaseByFeature(&hard);
    bucket.SetAroundBuckets();
    game.Do("tap 0 0");
    CHECK(game.Is("cell 0 0 red"));
    bucket.ReleaseByFeature(&soft);
    CHECK(bucket.BlockedByFeatures().empty());
    bucket.SetAroundBuckets();
    game.Do("tap 0 0");
    CHECK(game.Is("slot 0 red"));
}
