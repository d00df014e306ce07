/*
 * Answers whether something may open on the main menu by asking the registered features at the
 * moment of the call. What it keeps itself is small: a slot for each feature, a stack of modal
 * reasons and the gate of the offers. The questions build on each other: first the state of the
 * menu itself, then who shows or wishes to, and from these the rules about who must wait. A
 * feature has to be registered before it counts.
 */
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "app/menu/LevelLadder.h"
#include "app/menu/MainMenu.h"
#include "app/menu/ScrollSnapRect.h"
#include "app/startup/InitializeManager.h"
#include "engine/async/Routine.h"
#include "engine/tween/Tween.h"
#include "liveops/foundation/ui/EventButton.h"
#include "liveops/offers/OfferPopupConfig.h"
#include <algorithm>

namespace {

struct State {
    Ref<IMainMenuFeature> features[MenuFeatureCount];
    std::vector<std::string> s_transientModalReasons;
    bool s_autoOfferMainMenuSequentialGateActive = false;
};
PerRun<State> state;

// Those that keep everything else from opening while they are up, in the order in which they are asked.
struct Blocker {
    MenuFeature feature;
    const char* reason;
};
// The first one showing gives the reason: with offers and pass both up it is "OfferCanvas(panel
// active)". A feature left out of this list would give no block reason and wouldn't hold the
// menu's movements in HoldWhileCovered.
constexpr Blocker blockers[] = {{MenuFeature::Offers, "OfferCanvas(panel active)"},
    {MenuFeature::DailyBonus, "DailyBonus(active)"}, {MenuFeature::Pass, "PassCanvas(active)"},
    {MenuFeature::Race, "GlimraRace(active)"}, {MenuFeature::Journey, "GlimraJourney(active)"},
    {MenuFeature::Rush, "GlimraRush(active)"}, {MenuFeature::CollectionBar, "CollectionBar(active)"},
    {MenuFeature::Missions, "WeeklyMissions(active)"}, {MenuFeature::WeeklyObjectives, "WeeklyObjectives(active)"}};

// The player is on the way into a level, in the shop or the settings, or looks at something that belongs to no feature.
std::string ReasonOfTheMenu() {
    // Modals are looked at before MainMenu and ScrollSnapRect, so they block even when neither
    // exists. A missing ScrollSnapRect counts as being at home.
    if (!state->s_transientModalReasons.empty()) return "TransientModal:" + state->s_transientModalReasons.back();
    if (MainMenu::instance && MainMenu::instance->IsPlayTransitionInProgress()) return "Play(transition)";
    return ScrollSnapRect::instance && !ScrollSnapRect::instance->IsAtHome() ? "Page(another)" : "";
}

bool HasTokenGain(MenuFeature feature) {
    const IMainMenuFeature* found = MainMenuPopupCollision::Find(feature);
    return found && found->HasTokenGainToShow();
}

}

PerRun<Event<>> MainMenuPopupCollision::OnGlimraRaceMainPanelFullyClosed;
PerRun<Event<>> MainMenuPopupCollision::OnGlimraJourneyMainPanelFullyClosed;

void MainMenuPopupCollision::Register(IMainMenuFeature* feature) { state->features[int(feature->Feature())] = feature; }
IMainMenuFeature* MainMenuPopupCollision::Find(MenuFeature feature) { return state->features[int(feature)]; }

bool MainMenuPopupCollision::IsShowing(MenuFeature feature) {
    const IMainMenuFeature* found = Find(feature);
    return found && found->IsShowingOnMainMenu();
}
bool MainMenuPopupCollision::IsAnotherShowing(MenuFeature than) {
    if (!ReasonOfTheMenu().empty()) return true;
    for (int i = 0; i < MenuFeatureCount; i++)
        if (MenuFeature(i) != than && IsShowing(MenuFeature(i))) return true;
    return false;
}
bool MainMenuPopupCollision::Wants(MenuFeature feature) {
    const IMainMenuFeature* found = Find(feature);
    return found && found->WantsToOpenOnMainMenu();
}

