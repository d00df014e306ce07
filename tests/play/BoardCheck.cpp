/*
 * Plays a level by random taps and throws as soon as the board, the log or the end of the level
 * contradicts itself. The checks compare what cells, buckets and the level manager say of one
 * another: a contradiction on the board is thrown as BoardBreach, a logged error or a level that
 * is stuck as PlayFailure. The word at the end ties them together: after each tap or booster it
 * lets time pass and checks, and once the taps are used up it waits for an end or a possible move.
 * What is left on the board is described in the message, since the state is gone after the throw.
 */
#include "tests/play/BoardCheck.h"
#include "engine/base/EnumName.h"
#include "engine/base/Format.h"
#include "engine/base/Random.h"
#include "engine/input/Input.h"
#include "engine/render/Camera.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/conveyor/Conveyor.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "tests/play/BoardWords.h"
#include "tests/play/BoosterWords.h"
#include "tests/play/RestingLooks.h"
#include <algorithm>
#include <cmath>

static void ExpectSoundCell(const LevelBase& board, const Grid& cell) {
    const Bucket* bucket = cell.bucket();
    if (!bucket || !bucket->object->IsActive()) return;  // an inactive one reserves the cell that it will come to
    // Throws, so the first contradiction ends the check and the tests below may rely on those
    // above.
    const auto fail = [&](const char* problem) {
        throw BoardBreach(Format("{0} on cell {1} {2}: {3}", bucket->object->name, cell.row, cell.column, problem));
    };
    if (bucket->grid != &cell) fail("it thinks that it stands elsewhere");
    if (bucket->row != cell.row || bucket->column != cell.column) fail("its row or column is that of another cell");
    if (bucket->area) fail("it is in a slot, too");
    if (std::none_of(board.buckets.begin(), board.buckets.end(), [=](const Bucket* each) { return each == bucket; }))
        fail("the level doesn't know it");
}

// Goes from the cells to their buckets. A bucket that no cell points to isn't noticed here;
// ExpectNoneLost looks from the other side.
void ExpectSoundBoard() {
    const LevelBase* board = LevelBase::instance.Get();
    if (!board || !LevelManager::instance) return;
    for (int row = 0; row < board->RowCount(); row++)
        for (int column = 0; column < board->ColumnCount(); column++)
            if (const Grid* cell = board->GridAt(row, column)) ExpectSoundCell(*board, *cell);
}

// Goes from the buckets to their cells: one that names a cell must be named by it in turn. Those
// in a slot, inactive or on a lift are exempt, as their cell may rightly hold something else.
void ExpectNoneLost() {
    if (!LevelBase::instance) return;
    for (const Bucket* bucket : LevelBase::instance->buckets)
        if (bucket && bucket->grid && !bucket->area && bucket->object->IsActive() && bucket->grid->bucket() != bucket &&
            !IsOnLift(bucket))
            throw BoardBreach(Format(
                "{0} believes that it stands on cell {1} {2}", bucket->object->name, bucket->row, bucket->column));
}

// Needs a level that still exists, as the instances are used without a test. It lets frames run,
// so the game may have moved on when it returns.
void ExpectTrueEnd(TestGame& game) {
    const LevelManager& manager = **LevelManager::instance;
    const auto& records = manager.selectedLevel->buckets;
    const bool hasBombs =
        std::any_of(records.begin(), records.end(), [](const BucketData& bucket) { return bucket.isBomb; });
    // It is looked at once more.
    const bool isLost = manager.isFailed && !game.RunUntil([&] { return !manager.isFailed; }, 3);
    // In a level with bombs a loss is accepted even though buckets could still go, so the check is
    // left out there.
    if (isLost && !hasBombs && IsPlayable())
        throw BoardBreach("the level is lost, but a bucket can go:" + DescribeLeft());
    const auto isAtRest = [] { return !AreMoversAtWork() && !LevelBase::instance->isExplosionActive; };
    // Places are compared at rest only. If movers or an explosion go on beyond the limit, the
    // check is skipped and nothing is thrown.
    if (manager.IsGameEnded() || !game.RunUntil(isAtRest, 5)) return;
    const LevelBase& board = **LevelBase::instance;
    for (const Bucket* bucket : board.buckets) {
        if (!bucket || bucket->area || !bucket->grid || !bucket->object->IsActive() ||
            Tweens::IsTweening(bucket->object))
            continue;
        // Height is ignored, and the two distances are added up: 0.15 and 0.1 make 0.25 and fail,
        // 0.1 and 0.05 pass.
        const Vector3 away = bucket->Position() - bucket->grid->Position();
        if (std::abs(away.x) + std::abs(away.z) > 0.2f)
            throw BoardBreach(
                Format("{0} stands beside its cell {1} {2}:", bucket->object->name, bucket->row, bucket->column) +
                DescribeLeft());
    }
}

