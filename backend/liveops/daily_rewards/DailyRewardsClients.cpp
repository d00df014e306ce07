/*
 * Turns daily-reward calls into gRPC requests and the protobuf answers into the game's own types.
 * A call builds its request and hands it to Ask, which sends it as the signed-in user and lets
 * MapAnswer pick the result type by the fields of the answer. MapAnswer checks for an epic failure
 * before it maps, so such an answer ends as a failed call and not as empty data. Numbers this
 * build doesn't know become the lowest status with a warning. Both clients keep no state of their
 * own here, and callers see them through their interfaces.
 */
#include "backend/liveops/daily_rewards/DailyRewardsClients.h"

#include "backend/core/GrpcClient.h"
#include "backend/core/WireRecords.h"
#include "backend/liveops/daily_rewards/DailyRewardsSettings.h"
#include "daily_reward.pb.h"

namespace Nakama::DailyRewards {

static constexpr const char* serviceName = "nakama.api.DailyReward";
static LogCategory& Log() { return DailyRewardsLogger::Service(); }

// Throwing from the function that maps an answer is what makes the call fail, since an epic
// failure arrives inside an otherwise ordinary answer.
template <class Answer> static void ThrowIfEpicFailure(const Answer& answer) {
    if (answer.epic_failure())
        throw InvalidOperationException("Server returned an epic failure for the Daily Rewards request.");
}

// Takes an int because a protobuf enum can carry numbers from a newer server that have no name
// here.
static DailyRewardStreakStatus MapStreakStatus(int status) {
    if (status == wire::STREAK_RUNNING) return DailyRewardStreakStatus::Running;
    if (status == wire::STREAK_STOPPED) return DailyRewardStreakStatus::Stopped;
    Log().WarnFormat("Unknown proto streak status: {0}, defaulting to NotStarted", status);
    return DailyRewardStreakStatus::NotStarted;
}

// Casts the number directly, so the order of DailyRewardTrackGoalStatus has to match the wire's
// numbers, with Claimed as the last. A 3, one past Claimed, becomes NotReached; a new status needs
// a change here.
static DailyRewardTrackGoalStatus MapGoalStatus(int status) {
    if (status >= 0 && status <= int(DailyRewardTrackGoalStatus::Claimed)) return DailyRewardTrackGoalStatus(status);
    Log().WarnFormat("Unknown proto goal status: {0}, defaulting to NotReached", status);
    return DailyRewardTrackGoalStatus::NotReached;
}

static DailyRewardStreakData MapStreak(const wire::DailyRewardStreakData& streak) {
    DailyRewardStreakData mapped{MapStreakStatus(streak.status()), streak.streak_length()};
    // The timing stays at its default when the server sends none.
    if (streak.has_current_cycle_timing()) mapped.currentCycleTiming = FromWire(streak.current_cycle_timing());
    return mapped;
}

static DailyRewardTrack MapTrack(const wire::DailyRewardTrack& track) {
    DailyRewardTrack mapped{track.track_id(), track.current_step(), {}, track.participation_count()};
    for (const wire::DailyRewardTrackGoal& goal : track.steps())
        mapped.steps.push_back({MapGoalStatus(goal.status()), goal.step_num(), ToMap(goal.rewards())});
    return mapped;
}

// Of the field "data" of any message.
template <class Holder> static DailyRewardDataPtr MapData(const Holder& holder) {
    // Null means that the answer had no data, which differs from data without tracks. Callers have
    // to expect it.
    if (!holder.has_data()) return nullptr;
    const auto mapped = std::make_shared<DailyRewardData>();
    if (holder.data().has_streak()) mapped->streak = MapStreak(holder.data().streak());
    for (const wire::DailyRewardTrack& track : holder.data().tracks()) mapped->tracks.push_back(MapTrack(track));
    return mapped;
}

// The result type is chosen at compile time. If the answer's data has a success field, it is an
// action's result; if it has rewards, it is the result of claiming all; otherwise it is the reward
// data itself. In the first two cases the reward data lies one level deeper, so MapData gets the
// inner message.
template <class Answer> static auto MapAnswer(const Answer& answer) {
    ThrowIfEpicFailure(answer);
    // If the field is unset, protobuf gives a default message, so a claim then reads as success ==
    // false without data.
    const auto& inner = answer.data();
    if constexpr (requires { inner.success(); }) return DailyRewardClaimResult{inner.success(), MapData(inner)};
    else if constexpr (requires { inner.rewards(); })
        return DailyRewardClaimAllPendingRewardsResult{ToMap(inner.rewards()), MapData(inner)};
    else return MapData(answer);
}

// The map has no order, so "the first" is the container's own entry, else the lowest key's.
static DailyRewardConfig MapConfig(const wire::DailyRewardGetConfigsResp& answer, const std::string& containerId) {
    // Copied into an ordered map, so that the fallback is the same on each run.
    std::map<std::string, int> durations;
    for (const auto& entry : answer.configs()) durations[entry.first] = entry.second.cycle_duration_secs();
    if (durations.empty()) return {};
    if (durations.size() > 1)
        Log().WarnFormat(
            "GetConfigsAsync received {0} configs but only the first is used. Use per-container calls if you need all configs.",
            durations.size());
    // With entries "a" and "b", asking for "b" gives b's duration and asking for "c" gives a's,
    // the lowest key.
    return {durations.contains(containerId) ? durations[containerId] : durations.begin()->second};
}

namespace {
// What both clients share.
template <class Interface> class RewardsClient : public GrpcClient<Interface> {
public:
    RewardsClient() : GrpcClient<Interface>(serviceName) {}

protected:
    // The return type follows from what MapAnswer gives for this Answer. The word "template" is
    // needed because the base class depends on a template parameter.
    template <class Answer> auto Ask(const char* method, const Message& request, CancellationToken token) const {
        return this->template SendAsUser<Answer>(
            method, request, std::move(token), [](const Answer& answer) { return MapAnswer(answer); });
    }
    // Shared, as the debug client also syncs after a reset.
    Task<DailyRewardDataPtr> Sync(const std::string& containerId, CancellationToken token) const {
        return Ask<wire::DailyRewardSyncResp>(
            "DailyRewardSync", RequestFor<wire::DailyRewardSyncReq>(containerId), token);
    }
};

class GrpcDailyRewardsClient final : public RewardsClient<IDailyRewardsClient> {
public:
    Task<DailyRewardConfig> GetConfigsAsync(std::string containerId, CancellationToken token) override {
        wire::DailyRewardGetConfigsReq request;
        // An empty id sends a request that names no container, and MapConfig then picks from
        // whatever comes back.
        if (!containerId.empty()) request.add_container_ids(containerId);
        // Doesn't go through Ask, since these answers hold a map of configs and no reward data.
        // The lambda copies the id because it runs when the answer arrives, after this method has
        // returned.
        return SendAsUser<wire::DailyRewardGetConfigsResp>("DailyRewardGetConfigs", request, token,
            [containerId](const wire::DailyRewardGetConfigsResp& answer) { return MapConfig(answer, containerId); });
    }
    Task<DailyRewardDataPtr> SyncAsync(std::string containerId, CancellationToken token) override {
        return Sync(containerId, token);
    }

