#include "liveops/collection_bar/CollectionBarScheduler.h"
#include "liveops/collection_bar/CollectionBarConfig.h"
#include <algorithm>

namespace CollectionBar {

CycleWindow CollectionBarScheduler::ResolveCycle(const DateTime& utcNow, const CollectionBarConfig* config) {
    if (config && config->fixedDurationEnabled) {
        if (config->fixedDurationDays < 1) return InactiveWindow();
        constexpr int mostDays = 1'000'000;  // so that the end is still a date
        const int days = std::min(config->fixedDurationDays, mostDays);
        const DateTime start = utcNow.Date().AddDays(-double(utcNow.Ticks() / TimeSpan::TicksPerDay % days));
        return BuildWindow(EventKind::None, "fixed", start, start.AddDays(days));
    }

    const DateTime monday = StartOfWeekMonday(utcNow), saturday = monday.AddDays(5);
    const DateTime weekdayEnd = monday.AddDays(config ? std::clamp(config->weekdayDurationDays, 1, 7) : 3);
    // On Monday the next week's windows hold, whatever the length; the player must not be told a later end.
    const DateTime weekendEnd = saturday.AddDays(config ? std::clamp(config->weekendDurationDays, 1, 2) : 2);
    if ((!config || config->weekdayEventEnabled) && utcNow < weekdayEnd)
        return BuildWindow(EventKind::Weekday, "weekday", monday, weekdayEnd);
    if ((!config || config->weekendEventEnabled) && utcNow >= saturday && utcNow < weekendEnd)
        return BuildWindow(EventKind::Weekend, "weekend", saturday, weekendEnd);
    return InactiveWindow();
}

DateTime CollectionBarScheduler::StartOfWeekMonday(const DateTime& dateUtc) {
    return dateUtc.Date().AddDays(-((int(dateUtc.DayOfWeek()) + 6) % 7));
}

CycleWindow CollectionBarScheduler::BuildWindow(
    EventKind kind, std::string eventType, const DateTime& startUtc, const DateTime& endUtc) {
    return {true, kind, std::move(eventType), "Run-" + startUtc.ToText("yyyyMMdd"), startUtc.UnixSeconds(),
        endUtc.UnixSeconds()};
}

}
