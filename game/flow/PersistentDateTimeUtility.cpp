/*
 * Turns stored texts back into moments. Local and UTC loading share one path: an ISO text is taken
 * as it is, and anything else is read in the ways of many regions, which gives a list of different
 * candidates. The hints then choose one of them by its distance from now or by its age. The caller
 * learns through a flag that the text was an old one. Unix seconds go their own way, as a number
 * kept within bounds.
 */
#include "game/flow/PersistentDateTimeUtility.h"

#include "engine/base/Text.h"
#include "engine/platform/Device.h"
#include <algorithm>
#include <vector>

using enum LegacyPickStrategy;

static constexpr TimeSpan Days(int64_t days) { return TimeSpan(days * TimeSpan::TicksPerDay); }
constinit const DateTimeLoadHints DateTimeLoadHints::Default{ClosestToReference, Days(7), Days(365), false};
// A timer lies at most a few hours ahead, so a reading beyond four hours is unlikely; an
// installation, below, can't lie ahead at all.
constinit const DateTimeLoadHints DateTimeLoadHints::LifeRegenTimer{
    ClosestToReference, TimeSpan(4 * TimeSpan::TicksPerHour), Days(90), false};
constinit const DateTimeLoadHints DateTimeLoadHints::InstallUtc{EarliestPast, TimeSpan(), Days(7300), true};

static const char* const LegacyParseCultures[] = {"en-US", "tr-TR", "en-GB", "de-DE", "fr-FR", "es-ES", "pt-BR",
    "ru-RU", "ja-JP", "ko-KR", "hi-IN", "ar-SA", "it-IT", "pl-PL", "nl-NL", "id-ID", "vi-VN", "th-TH"};

// A moment without a zone counts as UTC, unshifted.
static DateTime NormalizeToUtc(DateTime time) {
    return time.Kind() == DateKind::Local ? time.ToUtc() : time.As(DateKind::Utc);
}

static void TryAddLegacyCandidate(std::vector<DateTime>& candidates, std::optional<DateTime> reading, bool isUtc) {
    if (!reading) return;
    if (isUtc) reading = NormalizeToUtc(*reading);
    if (std::find(candidates.begin(), candidates.end(), *reading) == candidates.end()) candidates.push_back(*reading);
}

static bool TryPickBestLegacyCandidate(
    std::vector<DateTime> readings, DateTime& result, const DateTimeLoadHints& hints) {
    if (readings.empty()) return false;
    const DateTime now = hints.UseUtcReference ? DateTime::UtcNow() : DateTime::Now();
    const auto isPlausible = [&](DateTime time) {
        return time - now <= hints.MaxFutureSkew && now - time <= hints.MaxPastSkew;
    };
    // Unlikely readings go only if a likely one remains. Otherwise all stay and the best of them
    // is taken, so the list is never empty below.
    if (std::any_of(readings.begin(), readings.end(), isPlausible))
        std::erase_if(readings, [&](DateTime time) { return !isPlausible(time); });
    const auto distance = [&](DateTime time) { return std::abs((time - now).Ticks()); };
    // On 10 June 2024, "05/06/2024" may be 6 May or 5 June: the closest is 5 June, the earliest 6
    // May. Of two equally close ones the first in the list wins, which is why the device's region
    // is read first.
    result = *std::min_element(readings.begin(), readings.end(),
        [&](DateTime a, DateTime b) { return hints.PickStrategy == EarliestPast ? a < b : distance(a) < distance(b); });
    return true;
}

static bool TryParseLegacyAcrossCultures(
    std::string_view text, DateTime& result, const DateTimeLoadHints& hints, bool isUtc) {
    std::vector<DateTime> candidates;
    const std::string language = Device::Language();        // the device's own way first
    for (const char* region : LegacyParseCultures)
        if (std::string_view(region).starts_with(language))
            TryAddLegacyCandidate(candidates, DateTime::TryParseRegional(text, region), isUtc);
    TryAddLegacyCandidate(candidates, DateTime::TryParse(text), isUtc);
    for (const char* region : LegacyParseCultures)
        TryAddLegacyCandidate(candidates, DateTime::TryParseRegional(text, region), isUtc);
    return TryPickBestLegacyCandidate(std::move(candidates), result, hints);
}

static bool TryLoad(
    std::string_view text, DateTime& result, bool& wasLegacyFormat, const DateTimeLoadHints& hints, bool isUtc) {
    result = DateTime();
    wasLegacyFormat = false;
    if (text.empty()) return false;
    if (const auto iso = DateTime::TryParseIso(text)) {
        result = isUtc ? NormalizeToUtc(*iso) : *iso;
        return true;
    }
    // One value for both: a text that isn't ISO has loaded exactly when a legacy reading was
    // found.
    return wasLegacyFormat = TryParseLegacyAcrossCultures(text, result, hints, isUtc);
}

bool PersistentDateTimeUtility::TryLoadLocal(
    std::string_view text, DateTime& result, bool& wasLegacyFormat, const DateTimeLoadHints& hints) {
    return TryLoad(text, result, wasLegacyFormat, hints, false);
}
bool PersistentDateTimeUtility::TryLoadUtc(
    std::string_view text, DateTime& result, bool& wasLegacyFormat, const DateTimeLoadHints& hints) {
    return TryLoad(text, result, wasLegacyFormat, hints, true);
}

bool PersistentDateTimeUtility::TryLoadUnixSeconds(std::string_view text, int64_t& seconds) {
    seconds = 0;
    const bool isNumber = TryParseInt(text, seconds);
    constexpr int64_t farthest = INT64_MAX / 4;         // so that whoever takes the time from it gets no overflow
    seconds = std::clamp(seconds, -farthest, farthest);
    return isNumber;
}
