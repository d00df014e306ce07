// An account has one Google identity. When it was linked through the other Google provider, it is unlinked
// and linked again through this build's. No event and no tracker hears of that.
#include "backend/accounts/NakamaLinkingHandler.h"
#include "backend/accounts/AccountCalls.h"
#include "backend/accounts/LinkedAuthProvidersCache.h"
#include "backend/accounts/NakamaAuthProviderMapping.h"
#include "backend/session/AccountClient.h"
#include "engine/base/EnumName.h"

namespace Nakama {

static ProviderTransitionInfo BuildTransitionInfo(
    NakamaLoginType intended, const LinkedProvidersSnapshot& snapshot, bool accountChanged) {
    ProviderTransitionInfo info{.intendedProvider = intended};
    const std::optional<AuthIdentityGroup> group = NakamaAuthProviderMapping::ToIdentityGroup(intended);
    if (!group) return info;
    info.group = *group;
    for (NakamaLoginType provider : NakamaAuthProviderMapping::ProvidersInGroup(*group))
        if (snapshot.IsLinked(provider)) info.linkedVia.push_back(provider);
    info.groupLinked = snapshot.IsGroupLinked(*group);
    info.linkedViaIntendedProvider = snapshot.IsLinked(intended);
    info.accountChanged = accountChanged && group == AuthIdentityGroup::Google;
    return info;
}

ProviderTransitionInfo NakamaLinkingHandler::GetProviderTransition(NakamaLoginType intendedProvider) const {
    return BuildTransitionInfo(intendedProvider, GetCachedLinkedProviders(), false);
}

Task<ProviderTransitionInfo> NakamaLinkingHandler::RefreshProviderTransitionAsync(
    NakamaLoginType intendedProvider, CancellationToken token) {
    auto reconcile = ReconcileCoreAsync(token);
    const Reconciled& reconciled = co_await reconcile;
    co_return BuildTransitionInfo(intendedProvider, reconciled.snapshot, reconciled.googleAccountChanged);
}

Task<bool> NakamaLinkingHandler::ShouldSkipAutoGoogleMigrationAsync(NakamaLoginType target, CancellationToken token) {
    auto load = LoadCacheAsync(token);
    co_await load;
    const LinkedProvidersSnapshot snapshot = GetCachedLinkedProviders();
    const bool hadNoGoogle = providersCache && providersCache->googleReconcileCompleted;
    co_return snapshot.IsLinked(target) || (hadNoGoogle && !snapshot.IsGroupLinked(AuthIdentityGroup::Google));
}

Task<GoogleMigrationResult> NakamaLinkingHandler::MigrateGoogleProviderAsync(
    NakamaLoginType target, CancellationToken token, GoogleMigrationTrigger trigger) {
    if (NakamaAuthProviderMapping::ToIdentityGroup(target) != AuthIdentityGroup::Google) {
        Log().Warn("MigrateGoogleProviderAsync called with non-Google provider {0}; ignoring.", EnumName(target));
        co_return GoogleMigrationResult::NotNeeded(target, target);
    }
    try {
        const AsyncLock::Turn turn = co_await migrationGate.Enter(token);
        auto migration = Migrate(target, token, trigger);
        co_return co_await migration;
    } catch (...) {
        if (!CaughtCancellation()) Log().Error("Google provider migration failed unexpectedly: {0}", CaughtMessage());
        co_return GoogleMigrationResult::Failed(std::nullopt, target);
    }
}

Task<GoogleMigrationResult> NakamaLinkingHandler::Migrate(
    NakamaLoginType target, CancellationToken token, GoogleMigrationTrigger trigger) {
    auto refresh = RefreshProviderTransitionAsync(target, token);
    const ProviderTransitionInfo& state = co_await refresh;
    if (!state.groupLinked) co_return GoogleMigrationResult::NotNeeded(std::nullopt, target);
    if (state.linkedViaIntendedProvider) co_return GoogleMigrationResult::NotNeeded(target, target);
    if (state.linkedVia.empty()) {
        Log().Info(
            "Google is linked with no recorded provider; adopting {0} locally without re-linking.", EnumName(target));
        auto record = RecordLinkedProviderAsync(target, token);
        co_await record;
        co_return GoogleMigrationResult::NotNeeded(std::nullopt, target);
    }
    const NakamaLoginType from = state.linkedVia.front();
    if (trigger == GoogleMigrationTrigger::Automatic && target == NakamaLoginType::GoogleSignIn) {
        Log().Info(
            "Deferring Google Sign-In migration from {0} to explicit MigrateGoogleProviderAsync() — Sign-In token fetch may require user interaction.",
            EnumName(from));
        co_return GoogleMigrationResult::Deferred(from, target);
    }
    auto relink = Relink(from, target, token);
    co_return co_await relink;
}

// The token comes first: without one, the link that stands is kept.
Task<GoogleMigrationResult> NakamaLinkingHandler::Relink(
    NakamaLoginType from, NakamaLoginType target, CancellationToken token) {
    const GoogleMigrationResult failed = GoogleMigrationResult::Failed(from, target);
    const std::string fromName = EnumName(from), targetName = EnumName(target);
    const int generation = sessionGeneration;
    const Authenticator authenticator = GetAuthenticator(target);
    if (!authenticator) {
        Log().Error("Cannot migrate Google link: authenticator for {0} not available.", targetName);
        co_return failed;
    }
    Log().Warn(
        "Migrating Google link from {0} to {1} (unlink + relink); the backend google_id will follow the {1} account.",
        fromName, targetName);
    auto fetch = GetLinkInfoAsync(target, token);
    const LinkInfoFetchResult& fetched = co_await fetch;
    if (fetched.earlyResult) {
        Log().Warn("Could not acquire {0} token for migration ({1}); keeping the existing Google link.", targetName,
            EnumName(*fetched.earlyResult));
        co_return failed;
    }
    try {
        auto unlink = authenticator->UnlinkAsync(ReadyClient<IAccountClient>(*server), {}, token);
        const bool isUnlinked = co_await unlink;
        ThrowIfSessionChanged(generation);
        if (!isUnlinked) {
            Log().Error("Migration aborted: failed to unlink the existing Google identity.");
            co_return failed;
        }
    } catch (...) {
        if (!CaughtCancellation()) throw;
        co_return failed;
    }
    auto link = LinkAfterUnlink(authenticator, fetched.info, token);
    const bool isLinked = co_await link;
    ThrowIfSessionChanged(generation);
    if (!isLinked) {
        auto removal = RemoveLinkedGroupAsync(from, {});  // also when the caller has cancelled: the identity is gone
        co_await removal;
        co_return failed;
    }
    auto finalize = FinalizeMigrationCacheAsync(target, token);
    const bool accountChanged = co_await finalize;
    Log().Info("Migrated Google link from {0} to {1} (accountChanged={2}).", fromName, targetName, accountChanged);
    co_return GoogleMigrationResult::Migrated(from, target, accountChanged);
}

Task<bool> NakamaLinkingHandler::LinkAfterUnlink(
    Authenticator authenticator, NakamaAuthenticatorInfo info, CancellationToken token) {
    static constexpr const char* consequence = "Google identity is temporarily unlinked (device session unaffected).";
    try {
        auto link = authenticator->LinkAsync(ReadyClient<IAccountClient>(*server), info, token);
        const LinkResult result = co_await link;
        if (result == LinkResult::Success) co_return true;
        Log().Error("Migration re-link failed ({0}) after unlink. The {1}", EnumName(result), consequence);
    } catch (...) {
        if (CaughtCancellation()) Log().Error("Migration re-link cancelled after unlink; the {0}", consequence);
        else Log().Error("Migration re-link threw after unlink: {0}. The {1}", CaughtMessage(), consequence);
    }
    co_return false;
}

Task<bool> NakamaLinkingHandler::FinalizeMigrationCacheAsync(NakamaLoginType target, CancellationToken token) {
    const int generation = sessionGeneration;
    std::optional<Account> account;
    std::exception_ptr cancellation;
    try {
        auto fetch = ReadyClient<IAccountClient>(*server)->GetAccountAsync(token);
        account = co_await fetch;
    } catch (...) {
        if (CaughtCancellation()) cancellation = std::current_exception();
        else Log().Warn("Could not refresh google_id after migration: {0}", CaughtMessage());
    }
    ThrowIfSessionChanged(generation);
    bool accountChanged = false;
    const auto move = [&](LinkedAuthProvidersCache& cache) {
        cache.RemoveGroup(AuthIdentityGroup::Google);
        cache.AddProvider(target, AuthIdentityGroup::Google);
        if (account) TrackGoogleId(cache, *account, accountChanged);
        return true;
    };
    try {
        auto edit = EditCacheAsync(move, {});  // the link has moved, whoever cancels now
        co_await edit;
    } catch (...) {
        if (!CaughtCancellation()) Log().Warn("Failed to persist migrated provider cache: {0}", CaughtMessage());
    }
    if (cancellation) std::rethrow_exception(cancellation);
    co_return accountChanged;
}

}
