#pragma once
#include "tests/play/PlayWords.h"

// What must be true of every board after every frame, however it is played: each bucket stands in one
// place only, and a cell and its bucket know each other.
EXCEPTION_TYPE(BoardBreach, PlayFailure)
void ExpectSoundBoard();
void ExpectNoneLost();                          // each bucket on the board is known to its cell
void ExpectTrueEnd(
    TestGame& game);  // no level is lost while a bucket can go; on a board at rest all stand on their cells

// Notes the errors logged so far; later ones break the play.
class ErrorWatch {
public:
    explicit ErrorWatch(const TestGame& game) : game(game), before(game.Errors().size()) {}
    void ExpectNone() const;

private:
    const TestGame& game;
    size_t before;
};

std::string DescribeLeft();  // every bucket, for whoever has to find out why nothing moves
bool IsPlayable();  // a tap could move something now
