#pragma once
#include "backend/core/NakamaApi.h"
#include "backend/storage/StorageObject.h"

namespace Nakama {

// Through which methods this device linked the account's identities, and which identities the account has.
// One for each account, kept encrypted on the device and never sent. Each edit says whether it changed anything.
struct LinkedAuthProvidersCache final : StorageObject {
    std::vector<std::string> knownProviders;    // names of NakamaLoginType
    std::vector<std::string> linkedGroups;      // names of AuthIdentityGroup
    std::optional<std::string> lastGoogleId;
    bool googleReconcileCompleted = false;      // the account had no Google identity at the last look

    bool AddProvider(NakamaLoginType loginType, AuthIdentityGroup group);
    bool RemoveGroup(AuthIdentityGroup group);  // with all its providers
    bool Reconcile(const Account& account);     // takes over its groups; a provider is never guessed
    bool UpdateGoogleIdTracking(const Account& account, bool& accountChanged);
    LinkedProvidersSnapshot BuildSnapshot() const;  // without names that this build doesn't know
};

}
