/*
 * Asks the server whether this version of the app may go on, and turns the answer into a verdict:
 * null lets the start continue, anything else reports that an update is required. A failed call
 * falls back to the cached answer, if the settings allow one. A recommended update waits for the
 * resolver's decision, whereas a forced one blocks at once and leaves the resolver running in the
 * background. The address and generation of that wall are kept in the gate between attempts.
 */
#include "backend/session/UpdateCheckGate.h"

#include "backend/core/NakamaLogger.h"
#include "backend/session/ServerClients.h"
#include "engine/base/EnumName.h"

namespace Nakama {

using Verdict = UpdateCheckGate::Verdict;

std::optional<UpdateCheckCacheEntry> UpdateCheckGate::CachedDecision() const {
    if (!settings->updateCheckOncePerVersion) return std::nullopt;
    return UpdateCheckCache::TryRead(PlatformUtils::Version());
}

// A platform set by a test wins. An unsupported one gives nothing, which skips the check instead
// of failing the start.
static std::optional<MobilePlatform> PlatformToCheck() {
    if (NakamaUpdateCheckTestOverrides::Platform()) return NakamaUpdateCheckTestOverrides::Platform();
    try {
        return MobilePlatformExtensions::FromRuntimePlatform(PlatformUtils::Platform());
    } catch (const ArgumentOutOfRangeException&) {
        NakamaLogger::Auth().InfoFormat(
            "Update check skipped: platform '{0}' is not supported.", EnumName(PlatformUtils::Platform()));
        return std::nullopt;
    }
}

// The resolver must not be null, as it is used without a check once an update is wanted.
Task<Verdict> UpdateCheckGate::RunUpdateCheckAsync(Resolver resolver, CancellationToken token) {
    const std::optional<MobilePlatform> platform = PlatformToCheck();
    if (!platform) co_return nullptr;
    const std::shared_ptr<IUpdateCheckClient> client = server->TryGetClient<IUpdateCheckClient>();
    if (!client) {
        NakamaLogger::Auth().Warn(
            "UpdateCheckResolver registered but no IUpdateCheckClient is available; skipping update check.");
        co_return nullptr;
    }

    std::optional<UpdateCheckResponse> response;
    try {
        auto answer = client->UpdateCheck(*platform, PlatformUtils::Version(), token);
        response = co_await answer;
    } catch (...) {
        // A cancelled start has to end as cancelled. Only other failures go on to the cache, with
        // the response left empty.
        if (token.IsCancelled() || GrpcCallCancellation::IsCancellation(std::current_exception())) throw;
        NakamaLogger::Auth().Exception(
            std::current_exception(), "Update check call failed; falling back to cache if available.");
    }
    if (!response) {
        // The entry's age is logged but not tested: with the server unreachable, an old answer
        // still counts.
        const std::optional<UpdateCheckCacheEntry> cached = CachedDecision();
        if (!cached) co_return nullptr;
        NakamaLogger::Auth().InfoFormat("Replaying cached update check (age {0:F1} min, action={1}) after RPC failure.",
            cached->AgeMinutes(), EnumName(cached->response.action));
        auto replayed = ConsumeCachedUpdateCheckAsync(resolver, *cached);
        co_return co_await replayed;
    }

    if (response->action == UpdateCheckAction::None) {
        // Without this, an earlier Force could be replayed for the same version the next time the
        // call fails.
        UpdateCheckCache::Clear();
        co_return nullptr;
    }
    if (settings->updateCheckOncePerVersion)
        UpdateCheckCache::Persist(PlatformUtils::Version(), *response, settings->updateCheckCacheTtlMinutes);
    auto verdict = ApplyAsync(resolver, *response, "Update check resolver threw; proceeding to auth.", token);
    co_return co_await verdict;
}

// No cancellation token is passed on, so the resolver of a replayed answer gets an empty one.
Task<Verdict> UpdateCheckGate::ConsumeCachedUpdateCheckAsync(Resolver resolver, UpdateCheckCacheEntry entry) {
    return ApplyAsync(std::move(resolver), std::move(entry.response),
        "Update check resolver threw on cached response; treating as Proceed.", {});
}

// The text is kept as a bare pointer across the wait, so it must outlive the task, as the string
// literals passed here do.
Task<Verdict> UpdateCheckGate::ApplyAsync(
    Resolver resolver, UpdateCheckResponse response, const char* whenResolverThrows, CancellationToken token) {
    // Forced updates leave before any waiting: neither the resolver's answer nor its failure can
    // change this verdict.
    if (response.action == UpdateCheckAction::Force)
        co_return BuildUpdateRequiredArgs(response.action, StartForcedUpdateResolver(resolver, response));
    try {
        auto resolved = resolver->Resolve(response, token);
        const UpdateCheckResolution resolution = co_await resolved;
        if (resolution == UpdateCheckResolution::Block)
            co_return BuildUpdateRequiredArgs(response.action, response.updateUrl);
    } catch (const OperationCanceledException&) {
        // This must come before the general handler, which would log the cancellation and let the
        // start proceed.
        throw;
    } catch (...) {
        NakamaLogger::Auth().Exception(std::current_exception(), whenResolverThrows);
    }
    co_return nullptr;
}

Verdict UpdateCheckGate::BuildUpdateRequiredArgs(UpdateCheckAction action, const std::string& updateUrl) const {
    std::string message = action == UpdateCheckAction::Force ? "Forced update required by server"
                                                             : "Update required (resolver returned Block)";
    if (!updateUrl.empty()) message += ". Update URL: " + updateUrl;
    return std::make_shared<NakamaInitEventArgs>(
        NakamaInitResult::UpdateRequired, settings->environment, server->UserId(), message, updateUrl);
}

// ---- The wall of a forced update: one at a time, and nobody waits for it

// Gives the address that the wall shows.
std::string UpdateCheckGate::StartForcedUpdateResolver(const Resolver& resolver, const UpdateCheckResponse& response) {
    if (!wallUrl) {
        // Set before the resolver starts, because one that finishes during the call clears it
        // again. In the other order the address would stay behind and no later wall could open.
        wallUrl = response.updateUrl;
        ResolveForcedUpdateInBackgroundAsync(resolver, response, ++wallGeneration).Forget("Forced update");
        // The response's own address is returned, since wallUrl may already be empty here.
        return response.updateUrl;
    }
    if (*wallUrl == response.updateUrl)
        NakamaLogger::Auth().Debug("Force update resolver is already running; reusing its update wall.");
    else
        NakamaLogger::Auth().Warn(
            "Force update URL changed while its resolver UI was still running; "
            "the existing wall and its URL remain authoritative for this attempt.");
    // If a wall for address A is open and the server now names B, the verdict carries A, matching
    // what the player sees.
    return *wallUrl;
}

// Uses the gate again after the wait, so the gate must still exist when the resolver ends.
Task<void> UpdateCheckGate::ResolveForcedUpdateInBackgroundAsync(
    Resolver resolver, UpdateCheckResponse response, int generation) {
    try {
        auto resolved = resolver->Resolve(response, {});
        const UpdateCheckResolution resolution = co_await resolved;
        if (resolution == UpdateCheckResolution::Proceed)
            NakamaLogger::Auth().Warn(
                "Update check resolver returned Proceed for Force action; the server block remains authoritative.");
    } catch (const OperationCanceledException&) {
        NakamaLogger::Auth().Info(
            "Update check resolver cancelled while presenting a Force update; the server block remains authoritative.");
    } catch (...) {
        NakamaLogger::Auth().Exception(std::current_exception(),
            "Update check resolver failed while presenting a Force update; the server block remains authoritative.");
    }
    // Only the current wall may clear the address. If wall 1 is running, Reset moves the
    // generation to 2 and the next wall gets 3, so the late end of wall 1 leaves wall 3 alone.
    if (generation == wallGeneration) wallUrl.reset();
}

// The running resolver is not stopped; it merely loses its hold on the address, and the next
// forced update starts a new one.
void UpdateCheckGate::Reset() {
    wallUrl.reset();
    wallGeneration++;
}

}