    // The step number goes out as given; whether it can be claimed is for the server to say,
    // through success in the result.
    Task<DailyRewardClaimResult> ClaimAsync(
        std::string trackId, int stepNum, std::string containerId, CancellationToken token) override {
        auto request = RequestFor<wire::DailyRewardClaimReq>(containerId);
        request.set_track_id(trackId);
        request.set_step_num(stepNum);
        return Ask<wire::DailyRewardClaimResp>("DailyRewardClaim", request, token);
    }
    Task<DailyRewardClaimAllPendingRewardsResult> ClaimAllPendingRewardsAsync(
        std::string containerId, CancellationToken token) override {
        return Ask<wire::DailyRewardClaimAllPendingRewardsResp>("DailyRewardClaimAllPendingRewards",
            RequestFor<wire::DailyRewardClaimAllPendingRewardsReq>(containerId), token);
    }
    Task<DailyRewardForfeitResult> ForfeitAsync(std::string containerId, CancellationToken token) override {
        return Ask<wire::DailyRewardForfeitResp>(
            "DailyRewardForfeit", RequestFor<wire::DailyRewardForfeitReq>(containerId), token);
    }
    Task<DailyRewardResurrectResult> ResurrectAsync(std::string containerId, CancellationToken token) override {
        return Ask<wire::DailyRewardResurrectResp>(
            "DailyRewardResurrect", RequestFor<wire::DailyRewardResurrectReq>(containerId), token);
    }
};

class GrpcDailyRewardsDebugClient final : public RewardsClient<IDailyRewardsDebugClient>,
                                          public std::enable_shared_from_this<GrpcDailyRewardsDebugClient> {
public:
    Task<DailyRewardDataPtr> ForceAdvanceAsync(
        std::string containerId, int stepCount, CancellationToken token) override {
        auto request = RequestFor<wire::DailyRewardForceAdvanceDebugReq>(containerId);
        request.set_step_count(stepCount);
        return Ask<wire::DailyRewardForceAdvanceDebugResp>("DailyRewardForceAdvanceDebug", request, token);
    }

    // The reset's answer isn't used for data, so a sync follows to fetch the new state. The
    // parameters are taken by value and live in the coroutine, which keeps them valid across both
    // waits.
    Task<DailyRewardDataPtr> ResetContainerAsync(std::string containerId, CancellationToken token) override {
        auto resetting = SendAsUser<wire::DailyRewardResetContainerDebugResp>("DailyRewardResetContainerDebug",
            RequestFor<wire::DailyRewardResetContainerDebugReq>(containerId), token,
            &ThrowIfEpicFailure<wire::DailyRewardResetContainerDebugResp>);
        // A failed reset throws here, so no sync is sent after it.
        co_await resetting;
        auto syncing = Sync(containerId, token);
        co_return co_await syncing;
    }

    Task<DailyRewardDataPtr> SetStreakStatusAsync(
        std::string containerId, DailyRewardStreakStatus status, CancellationToken token) override {
        // The failure comes back in the task and not as a direct throw, so callers handle it like
        // a failed request. Nothing is sent.
        if (status != DailyRewardStreakStatus::Running && status != DailyRewardStreakStatus::Stopped)
            return Task<DailyRewardDataPtr>::FromException(ArgumentOutOfRangeException("status",
                "Debug set-streak-status only supports Running or Stopped; NotStarted is not representable on the server."));
        auto request = RequestFor<wire::DailyRewardSetStreakStatusDebugReq>(containerId);
        request.set_status(status == DailyRewardStreakStatus::Running ? wire::STREAK_RUNNING : wire::STREAK_STOPPED);
        return Ask<wire::DailyRewardSetStreakStatusDebugResp>("DailyRewardSetStreakStatusDebug", request, token);
    }
};
}

std::shared_ptr<IDailyRewardsClient> MakeDailyRewardsClient() { return std::make_shared<GrpcDailyRewardsClient>(); }
// A separate object from the player's client, so each has to be made ready by itself.
std::shared_ptr<IDailyRewardsDebugClient> MakeDailyRewardsDebugClient() {
    return std::make_shared<GrpcDailyRewardsDebugClient>();
}

}
