/*
 * Takes the end time and the user id out of a token's middle part and decides whether the token
 * counts as expired. TryGetClaims splits, decodes, checks and parses in that order, and a failure
 * at one of these steps gives none. IsExpired for a token passes its claims on to the overload
 * that compares whole Unix seconds. Nothing is kept between calls.
 */
#include "backend/core/Session.h"

#include "engine/base/Exceptions.h"
#include "engine/base/JsonValue.h"
#include "engine/base/Text.h"
#include "engine/platform/Crypto.h"

namespace Nakama {

// The first byte tells how many bytes a character takes, and those after it must have the form
// 10xxxxxx. 0xFF can't begin a character, so its size is 0 and the text is refused.
static bool IsUtf8(std::string_view text) {
    while (!text.empty()) {
        const uint8_t first = uint8_t(text[0]);
        const size_t size = first < 0x80                    ? 1
                            : first >= 0xC2 && first < 0xE0 ? 2
                            : (first & 0xF0) == 0xE0        ? 3
                            : first >= 0xF0 && first < 0xF5 ? 4
                                                            : 0;
        if (size == 0 || size > text.size()) return false;
        for (size_t i = 1; i < size; i++)
            if ((text[i] & 0xC0) != 0x80) return false;
        text.remove_prefix(size);
    }
    return true;
}

// The middle one of three parts between dots.
static std::optional<std::string> PayloadOf(const std::string& token) {
    const std::vector<std::string> parts = Split(token, ".");
    if (parts.size() != 3 || parts[1].empty()) return std::nullopt;
    return Crypto::FromBase64(parts[1]);
}

std::optional<JwtClaims> JwtTokenExpiry::TryGetClaims(const std::string& token) {
    const std::optional<std::string> payload = PayloadOf(token);
    if (!payload || !IsUtf8(*payload)) return std::nullopt;
    JsonValue json;
    try {
        json = JsonValue::Parse(*payload);
    } catch (const FormatException&) {
        return std::nullopt;
    }
    if (!json.IsObject()) return std::nullopt;

    JwtClaims claims;
    const JsonValue &expiration = json["exp"], &userId = json["uid"];
    // AsInt64 answers with its argument when the number doesn't fit: 99999999999999999999 gives 0
    // and then 1, which differ, so the claims get no end time.
    const bool fits = expiration.AsInt64(0) == expiration.AsInt64(1);
    if (expiration.GetKind() == JsonValue::Kind::Integer && fits)
        claims.expirationUnixTimeSeconds = expiration.AsInt64();
    if (userId.IsText() && !IsBlank(userId.AsText())) claims.userId = userId.AsText();
    return claims;
}

std::optional<int64_t> JwtTokenExpiry::TryGetExpirationUnixTimeSeconds(const std::string& token) {
    const std::optional<JwtClaims> claims = TryGetClaims(token);
    return claims ? claims->expirationUnixTimeSeconds : std::nullopt;
}

static void CheckSkew(TimeSpan clockSkew) {
    if (clockSkew < TimeSpan()) throw ArgumentOutOfRangeException("clockSkew", "Clock skew cannot be negative.");
}

bool JwtTokenExpiry::IsExpired(const std::string& token, const DateTime& utcNow, TimeSpan clockSkew) {
    // Comes before the reading, so that a negative skew throws for an unreadable token too.
    CheckSkew(clockSkew);
    const std::optional<JwtClaims> claims = TryGetClaims(token);
    return !claims || IsExpired(*claims, utcNow, clockSkew);
}

bool JwtTokenExpiry::IsExpired(const JwtClaims& claims, const DateTime& utcNow, TimeSpan clockSkew) {
    CheckSkew(clockSkew);
    if (!claims.expirationUnixTimeSeconds) return true;
    // Rounded up.
    const int64_t skewSeconds = (clockSkew.Ticks() + TimeSpan::TicksPerSecond - 1) / TimeSpan::TicksPerSecond;
    // With a skew of 1.1 s, rounded to 2, an end of 1002 has come at 1000. The skew is added to
    // now, as taking it from an end near the lowest int64 would overflow.
    return *claims.expirationUnixTimeSeconds <= utcNow.UnixSeconds() + skewSeconds;
}

}
