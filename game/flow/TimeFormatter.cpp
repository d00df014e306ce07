/*
 * Turns a remaining time into its two largest neighbouring units: days and hours, hours and
 * minutes, or minutes and seconds. The other overloads and ToTimer all end in the TimeSpan version
 * and differ in where the unit texts come from and in how they treat time that has run out.
 */
#include "game/flow/TimeFormatter.h"
#include "app/startup/language/LocalizationManager.h"
#include "engine/base/Format.h"
#include <algorithm>
#include <cmath>

std::string FormatterUtility::ToTimer(int seconds, const std::string& endText) {
    // Zero isn't over yet: it gives zero minutes and zero seconds, and the end text appears from
    // -1 on.
    if (seconds < 0) return endText;
    const auto unit = [](const char* key, const char* letter) {
        return LocalizationManager::GetLocalizedStringNow("GlimraRace", key, letter);
    };
    return TimeFormatter::FormatDynamicTime(
        TimeSpan::FromSeconds(seconds), unit("Day", "d"), unit("Hour", "h"), unit("Minute", "m"), unit("Second", "s"));
}

std::string TimeFormatter::FormatDynamicTime(TimeSpan time, std::string_view dayUnit, std::string_view hourUnit,
    std::string_view minuteUnit, std::string_view secondUnit) {
    const auto text = [](int first, std::string_view firstUnit, std::string_view firstLetter, int second,
                          std::string_view secondUnit, std::string_view secondLetter) {
        // An empty unit text is replaced by its English letter, so a number never stands without a
        // unit.
        return Format("{0}{1} {2}{3}", first, firstUnit.empty() ? firstLetter : firstUnit, second,
            secondUnit.empty() ? secondLetter : secondUnit);
    };
    // A negative span would otherwise fall through to the last line and show negative numbers.
    time = std::max(time, TimeSpan());
    // The smaller rest is cut off, not rounded: 1 day, 1 hour and 59 minutes gives "1d 1h".
    if (time.Days() >= 1) return text(time.Days(), dayUnit, "d", time.Hours(), hourUnit, "h");
    if (time.Hours() >= 1) return text(time.Hours(), hourUnit, "h", time.Minutes(), minuteUnit, "m");
    return text(time.Minutes(), minuteUnit, "m", time.Seconds(), secondUnit, "s");
}

std::string TimeFormatter::FormatDynamicTime(double totalSeconds) {
    // NaN needs the finite check, since its comparison with 0 is false.
    if (!std::isfinite(totalSeconds) || totalSeconds <= 0) return FormatDynamicTime(TimeSpan());
    // Rounded to milliseconds first, so 59.9996 seconds becomes 60000 ms and shows "1m 0s", while
    // 59.9 still shows "0m 59s".
    return FormatDynamicTime(TimeSpan::FromMilliseconds(std::round(totalSeconds * 1000)));
}

std::string TimeFormatter::FormatDynamicTimeLocalized(TimeSpan time, std::string_view tableName) {
    const auto unit = [&](const char* key, const char* letter) {
        return LocalizationManager::GetLocalizedStringNow(tableName, key, letter);
    };
    return FormatDynamicTime(
        time, unit("d (Day)", "d"), unit("h (Hour)", "h"), unit("m (Minute)", "m"), unit("s (Second)", "s"));
}
