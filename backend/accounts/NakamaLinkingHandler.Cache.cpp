// Keeping the record of linked providers. A record that can't be kept never fails a link.
#include "backend/accounts/NakamaLinkingHandler.h"
#include "backend/accounts/AccountCalls.h"
#include "backend/accounts/LinkedAuthProvidersCache.h"
#include "backend/accounts/NakamaAuthProviderMapping.h"
#include "backend/session/AccountClient.h"
#include "backend/storage/IStorageService.h"
#include "engine/base/EnumName.h"
#include "sdk/DravikServices.h"

namespace Nakama {

// After a sign-in the storage starts anew, and refuses calls for a moment.
static constexpr double secondLoadDelaySeconds = 0.5;

Task<bool> NakamaLinkingHandler::ReadCacheAsync(CancellationToken token) {
    const int generation = sessionGeneration;
    std::shared_ptr<LinkedAuthProvidersCache> stored;
    if (const auto storage = DravikServices::TryGet<IStorageService>()) {
        try {
            auto load = storage->LoadAsync<LinkedAuthProvidersCache>(token);
            stored = co_await load;
        } catch (...) {
            token.ThrowIfCancelled();
            Log().Warn("Failed to load linked providers cache: {0}", CaughtMessage());
        }
    }
    ThrowIfSessionChanged(generation);
    if (stored) {
        const LinkedProvidersSnapshot noted = GetCachedLinkedProviders();
        if (hasUnstoredLinks && providersCache != stored)
            for (NakamaLoginType type : noted.Providers())
                if (const auto group = NakamaAuthProviderMapping::ToIdentityGroup(type))
                    stored->AddProvider(type, *group);
        providersCache = stored;
    }
    if (!providersCache) providersCache = std::make_shared<LinkedAuthProvidersCache>();
    co_return stored != nullptr;
}

Task<void> NakamaLinkingHandler::LoadCacheAsync(CancellationToken token) {
    const int generation = sessionGeneration;
    const AsyncLock::Turn turn = co_await cacheGate.Enter(token);
    ThrowIfSessionChanged(generation);
    auto read = ReadCacheAsync(token);
    co_await read;
}

// A record that couldn't be read is read once more. If that fails too, the edit stays in memory until the next one:
// what is stored is never written over by a record that doesn't know it.
Task<void> NakamaLinkingHandler::EditCacheAsync(
    Callback<bool(LinkedAuthProvidersCache&)> edit, CancellationToken token) {
    const int generation = sessionGeneration;
    const AsyncLock::Turn turn = co_await cacheGate.Enter(token);
    ThrowIfSessionChanged(generation);
    const auto storage = DravikServices::TryGet<IStorageService>();
    auto read = ReadCacheAsync(token);
    bool isStored = co_await read;
    if (storage && !isStored) {
        auto pause = Delay(secondLoadDelaySeconds, token);
        co_await pause;
        ThrowIfSessionChanged(generation);
        auto again = ReadCacheAsync(token);
        isStored = co_await again;
    }
    ThrowIfSessionChanged(generation);
    const bool isChanged = edit(*providersCache);
    cacheEdits += isChanged;
    if (!isChanged && !hasUnstoredLinks) co_return;
    hasUnstoredLinks = !isStored;
    if (!storage || !isStored) co_return;
    auto flush = storage->Flush(providersCache, token);
    co_await flush;
}

Task<void> NakamaLinkingHandler::RecordLinkedProviderAsync(NakamaLoginType loginType, CancellationToken token) {
    const std::optional<AuthIdentityGroup> group = NakamaAuthProviderMapping::ToIdentityGroup(loginType);
    if (!group) co_return;
    const int generation = sessionGeneration;
    const auto add = [loginType, group = *group](LinkedAuthProvidersCache& cache) {
        for (NakamaLoginType other : NakamaAuthProviderMapping::ProvidersInGroup(group))
            if (other != loginType && cache.BuildSnapshot().IsLinked(other))
                Log().Warn(
                    "Recording {0} link via {1} but it was previously linked via {2}; if these resolve to different accounts the player's identity may switch.",
                    EnumName(group), EnumName(loginType), EnumName(other));
        return cache.AddProvider(loginType, group);
    };
    try {
        auto edit = EditCacheAsync(add, token);
        co_await edit;
    } catch (...) {
        if (!CaughtCancellation())
            Log().Warn("Failed to record linked provider {0}: {1}", EnumName(loginType), CaughtMessage());
    }
    if (generation == sessionGeneration) SeedAuthenticatorLinked(loginType);
}

void NakamaLinkingHandler::SeedAuthenticatorLinked(NakamaLoginType loginType) const {
    try {
        if (const Authenticator authenticator = GetAuthenticator(loginType)) authenticator->MarkLinked();
    } catch (...) {
        Log().Warn("MarkLinked threw for {0}: {1}", EnumName(loginType), CaughtMessage());
    }
}

Task<void> NakamaLinkingHandler::RemoveLinkedGroupAsync(NakamaLoginType loginType, CancellationToken token) {
    const std::optional<AuthIdentityGroup> group = NakamaAuthProviderMapping::ToIdentityGroup(loginType);
    if (!group) co_return;
    const auto remove = [group = *group](LinkedAuthProvidersCache& cache) {
        bool changed = cache.RemoveGroup(group);
        if (group == AuthIdentityGroup::Google) changed |= std::exchange(cache.lastGoogleId, std::nullopt).has_value();
        return changed;
    };
    try {
        auto edit = EditCacheAsync(remove, token);
        co_await edit;
    } catch (...) {
        if (!CaughtCancellation())
            Log().Warn("Failed to remove linked group for {0}: {1}", EnumName(loginType), CaughtMessage());
    }
}

bool NakamaLinkingHandler::TrackGoogleId(
    LinkedAuthProvidersCache& cache, const Account& account, bool& accountChanged) {
    const bool changed = cache.UpdateGoogleIdTracking(account, accountChanged);
    if (accountChanged)
        Log().Warn(
            "Google account changed (google_id differs from last known); the player may have switched Google account between providers (e.g. Google Play Games vs Google Sign-In).");
    return changed;
}

Task<NakamaLinkingHandler::Reconciled> NakamaLinkingHandler::ReconcileCoreAsync(CancellationToken token) {
    const int generation = sessionGeneration;
    auto load = LoadCacheAsync(token);
    co_await load;
    const int editsBefore = cacheEdits;
    Reconciled result;
    const char* failure = "Could not reconcile linked providers with server: ";
    try {
        auto fetch = ReadyClient<IAccountClient>(*server)->GetAccountAsync(token);
        const Account& account = co_await fetch;
        ThrowIfSessionChanged(generation);
        failure = "Failed to persist reconciled linked providers: ";
        const auto reconcile = [&](LinkedAuthProvidersCache& cache) {
            if (cacheEdits != editsBefore) return false;  // the answer may be older than a link that was noted since
            const bool isIdChanged = TrackGoogleId(cache, account, result.googleAccountChanged);
            return cache.Reconcile(account) || isIdChanged;
        };
        auto edit = EditCacheAsync(reconcile, token);
        co_await edit;
    } catch (...) {
        if (CaughtCancellation()) throw;
        Log().Warn("{0}{1}", failure, CaughtMessage());
    }
    result.snapshot = GetCachedLinkedProviders();
    co_return result;
}

Task<LinkedProvidersSnapshot> NakamaLinkingHandler::GetLinkedProvidersAsync(
    bool reconcileWithServer, CancellationToken token) {
    if (reconcileWithServer) {
        auto reconcile = ReconcileCoreAsync(token);
        co_await reconcile;
    }
    co_return GetCachedLinkedProviders();
}

LinkedProvidersSnapshot NakamaLinkingHandler::GetCachedLinkedProviders() const {
    return providersCache ? providersCache->BuildSnapshot() : LinkedProvidersSnapshot();
}

}
