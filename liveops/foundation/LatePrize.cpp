/*
 * Tells when a prize that comes by itself has to wait, and shows one already paid as a text on the
 * main menu with reward flights at it. It pays nothing itself.
 */
#include "liveops/foundation/LatePrize.h"
#include "app/menu/MainMenu.h"
#include "app/startup/InitializeManager.h"
#include "engine/ui/Label.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/ui/RewardFlight.h"

bool LatePrize::MustWait(MenuFeature event) {
    return !MainMenu::instance || InitializeManager::IsMenuStillCovered() || RewardFlight::IsUnderWay() ||
           MainMenuPopupCollision::IsAnotherShowing(event);
}

// The event's own screen tells of it in its own way.
void LatePrize::Tell(MenuFeature event, const std::string& words, const EventReward& paid) {
    MainMenu* menu = MainMenu::instance;
    // Returning here costs the player nothing but the show, since the payment came before.
    if (!menu || paid.IsEmpty() || MainMenuPopupCollision::IsShowing(event)) return;
    menu->ShowInfoText(words);
    PaidCoins coins(paid.coins);
    for (EventRewardKind kind : EventRewardKinds) RewardFlight::Fly(kind, paid.Of(kind), menu->infoText->object);
    coins.CountAsTheyLand();
}
