/*
 * Turns a value of a parsed event into the type asked for. The typed readers all start from its
 * text, so 5 and "5" take the same path, and the int reader builds on the double reader.
 */
#include "sdk/ads/network/YeltSdkUtils.h"

#include "engine/base/JsonValue.h"
#include "engine/base/Text.h"
#include <charconv>
#include <climits>
#include <cmath>
#include <optional>

namespace Mavrin::YELT::YeltSdkUtils {

// As a bookkeeper might write it: "1,250.5", "3-", "(¤7)".
static std::optional<double> ParseNumber(std::string text) {
    if (const size_t currency = text.find("¤"); currency != text.npos) text.erase(currency, std::size("¤") - 1);
    std::erase(text, ',');
    std::string_view digits = Trim(text);
    const auto takeSign = [&](char sign) {
        if (digits.starts_with(sign)) digits.remove_prefix(1);
        else if (digits.ends_with(sign)) digits.remove_suffix(1);
        else return false;
        return true;
    };
    const bool isInBrackets = digits.starts_with('(') && digits.ends_with(')');
    if (isInBrackets) digits = digits.substr(1, digits.size() - 2);
    // Brackets already mean minus, so no sign is taken inside them: "(-7)" is refused below, while
    // "3-" becomes -3.
    const bool isNegative = isInBrackets || (!takeSign('+') && takeSign('-'));
    digits = Trim(digits);

    double number = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    // Text left over, as in "12px", fails; so do a second minus, as in "--3", and the "inf" and
    // "nan" that from_chars accepts.
    if (error != std::errc() || end != digits.data() + digits.size() || std::signbit(number) || !std::isfinite(number))
        return std::nullopt;
    return isNegative ? -number : number;
}

std::string GetStringFromDictionary(const JsonValue& map, const char* key, const std::string& defaultValue) {
    const JsonValue& value = map[key];
    return value.IsNull() ? defaultValue : value.IsText() ? value.AsText() : value.ToText();
}

bool GetBoolFromDictionary(const JsonValue& map, const char* key, bool defaultValue) {
    const std::string text = GetStringFromDictionary(map, key);
    // With a default of true, anything but "false" counts as true, a missing value included.
    return EqualsIgnoringCase(Trim(text), "true") || (defaultValue && !EqualsIgnoringCase(Trim(text), "false"));
}

double GetDoubleFromDictionary(const JsonValue& map, const char* key, double defaultValue) {
    return ParseNumber(GetStringFromDictionary(map, key)).value_or(defaultValue);
}

int GetIntFromDictionary(const JsonValue& map, const char* key, int defaultValue) {
    const double number = GetDoubleFromDictionary(map, key, defaultValue);
    // 2.5 and 3e9 give the default. The range is checked before the cast, which is undefined for a
    // double outside it.
    return number == std::trunc(number) && number >= INT_MIN && number <= INT_MAX ? int(number) : defaultValue;
}
}