// True also when the level is won or gone, so a caller can't conclude from it that there is still
// a board.
bool ComesToRest(TestGame& game, const Callback<void()>& everyFrame) {
    constexpr int quietFrames = 50, mostFrames = 60 * 60;
    for (int quiet = 0, frame = 0; quiet < quietFrames; frame++) {
        if (!LevelBase::instance || LevelManager::instance->isSuccess) break;
        if (frame == mostFrames) return false;
        if (everyFrame) everyFrame();
        game.Frame();
        // Looks at each fifth frame and counts five quiet ones for it, while a busy look starts
        // again from 0. Ten quiet looks in a row are needed, at best those of frames 0 to 45.
        if (frame % 5 == 0) quiet = IsBeltAtWork(**LevelBase::instance) || AreMoversAtWork() ? 0 : quiet + 5;
    }
    return true;
}

void ErrorWatch::ExpectNone() const {
    const std::string errors = game.Errors();
    // Quotes the first new line only: with 40 characters before and the next line break at 65, the
    // 25 between them. Without a line break the rest is taken.
    if (errors.size() > before)
        throw PlayFailure("the game logged " + errors.substr(before, errors.find('\n', before) - before));
}

// Without a board the answer is false. So it is while a bomb has counted down to 0, even if
// buckets could go.
bool IsPlayable() {
    const LevelBase* board = LevelBase::instance.Get();
    const auto any = [board](bool (*test)(const Bucket& bucket)) {
        return board && std::any_of(board->buckets.begin(), board->buckets.end(),
                            [test](const Bucket* bucket) { return bucket && test(*bucket); });
    };
    // Taps are ignored.
    const bool isExploding = any([](const Bucket& bucket) { return bucket.bomb.isBomb && bucket.bomb.bombCount <= 0; });
    return !isExploding && any([](const Bucket& bucket) {
        return !bucket.area && bucket.grid && bucket.object->IsActive() && bucket.CanMoveToArea();
    });
}

// Begins with a line break, so that it can be appended to a message. Needs a level that exists.
std::string DescribeLeft() {
    std::string text = Format("\n  vacant slots: {0}, balls on the belt:", Area::CountVacantAreasForFailCheck());
    for (int color = 1; color < int(BallTypes::Hidden); color++)
        if (const size_t rows = LevelBase::instance->conveyor->GetMatchingBalls(BallTypes(color)).size())
            text += Format(" {0} {1}", rows, EnumName(BallTypes(color)));
    for (const Bucket* bucket : LevelBase::instance->buckets) {
        if (!bucket) continue;
        text += Format(
            "\n  {0} {1} on {2} {3}", bucket->object->name, EnumName(bucket->ballType), bucket->row, bucket->column);
        if (!bucket->grid && !bucket->area) text += " waits in an element";
        else if (bucket->area)
            text += Format(
                " in a slot{0}, {1} of {2}", bucket->isMoving ? " soon" : "", bucket->percent, bucket->fakePercent);
        else
            text += bucket->isClickabe()             ? bucket->CanMoveToArea() ? " can go" : " has no slot"
                    : bucket->isBlocedFromAFeature() ? " is held"
                                                     : " is blocked";
    }
    return text;
}

// ---- a player without a plan

