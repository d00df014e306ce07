#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>

// What the three packs of Buy All cost one by one. Money is counted in whole millionths: as doubles,
// 0.99 + 1.99 + 2.99 is more than 5.97, and a saving would show where there is none.
struct OfferPopupComparisonPrice {
    struct Price {
        int64_t micros = 0;
        std::string currencyCode;
    };
    static std::optional<Price> FromStore(double price, const std::string& currencyCode);  // none: unusable
    // True when all are of one currency and the tiers together cost more than the master.
    static bool TryCalculate(const std::array<Price, 3>& tiers, const Price& master, int64_t& totalMicros);
    static std::string Format(int64_t micros, const std::string& currencyCode);  // "$9.97"; an unknown one "ABC 9.97"
};
