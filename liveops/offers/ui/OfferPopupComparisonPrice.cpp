#include "liveops/offers/ui/OfferPopupComparisonPrice.h"
#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include "sdk/purchases/Purchases.h"
#include <algorithm>
#include <cmath>

namespace {
using Price = OfferPopupComparisonPrice::Price;
constexpr double LargestPrice = 1e9;            // three of them still fit a sum

bool IsCurrencyCode(const std::string& code) {
    return code.size() == 3 &&
           std::ranges::all_of(ToUpper(code), [](char letter) { return letter >= 'A' && letter <= 'Z'; });
}

std::string Grouped(int64_t whole, std::string_view separator) {
    std::string digits = std::to_string(whole);
    for (int at = int(digits.size()) - 3; at > 0; at -= 3) digits.insert(size_t(at), separator);
    return digits;
}
}

std::optional<Price> OfferPopupComparisonPrice::FromStore(const LocalizedPriceInfo& info) {
    if (!(info.price > 0 && info.price < LargestPrice) || IsBlank(info.isoCurrencyCode)) return std::nullopt;
    const int64_t micros = std::llround(info.price * 1e6);
    return micros > 0 ? std::optional(Price{micros, info.isoCurrencyCode, info.formattedPrice}) : std::nullopt;
}

bool OfferPopupComparisonPrice::TryCalculate(
    const std::array<Price, 3>& tiers, const Price& master, int64_t& totalMicros) {
    totalMicros = 0;
    const auto isComparable = [&](const Price& price) {
        return price.micros > 0 && IsCurrencyCode(price.currencyCode) &&
               EqualsIgnoringCase(price.currencyCode, master.currencyCode);
    };
    if (!isComparable(master) || !std::ranges::all_of(tiers, isComparable)) return false;
    for (const Price& tier : tiers) totalMicros += tier.micros;
    return totalMicros > master.micros;
}

std::string OfferPopupComparisonPrice::Format(int64_t micros, const Price& like) {
    // "1.234,50 zł" is the digits 1, 234 and 50, and what stands before, between and behind them.
    std::vector<std::string> digits, others(1);
    for (const char letter : like.written) {
        const bool isDigit = letter >= '0' && letter <= '9';
        if (isDigit && digits.size() < others.size()) digits.emplace_back();
        if (!isDigit && digits.size() == others.size()) others.emplace_back();
        (isDigit ? digits : others).back() += letter;
    }
    others.resize(digits.size() + 1);

    int64_t number = 0;
    TryParseInt(Join(digits, ""), number);
    const double decimals = std::round(std::log10(double(number) * 1e6 / double(like.micros)));
    if (!(decimals >= 0 && decimals <= 3) || (decimals > 0 && digits.size() < 2))
        return ::Format("{0} {1:F2}", ToUpper(like.currencyCode), double(micros) / 1e6);

    const int64_t parts = std::lround(std::pow(10, decimals)), sum = (micros * parts + 500'000) / 1'000'000;
    const bool isGrouped = digits.size() > (decimals > 0 ? 2 : 1);
    std::string text = others.front() + Grouped(sum / parts, isGrouped ? others[1] : "");
    if (decimals > 0) text += others[digits.size() - 1] + std::to_string(parts + sum % parts).substr(1);
    return text + others.back();
}
