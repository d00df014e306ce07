/*
 * Declares the battle pass calls, split into an interface for the game and one for testers, with a
 * factory for each. Callers see only these interfaces, so the gRPC and protobuf types stay in the
 * implementation. Except for the configs, each call gives the state after it as a snapshot, which
 * may be null.
 */
#pragma once
#include "backend/core/NakamaServer.h"
#include "backend/liveops/battle_pass/BattlePassData.h"

namespace Nakama::BattlePass {

// The server's battle pass. An answer without data gives none; an epic failure or a refused track fails the call.
class IBattlePassClient : public INakamaClient {
public:
    virtual Task<BattlePassConfigs> GetConfigsAsync(std::vector<std::string> instanceIds, CancellationToken token) = 0;
    // The claims and the count go along with the balance, so pass all of them: an empty list is
    // sent as no claims.
    virtual Task<BattlePassSnapshot> SyncAsync(std::string instanceId, Amounts balance,
        std::vector<BattlePassClaimedMilestoneRef> claimedMilestones, int infiniteClaimCount,
        CancellationToken token) = 0;
    virtual Task<BattlePassSnapshot> UnlockTrackAsync(
        std::string instanceId, std::string trackId, CancellationToken token) = 0;
};

// The same service's calls for testers.
class IBattlePassDebugClient : public INakamaClient {
public:
    using Answer = Task<BattlePassSnapshot>;
    // Resets and then syncs, so it takes two round trips and may fail after the reset has already
    // happened.
    virtual Answer ResetAsync(std::string instanceId, CancellationToken token) = 0;
    virtual Answer SetTokensAsync(std::string instanceId, Amounts balance, CancellationToken token) = 0;
    virtual Answer SetMilestoneStatusAsync(std::string instanceId, std::string trackId, int milestoneNum,
        BattlePassMilestoneStatus status, CancellationToken token) = 0;
    virtual Answer SetTrackLockedAsync(
        std::string instanceId, std::string trackId, bool locked, CancellationToken token) = 0;
    virtual Answer SetInfiniteClaimCountAsync(
        std::string instanceId, int infiniteClaimCount, CancellationToken token) = 0;
};

std::shared_ptr<IBattlePassClient> MakeBattlePassClient();
std::shared_ptr<IBattlePassDebugClient> MakeBattlePassDebugClient();

}