static void TapAnywhere(TestGame& game, bool isWise) {
    const LevelBase& board = **LevelBase::instance;
    std::vector<const Bucket*> free, wanted;
    // Fills both lists anew at each call, so they show the board as it was when the waiting ended.
    // A belt at rest ends the wait too, as it will bring nothing more.
    const auto findWanted = [&] {
        free.clear();
        wanted.clear();
        for (const Bucket* bucket : board.buckets) {
            if (!bucket || bucket->area || !bucket->object->IsActive() || !bucket->CanMoveToArea()) continue;
            free.push_back(bucket);
            if (SpareRows(board, bucket->FillBallType()) >= 15) wanted.push_back(bucket);
        }
        return !wanted.empty() || !IsBeltAtWork(board);
    };
    // One roll decides twice. With 0.5 a wise player looks at the belt, with 0.8 he takes any free
    // bucket, and from 0.85 on any cell is tapped, even an empty one.
    const float mood = Random::Value();
    const bool looksAtBelt = isWise && mood < 0.75f;
    game.RunUntil(findWanted, looksAtBelt ? 20 : 0);
    const auto& choice = looksAtBelt && !wanted.empty() ? wanted : free;
    const Bucket* bucket =
        mood < 0.85f && !choice.empty() ? choice[size_t(Random::Range(0, int(choice.size())))] : nullptr;
    const int row = bucket ? bucket->row : Random::Range(0, board.RowCount()),
              column = bucket ? bucket->column : Random::Range(0, board.ColumnCount());
    const bool hasOtherThumb = !free.empty() && Random::Value() < 0.3f;      // comes down at the same moment
    if (hasOtherThumb) {
        // This may be the very bucket that is tapped below.
        const Vector3 place = free[size_t(Random::Range(0, int(free.size())))]->Position() + Vector3(0, 0.3f, 0);
        InputSource::PointerDown(1, Vector2(Camera::Main()->WorldToScreen(place)));
    }
    // Both taps go to the cell chosen before, whatever the first one has changed there.
    for (int taps = Random::Value() < 0.15f ? 2 : 1; taps > 0; taps--) game.Do(Format("tap {0} {1}", row, column));
    if (hasOtherThumb) InputSource::PointerUp(1, Vector2(0));
}

// Mostly any bucket that can go, now and then anything or twice; soon after one another, or after a pause. "wisely"
// prefers buckets that the belt has balls for, and so gets much further. Boosters are used while there are several.
// Ends early with the level. At last the level must be won, lost, or able to go on.
PLAY_WORD(random, "TAPS [wisely] # taps boxes by chance; wisely: those that the belt has balls for") {
    // Begins before the tutorial, so that errors logged during it count as well.
    const ErrorWatch errors(game);
    FollowTutorial(game);
    MoveWatch moves;
    const UnitWatch units;
    RestingLooks looks;
    const int tapCount = words.Count();
    const bool isWise = words.Accept("wisely");
    for (int taps = tapCount; taps > 0; taps--) {
        const LevelManager* manager = LevelManager::instance.Get();
        if (!manager || !LevelBase::instance) throw PlayFailure("no level is played");
        if (manager->isSuccess) break;
        if (MaybeUseBooster(game)) units.ExpectNoneLost();
        else if (!manager->isFailed) TapAnywhere(game, isWise);
        else if (!game.RunUntil([manager] { return !manager->isFailed; }, 3)) break;  // a loss is looked at once more
        game.Wait(Random::Value() < 0.5f ? Random::Range(0.0f, 0.5f) : Random::Range(0.5f, 4.0f));
        errors.ExpectNone();
        ExpectNoneLost();
        units.ExpectNoneLost();
        moves.Expect(game);
        // Counted from the end: with 20 taps it is done at 16 and 8, after the fifth and the
        // thirteenth. A board that doesn't come to rest isn't compared.
        if (taps % 8 == 0 && ComesToRest(game)) looks.Expect(game);
    }
    // A booster still at work could change the board while the end is judged.
    LetBoostersFinish(game);
    const LevelManager& manager = **LevelManager::instance;
    if (!game.RunUntil([&] { return manager.IsGameEnded() || IsPlayable(); }, 300))
        throw PlayFailure("the level is neither won nor lost, and nothing can be done:" + DescribeLeft());
    ExpectTrueEnd(game);
    // Once more, because frames have run since the last look in the loop.
    errors.ExpectNone();
}
