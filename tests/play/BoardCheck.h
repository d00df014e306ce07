#pragma once
#include "engine/base/Math.h"
#include "game/fwd.h"
#include "tests/play/PlayWords.h"
#include <map>

// What must be true of every board after every frame, however it is played: each bucket stands in one
// place only, and a cell and its bucket know each other.
EXCEPTION_TYPE(BoardBreach, PlayFailure)
void ExpectSoundBoard();
void ExpectNoneLost();                          // each bucket on the board is known to its cell
// No level is lost while a bucket can go; on a board at rest all stand on their cells.
void ExpectTrueEnd(TestGame& game);
// Lets time pass until nothing has filled or moved for a while, or the level is won. `everyFrame` may interfere
// meanwhile.
bool ComesToRest(TestGame& game, const Callback<void()>& everyFrame = nullptr);

// Notes the errors logged so far; later ones break the play.
class ErrorWatch {
public:
    explicit ErrorWatch(const TestGame& game) : game(game), before(game.Errors().size()) {}
    void ExpectNone() const;

private:
    const TestGame& game;
    size_t before;
};

// Follows the moves of a level from now on. Expect waits a moment for the board to come to rest, and then holds it to
// this: who may be tapped is up to date, what is held stands where its holder is, blocks and cages close their cells, the
// elements have heard of each move once, no rope has torn, and every colour has the places for its balls.
class MoveWatch : public Living {
public:
    MoveWatch();
    void Expect(TestGame& game);

private:
    void OnMoveDone() { movesDone++; }
    void OnLaunch(Bucket* bucket);
    std::string FindBreach();
    std::string FindHeldFromAfar();

    std::vector<std::pair<Ref<Bucket>, Ref<Bucket>>> ropes;
    std::vector<std::pair<Ref<Bucket>, int>> launched;  // with the frame
    std::map<std::pair<const IBucketBlocker*, const Bucket*>, Vector3> holds;  // the way from one to the other
    std::vector<int> spareAtFirst;
    int movesDone = 0, movesMade = 0;
    int sendBoxes = 0;  // what they send off is no move
};

int SpareRows(const LevelBase& level, BallTypes colour);  // on the belt, that no bucket in a slot is waiting for
bool IsBeltAtWork(const LevelBase& level);  // something in a slot still fills
std::string DescribeLeft();  // every bucket, for whoever has to find out why nothing moves
bool IsPlayable();  // a tap could move something now
