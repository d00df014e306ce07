#pragma once
#include "game/fwd.h"
#include "tests/play/TestGame.h"

void PressBooster(TestGame& game, BoosterTypes type);           // with a finger, whatever lies over its button
void FollowTutorial(TestGame& game);            // taps where the hand shows as long as that may help
void FollowSpeedLesson(TestGame& game);         // the same for the hand at the button of the faster belt
bool MaybeUseBooster(TestGame& game);           // now and then one of those that the player has, on any target
void LetBoostersFinish(TestGame& game);         // no choice is left open, and the input is back

// Units on belts, in the stash, and promised to buckets, those that are gone included: their sum never changes.
class UnitWatch {
public:
    UnitWatch();
    ~UnitWatch();
    void ExpectNoneLost() const;

private:
    int Count() const;
    void OnFull(Bucket*) { inFullBuckets += 100; }

    int inFullBuckets = 0;
    int atFirst = 0;
};
