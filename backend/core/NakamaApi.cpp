#include "backend/core/NakamaApi.h"

#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include <algorithm>

namespace Nakama {

static std::string ResolveErrorMessage(NakamaInitResult result, std::string explicitMessage) {
    if (result == NakamaInitResult::Success || !IsBlank(explicitMessage)) return explicitMessage;
    switch (result) {
        case NakamaInitResult::SettingsNotFound: return "Nakama settings asset not found in Resources.";
        case NakamaInitResult::ConnectionFailed: return "Failed to connect to the Nakama server.";
        case NakamaInitResult::AuthenticationFailed: return "Authentication with the Nakama server failed.";
        case NakamaInitResult::UpdateRequired:
            return "An application update is required before initialization can proceed.";
        case NakamaInitResult::Success:
        case NakamaInitResult::Cancelled: return "";
    }
    return Format("Nakama initialization failed: {0}", int(result));
}

NakamaInitEventArgs::NakamaInitEventArgs(NakamaInitResult result, NakamaEnvironment environment, std::string userId,
    std::string errorMessage, std::string updateUrl, std::string errorCode)
    : result(result),
      errorMessage(ResolveErrorMessage(result, std::move(errorMessage))),
      userId(std::move(userId)),
      environment(environment),
      updateUrl(std::move(updateUrl)),
      errorCode(std::move(errorCode)) {}

template <class T> static bool Has(const std::vector<T>& list, T value) {
    return std::find(list.begin(), list.end(), value) != list.end();
}
template <class T> static std::vector<T> EachOnce(const std::vector<T>& list) {
    std::vector<T> once;
    for (T value : list)
        if (!Has(once, value)) once.push_back(value);
    return once;
}

LinkedProvidersSnapshot::LinkedProvidersSnapshot(
    const std::vector<NakamaLoginType>& providers, const std::vector<AuthIdentityGroup>& linkedGroups)
    : providers(EachOnce(providers)), linkedGroups(EachOnce(linkedGroups)) {}
bool LinkedProvidersSnapshot::IsLinked(NakamaLoginType loginType) const { return Has(providers, loginType); }
bool LinkedProvidersSnapshot::IsGroupLinked(AuthIdentityGroup group) const { return Has(linkedGroups, group); }

std::string FcmStatus::ToText() const {
    return Format("IsReady={0} HasToken={1} IsTokenRegistered={2} CanReceivePush={3}", isReady, hasToken,
        isTokenRegistered, CanReceivePush());
}

NakamaAuthenticatorInfo NakamaAuthenticatorInfo::FromUserAuthInfo(
    const std::optional<UserAuthInfo>& info, NakamaLoginType loginType) {
    return {.userId = info ? info->userId : "", .token = info ? info->token : "", .loginType = loginType};
}
NakamaAuthenticatorInfo NakamaAuthenticatorInfo::ForEmailPassword(std::string email, std::string password) {
    return {.email = std::move(email), .password = std::move(password), .loginType = NakamaLoginType::EmailPassword};
}
NakamaAuthenticatorInfo NakamaAuthenticatorInfo::ForEmailCode(std::string email, std::string code) {
    return {.email = std::move(email), .verificationCode = std::move(code), .loginType = NakamaLoginType::EmailCode};
}

}
