#include "backend/accounts/NakamaAuthProviderMapping.h"

#include "engine/base/Text.h"

namespace Nakama {

AuthProviderType NakamaAuthProviderMapping::ToAuthProviderType(NakamaLoginType loginType) {
    switch (loginType) {
        case NakamaLoginType::Apple: return AuthProviderType::Apple;
        case NakamaLoginType::GooglePlayGames: return AuthProviderType::Google;
        case NakamaLoginType::Mock: return AuthProviderType::Mock;
        case NakamaLoginType::GameCenter: return AuthProviderType::AppleGameCenter;
        case NakamaLoginType::GoogleSignIn: return AuthProviderType::GoogleSignIn;
        default: return AuthProviderType::None;
    }
}

std::optional<AuthIdentityGroup> NakamaAuthProviderMapping::ToIdentityGroup(NakamaLoginType loginType) {
    switch (loginType) {
        case NakamaLoginType::Apple: return AuthIdentityGroup::Apple;
        case NakamaLoginType::GooglePlayGames:
        case NakamaLoginType::GoogleSignIn: return AuthIdentityGroup::Google;
        case NakamaLoginType::EmailPassword:
        case NakamaLoginType::EmailCode: return AuthIdentityGroup::Email;
        case NakamaLoginType::GameCenter: return AuthIdentityGroup::GameCenter;
        default: return std::nullopt;
    }
}

std::vector<NakamaLoginType> NakamaAuthProviderMapping::ProvidersInGroup(AuthIdentityGroup group) {
    switch (group) {
        case AuthIdentityGroup::Google: return {NakamaLoginType::GooglePlayGames, NakamaLoginType::GoogleSignIn};
        case AuthIdentityGroup::Apple: return {NakamaLoginType::Apple};
        case AuthIdentityGroup::GameCenter: return {NakamaLoginType::GameCenter};
        case AuthIdentityGroup::Email: return {NakamaLoginType::EmailPassword, NakamaLoginType::EmailCode};
    }
    return {};
}

bool NakamaAuthProviderMapping::IsGroupLinkedOnServer(AuthIdentityGroup group, const Account& account) {
    if (!account.user) return false;
    switch (group) {
        case AuthIdentityGroup::Google: return !account.user->googleId.empty();
        case AuthIdentityGroup::Apple: return !account.user->appleId.empty();
        case AuthIdentityGroup::GameCenter: return !account.user->gameCenterId.empty();
        case AuthIdentityGroup::Email: return !account.email.empty();
    }
    return false;
}

bool NakamaAuthProviderMapping::IsUserCancelled(const std::string& error) {
    return ContainsIgnoringCase(error, "cancel");
}

std::optional<DateTime> AccountCreatedAt::ToNullable(const std::optional<DateTime>& time) {
    if (!time) return std::nullopt;
    const DateTime utc = time->Kind() == DateKind::Local ? time->ToUtc() : *time;
    return utc.Ticks() > DateTime::UnixEpochTicks ? time : std::nullopt;
}

AccountSide DescribeSide(std::string userId, bool isCurrentSession, const std::optional<Account>& account) {
    AccountSide side{.userId = std::move(userId), .isCurrentSession = isCurrentSession};
    if (!account || !account->user) return side;
    if (side.userId.empty()) side.userId = account->user->id;
    side.displayName = account->user->displayName;
    side.createdAt = AccountCreatedAt::ToNullable(account->user->createTime);
    return side;
}

}
