// What greets the player as the menu opens, one thing after the other.
#include "app/menu/MainMenu.h"
#include "app/startup/InitializeManager.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/MenuTurn.h"

namespace {

using Arbiter = MainMenuPopupCollision;

constexpr int MostFramesOfOfferWait = 48;

// Keeps the arbiter's gate shut while it lives, however its routine ends.
struct StartGate {
    StartGate() { Arbiter::SetAutoOfferMainMenuSequentialGateActive(true); }
    ~StartGate() { Arbiter::SetAutoOfferMainMenuSequentialGateActive(false); }
};

void Check(MenuFeature feature) {
    if (IMainMenuFeature* found = Arbiter::Find(feature)) found->CheckOnMainMenu();
}

// The journey, when no event has anything to show before its result.
IMainMenuFeature* JourneyThatComesFirst() {
    if (Arbiter::DoesBattlePassWantToOpen() || Arbiter::DoesGlimraRaceWantToOpen()) return nullptr;
    return Arbiter::Find(MenuFeature::Journey);
}

bool IsOfferBlocked() { return !Arbiter::TryGetPresentationBlockReasonForLiveOps(Arbiter::GetOfferCfg()).empty(); }
bool IsPassBusy() { return Arbiter::DoesBattlePassWantToOpen() || Arbiter::IsPassMainMenuCanvasInteractivelyVisible(); }

}

// Asked for twice as the menu opens, on being enabled and on its start: only the last call goes on.
void MainMenu::ScheduleOfferPopupPresentation() {
    startSequence.Stop();
    startSequence = DeferredOfferPopupPresentation();
}

Routine MainMenu::DeferredOfferPopupPresentation() {
    {
        const StartGate gate;
        while (InitializeManager::IsMenuStillCovered()) co_await NextFrame();
        while (Arbiter::HasDailyBonusMainMenuPriority() || Arbiter::IsMenuCatchingUp()) co_await NextFrame();
        const IMainMenuFeature* journey = JourneyThatComesFirst();
        const bool isInAHurry = journey && journey->HasPendingLevelResultPresentation();
        co_await NextFrame();
        for (int frames = 1; !isInAHurry && frames < MostFramesOfOfferWait && IsOfferBlocked(); frames++)
            co_await NextFrame();
        Check(MenuFeature::Offers);
    }

    // No event waits for the missions by itself, nor they for one that is up: here they take turns.
    const IMainMenuFeature* missions = Arbiter::Find(MenuFeature::Missions);
    if (missions && missions->WantsToOpenOnMainMenu())
        while (!Arbiter::TryGetActivePresentationBlockReasonForLiveOps(nullptr).empty()) co_await NextFrame();
    Check(MenuFeature::Missions);
    while (Arbiter::IsShowing(MenuFeature::Missions)) co_await NextFrame();

    IMainMenuFeature* journey = Arbiter::IsOfferMainMenuAutoGateOrOpenOfferCanvas() ? nullptr : JourneyThatComesFirst();
    const bool journeyLevelResultPresented = journey && journey->TryPresentPendingLevelResultImmediate();
    if (!journeyLevelResultPresented) {
        Check(MenuFeature::Pass);
        co_await Until(MenuTurn(&IsPassBusy));
    }

    Check(MenuFeature::Race);
    if (!journeyLevelResultPresented) Check(MenuFeature::Journey);
    Check(MenuFeature::CollectionBar);
    Check(MenuFeature::WeeklyObjectives);
    Check(MenuFeature::Rush);
    if (IMainMenuFeature* offers = Arbiter::Find(MenuFeature::Offers)) offers->RefreshMainMenuButtons();
}

void MainMenu::RefreshOfferHud() {
    if (IMainMenuFeature* offers = Arbiter::Find(MenuFeature::Offers)) offers->RefreshMainMenuHud();
}
