#pragma once
#include "tests/play/PlayWords.h"

// The books of a play. They are kept for each save folder, from the first start there on, over restarts, kills and
// changes of device: what the player had then, what analytics were told since, and each reward of a live event, which
// must come once. Between two frames they agree with what the player has.
//     Ledger::Expect();                        // throws when they don't
//     expect ledger balanced                   // in a play
struct Ledger {
    static std::string Problems();              // "balanced", or what is wrong and which reports came last
    static void Expect();
    static std::string Entries(int count);      // the last reports, one a line
    static void StartAnew();                    // a test has given the player something without telling
    static void Forget();                       // another player begins
    static void Close();                        // from now on the player gets rewards that nobody reports
};

EXCEPTION_TYPE(WrongBalance, PlayFailure)
