/*
 * Shows the button while today's card can be picked and opens the cards, once by itself and
 * otherwise on a tap. CountDown calls RefreshWidgetState each second; that sets the look and,
 * while an automatic opening is pending, starts Present, which repeats TryOpen until the pending
 * flag falls. All of them judge by TodaysOffer, so look and behaviour agree.
 */
#include "liveops/foundation/daily_bonus/DailyBonusButton.h"
#include "app/menu/MainMenu.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "game/flow/TimeFormatter.h"
#include "liveops/foundation/LiveOpsScheduleManager.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/foundation/daily_bonus/DailyBonusConfig.h"
#include "liveops/foundation/daily_bonus/DailyBonusMainPanel.h"
#include "liveops/foundation/ui/EventButton.h"

TYPE_TABLE(DailyBonusButton, Component, FIELD(panel), FIELD(presentationRetryDelay), METHOD(OnClicked));

namespace {

enum class Offer { None, WaitsForTheClock, Ready };

// The config is judged before the clock, so a player who can't have the bonus gets None at once
// and nothing waits for the time on their behalf.
Offer TodaysOffer() {
    const DailyBonusConfig* config = DailyBonusConfig::InUse();
    if (!config || !config->isEnabled || !config->HasBoxes() || config->IsLockedByLevel()) return Offer::None;
    if (int64_t now; !OfferPopupTime::TryGetTrustedUnixNowSeconds(now)) return Offer::WaitsForTheClock;
    return DailyBonusConfig::IsTodayPrizeTaken() ? Offer::None : Offer::Ready;
}

}

void DailyBonusButton::OnStart() {
    if (!panel) LogError("Daily bonus panel is not assigned in MainMenu!");
    OfferPopupTime::OnServerTimeResynced->Add(this, &DailyBonusButton::RefreshWidgetState);
    // The loop from OnEnable may refresh before this point; until the flag is set, such a refresh
    // starts no automatic opening.
    initialized = true;
    RefreshWidgetState();
}

// The start sequence waits for this without a limit, so it is never true of a button that can't open the cards.
bool DailyBonusButton::HasPendingAutomaticPresentation() const {
    return pendingAutomaticPresentation && IsActiveAndEnabled() && panel && TodaysOffer() == Offer::Ready;
}

void DailyBonusButton::RefreshWidgetState() {
    const Offer offer = TodaysOffer();
    const Ref look = EventButton::Of(this);
    look->SetPresentation(offer == Offer::Ready);
    // This is final for the visit: if a new card comes at midnight, the button returns but the
    // cards don't open by themselves.
    if (offer == Offer::None) pendingAutomaticPresentation = false;
    if (offer != Offer::Ready) return;
    // Seconds left until midnight UTC: at 23:00 the remainder is 82800, which leaves 3600.
    look->ShowTimer(FormatterUtility::ToTimer(int(86400 - OfferPopupTime::OfferUnixNowSeconds() % 86400), ""));
    look->SetBadge(1);
    if (initialized && pendingAutomaticPresentation && !pendingPresentationRoutine)
        pendingPresentationRoutine = Present();
}

// It also brings the button back at midnight.
Routine DailyBonusButton::CountDown() {
    for (;;) {
        RefreshWidgetState();
        co_await UnscaledSeconds(1);
    }
}

Routine DailyBonusButton::Present() {
    co_await NextFrame();
    while (pendingAutomaticPresentation && !TryOpen(PuzzleAnalytics::ImpressionTrigger::Automatic))
        co_await UnscaledSeconds(presentationRetryDelay);
}

bool DailyBonusButton::TryOpen(PuzzleAnalytics::ImpressionTrigger trigger) {
    const MainMenu* menu = MainMenu::instance;
    const Offer offer = TodaysOffer();
    if (!initialized || !IsActiveAndEnabled() || !panel || !menu || offer == Offer::WaitsForTheClock) return false;
    const bool isDue = offer == Offer::Ready && !panel->IsOpen();
    if (isDue && MainMenuPopupCollision::ShouldDeferDailyBonusOnMainMenu()) return false;
    // Reached also when there is nothing to open or the panel is open already, which ends the loop
    // in Present.
    pendingAutomaticPresentation = false;
    if (isDue) panel->Open(trigger);
    return isDue;
}

void DailyBonusButton::OnClicked() {
    if (!LiveOpsScheduleManager::IsJourneyRacePresentationSimulationActive())
        TryOpen(PuzzleAnalytics::ImpressionTrigger::Manual);
}
