/*
 * Declares the questions and the test changes that can be put to the active container. The base
 * class holds the service and asks it for the current data on each question, so nothing is cached
 * here between calls. The derived class adds the changes: those that pass their checks run through
 * RunMutationAsync, while ClearLocalCacheAsync stays on the device.
 */
#pragma once
#include "backend/liveops/battle_pass/IBattlePassService.h"

namespace Nakama::BattlePass {

// Forward declarations are enough, since the header uses these types just through references and
// shared pointers; the source file includes the full ones.
class BattlePassContainerHandler;
class IBattlePassDebugClient;
class IBattlePassServiceHooks;

// The questions of BattlePassDataInspection, put to the active container.
class IBattlePassDataInspection {
public:
    explicit IBattlePassDataInspection(std::shared_ptr<IBattlePassService> service) : service(std::move(service)) {}
    std::vector<BattlePassMilestoneEntry> GetMilestonesByStatus(
        const std::string& trackId, BattlePassMilestoneStatus status) const {
        // The shared pointer from CurrentData lives until the end of this full expression, which
        // keeps the raw pointer valid during the call. The entries returned are copies and may
        // outlive the data.
        return BattlePassDataInspection::GetMilestonesByStatus(service->CurrentData().get(), trackId, status);
    }
    std::optional<int> GetNextUnclaimedMilestone(const std::string& trackId) const {
        return BattlePassDataInspection::GetNextUnclaimedMilestone(trackId, service->CurrentData().get());
    }
    std::optional<int> GetHighestSatisfiedMilestoneByTokens(const std::string& trackId, const Amounts& balance) const {
        // The balance comes from the caller, not from the container, so a tester can ask what a
        // different amount would reach.
        return BattlePassDataInspection::GetHighestSatisfiedMilestoneByTokens(
            trackId, balance, service->CurrentData().get());
    }
    std::vector<std::string> ListBlockingReasonsForClaim(const std::string& trackId, int milestoneNum) const {
        // Here the container's own balance is used, unlike in the question above.
        return BattlePassDataInspection::ListBlockingReasonsForClaim(
            trackId, milestoneNum, service->CurrentData().get());
    }

private:
    std::shared_ptr<IBattlePassService> service;
};

// Lets testers change the active container: on the device first, and that stands when the server can't be reached.
class BattlePassDebugService final : public IBattlePassDataInspection,
                                     public std::enable_shared_from_this<BattlePassDebugService> {
public:
    using Changed = Task<Outcome<BattlePassDataPtr>>;
    // Service and hooks may be one object seen through two interfaces; they should stand for the
    // same container, or questions and changes would diverge.
    BattlePassDebugService(std::shared_ptr<IBattlePassDebugClient> debugClient,
        std::shared_ptr<IBattlePassService> service, std::shared_ptr<IBattlePassServiceHooks> hooks);

    Changed ResetAsync(CancellationToken token = {});
    Task<Result<BattlePassError>> ClearLocalCacheAsync(CancellationToken token = {});  // the reset without the server
    Changed SetTokensAsync(Amounts balance, CancellationToken token = {});
    Changed SetMilestoneStatusAsync(
        std::string trackId, int milestoneNum, BattlePassMilestoneStatus status, CancellationToken token = {});
    Changed SetTrackLockedAsync(std::string trackId, bool locked, CancellationToken token = {});
    Changed SetInfiniteClaimCountAsync(int infiniteClaimCount, CancellationToken token = {});
    Changed UnlockTrackAsync(std::string trackId, CancellationToken token = {}) {
        // Goes through the same target check as locking, so an unknown track gives
        // InvalidArgument.
        return SetTrackLockedAsync(std::move(trackId), false, std::move(token));
    }

private:
    // Changes it, then asks the server.
    using Mutation = Callback<Task<BattlePassSnapshot>(BattlePassContainerHandler&)>;
    Changed RunMutationAsync(const char* label, CancellationToken token, Mutation mutation);
    // The fault in words, for the caller to wrap as InvalidArgument; without a milestone number
    // just the track is checked.
    std::string FaultOfTarget(
        const std::string& trackId, std::optional<int> milestoneNum, const CancellationToken& token) const;

    std::shared_ptr<IBattlePassDebugClient> debugClient;
    std::shared_ptr<IBattlePassServiceHooks> hooks;
};
using IBattlePassDebugService = BattlePassDebugService;  // its name in DravikServices

}
