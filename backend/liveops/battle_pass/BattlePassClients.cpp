/*
 * Talks to the battle pass service over gRPC and turns its protobuf answers into the game's own
 * types. Each call fills a request and sends it as the user together with a mapper, which checks
 * the answer for an epic failure or a refusal before the data is used. Calls that return the
 * player's state share DataOf, so a null snapshot means that the server sent no data. One client
 * serves the game, the other changes the state for testers, and both build on PassClient.
 */
#include "backend/liveops/battle_pass/BattlePassClients.h"

#include "backend/core/GrpcClient.h"
#include "backend/core/NakamaLogger.h"
#include "backend/core/WireRecords.h"
#include "backend/liveops/battle_pass/BattlePassSettings.h"
#include "battle_pass.pb.h"

namespace Nakama::BattlePass {

// Together with the method names below, this selects the remote call, so it must match the
// service's definition on the server.
static constexpr const char* serviceName = "nakama.api.BattlePass";

// A template, because the answer types have the same epic_failure() accessor. The exception is
// what makes the call fail for its caller.
template <class Answer> static void ThrowIfEpicFailure(const Answer& answer) {
    if (answer.epic_failure())
        throw InvalidOperationException("Server returned an epic failure for the Battle Pass request.");
}

// The wire has only a flag for claimed, so every milestone comes out as either Claimed or
// Unclaimed.
static BattlePassMilestoneData MapMilestone(const wire::BattlePassMilestoneData& milestone) {
    return {milestone.claimed() ? BattlePassMilestoneStatus::Claimed : BattlePassMilestoneStatus::Unclaimed,
        ToMap(milestone.tags()), ToMap(milestone.requirements()), ToMap(milestone.rewards())};
}

// Protobuf maps iterate in no fixed order. Storing each milestone under its number makes the
// result independent of it.
static BattlePassTrackData MapTrack(const wire::BattlePassTrackData& track) {
    BattlePassTrackData mapped{track.locked()};
    for (const auto& entry : track.milestones()) mapped.milestones[entry.first] = MapMilestone(entry.second);
    return mapped;
}

// The values are matched by position, so their order must follow the fields of
// BattlePassInfiniteRewardConfig.
static BattlePassInfiniteRewardConfig MapInfiniteRewardConfig(const wire::BattlePassInfiniteRewardConfig& reward) {
    return {reward.enabled(), ToMap(reward.requirements()), ToMap(reward.rewards()), reward.max_claims()};
}

static BattlePassSnapshot MapData(const wire::BattlePassData& data) {
    const auto mapped = std::make_shared<BattlePassData>();
    mapped->balance = ToMap(data.balance());
    mapped->tags = ToMap(data.tags());
    mapped->infiniteClaimCount = data.infinite_claim_count();
    // Without the message the field keeps its default, so a pass with no infinite reward can be
    // told from one that sent a config.
    if (data.has_infinite_reward()) mapped->infiniteReward = MapInfiniteRewardConfig(data.infinite_reward());
    for (const auto& entry : data.tracks()) mapped->tracks[entry.first] = MapTrack(entry.second);
    return mapped;
}

// The failure check comes first, so data that accompanies an epic failure is never mapped.
template <class Answer> static BattlePassSnapshot DataOf(const Answer& answer) {
    ThrowIfEpicFailure(answer);
    return answer.has_data() ? MapData(answer.data()) : nullptr;
}

// A refusal is no failure when the track is open already, as after an unlock whose answer was lost.
static BattlePassSnapshot DataAfterUnlock(const wire::BattlePassUnlockTrackResp& answer, const std::string& trackId) {
    // Throws on an epic failure before the status is looked at, so an open track can't hide one.
    const BattlePassSnapshot data = DataOf(answer);
    const BattlePassTrackData* track = data ? data->FindTrack(trackId) : nullptr;
    // A status other than OK still passes if the returned data shows the track unlocked. If the
    // data is missing, lacks the track or has it locked, the refusal is thrown. An OK without data
    // returns null.
    if (answer.status() == wire::UNLOCK_OK || (track && !track->locked)) return data;
    throw InvalidOperationException(Format("Server refused to unlock the track (status {0}).", answer.status()));
}

static BattlePassConfigs MapConfigs(const wire::BattlePassGetConfigsResp& answer) {
    BattlePassConfigs configs;
    for (const auto& entry : answer.configs()) {
        // The entry is created before the timing is checked, so an instance without timing still
        // appears in the result, with the default config.
        BattlePassConfig& config = configs[entry.first];
        if (entry.second.has_timing()) config.timing = FromWire(entry.second.timing());
    }
    return configs;
}

// Starts a request with only the instance id. Fields that the caller doesn't set keep their
// protobuf defaults: empty maps and lists, and 0 for numbers.
template <class Request> static Request RequestFor(const std::string& instanceId) {
    Request request;
    request.set_instance_id(instanceId);
    return request;
}

namespace {
// What both clients share.
template <class Interface> class PassClient : public GrpcClient<Interface> {
public:
    PassClient() : GrpcClient<Interface>(serviceName) {}
    void Initialize(const std::shared_ptr<INakamaServer>& server) override {
        GrpcClient<Interface>::Initialize(server);
        // The object is polymorphic, so typeid names the concrete client and the log tells the two
        // apart.
        BattlePassLogger::Service().Info(ShortName(typeid(*this)) + " initialized");
    }

protected:
    // Response can't be deduced from the arguments, so callers must name it; it selects both the
    // parsed message and the matching DataOf.
    template <class Response>
    Task<BattlePassSnapshot> Ask(const char* method, const Message& request, CancellationToken token) const {
        // The base class depends on a template parameter, so the compiler finds SendAsUser only
        // through this->, and needs the word template to read the <.
        return this->template SendAsUser<Response>(method, request, std::move(token), &DataOf<Response>);
    }
};

class GrpcBattlePassClient final : public PassClient<IBattlePassClient> {
public:
    Task<BattlePassConfigs> GetConfigsAsync(std::vector<std::string> instanceIds, CancellationToken token) override {
        wire::BattlePassGetConfigsReq request;
        // Ids are sent in the given order, duplicates included. An empty list still sends a
        // request, without ids.
        for (const std::string& id : instanceIds) request.add_instance_ids(id);
        return SendAsUser<wire::BattlePassGetConfigsResp>("BattlePassGetConfigs", request, token, &MapConfigs);
    }

