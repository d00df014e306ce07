#pragma once
#include "engine/base/DateTime.h"

namespace CollectionBar {

struct CollectionBarConfig;

// The calendar of the runs, in UTC: windows of one length that tile all time, or one from Monday and one from Saturday.
class CollectionBarScheduler {
public:
    enum class EventKind : int32_t { None, Weekday, Weekend };
    struct CycleWindow {
        bool isActive = false;
        EventKind kind = EventKind::None;
        std::string eventType, runId;
        int64_t startUnix = 0, endUnix = 0;  // the end belongs to the next one
    };

    static CycleWindow ResolveCycle(const DateTime& utcNow, const CollectionBarConfig* config);
    static DateTime StartOfWeekMonday(const DateTime& dateUtc);
    static CycleWindow BuildWindow(
        EventKind kind, std::string eventType, const DateTime& startUtc, const DateTime& endUtc);
    static CycleWindow InactiveWindow() { return {}; }
};
using CycleWindow = CollectionBarScheduler::CycleWindow;

}
