#pragma once
#include "engine/tween/Tween.h"

// How the gameplay is tuned, from content/settings/GameDatas.json. ScriptableManager holds it.
struct GameDatas {
    float conveyorSpeed = 0, followerSpeed = 0;
    float bucketColumnSpacing = 2, bucketRowSpacing = 2;        // between the centres of cells
    int randomLevelStartCount = 5;
    float minPitch = 0.8f, maxPitch = 1.8f;     // of the collect sound, which rises with the balls collected …
    int maxBallsForMaxPitch = 50;               // … up to so many
    Curve availableEase{{{0, 0}, {1, 1}}};      // of lids, brushes, keys, ropes and box lids; smooth at both ends
    float availableAnimationDuration = 0.3f;    // seconds; both replace what a caller asks for
};
