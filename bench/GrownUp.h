#pragma once
#include "engine/platform/TestFolder.h"

// Whom the whole game is measured with: a player at level 130, signed in, for whom everything is on. Each one has a
// saved game of their own, all in the same state.
class GrownUp {
public:
    GrownUp();

    // Plays in a process of its own, begins with the start of the game, and gives the first number that it prints.
    double Play(const std::string& lines) const;

private:
    const TestFolder folder;
};

double PlayAlone(const std::string& play);      // the same with nothing saved before
