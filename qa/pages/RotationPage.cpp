/*
 * Adds the controls for two separate clocks to a page. The preview buttons shift the presentation
 * offset through the schedule manager, while the lifecycle section moves the offer clock that live
 * events share.
 */
#include "qa/pages/RotationPage.h"
#include "engine/base/Text.h"
#include "liveops/foundation/LiveOpsScheduleManager.h"
#include "liveops/foundation/OfferPopupTime.h"

using Schedule = LiveOpsScheduleManager;

void RotationPage::AddPreviewButtons() {
    // These steps are in seconds: 900 is 15 * 60. The input of the lifecycle section takes
    // minutes, so the two must not be mixed.
    constexpr std::pair<const char*, int> steps[] = {{"+15 minutes", 900}, {"+1 hour", 3600}, {"+3 hours", 10800},
        {"+6 hours", 21600}, {"+12 hours", 43200}, {"+1 day", 86400}};
    for (const auto& step : steps)
        Action(step.first, [seconds = step.second] { Schedule::TryAdjustJourneyRacePresentationOffset(seconds); });
    Action("<color=red>Reset calendar preview</color>", [] { Schedule::TryResetJourneyRacePresentationOffset(); });
}

void RotationPage::AddLifecycleSection() {
    screen->OpenFoldout("LiveOps Lifecycle QA (changes saved seasons)", true);
    screen->Label("Warning", std::string("Advances the shared QA clock for all LiveOps. Season closure can reset saved "
                                         "progress; resetting the clock does not restore it."));
    Value("Effective UTC", [] { return SortableText(DateTime::FromUnixSeconds(OfferPopupTime::UnixNowSeconds())); });
    Value("QA offset", [] { return Format("{0}s", OfferPopupTime::DebugOffsetSecondsTotal()); });
    MinutesInput(&OfferPopupTime::DebugSkipMinutes);
    Action("Reset shared QA time offset", [] {
        // Asked at the press, not when the page is built; without permission the button leaves the
        // offset as it is.
        if (Schedule::CanUseJourneyRacePresentationQa()) OfferPopupTime::DebugResetTimeOffset();
    });
    screen->CloseFoldout();
}

std::string RotationPage::DaysText(const std::vector<std::string>& days) {
    return days.empty() ? "-" : Join(days, ", ");
}
