#pragma once
#include <string_view>

// Lets an unordered map of texts be asked with any text: std::unordered_map<std::string, T, TextHash, std::equal_to<>>.
struct TextHash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};
