#pragma once
#include "engine/base/DateTime.h"

enum class LegacyPickStrategy : int32_t { ClosestToReference, EarliestPast };

// Which reading of an ambiguous date is the likely one; spans are measured from now.
struct DateTimeLoadHints {
    LegacyPickStrategy PickStrategy = LegacyPickStrategy::ClosestToReference;
    TimeSpan MaxFutureSkew, MaxPastSkew;
    bool UseUtcReference = false;

    static const DateTimeLoadHints Default, LifeRegenTimer, InstallUtc;
};

// Moments as they stand in the preferences: ISO texts and Unix seconds. Old games wrote "05/06/2024 10:00:00" in
// the device's own way, which may mean May or June: of all readings the likeliest wins.
class PersistentDateTimeUtility {
public:
    static std::string FormatLocal(DateTime time) { return time.ToText(); }
    static std::string FormatUtc(DateTime utc) { return utc.As(DateKind::Utc).ToText(); }
    static std::string FormatUnixSeconds(int64_t seconds) { return std::to_string(seconds); }

    // False for a text that is no date. A legacy one may be written again in the present form.
    static bool TryLoadLocal(std::string_view text, DateTime& result, bool& wasLegacyFormat,
        const DateTimeLoadHints& hints = DateTimeLoadHints::LifeRegenTimer);
    static bool TryLoadUtc(std::string_view text, DateTime& result, bool& wasLegacyFormat,
        const DateTimeLoadHints& hints = DateTimeLoadHints::InstallUtc);
    static bool TryLoadUnixSeconds(std::string_view text, int64_t& seconds);    // 0 when it fails
};
