// The library's own header, and what a failed check shows of the values that it compared: the library knows numbers and
// texts; this adds dates, JSON, names of enumerators, what lists and optionals hold, and texts of tables.
#pragma once
#include "engine/base/EnumName.h"
#include <optional>

class DateTime;
class JsonValue;
class TimeSpan;

namespace doctest {
class String;
template <class T> String InWords(const T& value);
String InWords(const DateTime& value);
String InWords(const JsonValue& value);
String InWords(const TimeSpan& value);
}
#define DOCTEST_STRINGIFY(...) InWords(__VA_ARGS__)
#include_next <doctest/doctest.h>

template <class T> doctest::String doctest::InWords(const T& value) {
    if constexpr (std::is_same_v<T, const char*>) return value ? value : "no text";
    else if constexpr (std::is_enum_v<T>) return EnumName(value).c_str();
    else if constexpr (std::is_same_v<T, std::nullopt_t>) return "none";
    else if constexpr (detail::has_insertion_operator<T>::value) return toString(value);
    else if constexpr (requires { value.has_value(); }) return value ? InWords(*value) : "none";
    else if constexpr (requires { value.first, value.second; })
        return InWords(value.first) + ": " + InWords(value.second);
    else if constexpr (requires { value.begin(), value.end(); }) {
        String items;
        for (const auto& item : value) items += (items.size() > 0 ? ", " : "") + InWords(item);
        return "[" + items + "]";
    } else return toString(value);
}