    // Sends the client's view of the balance, the claims and the infinite claim count in one
    // request, and returns the state the server answers with.
    Task<BattlePassSnapshot> SyncAsync(std::string instanceId, Amounts balance,
        std::vector<BattlePassClaimedMilestoneRef> claimedMilestones, int infiniteClaimCount,
        CancellationToken token) override {
        auto request = RequestFor<wire::BattlePassSyncReq>(instanceId);
        // insert doesn't overwrite existing keys, which makes no difference here because the
        // request's map is still empty.
        request.mutable_balance()->insert(balance.begin(), balance.end());
        request.set_infinite_claim_count(infiniteClaimCount);
        for (const BattlePassClaimedMilestoneRef& claim : claimedMilestones) {
            // The new element belongs to the request, so filling it through the reference is
            // enough.
            wire::BattlePassClaimedMilestone& sent = *request.add_claimed_milestones();
            sent.set_track_id(claim.trackId);
            sent.set_milestone_num(claim.milestoneNum);
        }
        return Ask<wire::BattlePassSyncResp>("BattlePassSync", request, token);
    }

    Task<BattlePassSnapshot> UnlockTrackAsync(
        std::string instanceId, std::string trackId, CancellationToken token) override {
        auto request = RequestFor<wire::BattlePassUnlockTrackReq>(instanceId);
        request.set_track_id(trackId);
        // The lambda holds its own copy of the track id, because the answer arrives after this
        // method has returned. DataOf alone wouldn't do here, as it ignores the status.
        return SendAsUser<wire::BattlePassUnlockTrackResp>("BattlePassUnlockTrack", request, token,
            [trackId](const wire::BattlePassUnlockTrackResp& answer) { return DataAfterUnlock(answer, trackId); });
    }
};

class GrpcBattlePassDebugClient final : public PassClient<IBattlePassDebugClient>,
                                        public std::enable_shared_from_this<GrpcBattlePassDebugClient> {
public:
    // Two calls in a row: the reset's answer is only checked for failure, and the sync then
    // fetches the state to return.
    Answer ResetAsync(std::string instanceId, CancellationToken token) override {
        auto resetting = SendAsUser<wire::BattlePassResetDebugResp>("BattlePassResetDebug",
            RequestFor<wire::BattlePassResetDebugReq>(instanceId), token,
            &ThrowIfEpicFailure<wire::BattlePassResetDebugResp>);
        // The sync must wait for this, or it could read the state from before the reset. If the
        // reset fails, the exception leaves here and no sync is sent.
        co_await resetting;
        // Carries only the instance id, so the balance and the claims are empty and the infinite
        // claim count is 0, as fits a pass that was just reset.
        auto syncing =
            Ask<wire::BattlePassSyncResp>("BattlePassSync", RequestFor<wire::BattlePassSyncReq>(instanceId), token);
        co_return co_await syncing;
    }

    Answer SetTokensAsync(std::string instanceId, Amounts balance, CancellationToken token) override {
        auto request = RequestFor<wire::BattlePassSetTokensDebugReq>(instanceId);
        request.mutable_balance()->insert(balance.begin(), balance.end());
        return Ask<wire::BattlePassSetTokensDebugResp>("BattlePassSetTokensDebug", request, token);
    }

    Answer SetMilestoneStatusAsync(std::string instanceId, std::string trackId, int milestoneNum,
        BattlePassMilestoneStatus status, CancellationToken token) override {
        auto request = RequestFor<wire::BattlePassSetMilestoneStatusDebugReq>(instanceId);
        request.set_track_id(trackId);
        request.set_milestone_num(milestoneNum);
        // The wire takes a flag, so any status but Claimed is sent as unclaimed.
        request.set_claimed(status == BattlePassMilestoneStatus::Claimed);
        return Ask<wire::BattlePassSetMilestoneStatusDebugResp>("BattlePassSetMilestoneStatusDebug", request, token);
    }

    Answer SetTrackLockedAsync(
        std::string instanceId, std::string trackId, bool locked, CancellationToken token) override {
        auto request = RequestFor<wire::BattlePassSetTrackLockedDebugReq>(instanceId);
        request.set_track_id(trackId);
        request.set_locked(locked);
        return Ask<wire::BattlePassSetTrackLockedDebugResp>("BattlePassSetTrackLockedDebug", request, token);
    }

    // Sends the count itself, not a difference: 3 asks for a count of 3, whatever it was before.
    Answer SetInfiniteClaimCountAsync(
        std::string instanceId, int infiniteClaimCount, CancellationToken token) override {
        auto request = RequestFor<wire::BattlePassSetInfiniteClaimCountDebugReq>(instanceId);
        request.set_infinite_claim_count(infiniteClaimCount);
        return Ask<wire::BattlePassSetInfiniteClaimCountDebugResp>(
            "BattlePassSetInfiniteClaimCountDebug", request, token);
    }
};
}

// The client comes back without a server. Whoever makes it still has to call Initialize.
std::shared_ptr<IBattlePassClient> MakeBattlePassClient() { return std::make_shared<GrpcBattlePassClient>(); }
std::shared_ptr<IBattlePassDebugClient> MakeBattlePassDebugClient() {
    return std::make_shared<GrpcBattlePassDebugClient>();
}

}
