#pragma once
#include <string>

// Minutes and badges of offers and shop cards, in the player's language.
struct OfferPopupLocalization {
    static constexpr const char* TableName = "Offer";
    static constexpr const char* MinutesSuffixKey = "MinutesSuffix";
    static constexpr const char* PercentMoreKey = "% More";

    static std::string GetMinutesSuffix(std::string_view fallback);
    // "30m"; empty for none.
    static std::string FormatInfiniteLifeMinutes(int minutes, std::string_view fallbackSuffix);
    static std::string FormatBadgePercentMore(int percent, std::string_view fallbackLabel);  // "275 % More"
};
