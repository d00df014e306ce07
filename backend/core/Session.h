#pragma once
#include "engine/base/DateTime.h"
#include <memory>
#include <optional>
#include <string>

namespace Nakama {

// What a token says about itself. Nobody checks its signature here: that is the server's business.
struct JwtClaims {
    std::optional<int64_t> expirationUnixTimeSeconds;           // none: it counts as expired
    std::optional<std::string> userId;
};

// Reads the claims of tokens. From any thread.
struct JwtTokenExpiry {
    static std::optional<JwtClaims> TryGetClaims(const std::string& token);     // none when it can't be read
    static std::optional<int64_t> TryGetExpirationUnixTimeSeconds(const std::string& token);
    // The skew is how long before its end a token already counts as expired; a negative one throws.
    static bool IsExpired(const std::string& token, const DateTime& utcNow, TimeSpan clockSkew);
    static bool IsExpired(const JwtClaims& claims, const DateTime& utcNow, TimeSpan clockSkew);
};

// What signing in gives. Once installed it never changes, so that two are the same when their pointers are.
struct Session {
    std::string token;                          // goes with every call of the player
    std::string refreshToken;                   // may be empty
    std::string userId;

    std::optional<int64_t> TryGetExpirationUnixTimeSeconds() const {
        return JwtTokenExpiry::TryGetExpirationUnixTimeSeconds(token);
    }
    bool IsExpired(const DateTime& utcNow, TimeSpan clockSkew) const {
        return JwtTokenExpiry::IsExpired(token, utcNow, clockSkew);
    }
    bool IsExpired(TimeSpan clockSkew) const { return IsExpired(DateTime::UtcNow(), clockSkew); }
};
using SessionPtr = std::shared_ptr<const Session>;

}