bool MainMenuPopupCollision::IsOfferMainMenuAutoGateOrOpenOfferCanvas() {
    return IsAutoOfferMainMenuSequentialGateActive() || IsShowing(MenuFeature::Offers);
}
bool MainMenuPopupCollision::IsCollectionBarMainMenuUiBusy() {
    return Claims(MenuFeature::CollectionBar) || HasTokenGain(MenuFeature::CollectionBar);
}
bool MainMenuPopupCollision::DoesCollectionBarWantToOpen() {
    return Wants(MenuFeature::CollectionBar) || HasTokenGain(MenuFeature::CollectionBar);
}

// ---- who must wait

bool MainMenuPopupCollision::ShouldDeferBattlePassAndOtherMainMenuPopups() {
    return IsOfferMainMenuAutoGateOrOpenOfferCanvas() || HasDailyBonusMainMenuPriority();
}

// The tournament holds the race up only once it is showing. It waits for the race's mere wish
// itself, so if its own wish counted here, both would wait for each other. The pass counts only if
// the offer configuration is there and says so.
bool MainMenuPopupCollision::ShouldDeferGlimraRaceOnMainMenu() {
    const OfferPopupConfig* config = GetOfferCfg();
    return ShouldDeferBattlePassAndOtherMainMenuPopups() || IsShowing(MenuFeature::Rush) ||
           (config && config->blockWhenPassCanvasVisible && Claims(MenuFeature::Pass));
}

bool MainMenuPopupCollision::ShouldDeferGlimraJourneyOnMainMenu() {
    return ShouldDeferBattlePassAndOtherMainMenuPopups() || Claims(MenuFeature::Pass) || Claims(MenuFeature::Race);
}

// The tournament also looks at the menu before its turn in the start sequence, when the missions may be up.
bool MainMenuPopupCollision::ShouldDeferGlimraRushOnMainMenu() {
    return ShouldDeferBattlePassAndOtherMainMenuPopups() || Claims(MenuFeature::CollectionBar) ||
           Claims(MenuFeature::Pass) || Claims(MenuFeature::Race) || Claims(MenuFeature::Journey) ||
           IsShowing(MenuFeature::Missions) || IsShowing(MenuFeature::WeeklyObjectives);
}

// Unlike ShouldDeferGlimraRushOnMainMenu this counts pass, race and journey only while they show.
// A race that wishes to open but isn't up makes that one true and leaves this one false, if
// nothing else is in the way.
bool MainMenuPopupCollision::HasActiveGlimraRushPopupBlocker() {
    return ShouldDeferBattlePassAndOtherMainMenuPopups() || Claims(MenuFeature::CollectionBar) ||
           IsShowing(MenuFeature::Pass) || IsShowing(MenuFeature::Race) || IsShowing(MenuFeature::Journey) ||
           IsShowing(MenuFeature::Missions) || IsShowing(MenuFeature::WeeklyObjectives);
}

// Asks the variant that leaves a due bonus out; with the other one the bonus would be held up by
// its own wish. Once its panel is up this is true as well, since it is among the blockers.
bool MainMenuPopupCollision::ShouldDeferDailyBonusOnMainMenu() {
    return !TryGetActivePresentationBlockReasonForLiveOps(GetOfferCfg()).empty();
}

bool MainMenuPopupCollision::ShouldDeferTokenGainFlyAnimationsOnMainMenu() {
    return Claims(MenuFeature::Race) || Claims(MenuFeature::Journey);
}

bool MainMenuPopupCollision::IsMenuCatchingUp() {
    const IMainMenuFeature* journey = Find(MenuFeature::Journey);
    // A level result that the journey has yet to present ends the catching up, even while the
    // ladder moves or locks spring off.
    if (journey && journey->HasPendingLevelResultPresentation()) return false;
    const LevelLadder* ladder = MainMenu::instance ? MainMenu::instance->ladder.Get() : nullptr;
    return (ladder && ladder->IsAdvancing()) || EventButton::IsAnySpringingOff();
}

