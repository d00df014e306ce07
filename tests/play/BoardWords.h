#pragma once
#include "tests/play/LevelText.h"
#include "tests/play/TestGame.h"

// Starts a level that a test has written down, see LevelText.h, and lets it settle until the board takes taps.
void StartLevel(TestGame& game, std::string_view text);
void StartLevel(TestGame& game, LevelData level);
const LevelData* KeepLevel(LevelData level);  // until the run ends, for what only points to it
