/*
 * Packs a text into sixteen words that are compared and hashed as numbers.
 */
#include "sdk/util/ProfilerValues.h"

#include "sdk/util/Extensions.h"
#include <cstring>

BlittableString128::BlittableString128(std::string_view text) {
    const std::string cut = StringExtensions::TruncateToBytes(std::string(text), sizeof words);
    // The words start as zero and the rest stays so, which lets equal texts compare equal word by
    // word.
    std::memcpy(words.data(), cut.data(), cut.size());
}

std::string_view BlittableString128::Text() const {
    const char* text = reinterpret_cast<const char*>(words.data());
    // A full text of 128 bytes has no ending zero, hence the bound.
    return {text, strnlen(text, sizeof words)};
}

size_t BlittableString128::GetHashCode() const {
    size_t halves[2] = {17, 17};
    for (size_t i = 0; i < words.size(); i++) {
        size_t& half = halves[i / 8];
        half = (half ^ words[i]) * 0x9E3779B97F4A7C15u;
        half ^= half >> 32;
    }
    return halves[0] ^ halves[1];
}
