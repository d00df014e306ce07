#include "backend/standin/StandInTournament.h"

#include "engine/base/StoredJson.h"
#include "streak_tournament.pb.h"
#include <algorithm>

RECORD_TABLE(Nakama::StandInTournament::Race, FIELD(cycleId), FIELD(progress), FIELD(step), FIELD(lastClaimedMilestone),
    FIELD(participations), FIELD(isFinished), FIELD(isRewardClaimed), FIELD(botScores));

namespace wire = nakama::api;

namespace Nakama {

using Race = StandInTournament::Race;
using Rules = StandInTournament::Rules;

static StandInServiceOf<StandInTournament> entry("tournament");

static constexpr int botCount = 29, finalScoreOfWeakestBot = 10, milestoneCount = 5, milestoneDistance = 10;

// ---- What a player is told

static void TellCycle(const Rules& rules, int cycleId, int64_t now, wire::StreakTournamentInfo& info) {
    const int64_t sinceStart = now - int64_t(cycleId) * StandInTournament::cycleSeconds;
    info.set_cycle_id(cycleId);
    info.mutable_tags()->insert(rules.tags.begin(), rules.tags.end());
    info.mutable_timing()->set_start_delta_seconds(int(sinceStart));
    info.mutable_timing()->set_end_delta_seconds(int(sinceStart - StandInTournament::cycleSeconds));
}

static void TellRules(const Rules& rules, wire::StreakTournamentRaceData& told) {
    for (const int multiplier : {1, 2, 3}) told.add_streak_multipliers(multiplier);
    wire::ProgressItemClientConfig& level = (*told.mutable_progress_items())[rules.itemId];
    level.set_item_id(rules.itemId);
    level.set_earned_score(5);
    for (int number = 1; number <= milestoneCount; number++) {
        auto& milestone = *told.add_milestones();
        milestone.set_milestone_num(number);
        milestone.set_required_progress(number * milestoneDistance);
        (*milestone.mutable_rewards())[rules.rewardName] = 50 * number;
    }
    for (int rank = 1; rank <= rules.paidRanks; rank++) {
        auto& reward = *told.add_leaderboard_rewards();
        reward.set_rank(rank);
        (*reward.mutable_rewards())[rules.rewardName] = 600 / rank;
    }
}

static void TellLeaderboard(
    const Race& race, const std::string& userId, int secondsPlayed, wire::StreakTournamentRaceData& told) {
    std::vector<std::pair<std::string, int>> scores = {{userId, race.progress}};
    for (int bot = 1; bot <= botCount; bot++) {
        const std::string id = "bot-" + std::to_string(bot);
        const int usual = bot * finalScoreOfWeakestBot * secondsPlayed / StandInTournament::cycleSeconds;
        scores.emplace_back(id, race.botScores.contains(id) ? race.botScores.at(id) : usual);
    }
    std::stable_sort(scores.begin(), scores.end(), [](const auto& a, const auto& b) { return a.second > b.second; });
    for (const auto& [id, score] : scores) {
        wire::PlayerData& player = *told.add_leaderboard();
        player.set_user_id(id);
        player.set_display_name(id);
        player.set_points(score);
        player.set_position_in_ranking(told.leaderboard_size());
    }
}

static void Tell(
    const Rules& rules, const Race& race, const std::string& userId, int64_t now, wire::StreakTournamentData& data) {
    const int cycleId = rules.namesRunningCycle ? int(now / StandInTournament::cycleSeconds) : race.cycleId;
    TellCycle(rules, cycleId, now, *data.mutable_current_cycle_info());
    if (race.isFinished) data.set_status(wire::STREAK_TOURNAMENT_RACE_FINISHED);
    data.set_cycle_participation_count(race.participations);
    wire::StreakTournamentRaceData& told = *data.mutable_race();
    told.set_cycle_id(race.cycleId);
    told.set_progress(race.progress);
    told.set_current_multiplier_step(race.step);
    told.set_last_claimed_milestone_num(race.lastClaimedMilestone);
    TellRules(rules, told);
    const int sinceStart = data.current_cycle_info().timing().start_delta_seconds();
    TellLeaderboard(race, userId,
        race.isFinished ? StandInTournament::cycleSeconds : std::clamp(sinceStart, 0, StandInTournament::cycleSeconds),
        told);
}

// ---- The service

StandInTournament::StandInTournament(StandInBackend& backend) : backend(backend) {
    AddSync();
    AddQuestions();
    AddDebugCalls();
}

JsonValue StandInTournament::Save() const { return ToStoredJson(races); }
void StandInTournament::Load(const JsonValue& json) { races = FromStoredJson<decltype(races)>(json); }

// handler(request, answer, race); the answer then gets the race as its data, where it has a place for that.
template <class Request, class Answer, class Handler> void StandInTournament::On(const char* name, Handler handler) {
    backend.On<Request, Answer>(Method(name), [this, handler](const Request& request, Answer& answer, auto& call) {
        quirks.Handle(answer, [&] {
            Race& race = races[call.userId][request.container_id()];
            handler(request, answer, race);
            if constexpr (requires { answer.mutable_data(); })
                if (race.cycleId) Tell(rules, race, call.userId, backend.Now().UnixSeconds(), *answer.mutable_data());
        });
    });
}

void StandInTournament::Join(Race& race) const {
    race = {.cycleId = CurrentCycle(), .participations = race.participations + 1};
}

// A device that is behind changes nothing.
static void TakeOver(const wire::StreakTournamentSyncReq& pushed, Race& race) {
    if (pushed.cycle_id() != race.cycleId || race.isFinished) return;
    if (pushed.progress() >= race.progress) race.step = pushed.current_multiplier_step();
    race.progress = std::max(race.progress, pushed.progress());
    race.lastClaimedMilestone = std::max(race.lastClaimedMilestone, pushed.last_claimed_milestone_num());
}

void StandInTournament::AddSync() {
    On<wire::StreakTournamentSyncReq, wire::StreakTournamentSyncResp>(
        "Sync", [this](auto& request, auto& answer, Race& race) {
            TakeOver(request, race);                // what was won offline counts until the first sync after the end
            if (race.cycleId < CurrentCycle()) {
                race.isFinished = true;
                if (race.isRewardClaimed || race.progress == 0) Join(race);
            }
            if (request.cycle_id() == race.cycleId) return;
            if (race.isFinished && !race.isRewardClaimed)
                answer.set_status(wire::STREAK_TOURNAMENT_SYNC_BLOCKED_UNCLAIMED);
            else if (request.cycle_id() != 0) answer.set_status(wire::STREAK_TOURNAMENT_SYNC_STALE_CYCLE);
        });
    On<wire::StreakTournamentClaimLeaderboardRewardReq, wire::StreakTournamentClaimLeaderboardRewardResp>(
        "ClaimLeaderboardReward", [](auto& request, auto& answer, Race& race) {
            if (request.cycle_id() < race.cycleId || (request.cycle_id() == race.cycleId && race.isRewardClaimed))
                answer.set_status(wire::STREAK_TOURNAMENT_CLAIM_LEADERBOARD_REWARD_ALREADY_CLAIMED);
            else if (request.cycle_id() > race.cycleId || !race.isFinished)
                answer.set_status(wire::STREAK_TOURNAMENT_CLAIM_LEADERBOARD_REWARD_NOT_FINISHED);
            else race.isRewardClaimed = true;
        });
}

void StandInTournament::AddQuestions() {
    backend.On<wire::StreakTournamentGetConfigsReq, wire::StreakTournamentGetConfigsResp>(
        Method("GetConfigs"), [](auto& request, auto& answer, auto&) {
            for (const std::string& id : request.container_ids())
                (*answer.mutable_configs())[id].set_cycle_duration_secs(cycleSeconds);
        });
    On<wire::StreakTournamentGetCurrentCycleReq, wire::StreakTournamentGetCurrentCycleResp>(
        "GetCurrentCycle", [this](auto&, auto& answer, Race&) {
            TellCycle(rules, CurrentCycle(), backend.Now().UnixSeconds(), *answer.mutable_current_cycle_info());
        });
}

// change(request, race), of a player who joins first if need be.
template <class Request, class Answer, class Change> void StandInTournament::OnChange(const char* name, Change change) {
    On<Request, Answer>(name, [this, change](const Request& request, Answer&, Race& race) {
        if (!race.cycleId) Join(race);
        change(request, race);
    });
}

void StandInTournament::AddDebugCalls() {
    using namespace wire;
    OnChange<StreakTournamentResetDebugReq, StreakTournamentResetDebugResp>(
        "ResetDebug", [](auto&, Race& race) { race = {}; });
    OnChange<StreakTournamentSetProgressDebugReq, StreakTournamentSetProgressDebugResp>(
        "SetProgressDebug", [](auto& request, Race& race) { race.progress = request.progress(); });
    OnChange<StreakTournamentSetMultiplierStepDebugReq, StreakTournamentSetMultiplierStepDebugResp>(
        "SetMultiplierStepDebug", [](auto& request, Race& race) { race.step = request.multiplier_step(); });
    OnChange<StreakTournamentSetMilestoneClaimedDebugReq, StreakTournamentSetMilestoneClaimedDebugResp>(
        "SetMilestoneClaimedDebug", [](auto& request, Race& race) {
            const int number = std::max(request.milestone_num(), 1), last = race.lastClaimedMilestone;
            race.lastClaimedMilestone = request.claimed() ? std::max(last, number) : std::min(last, number - 1);
        });
    OnChange<StreakTournamentSetLeaderboardClaimedDebugReq, StreakTournamentSetLeaderboardClaimedDebugResp>(
        "SetLeaderboardClaimedDebug", [](auto& request, Race& race) { race.isRewardClaimed = request.claimed(); });
    OnChange<StreakTournamentSetBotScoresDebugReq, StreakTournamentSetBotScoresDebugResp>(
        "SetBotScoresDebug", [](auto& request, Race& race) {
            for (const auto& [id, score] : request.overrides_by_participant_id()) race.botScores[id] = score;
        });
    OnChange<StreakTournamentForceFinishDebugReq, StreakTournamentForceFinishDebugResp>(
        "ForceFinishDebug", [](auto&, Race& race) { race.isFinished = true; });
}

}
