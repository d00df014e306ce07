// A patient player who plays any level: taps the free bucket for which most balls lie on the belt.
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/conveyor/Conveyor.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "tests/play/BoardCheck.h"
#include "tests/play/BoosterWords.h"
#include <algorithm>

static constexpr int RowsPerBucket = 20;

static int RowsStillNeeded(const Bucket& bucket) { return int(bucket.MaxFillPercent() - bucket.fakePercent + 4) / 5; }

int SpareRows(const LevelBase& level, BallTypes colour) {
    int rows = int(level.conveyor->GetMatchingBalls(colour).size());
    for (const Bucket* bucket : level.buckets)
        if (bucket && bucket->area && bucket->FillBallType() == colour) rows -= RowsStillNeeded(*bucket);
    return rows;
}

bool IsBeltAtWork(const LevelBase& level) {
    return std::any_of(level.buckets.begin(), level.buckets.end(), [](const Ref<Bucket>& bucket) {
        return bucket && bucket->area &&
               (bucket->isMoving || bucket->isInDestruction() || Conveyor::HasMatchingBalls(bucket) ||
                   (bucket->fakePercent > bucket->percent && !bucket->ice.isIce && !bucket->crate.isCrate));
    });
}

// A half alone only takes a slot away, so both are wanted free; a bomb can't wait.
static int Worth(const LevelBase& level, const Bucket& bucket) {
    if (bucket.bomb.isBomb && bucket.bomb.bombCount <= 2) return 1000;
    const int rows = SpareRows(level, bucket.FillBallType());
    if (!bucket.halfBox.isHalf) return rows;
    const bool fits = std::any_of(level.buckets.begin(), level.buckets.end(), [&](const Bucket* other) {
        return other && (other->area || other->isClickabe()) && other->halfBox.IsSuitable(&bucket);
    });
    return fits ? rows : rows - RowsPerBucket;
}

static const Bucket* NextToTap(const LevelBase& level) {
    const Bucket* best = nullptr;
    int bestRows = IsBeltAtWork(level) ? RowsPerBucket - 1 : -1000;         // no hurry while something still fills
    for (const Bucket* bucket : level.buckets) {
        if (!bucket || bucket->area || !bucket->object->IsActive() || !bucket->isClickabe() || !bucket->CanMoveToArea())
            continue;
        const int rows = Worth(level, *bucket);
        if (rows <= bestRows) continue;
        best = bucket;
        bestRows = rows;
    }
    return best;
}

// "or lose": on a board by chance that nobody may be able to win.
PLAY_WORD(solve, "within SECONDS [or lose] # wins the level") {
    if (!words.Accept("within")) throw WrongWords("say within how many seconds");
    const float seconds = words.Seconds();
    const bool mayLose = words.Accept("or") && words.Accept("lose");
    if (!LevelBase::instance) throw PlayFailure("no level is played");
    const ErrorWatch errors(game);
    FollowTutorial(game);
    MoveWatch moves;
    float lostFor = 0, movingFor = 0;
    for (float time = 0; time < seconds; time += 0.25f) {
        const LevelManager* manager = LevelManager::instance.Get();
        const LevelBase* level = LevelBase::instance.Get();
        if (!manager || !level || !level->conveyor) throw PlayFailure("no level is played");
        errors.ExpectNone();
        ExpectNoneLost();
        moves.Expect(game);
        FollowSpeedLesson(game);  // it begins some time after the level's own tutorial
        if (manager->isSuccess) return game.Wait(0.3f);  // the player looks first
        lostFor = manager->isFailed ? lostFor + 0.25f : 0;  // a loss is looked at once more after 2 s
        if (lostFor > 3 && mayLose) return ExpectTrueEnd(game);
        if (lostFor > 3) throw PlayFailure("the level is lost:" + DescribeLeft());
        movingFor = AreMoversAtWork() ? movingFor + 0.25f : 0;  // what moves is hard to hit
        if (const Bucket* bucket = manager->isFailed || (movingFor > 0 && movingFor < 20) ? nullptr : NextToTap(*level))
            game.Do("tap " + std::to_string(bucket->row) + " " + std::to_string(bucket->column));
        game.Wait(0.25f);
    }
    throw PlayFailure("the level isn't won in this time:" + DescribeLeft());
}
