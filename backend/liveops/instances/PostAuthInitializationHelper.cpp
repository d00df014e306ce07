/*
 * Runs what a live-ops module does once a player has signed in: fetch the instance list, pick out
 * the feature's containers, bind them and then sync. RunAsync goes through BindAsync to the
 * resolving step, which ends in one outcome that decides whether a sync is due. An answer without
 * containers empties the module, whereas a list that couldn't be had leaves the bindings alone and
 * still allows a sync. Between the steps the run looks again whether the player has changed.
 * Recoverable failures of listing and binding become warnings, while other failures leave as
 * exceptions.
 */
#include "backend/liveops/instances/PostAuthInitializationHelper.h"

#include "backend/liveops/instances/LiveOpsRetry.h"
#include "engine/base/Text.h"

namespace Nakama {

using ResolveOutcome = PostAuthInitializationHelper::ResolveOutcome;

// ---- Which failures are passed over

static const char* RecoverableCategory(const std::exception_ptr& failure) {
    if (ErrorAs<TimeoutException>(failure)) return "timeout";
    if (ErrorAs<IOException>(failure)) return "I/O";
    // Only this subclass counts; an ordinary InvalidOperationException falls through to null,
    // which means not recoverable.
    if (ErrorAs<LiveOpsInvalidResultException>(failure)) return "invalid-result";
    return ErrorAs<RpcException>(failure) ? "RPC" : nullptr;
}

// The pointer converts to bool, so a failure is recoverable exactly when it has a category above.
bool PostAuthExceptionPolicy::IsRecoverable(const std::exception_ptr& failure) { return RecoverableCategory(failure); }

std::string PostAuthExceptionPolicy::Categorize(const std::exception_ptr& failure) {
    const char* category = RecoverableCategory(failure);
    return category ? category : TypeNameOfError(failure);
}

PostAuthModulePolicy::PostAuthModulePolicy(Log logInfo, Log logWarn,
    Callback<bool(const std::exception_ptr&)> isRecoverableException,
    Callback<std::string(const std::exception_ptr&)> categorizeException)
    : logInfo(NotNull(logInfo, "logInfo")),
      logWarn(NotNull(logWarn, "logWarn")),
      isRecoverableException(NotNull(isRecoverableException, "isRecoverableException")),
      categorizeException(NotNull(categorizeException, "categorizeException")) {}

// The log category is looked up for every line written, not once when the policy is built.
PostAuthModulePolicy::PostAuthModulePolicy(LogSource log)
    : PostAuthModulePolicy([log](const std::string& line) { log().Info(line); },
          [log](const std::string& line) { log().Warn(line); }, &PostAuthExceptionPolicy::IsRecoverable,
          &PostAuthExceptionPolicy::Categorize) {}

// Within a catch block. The pattern takes the feature, the failure's category and its text.
static void WarnOrRethrow(const char* pattern, const PostAuthModulePolicy& policy, const std::string& featureId) {
    const std::exception_ptr failure = std::current_exception();
    // Cancellation passes on even if the policy would forgive it. The bare throw keeps the
    // original exception, which is why the handler must still be active.
    if (ErrorAs<OperationCanceledException>(failure) || !policy.isRecoverableException(failure)) throw;
    policy.logWarn(Format(pattern, featureId, policy.categorizeException(failure), DescribeFully(failure)));
}

// Comes back only for RequestFailed with an exception the policy can forgive, so callers may then
// read that exception.
void PostAuthListFailure::ThrowIfNotRecoverable(
    const Error<FeatureInstanceError>& error, const PostAuthModulePolicy& policy, const CancellationToken& token) {
    if (error.Code() == FeatureInstanceError::Cancelled) {
        token.ThrowIfCancelled();
        // Reached when the list was cancelled but this token wasn't; the run still ends as a
        // cancellation.
        throw OperationCanceledException(error.Message().empty() ? "The operation was cancelled." : error.Message());
    }
    // For instance NotReady without an exception: there is nothing to rethrow, so one is made from
    // the error's text.
    if (!error.HasException())
        throw InvalidOperationException(
            Format("Feature Instance list failed and cannot be recovered from: {0}", error.ToString()));
    if (error.Code() != FeatureInstanceError::RequestFailed || !policy.isRecoverableException(error.Exception()))
        std::rethrow_exception(error.Exception());
}

// Shared, so that a list call that throws and one that returns an error read alike in the log.
static constexpr const char* listFailed = "Failed to list Feature Instance for feature '{0}' ({1}): {2}";

void PostAuthListFailure::ThrowOrLogSkip(const Error<FeatureInstanceError>& error, const PostAuthModulePolicy& policy,
    const std::string& featureId, const CancellationToken& token) {
    ThrowIfNotRecoverable(error, policy, token);
    policy.logWarn(Format(listFailed, featureId, policy.categorizeException(error.Exception()), error.Message()));
}

// ---- The run

Task<AuthoritativeEmptyOnlineSnapshot::ApplyOutcome> AuthoritativeEmptyOnlineSnapshot::ApplyAsync(std::string featureId,
    Callback<void(const ContainerEntries&)> updateAssociationCache, PostAuthStep unbindAsync,
    PostAuthStep flushPersistedAsync, PostAuthModulePolicy policy, CancellationToken token) {
    // The associations are cleared first and stay cleared even if unbinding fails.
    if (updateAssociationCache) updateAssociationCache(ContainerEntries());
    try {
        auto unbinding = unbindAsync(token);
        co_await unbinding;
    } catch (...) {
        WarnOrRethrow("Failed to unbind containers for empty feature '{0}' ({1}): {2}", policy, featureId);
        // Stops before the flush, so the persisted state isn't touched while the old containers
        // may still be bound.
        co_return ApplyOutcome::UnbindFailed;
    }
    if (!flushPersistedAsync) co_return ApplyOutcome::Applied;
    try {
        auto flushing = flushPersistedAsync(token);
        co_await flushing;
    } catch (...) {
        // By now the containers are unbound, so a recoverable flush failure is only a warning and
        // the outcome remains Applied.
        WarnOrRethrow("Failed to flush persisted state for empty feature '{0}' ({1}): {2}", policy, featureId);
    }
    co_return ApplyOutcome::Applied;
}

// None when the bindings are to stay as they are.
static Task<std::optional<ContainerEntries>> ListEntriesAsync(PostAuthRun run) {
    // ListOf gives an empty callback when there is no directory. The bindings then stay as they
    // are and a sync can still follow.
    if (!run.listFeatureInstances) {
        run.policy.logWarn("IFeatureInstanceService is not registered. Skipping container resolution.");
        co_return std::nullopt;
    }
    FeatureInstanceListOutcome list;
    try {
        auto listing = run.listFeatureInstances(run.token);
        list = co_await listing;
    } catch (...) {
        WarnOrRethrow(listFailed, run.policy, run.featureId);
        co_return std::nullopt;
    }
    // Asked before the error is looked at, so that a failure belonging to the previous player is
    // dropped too and can't throw.
    if (run.HasUserChanged())
        run.policy.logInfo(
            "Discarding Feature Instance result for feature '" + run.featureId + "' because the user changed.");
    else if (list.IsFailure()) PostAuthListFailure::ThrowOrLogSkip(list.Error(), run.policy, run.featureId, run.token);
    else co_return FeatureInstanceContainerFilter::Enumerate(list.Value(), run.featureId);
    co_return std::nullopt;
}

static Task<ResolveOutcome> ApplyEmptyListAsync(PostAuthRun run) {
    run.policy.logWarn("No feature instance found for featureId='" + run.featureId +
                       "'. Applying authoritative empty online snapshot.");
    // Binding an empty set of ids serves as the unbinding. The reference to run holds because this
    // coroutine owns that copy and waits for the call to finish.
    const PostAuthStep unbind = [&run](CancellationToken token) { return run.bindContainerIds({}, token); };
    auto applying = AuthoritativeEmptyOnlineSnapshot::ApplyAsync(
        run.featureId, run.updateAssociationCache, unbind, run.applyEmptyOnlineSnapshot, run.policy, run.token);
    const auto outcome = co_await applying;
    co_return outcome == AuthoritativeEmptyOnlineSnapshot::ApplyOutcome::Applied ? ResolveOutcome::EmptyList
                                                                                 : ResolveOutcome::BindFailed;
}

static Task<ResolveOutcome> BindEntriesAsync(PostAuthRun run, ContainerEntries entries) {
    if (run.updateAssociationCache) run.updateAssociationCache(entries);
    // Asked again right before binding, so that ids listed for one player aren't bound for the
    // next. The associations have been updated by then.
    if (run.HasUserChanged()) co_return ResolveOutcome::Skipped;
    std::vector<std::string> ids;
    for (const FeatureInstanceContainerEntry& entry : entries) ids.push_back(entry.containerId);
    try {
        auto binding = run.bindContainerIds(ids, run.token);
        co_await binding;
    } catch (...) {
        WarnOrRethrow("Failed to bind container ids for feature '{0}' ({1}): {2}", run.policy, run.featureId);
        co_return ResolveOutcome::BindFailed;
    }
    run.policy.logInfo(
        Format("Resolved {0} container(s) for feature '{1}': [{2}]", ids.size(), run.featureId, Join(ids, ", ")));
    co_return ResolveOutcome::Bound;
}

static Task<ResolveOutcome> ResolveContainersAsync(PostAuthRun run) {
    auto listing = ListEntriesAsync(run);
    const std::optional<ContainerEntries> entries = co_await listing;
    if (!entries) co_return ResolveOutcome::Skipped;
    // An empty set is an answer of its own; having no set at all has already returned above as
    // Skipped.
    auto binding = entries->empty() ? ApplyEmptyListAsync(run) : BindEntriesAsync(run, *entries);
    co_return co_await binding;
}

// True means that a sync is due. That holds for Bound and Skipped alike: after a refused list the
// module syncs what was bound before.
Task<bool> PostAuthInitializationHelper::BindAsync(PostAuthRun run, const char* syncName) {
    if (IsBlank(run.featureId)) throw ArgumentException("featureId is required.", "featureId");
    if (IsBlank(run.userId))
        throw ArgumentException("userId is required (use the same value as Nakama auth / ObParams.UserId).", "userId");
    run.token.ThrowIfCancelled();
    if (run.HasUserChanged()) {
        run.policy.logInfo(run.moduleName + ": post-auth initialization skipped because the user changed.");
        co_return false;
    }
    run.policy.logInfo(run.moduleName + ": initializing after authentication for user " + run.userId);
    auto resolving = ResolveContainersAsync(run);
    const ResolveOutcome outcome = co_await resolving;
    // The wait may have been long, so the token and the player are both looked at again before the
    // outcome is used.
    run.token.ThrowIfCancelled();
    if (run.HasUserChanged())
        run.policy.logInfo(run.moduleName + ": discarding post-auth result because the user changed.");
    else if (outcome == ResolveOutcome::BindFailed)
        run.policy.logWarn(Format(
            "{0} skipped: BindContainerIds failed for feature '{1}'. See preceding warning for the underlying error.",
            syncName, run.featureId));
    else if (outcome == ResolveOutcome::EmptyList)
        run.policy.logInfo(
            "Applied authoritative empty online snapshot for featureId='" + run.featureId + "'. Sync skipped.");
    else co_return true;
    co_return false;
}

Task<void> PostAuthInitializationHelper::RunAsync(PostAuthRun run) {
    auto binding = BindAsync(run, "SyncAllAsync");
    if (const bool isSyncDue = co_await binding; !isSyncDue) co_return;
    // A run whose list was skipped gets this far too, so there may be nothing bound to sync.
    if (run.getContainerCount() == 0) {
        run.policy.logWarn("SyncAllAsync skipped: no containers are bound for feature '" + run.featureId + "'.");
        co_return;
    }
    auto syncing = run.syncAllAsync(run.token);
    co_await syncing;
}

Callback<Task<FeatureInstanceListOutcome>(CancellationToken)> PostAuthInitializationHelper::ListOf(
    std::shared_ptr<IFeatureInstanceService> directory) {
    if (!directory) return nullptr;
    // The callback shares ownership, so the directory lives as long as a run may call it.
    return [directory](CancellationToken token) { return directory->List(std::move(token)); };
}

PostAuthStep PostAuthInitializationHelper::EmptySnapshotOf(std::shared_ptr<IEmptyOnlineSnapshotApplier> service) {
    // A null step makes ApplyAsync leave out the flush and still report Applied.
    if (!service) return nullptr;
    return [service](CancellationToken token) { return service->ApplyEmptyOnlineSnapshotAsync(std::move(token)); };
}

}
