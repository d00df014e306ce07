#pragma once
#include "backend/identity/UserAuthProviders.h"

namespace Nakama {

// How sign-in methods, the platform's providers and the identities of an account belong together.
struct NakamaAuthProviderMapping {
    static AuthProviderType ToAuthProviderType(NakamaLoginType loginType);
    static std::optional<AuthIdentityGroup> ToIdentityGroup(NakamaLoginType loginType);
    static std::vector<NakamaLoginType> ProvidersInGroup(AuthIdentityGroup group);
    static bool IsGroupLinkedOnServer(AuthIdentityGroup group, const Account& account);
    static bool IsUserCancelled(const std::string& error);  // by what a provider says
};

struct AccountCreatedAt {
    // None unless it is after 1970 began.
    static std::optional<DateTime> ToNullable(const std::optional<DateTime>& time);
};

// One side of a conflict, with name and age where its account is known.
AccountSide DescribeSide(std::string userId, bool isCurrentSession, const std::optional<Account>& account);

}
