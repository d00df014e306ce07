#include "engine/base/Text.h"

#include <algorithm>
#include <charconv>

static constexpr std::string_view blanks = " \t\r\n\v\f";

std::string_view Trim(std::string_view text) {
    const size_t first = text.find_first_not_of(blanks);
    return first == text.npos ? std::string_view() : text.substr(first, text.find_last_not_of(blanks) - first + 1);
}
bool IsBlank(std::string_view text) { return Trim(text).empty(); }

std::vector<std::string> Split(std::string_view text, std::string_view separator, bool dropEmpty) {
    std::vector<std::string> parts;
    for (size_t from = 0; from <= text.size();) {
        const size_t to = separator.empty() ? text.size() : std::min(text.find(separator, from), text.size());
        if (to > from || !dropEmpty) parts.emplace_back(text.substr(from, to - from));
        from = to + std::max<size_t>(separator.size(), 1);
    }
    return parts;
}

std::string Join(const std::vector<std::string>& parts, std::string_view separator) {
    std::string text;
    for (const std::string& part : parts) {
        if (&part != &parts.front()) text += separator;
        text += part;
    }
    return text;
}

std::string Replace(std::string_view text, std::string_view old, std::string_view replacement) {
    if (old.empty()) return std::string(text);
    std::string result;
    for (size_t from = 0;;) {
        const size_t to = text.find(old, from);
        result += text.substr(from, to - from);
        if (to == text.npos) return result;
        result += replacement;
        from = to + old.size();
    }
}

static char Lower(char letter) { return letter >= 'A' && letter <= 'Z' ? char(letter + 32) : letter; }
static char Upper(char letter) { return letter >= 'a' && letter <= 'z' ? char(letter - 32) : letter; }
static std::string Change(std::string_view text, char (*change)(char)) {
    std::string result(text);
    for (char& letter : result) letter = change(letter);
    return result;
}
std::string ToLower(std::string_view text) { return Change(text, &Lower); }
std::string ToUpper(std::string_view text) { return Change(text, &Upper); }

int CompareIgnoringCase(std::string_view a, std::string_view b) {
    for (size_t i = 0; i < std::min(a.size(), b.size()); i++) {
        const int difference =
            int(static_cast<unsigned char>(Upper(a[i]))) - int(static_cast<unsigned char>(Upper(b[i])));
        if (difference) return difference;
    }
    return a.size() < b.size() ? -1 : a.size() > b.size();
}
bool EqualsIgnoringCase(std::string_view a, std::string_view b) {
    return a.size() == b.size() && CompareIgnoringCase(a, b) == 0;
}
bool StartsWithIgnoringCase(std::string_view text, std::string_view start) {
    return EqualsIgnoringCase(text.substr(0, start.size()), start);
}
bool EndsWithIgnoringCase(std::string_view text, std::string_view end) {
    return text.size() >= end.size() && EqualsIgnoringCase(text.substr(text.size() - end.size()), end);
}
bool Contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }
bool ContainsIgnoringCase(std::string_view text, std::string_view part) {
    return std::search(text.begin(), text.end(), part.begin(), part.end(),
               [](char a, char b) { return Upper(a) == Upper(b); }) != text.end() ||
           part.empty();
}

// A letter begins with any byte but 10xxxxxx; those of four bytes (11110xxx) count twice in UTF-16.
static int UnitsOf(char byte) {
    const auto bits = static_cast<unsigned char>(byte);
    return bits >= 0xF0 ? 2 : (bits & 0xC0) != 0x80;
}
int LengthInUtf16(std::string_view text) {
    int length = 0;
    for (const char byte : text) length += UnitsOf(byte);
    return length;
}
int CountLetters(std::string_view text) {
    return int(std::count_if(text.begin(), text.end(), [](char byte) { return UnitsOf(byte) > 0; }));
}
std::string CutToUtf16(std::string_view text, int length) {
    size_t end = 0;
    for (; end < text.size(); end++) {
        length -= UnitsOf(text[end]);
        if (length < 0) break;
    }
    return std::string(text.substr(0, end));
}

template <class Number> static bool Parse(std::string_view text, Number& result) {
    text = Trim(text);
    if (text.starts_with('+') && text.size() > 1 && text[1] != '-') text.remove_prefix(1);
    Number value{};
    const auto end = std::from_chars(text.data(), text.data() + text.size(), value);
    if (text.empty() || end.ec != std::errc() || end.ptr != text.data() + text.size()) return false;
    result = value;
    return true;
}
bool TryParseInt(std::string_view text, int& result) { return Parse(text, result); }
bool TryParseInt(std::string_view text, int64_t& result) { return Parse(text, result); }
bool TryParseNumber(std::string_view text, double& result) { return Parse(text, result); }
bool TryParseNumber(std::string_view text, float& result) { return Parse(text, result); }
