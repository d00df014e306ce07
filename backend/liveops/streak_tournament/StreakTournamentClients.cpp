#include "backend/liveops/streak_tournament/StreakTournamentClients.h"

#include "backend/core/GrpcClient.h"
#include "backend/core/WireRecords.h"
#include "backend/liveops/streak_tournament/StreakTournamentFeature.h"
#include "engine/base/Text.h"
#include "streak_tournament.pb.h"

namespace Nakama::StreakTournament {

// ---- From the wire

// The enumerator of that number; one above the last that this build knows is logged and replaced.
template <class E> static E MapEnumerator(int number, E last, E fallback, const char* what) {
    if (number >= 0 && number <= int(last)) return E(number);
    StreakTournamentLogger::Service().WarnFormat(
        "Unknown proto {0}: {1}, defaulting to {2}", what, number, EnumName(fallback));
    return fallback;
}

static StreakTournamentInfo MapInfo(const wire::StreakTournamentInfo& info) {
    std::optional<CycleTiming> timing;
    if (info.has_timing()) timing = FromWire(info.timing());
    return {timing, info.cycle_id(), ToMap(info.tags())};
}

static PlayerData MapPlayerData(const wire::PlayerData& player) {
    PlayerData mapped = FromWire(player);
    mapped.subscriptionType = MapEnumerator(
        player.subscription_type(), SubscriptionType::Elite, SubscriptionType::NoSub, "subscription type");
    return mapped;
}

static StreakTournamentRaceData MapRace(const wire::StreakTournamentRaceData& race) {
    StreakTournamentRaceData mapped{.cycleId = race.cycle_id(),
        .progress = race.progress(),
        .currentMultiplierStep = race.current_multiplier_step(),
        .lastClaimedMilestoneNum = race.last_claimed_milestone_num()};
    for (const auto& one : race.milestones())
        mapped.milestones.push_back(
            {one.milestone_num(), one.required_progress(), ToMap(one.rewards()), ToMap(one.tags())});
    for (const auto& player : race.leaderboard()) mapped.leaderboard.push_back(MapPlayerData(player));
    for (const auto& [key, item] : race.progress_items())
        mapped.progressItems[key] = {item.item_id(), item.earned_score()};
    mapped.streakMultipliers.assign(race.streak_multipliers().begin(), race.streak_multipliers().end());
    for (const auto& one : race.leaderboard_rewards())
        mapped.leaderboardRewards.push_back({one.rank(), ToMap(one.rewards())});
    return mapped;
}

template <class Answer> static StreakTournamentDataPtr MapData(const Answer& answer) {
    using enum StreakTournamentRaceStatus;
    if (!answer.has_data()) return nullptr;
    const wire::StreakTournamentData& data = answer.data();
    const auto mapped = std::make_shared<StreakTournamentData>();
    if (data.has_current_cycle_info()) mapped->currentCycleInfo = MapInfo(data.current_cycle_info());
    mapped->status = MapEnumerator(data.status(), Finished, Running, "race status");
    if (data.has_race()) mapped->race = MapRace(data.race());
    mapped->cycleParticipationCount = data.cycle_participation_count();
    return mapped;
}

static IStreakTournamentClient::Configs MapConfigs(const wire::StreakTournamentGetConfigsResp& answer) {
    IStreakTournamentClient::Configs configs;
    for (const auto& [containerId, config] : answer.configs()) configs[containerId] = {config.cycle_duration_secs()};
    return configs;
}

static std::optional<StreakTournamentInfo> MapCurrentCycle(const wire::StreakTournamentGetCurrentCycleResp& answer) {
    return answer.has_current_cycle_info() ? std::optional(MapInfo(answer.current_cycle_info())) : std::nullopt;
}

static StreakTournamentClientSyncResult MapSync(const wire::StreakTournamentSyncResp& answer) {
    using enum StreakTournamentSyncStatus;
    return {MapEnumerator(answer.status(), BlockedUnclaimed, StaleCycle, "sync status"), MapData(answer)};
}

static StreakTournamentClaimLeaderboardRewardResult MapClaim(
    const wire::StreakTournamentClaimLeaderboardRewardResp& answer) {
    using enum StreakTournamentClaimLeaderboardRewardStatus;
    return {MapEnumerator(answer.status(), AlreadyClaimed, NotFinished, "claim leaderboard status"), MapData(answer)};
}

static StreakTournamentDataPtr MapReset(const wire::StreakTournamentResetDebugResp&) { return nullptr; }

static void ThrowIfEpicFailure(bool isFailure, const char* operation, const std::string& containerId) {
    if (isFailure)
        throw InvalidOperationException(Format(
            "Server returned an epic failure for Streak Tournament {0}. containerId={1}", operation, containerId));
}

// ---- The calls

struct StreakTournamentClientValidation {
    static const std::string& RequireContainerId(const std::string& containerId, const char* parameter) {
        if (!IsBlank(containerId)) return containerId;
        throw ArgumentException("Container id must be non-null and non-empty.", parameter);
    }
};

namespace {
// One call about one container.
struct ContainerCall {
    const char* method;
    const char* operation;                      // its name in an epic failure
    std::string containerId;
    CancellationToken token;
    const char* parameter = "containerId";
};

template <class Interface> class TournamentClient : public GrpcClient<Interface> {
public:
    TournamentClient() : GrpcClient<Interface>("nakama.api.StreakTournament") {}

protected:
    template <class Request, class Reply, class Mapped>
    Task<Mapped> Ask(const ContainerCall& call, Request request, Mapped (*map)(const Reply&)) const {
        try {
            request.set_container_id(
                StreakTournamentClientValidation::RequireContainerId(call.containerId, call.parameter));
        } catch (const ArgumentException&) {
            return Task<Mapped>::FromException(std::current_exception());
        }
        return this->template SendAsUser<Reply>(call.method, request, call.token, [call, map](const Reply& answer) {
            ThrowIfEpicFailure(answer.epic_failure(), call.operation, call.containerId);
            return map(answer);
        });
    }
};

class GrpcStreakTournamentClient final : public TournamentClient<IStreakTournamentClient> {
public:
    Task<Configs> GetConfigsAsync(std::vector<std::string> containerIds, CancellationToken token) override {
        wire::StreakTournamentGetConfigsReq request;
        for (const std::string& id : containerIds)
            if (!IsBlank(id)) request.add_container_ids(id);
        return SendAsUser<wire::StreakTournamentGetConfigsResp>(
            "StreakTournamentGetConfigs", request, token, &MapConfigs);
    }
    Task<std::optional<StreakTournamentInfo>> GetCurrentCycleAsync(
        std::string containerId, CancellationToken token) override {
        return Ask({"StreakTournamentGetCurrentCycle", "GetCurrentCycleAsync", containerId, token},
            wire::StreakTournamentGetCurrentCycleReq(), &MapCurrentCycle);
    }
    Task<StreakTournamentClientSyncResult> SyncAsync(
        StreakTournamentSyncInput input, CancellationToken token) override {
        wire::StreakTournamentSyncReq request;
        request.set_cycle_id(input.cycleId);
        request.set_progress(input.progress);
        request.set_current_multiplier_step(input.currentMultiplierStep);
        request.set_last_claimed_milestone_num(input.lastClaimedMilestoneNum);
        return Ask({"StreakTournamentSync", "SyncAsync", input.containerId, token, "ContainerId"}, request, &MapSync);
    }
    Task<StreakTournamentClaimLeaderboardRewardResult> ClaimLeaderboardRewardAsync(
        std::string containerId, int cycleId, CancellationToken token) override {
        wire::StreakTournamentClaimLeaderboardRewardReq request;
        request.set_cycle_id(cycleId);
        return Ask({"StreakTournamentClaimLeaderboardReward", "ClaimLeaderboardRewardAsync", containerId, token},
            request, &MapClaim);
    }
};

class GrpcStreakTournamentDebugClient final : public TournamentClient<IStreakTournamentDebugClient> {
public:
    Answer ResetAsync(std::string containerId, CancellationToken token) override {
        return Ask({"StreakTournamentResetDebug", "ResetAsync", containerId, token},
            wire::StreakTournamentResetDebugReq(), &MapReset);
    }
    Answer SetProgressAsync(std::string containerId, int progress, CancellationToken token) override {
        wire::StreakTournamentSetProgressDebugReq request;
        request.set_progress(progress);
        return Ask({"StreakTournamentSetProgressDebug", "SetProgressAsync", containerId, token}, request,
            &MapData<wire::StreakTournamentSetProgressDebugResp>);
    }
    Answer SetMultiplierStepAsync(std::string containerId, int multiplierStep, CancellationToken token) override {
        wire::StreakTournamentSetMultiplierStepDebugReq request;
        request.set_multiplier_step(multiplierStep);
        return Ask({"StreakTournamentSetMultiplierStepDebug", "SetMultiplierStepAsync", containerId, token}, request,
            &MapData<wire::StreakTournamentSetMultiplierStepDebugResp>);
    }
    Answer SetMilestoneClaimedAsync(
        std::string containerId, int milestoneNum, bool claimed, CancellationToken token) override {
        wire::StreakTournamentSetMilestoneClaimedDebugReq request;
        request.set_milestone_num(milestoneNum);
        request.set_claimed(claimed);
        return Ask({"StreakTournamentSetMilestoneClaimedDebug", "SetMilestoneClaimedAsync", containerId, token},
            request, &MapData<wire::StreakTournamentSetMilestoneClaimedDebugResp>);
    }
    Answer SetLeaderboardClaimedAsync(
        std::string containerId, int rank, bool claimed, CancellationToken token) override {
        wire::StreakTournamentSetLeaderboardClaimedDebugReq request;
        request.set_rank(rank);
        request.set_claimed(claimed);
        return Ask({"StreakTournamentSetLeaderboardClaimedDebug", "SetLeaderboardClaimedAsync", containerId, token},
            request, &MapData<wire::StreakTournamentSetLeaderboardClaimedDebugResp>);
    }
    Answer SetBotScoresAsync(
        std::string containerId, std::map<std::string, int> overrides, CancellationToken token) override {
        wire::StreakTournamentSetBotScoresDebugReq request;
        for (const auto& [participantId, score] : overrides)
            (*request.mutable_overrides_by_participant_id())[participantId] = score;
        return Ask({"StreakTournamentSetBotScoresDebug", "SetBotScoresAsync", containerId, token}, request,
            &MapData<wire::StreakTournamentSetBotScoresDebugResp>);
    }
    Answer ForceFinishAsync(std::string containerId, CancellationToken token) override {
        return Ask({"StreakTournamentForceFinishDebug", "ForceFinishAsync", containerId, token},
            wire::StreakTournamentForceFinishDebugReq(), &MapData<wire::StreakTournamentForceFinishDebugResp>);
    }
};
}

std::shared_ptr<IStreakTournamentClient> MakeStreakTournamentClient() {
    return std::make_shared<GrpcStreakTournamentClient>();
}
std::shared_ptr<IStreakTournamentDebugClient> MakeStreakTournamentDebugClient() {
    return std::make_shared<GrpcStreakTournamentDebugClient>();
}

}
