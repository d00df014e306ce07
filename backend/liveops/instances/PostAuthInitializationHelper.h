// What a live-ops module does after a sign-in: list the player's instances, bind their containers, sync them, and never
// act for somebody who has left meanwhile.
#pragma once
#include "backend/liveops/common/LiveOpsEvent.h"
#include "backend/liveops/instances/FeatureInstanceService.h"

namespace Nakama {

// A service that can forget what it has stored, when the server lists no instance of its feature.
class IEmptyOnlineSnapshotApplier {
public:
    virtual ~IEmptyOnlineSnapshotApplier() = default;
    virtual Task<void> ApplyEmptyOnlineSnapshotAsync(CancellationToken token = {}) = 0;
};

struct PostAuthExceptionPolicy {
    // The network's, the disk's, any status of the server.
    static bool IsRecoverable(const std::exception_ptr& failure);
    static std::string Categorize(const std::exception_ptr& failure);
};

// Where a module's run logs, and which failures it passes over.
struct PostAuthModulePolicy {
    using Log = Callback<void(const std::string&)>;
    PostAuthModulePolicy(Log logInfo, Log logWarn, Callback<bool(const std::exception_ptr&)> isRecoverableException,
        Callback<std::string(const std::exception_ptr&)> categorizeException);
    explicit PostAuthModulePolicy(LogSource log);  // with PostAuthExceptionPolicy

    Log logInfo, logWarn;
    Callback<bool(const std::exception_ptr&)> isRecoverableException;
    Callback<std::string(const std::exception_ptr&)> categorizeException;
};

struct PostAuthListFailure {
    static void ThrowIfNotRecoverable(
        const Error<FeatureInstanceError>& error, const PostAuthModulePolicy& policy, const CancellationToken& token);
    static void ThrowOrLogSkip(const Error<FeatureInstanceError>& error, const PostAuthModulePolicy& policy,
        const std::string& featureId, const CancellationToken& token);
};

using PostAuthStep = Callback<Task<void>(CancellationToken)>;

// The server says that the player has no instance of a feature: its containers are unbound and its records emptied.
struct AuthoritativeEmptyOnlineSnapshot {
    enum class ApplyOutcome { Applied, UnbindFailed };
    static Task<ApplyOutcome> ApplyAsync(std::string featureId,
        Callback<void(const ContainerEntries&)> updateAssociationCache, PostAuthStep unbindAsync,
        PostAuthStep flushPersistedAsync, PostAuthModulePolicy policy, CancellationToken token);
};

// One run of one module.
struct PostAuthRun {
    std::string moduleName, featureId, userId;
    Callback<Task<FeatureInstanceListOutcome>(CancellationToken)> listFeatureInstances;  // none: there is no directory
    Callback<void(const ContainerEntries&)> updateAssociationCache;  // may be none
    Callback<Task<void>(std::vector<std::string> containerIds, CancellationToken)> bindContainerIds;
    PostAuthStep applyEmptyOnlineSnapshot;  // may be none
    PostAuthStep syncAllAsync;
    Callback<int()> getContainerCount;
    PostAuthModulePolicy policy;
    CancellationToken token;
    Callback<bool()> isCurrentUser;  // may be none

    bool HasUserChanged() const { return isCurrentUser && !isCurrentUser(); }
};

struct PostAuthInitializationHelper {
    enum class ResolveOutcome { Skipped, EmptyList, Bound, BindFailed };
    static Task<void> RunAsync(PostAuthRun run);

    // All of it but the sync, for a module that has its own. False when none is due; the name is that sync's in the
    // log.
    static Task<bool> BindAsync(PostAuthRun run, const char* syncName);

    // For PostAuthRun; both give none for none.
    static Callback<Task<FeatureInstanceListOutcome>(CancellationToken)> ListOf(
        std::shared_ptr<IFeatureInstanceService> directory);
    static PostAuthStep EmptySnapshotOf(std::shared_ptr<IEmptyOnlineSnapshotApplier> service);
};

}
