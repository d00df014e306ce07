/*
 * Declares the player's instance directory as an interface, with a service behind it that asks a
 * client for the list and answers timing questions from the copy it keeps. List has to succeed
 * before TryGetTiming can find anything, and dropping the copy sends the next List to the server
 * again. The copy belongs to one user id, so it is of no use after another sign-in.
 */
#pragma once
#include "backend/liveops/instances/FeatureInstance.h"
#include "engine/async/Task.h"
#include "sdk/util/Result.h"

class ITrustedTimeService;
class LogCategory;

namespace Nakama {

class IFeatureInstanceClient;
class IUserClient;

struct FeatureInstanceLogger {
    static LogCategory& Service();
};

using FeatureInstanceListOutcome = Result<FeatureInstanceList, FeatureInstanceError>;

// The instance directory of the signed-in player; FeatureInstanceModule hands it out. Main thread.
class IFeatureInstanceService {
public:
    virtual ~IFeatureInstanceService() = default;
    virtual bool IsReady() const = 0;
    virtual Task<FeatureInstanceListOutcome> List(CancellationToken token = {}) = 0;  // kept until the next sign-in
    virtual bool TryGetTiming(const std::string& containerId, FeatureInstanceTiming& timing) = 0;  // from the kept list
    virtual void InvalidateListCache() = 0;
};

// Keeps the last list, and the moment of its arrival that its deltas count from.
class FeatureInstanceService final : public IFeatureInstanceService,
                                     public std::enable_shared_from_this<FeatureInstanceService> {
public:
    // A state may differ from its deltas by up to this much before it is reported: 60 seconds pass
    // in silence, 61 are logged.
    static constexpr int ContradictionToleranceSeconds = 60;
    // The time service may be none.
    FeatureInstanceService(std::shared_ptr<IFeatureInstanceClient> client, std::shared_ptr<IUserClient> userClient,
        std::shared_ptr<ITrustedTimeService> trustedTimeService);

    bool IsReady() const override;
    Task<FeatureInstanceListOutcome> List(CancellationToken token = {}) override;
    bool TryGetTiming(const std::string& containerId, FeatureInstanceTiming& timing) override;
    void InvalidateListCache() override;

private:
    Task<FeatureInstanceListOutcome> FetchAsync(std::string userId, CancellationToken token);
    // The user id is the one the fetch began with. After a sign-out in between, the caller still
    // gets its answer but nothing is kept.
    void CommitIfStillCurrent(const std::string& userId, FeatureInstanceList result);
    const FeatureInstance* FindTimedInstance(const std::string& containerId);
    void WarnIfContainerIdIsShared(const FeatureInstance& best, const FeatureInstance& candidate);
    void WarnIfStateContradictsDeltas(const FeatureInstance& instance);
    DateTime UtcNow() const;

    std::shared_ptr<IFeatureInstanceClient> client;
    std::shared_ptr<IUserClient> userClient;
    std::shared_ptr<ITrustedTimeService> trustedTimeService;
    struct {
        FeatureInstanceList result;
        DateTime listAnchorUtc;
        // Each warning is given once per kept list, not at each timing query, and may come again
        // with the next list.
        bool deltaContradictionLogged = false, sharedContainerIdLogged = false;
    } cached;
    std::string cachedUserId;
    int initFailureCount = 0;
};

}
