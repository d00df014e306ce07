#pragma once
#include "engine/base/DateTime.h"

// Countdown texts of events: "2d 7h", "59m 59s", in the player's language. What has run out is the end text.
struct FormatterUtility {
    static std::string ToTimer(int seconds, const std::string& endText);
};

// Countdown texts of offers: the same two units, but what has run out stays at "0m 0s".
struct TimeFormatter {
    static std::string FormatDynamicTime(TimeSpan time, std::string_view dayUnit = "d", std::string_view hourUnit = "h",
        std::string_view minuteUnit = "m", std::string_view secondUnit = "s");
    static std::string FormatDynamicTime(double totalSeconds);
    static std::string FormatDynamicTime(int totalSeconds) { return FormatDynamicTime(double(totalSeconds)); }
    // The table has the units.
    static std::string FormatDynamicTimeLocalized(TimeSpan time, std::string_view tableName);
    static std::string FormatDynamicTimeLocalized(int totalSeconds, std::string_view tableName) {
        return FormatDynamicTimeLocalized(TimeSpan::FromSeconds(totalSeconds), tableName);
    }
};
