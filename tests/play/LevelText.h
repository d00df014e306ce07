#pragma once
#include "game/level/BallTypes.h"
#include <string>
#include <string_view>

struct LevelData;
class LevelBase;

// Levels as tests write them: a letter for each cell, the balls of the belts, and a line for everything else.
//
//     R B G                                the front row comes first; a dot is an empty cell
//     Y . R
//     belt Oval R20 B20 *G20               the belt's name and its runs of balls; a star hides a run
//     right R40                            the queue of a side arm
//     bucket 0 1 { "isIce": true, "iceCount": 40 }
//     lights { "row": 1, "column": 1 }     one more record of that list
//     difficulty "Hard"                    any other field of the record
//
// # starts a comment at the beginning of a line. The letters: see LetterOf.
class LevelText {
public:
    static void Read(std::string_view text, LevelData& level);      // FormatException with the line that is wrong
    static std::string Write(const LevelBase& board);       // the cells as they are now; # is a wall
    static char LetterOf(BallTypes color);
    static BallTypes ColorOf(char letter);                  // None for an unknown one
};
