#include "engine/base/Format.h"

#include "engine/base/DateTime.h"
#include "engine/base/Exceptions.h"
#include <algorithm>
#include <charconv>
#include <cmath>

template <class Number> static std::string ShortestText(Number value) {
    if (std::isnan(value)) return "NaN";
    if (std::isinf(value)) return value < 0 ? "-Infinity" : "Infinity";
    const Number size = std::abs(value);
    const bool isOrdinary = size == 0 || (size >= Number(1e-7) && size < Number(1e16));
    char text[64];
    const auto end = std::to_chars(
        text, text + sizeof text, value, isOrdinary ? std::chars_format::fixed : std::chars_format::scientific);
    return std::string(text, end.ptr);
}
std::string NumberText(double value) { return ShortestText(value); }
std::string NumberText(float value) { return ShortestText(value); }

namespace {
// The digits of a number around its point, cut to some decimals; halves go away from zero.
struct Digits {
    bool isNegative = false;
    std::string whole, fraction;

    Digits(const FormatArgument& value, int decimals) {
        if (value.kind != FormatArgument::Kind::Number) {
            isNegative = value.kind == FormatArgument::Kind::Integer && value.integer < 0;
            whole = std::to_string(isNegative ? 0 - uint64_t(value.integer) : uint64_t(value.integer));
            fraction.assign(size_t(decimals), '0');
            return;
        }
        char text[400];  // the largest number has 309 digits; 30 decimals tell a half from less
        const auto end = std::to_chars(text, text + sizeof text, std::abs(value.number), std::chars_format::fixed, 30);
        const std::string_view all(text, size_t(end.ptr - text));
        const size_t point = all.find('.');
        whole = all.substr(0, point);
        fraction = all.substr(point + 1, size_t(decimals));
        if (all[point + 1 + size_t(decimals)] >= '5') Increase();
        isNegative = value.number < 0 && (whole + fraction).find_first_not_of('0') != std::string::npos;
    }

    void Increase() {
        for (std::string* part : {&fraction, &whole})
            for (size_t i = part->size(); i-- > 0;) {
                if ((*part)[i]++ != '9') return;
                (*part)[i] = '0';
            }
        whole.insert(0, 1, '1');
    }
    void Group() {
        for (int i = int(whole.size()) - 3; i > 0; i -= 3) whole.insert(size_t(i), 1, ',');
    }
    std::string Text() const { return (isNegative ? "-" : "") + whole + (fraction.empty() ? "" : "." + fraction); }
};
}

[[noreturn]] static void BadPattern(std::string_view pattern) {
    throw FormatException("Bad text pattern: " + std::string(pattern));
}

// "00", "0.0", "0.##", "#,0": digits that always stand, and digits that stand when there is something to tell.
static std::string FormatByPicture(const FormatArgument& value, std::string_view picture) {
    if (picture.find_first_not_of("0#,.") != picture.npos || std::count(picture.begin(), picture.end(), '.') > 1)
        BadPattern(picture);
    const size_t point = std::min(picture.find('.'), picture.size());
    const std::string_view whole = picture.substr(0, point),
                           fraction = picture.substr(std::min(point + 1, picture.size()));
    if (fraction.size() > 20) BadPattern(picture);
    Digits digits(value, int(fraction.size()));
    const size_t needed = fraction.rfind('0') == fraction.npos ? 0 : fraction.rfind('0') + 1;
    while (digits.fraction.size() > needed && digits.fraction.back() == '0') digits.fraction.pop_back();
    const size_t zeros = size_t(std::count(whole.begin(), whole.end(), '0'));
    if (digits.whole == "0" && !zeros && !digits.fraction.empty()) digits.whole.clear();
    if (digits.whole.size() < zeros) digits.whole.insert(0, zeros - digits.whole.size(), '0');
    if (whole.find(',') != whole.npos) digits.Group();
    return digits.Text();
}

static std::string FormatNumber(const FormatArgument& value, std::string_view format) {
    const char letter = format[0];
    if (letter == '0' || letter == '#') return FormatByPicture(value, format);
    int count = -1;
    if (format.size() > 1) {
        const auto end = std::from_chars(format.data() + 1, format.data() + format.size(), count);
        if (end.ptr != format.data() + format.size() || end.ec != std::errc() || count < 0 || count > 20)
            BadPattern(format);
    }
    const bool isWhole = value.kind != FormatArgument::Kind::Number;
    switch (letter) {
        case 'D':
        case 'd': {
            if (!isWhole) BadPattern(format);
            Digits digits(value, 0);
            if (int(digits.whole.size()) < count) digits.whole.insert(0, size_t(count) - digits.whole.size(), '0');
            return digits.Text();
        }
        case 'X':
        case 'x': {
            if (!isWhole) BadPattern(format);
            char text[24];
            const int length = std::snprintf(text, sizeof text, letter == 'X' ? "%0*llX" : "%0*llx", std::max(count, 1),
                static_cast<unsigned long long>(value.integer));
            return std::string(text, size_t(length));
        }
        case 'F':
        case 'f': return Digits(value, count < 0 ? 2 : count).Text();
        case 'N':
        case 'n': {
            Digits digits(value, count < 0 ? 2 : count);
            digits.Group();
            return digits.Text();
        }
        default: BadPattern(format);
    }
}

static void AppendValue(std::string& text, const FormatArgument& value, std::string_view format) {
    using Kind = FormatArgument::Kind;
    switch (value.kind) {
        case Kind::Bool: text += value.integer ? "True" : "False"; break;
        case Kind::Character: text += char(value.integer); break;
        case Kind::Text: text += value.text; break;
        case Kind::Date: text += DateTime(value.integer, DateKind(value.dateKind)).ToText(format); break;
        case Kind::TimeSpan: text += TimeSpan(value.integer).ToText(format); break;
        case Kind::Number:
            if (!std::isfinite(value.number) || format.empty())
                text += value.isFloat ? NumberText(float(value.number)) : NumberText(value.number);
            else text += FormatNumber(value, format);
            break;
        case Kind::Integer: text += format.empty() ? std::to_string(value.integer) : FormatNumber(value, format); break;
        case Kind::Unsigned:
            text += format.empty() ? std::to_string(uint64_t(value.integer)) : FormatNumber(value, format);
            break;
    }
}

std::string FormatList(std::string_view pattern, std::span<const FormatArgument> arguments) {
    std::string text;
    text.reserve(pattern.size() + arguments.size() * 8);
    for (size_t at = 0; at < pattern.size();) {
        const size_t brace = std::min(pattern.find_first_of("{}", at), pattern.size());
        text += pattern.substr(at, brace - at);
        if (brace == pattern.size()) break;
        if (brace + 1 < pattern.size() && pattern[brace + 1] == pattern[brace]) {
            text += pattern[brace];
            at = brace + 2;
            continue;
        }
        const size_t close = pattern.find('}', brace + 1);
        if (pattern[brace] == '}' || close == pattern.npos) BadPattern(pattern);
        const std::string_view inside = pattern.substr(brace + 1, close - brace - 1);
        size_t index = 0;
        const auto end = std::from_chars(inside.data(), inside.data() + inside.size(), index);
        const std::string_view rest = inside.substr(size_t(end.ptr - inside.data()));
        if (end.ec != std::errc() || index >= arguments.size() || (!rest.empty() && rest[0] != ':'))
            BadPattern(pattern);
        AppendValue(text, arguments[index], rest.empty() ? rest : rest.substr(1));
        at = close + 1;
    }
    return text;
}
