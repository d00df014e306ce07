/*
 * Keeps a streak for each player and container and answers the calls about it. Apart from the
 * request for configs, every call builds a Handlers, whose constructor first brings the streak up
 * to today. One method then makes its change, and Tell writes the resulting state into answers
 * that have a place for it. Claims are remembered by day of the streak, not by step, which lets a
 * track be claimed again in its next round.
 */
#include "backend/standin/StandInDailyRewards.h"

#include "daily_reward.pb.h"
#include "engine/base/StoredJson.h"
#include <algorithm>

RECORD_TABLE(Nakama::StandInDailyRewards::Streak, FIELD(length), FIELD(isStopped), FIELD(lastDay), FIELD(forfeits),
    FIELD(claimedDays));

namespace wire = nakama::api;

namespace Nakama {

static StandInServiceOf<StandInDailyRewards> entry("dailyRewards");
static constexpr int daySeconds = 86400;

// One call of one user for one container.
struct StandInDailyRewards::Handlers {
    // Both branches name a stored map, so tracks refers to it without a copy. The streak is
    // created on first use, with length 1.
    Handlers(StandInDailyRewards& rewards, const std::string& userId, const std::string& containerId)
        : tracks(rewards.tracksByContainer.contains(containerId) ? rewards.tracksByContainer[containerId]
                                                                 : rewards.usualTracks),
          streak(rewards.users[userId][containerId]),
          now(rewards.backend.Now().UnixSeconds()) {
        // With lastDay 100, a call on day 101 lengthens the streak, another on day 100 changes
        // nothing, and one on day 103 stops it. A first call finds 0 and does neither. A stopped
        // streak doesn't grow, though its lastDay still moves on.
        const int64_t today = now / daySeconds, before = std::exchange(streak.lastDay, today);
        if (before && today > before + 1) streak.isStopped = true;
        if (today == before + 1 && !streak.isStopped) streak.length++;
    }
    template <class Request, class Answer>
    static void Add(
        StandInDailyRewards& rewards, const std::string& name, void (Handlers::*handle)(const Request&, Answer&)) {
        rewards.backend.On<Request, Answer>("DailyReward/DailyReward" + name,
            [&rewards, handle](const Request& request, Answer& answer, const ReceivedCall& call) {
                rewards.Handle(answer, [&] {
                    Handlers handlers(rewards, call.userId, request.container_id());
                    (handlers.*handle)(request, answer);
                    // The nested form is tested first, because an answer that has it would also
                    // pass the second test. Telling comes after the handler so that the answer
                    // shows its change.
                    if constexpr (requires { answer.data().data(); })
                        handlers.Tell(*answer.mutable_data()->mutable_data());
                    else if constexpr (requires { answer.data(); }) handlers.Tell(*answer.mutable_data());
                });
            });
    }

    // Nothing is left to do here: the constructor has updated the streak, and Add fills in the
    // answer.
    void Sync(const wire::DailyRewardSyncReq&, wire::DailyRewardSyncResp&) {}
    void Claim(const wire::DailyRewardClaimReq& request, wire::DailyRewardClaimResp& answer) {
        // The track must be looked for first, since TryClaim uses at(), which throws for an
        // unknown id.
        answer.mutable_data()->set_success(
            tracks.contains(request.track_id()) && TryClaim(request.track_id(), request.step_num()));
    }
    void ClaimAll(
        const wire::DailyRewardClaimAllPendingRewardsReq&, wire::DailyRewardClaimAllPendingRewardsResp& answer) {
        // Amounts of the same item are summed. On day 3 of the usual track with nothing claimed,
        // this gives 150 coins and one extra_slot.
        for (const auto& [id, track] : tracks)
            for (int step = 1; step <= std::ssize(track); step++)
                if (TryClaim(id, step))
                    for (const auto& [item, amount] : track[step - 1])
                        (*answer.mutable_data()->mutable_rewards())[item] += amount;
    }
    void Forfeit(const wire::DailyRewardForfeitReq&, wire::DailyRewardForfeitResp& answer) {
        answer.mutable_data()->set_success(streak.isStopped);
        // The streak starts over at length 1 without claims. It keeps lastDay, so that coming
        // tomorrow counts as the next day.
        if (streak.isStopped) streak = {.lastDay = streak.lastDay, .forfeits = streak.forfeits + 1};
    }
    void Resurrect(const wire::DailyRewardResurrectReq&, wire::DailyRewardResurrectResp& answer) {
        answer.mutable_data()->set_success(streak.isStopped);
        // The day of return was not counted when the streak stopped, so it is added now: a streak
        // of 4 goes on as 5.
        if (std::exchange(streak.isStopped, false)) streak.length++;
    }
    void Advance(const wire::DailyRewardForceAdvanceDebugReq& request, wire::DailyRewardForceAdvanceDebugResp&) {
        streak.length += std::clamp(request.step_count(), 0, 1000);
    }
    void Reset(const wire::DailyRewardResetContainerDebugReq&, wire::DailyRewardResetContainerDebugResp&) {
        // Unlike Forfeit this also clears lastDay and the forfeits, so the next call counts as a
        // first one.
        streak = {};
    }
    void SetStatus(
        const wire::DailyRewardSetStreakStatusDebugReq& request, wire::DailyRewardSetStreakStatusDebugResp&) {
        streak.isStopped = request.status() == wire::STREAK_STOPPED;
    }

