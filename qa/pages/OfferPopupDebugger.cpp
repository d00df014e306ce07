/*
 * Registers a debugger page that shows the offer scheduler's reports beside the offer clock, and
 * lets a tester push that clock forward or reset it. The labels are handed functions instead of
 * finished text, so Build does not freeze their values. The buttons change the same OfferPopupTime
 * that the clock labels read.
 */
#include "engine/base/DateTime.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/offers/OfferPopupScheduler.h"
#include "qa/pages/GamePage.h"

namespace {
// Why an offer popped up or didn't, and the clock that offers and all events go by.
class OfferPopupDebugger : public GamePage {
public:
    OfferPopupDebugger() : GamePage("Offer Popups", 102, "offer_popups") {}

private:
    void Build() override {
        FollowClock();
        screen->OpenFoldout("Offer trigger state", true);
        screen->Label("Win/Lose attempts and per-offer limits", &OfferPopupScheduler::GetTriggerDiagnostics);
        screen->Label("Decision history", &OfferPopupScheduler::GetDecisionReport);
        screen->CopyToClipboard("Copy offer decision report", "Tap to copy", &OfferPopupScheduler::GetDecisionReport);

        screen->OpenFoldout("Offer time (UTC)", true);
        screen->Label("Effective UTC now", [] { return OfferPopupTime::UtcNow().ToText("yyyy-MM-dd HH:mm:ss"); });
        screen->Label(
            "Debug offset (seconds)", [] { return std::to_string(OfferPopupTime::DebugOffsetSecondsTotal()); });
        screen->Label("HTTP date sync offset active", [] { return Format("{0}", OfferPopupTime::HasServerOffset()); });
        screen->Label("LiveOps lifecycle QA", []() -> std::string {
            return OfferPopupTime::CanUseLiveOpsQaTime() ? "Enabled; season closure can change saved progress"
                                                         : "Debugger must be enabled";
        });
        // Closed first, so that the clock buttons land outside the foldout.
        screen->CloseFoldout();
        AddClockButtons();
    }

    void AddClockButtons() {
        // The unit is minutes: Day is 24 * 60 = 1440, so "+7 Days" passes 10080, while the offset
        // label counts in seconds.
        constexpr int Hour = 60, Day = 24 * Hour;
        constexpr std::pair<const char*, int> skips[] = {{"+1 Day", Day}, {"+7 Days", 7 * Day}, {"+1 Hour", Hour},
            {"+6 Hours", 6 * Hour}, {"+1 min", 1}, {"+15 min", 15}, {"+30 min", 30}};
        // The minutes are copied into the callback, because skip is gone by the time a button is
        // pressed.
        for (const auto& skip : skips)
            screen->Button(skip.first, [minutes = skip.second] { OfferPopupTime::DebugSkipMinutes(minutes); });
        MinutesInput(&OfferPopupTime::DebugSkipMinutes);
        screen->Button("Reset offer time offset", &OfferPopupTime::DebugResetTimeOffset);
    }
};

DebuggerPage<OfferPopupDebugger> page;
}
