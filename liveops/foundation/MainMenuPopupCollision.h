#pragma once
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/fwd.h"
#include "liveops/foundation/IMainMenuFeature.h"

struct OfferPopupConfig;

// Sees to it that one thing at a time has the main menu: each feature asks here before it opens. Every answer is made
// on the spot from what the features show and wish; one that isn't there shows and wishes nothing.
class MainMenuPopupCollision {
public:
    static void Register(IMainMenuFeature* feature);  // the menu does it for all that are in its scene file
    static IMainMenuFeature* Find(MenuFeature feature);

    // ---- who is up
    static bool IsDailyBonusMainMenuPanelInteractivelyVisible() { return IsShowing(MenuFeature::DailyBonus); }
    static bool IsPassMainMenuCanvasInteractivelyVisible() { return IsShowing(MenuFeature::Pass); }
    static bool IsGlimraRaceMainMenuPanelInteractivelyVisible() { return IsShowing(MenuFeature::Race); }
    static bool IsGlimraJourneyMainMenuPanelInteractivelyVisible() { return IsShowing(MenuFeature::Journey); }
    static bool IsGlimraRushMainMenuPanelInteractivelyVisible() { return IsShowing(MenuFeature::Rush); }
    static bool IsOfferMainMenuAutoGateOrOpenOfferCanvas();
    static bool IsCollectionBarExclusiveMainMenuUiBusy() { return Claims(MenuFeature::CollectionBar); }
    static bool IsCollectionBarMainMenuUiBusy();
    static bool IsShowing(MenuFeature feature);
    static bool IsAnotherShowing(MenuFeature than);  // or the way into a level; nothing opens by itself then

    // ---- who would like to be
    static bool HasDailyBonusMainMenuPriority() { return Claims(MenuFeature::DailyBonus); }
    static bool DoesBattlePassWantToOpen() { return Wants(MenuFeature::Pass); }
    static bool DoesGlimraRaceWantToOpen() { return Wants(MenuFeature::Race); }
    static bool DoesGlimraJourneyWantToOpen() { return Wants(MenuFeature::Journey); }
    static bool DoesCollectionBarWantExclusivePopup() { return Wants(MenuFeature::CollectionBar); }
    static bool DoesCollectionBarWantToOpen();

    // ---- who must wait
    static constexpr double MostSecondsOfWait = 600;  // by Time::UnscaledNow: time away is no wait
    static bool ShouldDeferBattlePassAndOtherMainMenuPopups();
    static bool ShouldDeferGlimraRaceOnMainMenu();
    static bool ShouldDeferGlimraJourneyOnMainMenu();
    static bool ShouldDeferGlimraRushOnMainMenu();
    static bool HasActiveGlimraRushPopupBlocker();
    static bool ShouldDeferDailyBonusOnMainMenu();
    static bool ShouldDeferTokenGainFlyAnimationsOnMainMenu();
    // Why nothing may open now, such as "PassCanvas(active)"; empty: it may. The first also yields to a daily bonus
    // that is due.
    static std::string TryGetPresentationBlockReasonForLiveOps(const OfferPopupConfig* config);
    static std::string TryGetActivePresentationBlockReasonForLiveOps(const OfferPopupConfig* config);
    static const OfferPopupConfig* GetOfferCfg();
    // After a win the next level comes, and locks spring off: the player sees that before a card covers it.
    static bool IsMenuCatchingUp();
    // Called each frame: a movement of the menu itself stands still while something covers it.
    static void HoldWhileCovered(Tween* movement);

    // Shut from the menu's waking until the offers have had their turn; all but the daily bonus wait behind it.
    static void SetAutoOfferMainMenuSequentialGateActive(bool isActive);
    static bool IsAutoOfferMainMenuSequentialGateActive();

    // For short-lived screens that belong to no feature: the component TransientModal does it.
    static void PushTransientModal(std::string_view reason);
    static void PopTransientModal();

    // ---- race and journey have gone from view
    static PerRun<Event<>> OnGlimraRaceMainPanelFullyClosed, OnGlimraJourneyMainPanelFullyClosed;
    static void NotifyGlimraRaceMainPanelFullyClosed();
    static void NotifyGlimraJourneyMainPanelFullyClosed();
    static Routine CoWaitUntilGlimraRacePanelClosed(Component* waiter);  // the journey too, if that follows
    static Routine CoWaitUntilGlimraJourneyPanelClosed(Component* waiter);

private:
    static bool Wants(MenuFeature feature);
    static bool Claims(MenuFeature feature) { return IsShowing(feature) || Wants(feature); }
};
