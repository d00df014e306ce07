#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>

struct LocalizedPriceInfo;

// What the three packs of Buy All cost one by one. Money is counted in whole millionths: as doubles,
// 0.99 + 1.99 + 2.99 is more than 5.97, and a saving would show where there is none.
struct OfferPopupComparisonPrice {
    struct Price {
        int64_t micros = 0;
        std::string currencyCode, written;      // by the store, in the way of the player's country
    };
    static std::optional<Price> FromStore(const LocalizedPriceInfo& info);  // none: unusable
    // True when all are of one currency and the tiers together cost more than the master.
    static bool TryCalculate(const std::array<Price, 3>& tiers, const Price& master, int64_t& totalMicros);
    // Written like the other price: "$9.97", "9,97 €", "₩12,300"; where that tells nothing, "ABC 9.97".
    static std::string Format(int64_t micros, const Price& like);
};
