/*
 * Builds the short minute and badge texts from the Offer table, with the caller's fallback when an
 * entry is blank.
 */
#include "liveops/offers/OfferPopupLocalization.h"
#include "app/startup/language/LocalizationManager.h"
#include "engine/base/Format.h"
#include "engine/base/Text.h"

static std::string Entry(const char* key, std::string_view fallback) {
    const std::string text = LocalizationManager::GetLocalizedString(OfferPopupLocalization::TableName, key, fallback);
    // Trimming happens after the choice, so table text and fallback are treated alike, and the
    // callers' formats alone set the spacing.
    return std::string(Trim(IsBlank(text) ? fallback : text));
}

std::string OfferPopupLocalization::GetMinutesSuffix(std::string_view fallback) {
    return Entry(MinutesSuffixKey, fallback);
}

std::string OfferPopupLocalization::FormatInfiniteLifeMinutes(int minutes, std::string_view fallbackSuffix) {
    // Zero and negative minutes give an empty text, without a lookup.
    return minutes < 1 ? "" : Format("{0}{1}", minutes, GetMinutesSuffix(fallbackSuffix));
}

std::string OfferPopupLocalization::FormatBadgePercentMore(int percent, std::string_view fallbackLabel) {
    return Format("{0} {1}", percent, Entry(PercentMoreKey, fallbackLabel));
}
