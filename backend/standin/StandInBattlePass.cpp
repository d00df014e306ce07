/*
 * Keeps each user's progress in a battle pass per instance and answers the calls that read or
 * change it. Handlers::Add wraps a member function so that each call finds its own progress,
 * changes it, and then sends back the whole pass if its answer has room for one. The tracks are
 * built once in the constructor and are the same for all users; what differs by user is the
 * tokens, claims, locks and the infinite claim count. Handlers run under the server's lock, so
 * this code takes none.
 */
#include "backend/standin/StandInBattlePass.h"

#include "battle_pass.pb.h"
#include "engine/base/StoredJson.h"

RECORD_TABLE(
    Nakama::StandInBattlePass::PassProgress, FIELD(balance), FIELD(claimed), FIELD(locked), FIELD(infiniteClaimCount));

namespace wire = nakama::api;

namespace Nakama {

static StandInServiceOf<StandInBattlePass> entry("battlePass");

// Both values count seconds since a moment: an instance that began 100 seconds ago and lasts 3600
// gives 100 and -3500, and the second turns positive once it is over. Returns false and leaves the
// message alone if the instance isn't among the current ones.
static bool TellTiming(StandInBackend& backend, const std::string& instanceId, wire::TimingData& told) {
    for (const StandInInstances::Timed& timed : backend.Service<StandInInstances>().Current()) {
        if (timed.instanceId != instanceId) continue;
        told.set_start_delta_seconds(int(backend.Now().UnixSeconds() - timed.startUnix));
        told.set_end_delta_seconds(told.start_delta_seconds() - timed.durationSeconds);
        return true;
    }
    return false;
}

// One call of one user for one instance.
struct StandInBattlePass::Handlers {
    template <class Request, class Answer>
    static void Add(
        StandInBattlePass& pass, const std::string& name, void (Handlers::*handle)(const Request&, Answer&)) {
        pass.backend.On<Request, Answer>("BattlePass/BattlePass" + name,
            [&pass, handle](const Request& request, Answer& answer, const ReceivedCall& call) {
                pass.Handle(answer, [&] {
                    // The index operators create empty progress at a user's first call for an
                    // instance. Handlers keeps a reference to it, so changes land in the map
                    // directly.
                    Handlers handlers{pass, pass.users[call.userId][request.instance_id()]};
                    (handlers.*handle)(request, answer);
                    // Decided for each answer type when compiling: one without a data field skips
                    // this. It runs after the handler, so the client sees the state with its
                    // change.
                    if constexpr (requires { answer.data(); }) handlers.Tell(*answer.mutable_data());
                });
            });
    }

    void Sync(const wire::BattlePassSyncReq& request, wire::BattlePassSyncResp& answer) {
        // Overwrites the tokens that the client names and keeps the others, unlike SetTokens,
        // which replaces the whole balance.
        for (const auto& amount : request.balance()) progress.balance[amount.first] = amount.second;
        for (const auto& claim : request.claimed_milestones())
            if (pass.tracks.contains(claim.track_id()) && !IsLocked(claim.track_id()))
                progress.claimed[claim.track_id()].insert(claim.milestone_num());
        // Never goes down here: with 5 stored and 3 sent it stays 5. SetInfiniteClaimCount can
        // lower it.
        progress.infiniteClaimCount = std::max(progress.infiniteClaimCount, request.infinite_claim_count());
        // mutable_timing creates the field before the search, so it is cleared again when nothing
        // was found.
        if (!TellTiming(pass.backend, request.instance_id(), *answer.mutable_timing())) answer.clear_timing();
    }
    void UnlockTrack(const wire::BattlePassUnlockTrackReq& request, wire::BattlePassUnlockTrackResp& answer) {
        // The order counts: an unknown track is refused without using up one of refusedTracks, and
        // each refusal by that counter lowers it by one. With refusesOpenTracks set, a track that
        // is already open is refused as well.
        if (!pass.tracks.contains(request.track_id()) || (pass.refusedTracks > 0 && pass.refusedTracks--) ||
            (pass.refusesOpenTracks && !IsLocked(request.track_id())))
            answer.set_status(wire::UNLOCK_INVALID_TRACK);
        else progress.locked[request.track_id()] = false;
    }
    void Reset(const wire::BattlePassResetDebugReq&, wire::BattlePassResetDebugResp&) { progress = {}; }
    void SetTokens(const wire::BattlePassSetTokensDebugReq& request, wire::BattlePassSetTokensDebugResp&) {
        progress.balance = {request.balance().begin(), request.balance().end()};
    }
    void SetMilestoneStatus(
        const wire::BattlePassSetMilestoneStatusDebugReq& request, wire::BattlePassSetMilestoneStatusDebugResp&) {
        // Takes the track and number as they come, without the checks in Sync.
        if (request.claimed()) progress.claimed[request.track_id()].insert(request.milestone_num());
        else progress.claimed[request.track_id()].erase(request.milestone_num());
    }
    void SetTrackLocked(
        const wire::BattlePassSetTrackLockedDebugReq& request, wire::BattlePassSetTrackLockedDebugResp&) {
        progress.locked[request.track_id()] = request.locked();
    }
    void SetInfiniteClaimCount(
        const wire::BattlePassSetInfiniteClaimCountDebugReq& request, wire::BattlePassSetInfiniteClaimCountDebugResp&) {
        progress.infiniteClaimCount = request.infinite_claim_count();
    }

