// For tests: the platform and the player, as a sign-in method meets them.
#pragma once
#include "backend/identity/Authenticators.h"

namespace Nakama {

// A provider that answers what the test has set.
struct ScriptedProvider final : IUserAuthProvider {
    explicit ScriptedProvider(std::string id) : id(std::move(id)) {}
    void SignInAs(const std::string& token) {
        answer = UserAuthInfoResult::Succeeded({"owner of " + token.substr(0, 3), token});
    }

    std::string ProviderId() const override { return id; }
    bool IsAuthenticated() const override { return false; }
    Task<UserAuthInfoResult> AuthenticateAsync(CancellationToken) override {
        asked++;
        return screen ? screen->Task() : Task<UserAuthInfoResult>::FromResult(answer);
    }
    std::optional<UserAuthInfo> GetCachedUserAuthInfo() const override { return std::nullopt; }
    std::string GetCachedUserId() const override { return ""; }
    std::string GetCachedToken() const override { return ""; }

    std::string id;
    UserAuthInfoResult answer;
    std::optional<TaskSource<UserAuthInfoResult>> screen;  // when set, it stays open until the test ends this
    int asked = 0;
};

// A player who types this code; with none, one who gives up.
struct ScriptedVerifier final : IEmailCodeVerifier {
    Task<std::string> GetVerificationCodeAsync(std::string, CancellationToken) override {
        return Task<std::string>::FromResult(code);
    }
    std::string code;
};

}