    // With seven steps, lengths 1 to 7 give 0 and length 8 gives 1. An empty track would otherwise
    // divide by zero.
    int RoundsBefore(const Track& track) const { return track.empty() ? 0 : (streak.length - 1) / int(track.size()); }
    // At length 9 with seven steps, step 2 is day 9. Step 0 gives 7, the days of the finished
    // rounds, which Tell subtracts to get the current step, 2.
    int DayOf(const Track& track, int step) const { return RoundsBefore(track) * int(track.size()) + step; }
    bool TryClaim(const std::string& trackId, int step) {
        const Track& track = tracks.at(trackId);
        // The insert must come last, as it records the claim and reports false for a day already
        // claimed. Only the current round is within reach.
        return step >= 1 && step <= std::ssize(track) && DayOf(track, step) <= streak.length &&
               streak.claimedDays[trackId].insert(DayOf(track, step)).second;
    }

    void Tell(wire::DailyRewardData& data) const {
        wire::DailyRewardStreakData& toldStreak = *data.mutable_streak();
        toldStreak.set_status(streak.isStopped ? wire::STREAK_STOPPED : wire::STREAK_RUNNING);
        toldStreak.set_streak_length(streak.length);
        // The start counts the seconds since midnight and the end is negative while it lies ahead:
        // at 01:00 they are 3600 and -82800.
        toldStreak.mutable_current_cycle_timing()->set_start_delta_seconds(int(now % daySeconds));
        toldStreak.mutable_current_cycle_timing()->set_end_delta_seconds(int(now % daySeconds) - daySeconds);
        for (const auto& [id, track] : tracks) {
            wire::DailyRewardTrack& told = *data.add_tracks();
            told.set_track_id(id);
            told.set_current_step(streak.length - DayOf(track, 0));
            told.set_participation_count(1 + streak.forfeits + RoundsBefore(track));
            for (int step = 1; step <= std::ssize(track); step++) {
                wire::DailyRewardTrackGoal& goal = *told.add_steps();
                goal.set_step_num(step);
                goal.mutable_rewards()->insert(track[step - 1].begin(), track[step - 1].end());
                // Steps that are not reached yet keep the default status.
                if (streak.claimedDays[id].contains(DayOf(track, step))) goal.set_status(goal.CLAIMED);
                else if (step <= told.current_step()) goal.set_status(goal.UNCLAIMED);
            }
        }
    }

    const std::map<std::string, Track>& tracks;
    Streak& streak;
    int64_t now;
};

StandInDailyRewards::StandInDailyRewards(StandInBackend& backend) : backend(backend) {
    // Each pair opens a step of its own, so the track has seven steps and coins appear in steps 1
    // and 3.
    for (const auto& [item, amount] : {std::pair{"coin", 50}, {"extra_slot", 1}, {"coin", 100},
             {"move_blocked_bucket", 1}, {"endless_lives_minutes", 30}, {"fill_bucket", 1}, {"chest", 1}})
        usualTracks["free"].emplace_back()[item] = amount;
    Handlers::Add(*this, "Sync", &Handlers::Sync);
    Handlers::Add(*this, "Claim", &Handlers::Claim);
    Handlers::Add(*this, "ClaimAllPendingRewards", &Handlers::ClaimAll);
    Handlers::Add(*this, "Forfeit", &Handlers::Forfeit);
    Handlers::Add(*this, "Resurrect", &Handlers::Resurrect);
    Handlers::Add(*this, "ForceAdvanceDebug", &Handlers::Advance);
    Handlers::Add(*this, "ResetContainerDebug", &Handlers::Reset);
    Handlers::Add(*this, "SetStreakStatusDebug", &Handlers::SetStatus);
    backend.On<wire::DailyRewardGetConfigsReq, wire::DailyRewardGetConfigsResp>(
        "DailyReward/DailyRewardGetConfigs", [](auto& request, auto& answer, auto&) {
            for (const std::string& id : request.container_ids())
                (*answer.mutable_configs())[id].set_cycle_duration_secs(daySeconds);
        });
}

// The tracks are not stored, just the players' streaks.
JsonValue StandInDailyRewards::Save() const { return ToStoredJson(users); }
void StandInDailyRewards::Load(const JsonValue& json) { users = FromStoredJson<decltype(users)>(json); }

}