    // A stored value wins; without one, premium tracks are locked and others open. A track with no
    // stored value must exist in the pass, or at() throws.
    bool IsLocked(const std::string& trackId) const {
        return progress.locked.contains(trackId) ? progress.locked.at(trackId) : pass.tracks.at(trackId).isPremium;
    }
    // Serves milestones and the infinite reward alike, since both messages have requirements and
    // rewards.
    template <class Wire> static void Tell(const Milestone& milestone, Wire& told) {
        (*told.mutable_requirements())["tokens"] = milestone.tokens;
        told.mutable_rewards()->insert(milestone.rewards.begin(), milestone.rewards.end());
    }
    void Tell(wire::BattlePassData& data) const {
        data.mutable_balance()->insert(progress.balance.begin(), progress.balance.end());
        data.mutable_tags()->insert(pass.tags.begin(), pass.tags.end());
        data.set_infinite_claim_count(progress.infiniteClaimCount);
        data.mutable_infinite_reward()->set_enabled(true);
        data.mutable_infinite_reward()->set_max_claims(pass.maxInfiniteClaims);
        Tell(pass.infiniteReward, *data.mutable_infinite_reward());
        for (const auto& [id, track] : pass.tracks) {
            wire::BattlePassTrackData& toldTrack = (*data.mutable_tracks())[id];
            toldTrack.set_locked(IsLocked(id));
            // Milestones are numbered from 1 in messages and claims, but from 0 in the vector.
            for (int number = 1; number <= std::ssize(track.milestones); number++) {
                wire::BattlePassMilestoneData& told = (*toldTrack.mutable_milestones())[number];
                // Allowed in a const function because progress is a reference. A track without
                // claims gets an empty set here.
                told.set_claimed(progress.claimed[id].contains(number));
                Tell(track.milestones[number - 1], told);
            }
        }
    }

    StandInBattlePass& pass;
    PassProgress& progress;
};

// Ten tokens a step; the premium track gives twice as much.
static StandInBattlePass::Track MakeTrack(bool isPremium) {
    static constexpr std::pair<const char*, int> rewards[] = {{"coin", 100}, {"extra_slot", 1},
        {"move_blocked_bucket", 1}, {"fill_bucket", 1}, {"endless_lives_minutes", 15}, {"chest", 1}};
    StandInBattlePass::Track track{isPremium};
    for (int step = 0; step < 30; step++) {
        // The six rewards repeat. Step 4 asks for 50 tokens and gives 15 endless_lives_minutes, or
        // 30 on the premium track; step 6 starts over with coins at 70 tokens.
        const auto [item, amount] = rewards[step % std::size(rewards)];
        track.milestones.push_back({10 * (step + 1), {{item, isPremium ? 2 * amount : amount}}});
    }
    // Comes on top of the 200 coins of the first premium milestone.
    if (isPremium) track.milestones[0].rewards["max_lives"] = 8;
    return track;
}

StandInBattlePass::StandInBattlePass(StandInBackend& backend)
    : tracks{{"free", MakeTrack(false)}, {"battlepass_premium", MakeTrack(true)}}, backend(backend) {
    // Add completes the name, so this one serves "/nakama.api.BattlePass/BattlePassSync".
    Handlers::Add(*this, "Sync", &Handlers::Sync);
    Handlers::Add(*this, "UnlockTrack", &Handlers::UnlockTrack);
    Handlers::Add(*this, "ResetDebug", &Handlers::Reset);
    Handlers::Add(*this, "SetTokensDebug", &Handlers::SetTokens);
    Handlers::Add(*this, "SetMilestoneStatusDebug", &Handlers::SetMilestoneStatus);
    Handlers::Add(*this, "SetTrackLockedDebug", &Handlers::SetTrackLocked);
    Handlers::Add(*this, "SetInfiniteClaimCountDebug", &Handlers::SetInfiniteClaimCount);
    // Added without Handlers, because it asks about several instances at once and needs no user's
    // progress. Instances that aren't current are left out of the answer.
    backend.On<wire::BattlePassGetConfigsReq, wire::BattlePassGetConfigsResp>(
        "BattlePass/BattlePassGetConfigs", [&backend](auto& request, auto& answer, auto&) {
            for (const std::string& id : request.instance_ids())
                if (wire::TimingData timing; TellTiming(backend, id, timing))
                    *(*answer.mutable_configs())[id].mutable_timing() = timing;
        });
}

// Stores the users' progress alone; the tracks are built anew by the constructor.
JsonValue StandInBattlePass::Save() const { return ToStoredJson(users); }
void StandInBattlePass::Load(const JsonValue& json) { users = FromStoredJson<decltype(users)>(json); }

}
