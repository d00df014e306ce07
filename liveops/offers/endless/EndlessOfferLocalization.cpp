#include "liveops/offers/endless/EndlessOfferLocalization.h"
#include "app/startup/language/LocalizationManager.h"
#include "game/flow/TimeFormatter.h"

std::string EndlessOfferLocalization::Get(std::string_view key, std::string_view fallback) {
    return LocalizationManager::GetLocalizedStringNow(TableName, key, fallback.empty() ? key : fallback);
}

std::string EndlessOfferLocalization::FormatRemainingSeconds(int64_t seconds) {
    if (seconds < 1) return "--";
    return TimeFormatter::FormatDynamicTime(TimeSpan::FromSeconds(double(seconds)), Get(DayUnitKey, "d"),
        Get(HourUnitKey, "h"), Get(MinuteUnitKey, "m"), Get(SecondUnitKey, "s"));
}

std::string EndlessOfferLocalization::FormatInfiniteLifeMinutes(int minutes) {
    return minutes < 1 ? "" : std::to_string(minutes) + Get(MinuteUnitKey, "m");
}
