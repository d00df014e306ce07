/*
 * Checks the reading of claims and the expiry rule against a table of tokens, with the clock fixed
 * at 1000 so that the edges can be hit to the second. Each row goes through both IsExpired and
 * TryGetClaims.
 */
#include "backend/core/Session.h"

#include "engine/base/Exceptions.h"
#include "engine/platform/Crypto.h"
#include <doctest/doctest.h>

using namespace Nakama;

// Tokens carry their base64 without the padding, so the '=' signs at the end are cut off.
static std::string Token(std::string claims) {
    claims = Crypto::Base64(claims);
    while (claims.ends_with('=')) claims.pop_back();
    return "?." + claims + ".?";                // its other parts are nobody's business
}

TEST_CASE("a token tells when it ends and whose it is, or counts as expired") {
    const DateTime now = DateTime::FromUnixSeconds(1000);
    // An empty userId stands for claims without a user, "unreadable" for no claims at all. The
    // edge lies at now plus skew: with 300, an end of 1300 is expired and 1301 is not.
    struct {
        std::string token;
        double skew;
        bool isExpired;
        const char* userId;
    } const cases[] = {
        {Token(R"({"exp":1001,"uid":"u"})"), 0, false, "u"},
        {Token(R"({"exp":1000})"), 0, true, ""},
        {Token(R"({"exp":1301})"), 300, false, ""},
        {Token(R"({"exp":1300})"), 300, true, ""},
        {Token(R"({"exp":1002})"), 1.1, true, ""},              // a part of a second counts as a whole one
        {Token(R"({"exp":"2000","uid":42})"), 0, true, ""},
        {Token(R"({"exp":2e3,"uid":" "})"), 0, true, ""},
        {Token(R"({"exp":99999999999999999999})"), 0, true, ""},
        {Token(R"({"exp":-9223372036854775808})"), 300, true, ""},
        {Token("{}"), 0, true, ""},
        {Token("[1]"), 0, true, "unreadable"},
        {Token("{\"uid\":\"\xff\"}"), 0, true, "unreadable"},
        {"a." + Crypto::Base64("{}"), 0, true, "unreadable"},
        {"a..b", 0, true, "unreadable"},
        {"a.e30.b.c", 0, true, "unreadable"},
        {"a.e3012.b", 0, true, "unreadable"},
        {"", 0, true, "unreadable"},
    };
    for (const auto& [token, skew, isExpired, userId] : cases) {
        CHECK_MESSAGE(JwtTokenExpiry::IsExpired(token, now, TimeSpan::FromSeconds(skew)) == isExpired, token);
        const auto claims = JwtTokenExpiry::TryGetClaims(token);
        CHECK_MESSAGE((claims ? claims->userId.value_or("") : "unreadable") == userId, token);
    }
    // One tick below zero is enough to throw, and the empty token shows that the skew is checked
    // first.
    CHECK_THROWS_AS(JwtTokenExpiry::IsExpired("", now, TimeSpan(-1)), ArgumentOutOfRangeException);
}
