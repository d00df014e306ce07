#pragma once
#include "liveops/foundation/IMainMenuFeature.h"
#include "liveops/foundation/ui/EventReward.h"

// What a player has won and not fetched before its event was over comes by itself, but where it is seen.
struct LatePrize {
    static bool MustWait(MenuFeature event);  // the player is in a level, a card hides the menu, or another one comes
    static void Tell(MenuFeature event, const std::string& words, const EventReward& paid);  // after the payment
};
