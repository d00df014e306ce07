/*
 * Edits and reads the record of linked login methods, which keeps enum values as text. AddProvider
 * and RemoveGroup note a link or unlink, Reconcile and UpdateGoogleIdTracking compare the record
 * with an Account, and BuildSnapshot turns the names back into enums. The edits return whether the
 * record differs from before, so a caller can tell if it needs storing.
 */
#include "backend/accounts/LinkedAuthProvidersCache.h"

#include "backend/accounts/NakamaAuthProviderMapping.h"
#include "engine/base/EnumName.h"
#include "engine/base/TypeTable.h"
#include <algorithm>

TYPE_TABLE(Nakama::LinkedAuthProvidersCache, Nakama::StorageObject, FIELD_AS(knownProviders, "KnownProviders"),
    FIELD_AS(linkedGroups, "LinkedGroups"), FIELD_AS(lastGoogleId, "LastGoogleId"),
    FIELD_AS(googleReconcileCompleted, "GoogleReconcileCompleted"));

namespace Nakama {

static bool AddOnce(std::vector<std::string>& names, std::string name) {
    if (std::ranges::count(names, name) > 0) return false;
    names.push_back(std::move(name));
    return true;
}

bool LinkedAuthProvidersCache::AddProvider(NakamaLoginType loginType, AuthIdentityGroup group) {
    // The edits are joined with |= and not ||, which would skip the second once the first had
    // changed something.
    bool changed = AddOnce(knownProviders, EnumName(loginType));
    changed |= AddOnce(linkedGroups, EnumName(group));
    if (group == AuthIdentityGroup::Google) changed |= std::exchange(googleReconcileCompleted, false);
    return changed;
}

bool LinkedAuthProvidersCache::RemoveGroup(AuthIdentityGroup group) {
    bool changed = std::erase(linkedGroups, EnumName(group)) > 0;
    for (NakamaLoginType provider : NakamaAuthProviderMapping::ProvidersInGroup(group))
        changed |= std::erase(knownProviders, EnumName(provider)) > 0;
    // Counts as a change only if the flag was still false, so the first Reconcile of an empty
    // record returns true for an account without Google.
    if (group == AuthIdentityGroup::Google) changed |= !std::exchange(googleReconcileCompleted, true);
    return changed;
}

bool LinkedAuthProvidersCache::Reconcile(const Account& account) {
    using enum AuthIdentityGroup;
    bool changed = false;
    // Groups outside this list are left as they are.
    for (AuthIdentityGroup group : {Google, Apple, GameCenter, Email}) {
        const bool isLinked = NakamaAuthProviderMapping::IsGroupLinkedOnServer(group, account);
        changed |= isLinked ? AddOnce(linkedGroups, EnumName(group)) : RemoveGroup(group);
        if (isLinked && group == Google) changed |= std::exchange(googleReconcileCompleted, false);
    }
    return changed;
}

bool LinkedAuthProvidersCache::UpdateGoogleIdTracking(const Account& account, bool& accountChanged) {
    const std::string onServer = account.user ? account.user->googleId : "", known = lastGoogleId.value_or("");
    // An id that appears or vanishes isn't a change: "first" to "second" is, but "first", none,
    // "second" isn't, since the empty step clears lastGoogleId.
    accountChanged = !onServer.empty() && !known.empty() && onServer != known;
    if (onServer == known) return false;
    lastGoogleId = onServer.empty() ? std::nullopt : std::optional(onServer);
    return true;
}

LinkedProvidersSnapshot LinkedAuthProvidersCache::BuildSnapshot() const {
    std::vector<NakamaLoginType> providers;
    for (const std::string& name : knownProviders) {
        if (name == "Google") providers.push_back(NakamaLoginType::Google);  // second names, read but never written
        else if (name == "Email") providers.push_back(NakamaLoginType::Email);
        else if (NakamaLoginType provider = {}; ParseEnum(name, provider)) providers.push_back(provider);
    }
    std::vector<AuthIdentityGroup> groups;
    for (const std::string& name : linkedGroups)
        if (AuthIdentityGroup group = {}; ParseEnum(name, group)) groups.push_back(group);
    return {providers, groups};
}

}