// The bonus comes before all other reasons. When it is due while the pass is open on an uncovered
// menu at home, this gives "DailyBonus(pending)" and the active variant "PassCanvas(active)".
std::string MainMenuPopupCollision::TryGetPresentationBlockReasonForLiveOps(const OfferPopupConfig* config) {
    if (IsShowing(MenuFeature::DailyBonus)) return "DailyBonus(active)";
    if (Wants(MenuFeature::DailyBonus)) return "DailyBonus(pending)";
    if (IsMenuCatchingUp()) return "Menu(catching up)";
    return TryGetActivePresentationBlockReasonForLiveOps(config);
}

std::string MainMenuPopupCollision::TryGetActivePresentationBlockReasonForLiveOps(const OfferPopupConfig*) {
    if (std::string reason = ReasonOfTheMenu(); !reason.empty()) return reason;
    if (InitializeManager::IsMenuStillCovered()) return "Cover(opening)";
    for (const Blocker& blocker : blockers)
        if (IsShowing(blocker.feature)) return blocker.reason;
    return "";
}

const OfferPopupConfig* MainMenuPopupCollision::GetOfferCfg() {
    return InitializeManager::instance ? InitializeManager::instance->offerPopupConfig.get() : nullptr;
}

void MainMenuPopupCollision::HoldWhileCovered(Tween* movement) {
    if (!movement) return;
    const auto isSeen = [](const Blocker& blocker) {
        const IMainMenuFeature* feature = Find(blocker.feature);
        return feature && feature->IsSeenOnMainMenu();
    };
    // Being seen decides here, not IsShowing. A paused movement goes on only at the next call
    // after the view is clear.
    if (ReasonOfTheMenu().empty() && std::ranges::none_of(blockers, isSeen)) movement->Resume();
    else movement->Pause();
}

// Nothing in this class opens the gate by itself: whoever shuts it must call this with false, or
// pass, race, journey and tournament keep being told to wait.
void MainMenuPopupCollision::SetAutoOfferMainMenuSequentialGateActive(bool isActive) {
    state->s_autoOfferMainMenuSequentialGateActive = isActive;
}
bool MainMenuPopupCollision::IsAutoOfferMainMenuSequentialGateActive() {
    return state->s_autoOfferMainMenuSequentialGateActive;
}

// After pushes of "Rate" and of an empty reason the block reads "TransientModal:unnamed", and
// after one pop "TransientModal:Rate".
void MainMenuPopupCollision::PushTransientModal(std::string_view reason) {
    state->s_transientModalReasons.emplace_back(reason.empty() ? "unnamed" : reason);
}
// Takes off the last entry, whoever pushed it, so each push needs exactly one pop. With nothing on
// the stack it does nothing.
void MainMenuPopupCollision::PopTransientModal() {
    if (!state->s_transientModalReasons.empty()) state->s_transientModalReasons.pop_back();
}

// ---- race and journey have gone from view

void MainMenuPopupCollision::NotifyGlimraRaceMainPanelFullyClosed() { OnGlimraRaceMainPanelFullyClosed->Raise(); }
void MainMenuPopupCollision::NotifyGlimraJourneyMainPanelFullyClosed() { OnGlimraJourneyMainPanelFullyClosed->Raise(); }

// A panel counts as shown until its fade is over, so the waits need not listen for its notice.
Routine MainMenuPopupCollision::CoWaitUntilGlimraRacePanelClosed(Component*) {
    // If neither race nor journey claims the menu, the caller goes on without losing a frame. A
    // wish counts as a claim, so the wait runs on through the gap between a race that has closed
    // and a journey that still wants to open. It has no time limit of its own.
    if (!ShouldDeferTokenGainFlyAnimationsOnMainMenu()) co_return;
    while (ShouldDeferTokenGainFlyAnimationsOnMainMenu()) co_await NextFrame();
    co_await NextFrame();
}

Routine MainMenuPopupCollision::CoWaitUntilGlimraJourneyPanelClosed(Component*) {
    // Looks at the journey alone, so a race that is up doesn't hold this one.
    if (!Claims(MenuFeature::Journey)) co_return;
    while (Claims(MenuFeature::Journey)) co_await NextFrame();
    co_await NextFrame();
}
