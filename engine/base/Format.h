#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

class DateTime;
class TimeSpan;

// One value for a text pattern; keeps no copy of texts.
class FormatArgument {
public:
    enum class Kind : uint8_t { Bool, Character, Integer, Unsigned, Number, Text, Date, TimeSpan };
    FormatArgument(bool value) : kind(Kind::Bool), integer(value) {}
    FormatArgument(char value) : kind(Kind::Character), integer(value) {}
    template <class T>
        requires(std::is_integral_v<T> && !std::is_same_v<T, bool> && !std::is_same_v<T, char>)
    FormatArgument(T value) : kind(std::is_signed_v<T> ? Kind::Integer : Kind::Unsigned), integer(int64_t(value)) {}
    template <class T>
        requires std::is_enum_v<T>
    FormatArgument(T value) : kind(Kind::Integer), integer(int64_t(value)) {}
    FormatArgument(float value) : kind(Kind::Number), isFloat(true), number(value) {}
    FormatArgument(double value) : kind(Kind::Number), number(value) {}
    FormatArgument(std::string_view value) : kind(Kind::Text), text(value) {}
    FormatArgument(const std::string& value) : kind(Kind::Text), text(value) {}
    FormatArgument(const char* value) : kind(Kind::Text), text(value ? value : "") {}

    FormatArgument(const DateTime& value);
    FormatArgument(const TimeSpan& value);

    Kind kind;
    bool isFloat = false;
    uint8_t dateKind = 0;
    int64_t integer = 0;
    double number = 0;
    std::string_view text;
};

// Fills "{0}", "{0:D2}", "{0:F1}", "{0:N0}", "{0:0.##}", "{0:yyyyMMdd}"; "{{" is a brace; booleans are "True" and
// "False"; never a locale. Throws FormatException for a bad pattern or a missing argument.
std::string FormatList(std::string_view pattern, std::span<const FormatArgument> arguments);
template <class... Args> std::string Format(std::string_view pattern, const Args&... args) {
    if constexpr (sizeof...(Args) == 0) return FormatList(pattern, {});
    else {
        const FormatArgument list[] = {FormatArgument(args)...};
        return FormatList(pattern, list);
    }
}

// Shortest text that reads back to the same value: point as separator, no exponent for ordinary values.
std::string NumberText(double value);
std::string NumberText(float value);
