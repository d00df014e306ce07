// What the level tools ask of the game, and how a level's stored solution is played. All of them tap on a board at
// rest, so that the same taps give the same game however fast things move.
#include "engine/base/EnumName.h"
#include "engine/base/Text.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/conveyor/Ball.h"
#include "game/conveyor/Conveyor.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "tests/play/BoardCheck.h"
#include "tests/play/RestingLooks.h"
#include <algorithm>
#include <cstdio>

static const LevelBase& Level() {
    if (!LevelBase::instance || !LevelManager::instance) throw PlayFailure("no level is played");
    return **LevelBase::instance;
}
static bool IsWon() { return LevelManager::instance && LevelManager::instance->isSuccess; }

static std::string CellOf(const Bucket& bucket) { return Format("{0},{1}", bucket.row, bucket.column); }
static float Urgency(const Bucket& bucket) { return bucket.bomb.isBomb ? 100 : 0; }

static std::vector<const Bucket*> BucketsThatCanGo() {
    std::vector<const Bucket*> free;
    for (const Bucket* bucket : Level().buckets)
        if (bucket && !bucket->area && bucket->object->IsActive() && bucket->isClickabe() && bucket->CanMoveToArea())
            free.push_back(bucket);
    return free;
}

static void AwaitRest(TestGame& game, const Callback<void()>& everyFrame = nullptr) {
    if (!ComesToRest(game, everyFrame)) throw PlayFailure("the board doesn't come to rest:" + DescribeLeft());
}

// An element may still be opening, or the balls for a slot still be on their way from an arm.
static void ExpectWin(TestGame& game) {
    if (!game.RunUntil(&IsWon, 20)) throw PlayFailure("the level isn't won:" + DescribeLeft());
}

static std::string Tap(TestGame& game, const Bucket& bucket) {
    const std::string cell = CellOf(bucket);
    game.Do(Format("tap {0} {1}", bucket.row, bucket.column));
    return cell;
}

PLAY_WORD(taps, "ROW,COLUMN... # taps these boxes, which must win the level") {
    const ErrorWatch errors(game);
    RestingLooks looks;
    int taps = 0;
    while (!words.IsAtEnd()) {
        const std::string cell = words.Text();
        const Bucket* next = nullptr;
        const auto canGo = [&] {
            for (const Bucket* bucket : BucketsThatCanGo())
                if (CellOf(*bucket) == cell) next = bucket;
            return next != nullptr;
        };
        if (!game.RunUntil(canGo, 12)) throw PlayFailure(cell + " can't go:" + DescribeLeft());
        Tap(game, *next);
        AwaitRest(game);
        if (++taps % 3 == 0) looks.Expect(game);  // what lies askew goes on doing so
    }
    ExpectWin(game);
    errors.ExpectNone();
}

// Plays to the end, taking the bucket that `worth` likes best, and prints the taps.
static void PlayAndPrintTaps(
    TestGame& game, const Callback<float(const Bucket&)>& worth, const Callback<void()>& everyFrame) {
    std::string taps = "taps";
    const auto canGoOn = [&] {
        if (everyFrame) everyFrame();
        return IsWon() || !BucketsThatCanGo().empty();
    };
    while (game.RunUntil(canGoOn, 12) && !IsWon()) {
        const Bucket* best = nullptr;
        float bestWorth = 0;
        for (const Bucket* bucket : BucketsThatCanGo())
            if (const float itsWorth = worth(*bucket); !best || itsWorth > bestWorth) {
                best = bucket;
                bestWorth = itsWorth;
            }
        if (taps.size() > 1000) throw PlayFailure("taps change nothing:" + DescribeLeft());
        taps += " " + Tap(game, *best);
        AwaitRest(game, everyFrame);
    }
    if (!IsWon()) throw PlayFailure("the level isn't won:" + DescribeLeft());
    std::puts(taps.c_str());
}

// For a level that needs no look ahead.
PLAY_WORD(record, "# prints taps that win the level") {
    const auto worth = [](const Bucket& bucket) {
        return float(SpareRows(Level(), bucket.FillBallType())) + Urgency(bucket);
    };
    PlayAndPrintTaps(game, worth, nullptr);
}

namespace {
// Gives the belt's balls whichever colour a bucket in a slot needs, and notes how many of it were taken.
class BallSupply {
public:
    void Serve() {
        const int left = BallsLeft();
        if (!runs.empty()) runs.back().ballCount += lastLeft - left;
        lastLeft = left;
        if (!served || !served->CanCollectBalls() || served->FillBallType() != runs.back().BallTypes) ChooseBucket();
        for (Ball* ball : Level().conveyor->conveyorBalls)
            if (ball) ball->ballType = served ? runs.back().BallTypes : BallTypes::Hidden;
    }

    std::string Runs() const {
        std::string text = "balls";
        for (const TypeCreator& run : runs)
            if (run.ballCount) text += Format(" {0}:{1}", EnumName(run.BallTypes), run.ballCount);
        return text;
    }

private:
    static int BallsLeft() {
        int count = 0;
        for (const Conveyor* belt : Level().conveyors)
            for (const Object* point : belt->conveyorPoints)
                if (const Ball* ball = Conveyor::BallAt(point); ball && !ball->isFake) count++;
        return count;
    }

    void ChooseBucket() {
        served = nullptr;
        for (Bucket* bucket : Level().buckets) {
            if (!bucket || !bucket->isOnArea) continue;
            if (bucket->multiBox.isMultiBox && bucket->multiBox.bucket) bucket = bucket->multiBox.bucket;
            if (!bucket->CanCollectBalls()) continue;
            served = bucket;
            return runs.push_back({.BallTypes = bucket->FillBallType()});
        }
    }

    Ref<Bucket> served;
    std::vector<TypeCreator> runs;
    int lastLeft = 0;
};
}

// Finds a way through a board whose balls aren't dealt yet, and prints its taps and the balls that it needs, in order.
// It keeps to the given order of cells as far as the elements let it.
PLAY_WORD(explore, "ROW,COLUMN... # finds taps and balls for a board whose balls aren't dealt yet") {
    const std::vector<std::string> cells = Split(words.Rest(), " ");
    BallSupply supply;
    const auto worth = [&cells](const Bucket& bucket) {
        return float(cells.end() - std::find(cells.begin(), cells.end(), CellOf(bucket))) + Urgency(bucket);
    };
    PlayAndPrintTaps(game, worth, [&] { supply.Serve(); });
    std::puts(supply.Runs().c_str());
}
