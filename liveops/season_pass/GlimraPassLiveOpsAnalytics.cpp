#include "liveops/season_pass/GlimraPassLiveOpsAnalytics.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "engine/base/Format.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "game/flow/GameManager.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassTimer.h"
#include "sdk/Dravik.h"

namespace GlimraPass {

namespace {
using Analytics = GlimraPassLiveOpsAnalytics;

std::string JoinedKey(int season) { return Format("GlimraPass_LiveOps_EventJoined_Season_{0}", season); }
std::string CompletedKey(int season) { return Format("GlimraPass_LiveOps_EventCompleted_Season_{0}", season); }
int Season() { return PassTimer::instance ? PassTimer::instance->CurrentSeasonIndex() : 0; }
bool IsRunning() {
    return PassTimer::instance && PassProgression::instance && !PassTimer::instance->IsCurrentSeasonExpired();
}
const char* TrackName(bool isPremium) { return isPremium ? "Premium" : "Free"; }

// Together with its flag, so that each season reports it once.
void SendOnce(const std::string& flagKey, const std::string& name, JsonValue context) {
    if (Preferences::GetInt(flagKey) == 1) return;
    Preferences::SetInt(flagKey, 1);
    Analytics::EnsureLiveOpsContextKeys(context);
    PuzzleAnalytics::SendWhenSaved(name, context);
    SaveOrLog();
}

JsonValue ContextOfTrack(int milestone, bool isPremium) {
    JsonValue context = Analytics::BuildSharedContext();
    context.Set("milestone_level", milestone);
    context.Set("reward_track_type", TrackName(isPremium));
    context.Set("pass_status", TrackName(isPremium));
    return context;
}

void NameSeason(JsonValue& context, int season, const std::string& runId) {
    context.Set("run_id", runId);
    context.Set("season_index", season);
    context.Set("participation_count", season + 1);
}
}

JsonValue Analytics::BuildSharedContext() {
    const GameManager* game = GameManager::instance;
    const PassProgression* progression = PassProgression::instance;
    return JsonValue::Object({{"name", "battle_pass"}, {"game_level", game ? game->level : 0},
        {"participation_count", Season() + 1}, {"season_index", Season()}, {"run_id", GetRunIdForDebug()},
        {"milestone_level", progression ? progression->HighestClaimedTier() : 0}, {"milestone_type", "Progression"},
        {"reward_track_type", TrackName(PassPurchaseManager::HasPremium())}, {"stage_number", nullptr},
        {"current_win_streak", Preferences::GetInt("current_win_streak")}, {"current_multiplier", 1},
        {"max_multiplier", 1}, {"game_coin_balance", game ? game->money : 0},
        {"liveops_currency_balance", progression ? JsonValue(progression->TotalTokens()) : JsonValue()},
        {"liveops_currency_collected", nullptr}, {"liveops_currency_used", nullptr}, {"impression_trigger", nullptr},
        {"max_milestone_level", nullptr}, {"max_win_streak", 0}, {"final_track_status", nullptr},
        {"max_stage_completed", nullptr}, {"placement", nullptr}, {"pass_status", nullptr},
        {"tournament_placement", nullptr}, {"days_since_install", GetDaysSinceInstall()}});
}

void Analytics::EnsureLiveOpsContextKeys(JsonValue& payload) {
    if (!payload.Find("current_win_streak"))
        payload.Set("current_win_streak", Preferences::GetInt("current_win_streak"));
    for (const char* key : {"reward_track_type", "stage_number", "liveops_currency_collected", "liveops_currency_used"})
        if (!payload.Find(key)) payload.Set(key, nullptr);
}

void Analytics::SendEvent(const std::string& name, JsonValue payload) {
    EnsureLiveOpsContextKeys(payload);
    try {
        Dravik::TrackCustomEventWithContext(name, payload);
    } catch (const std::exception&) {  // a report never spoils what it reports
    }
}

std::optional<std::string> Analytics::GetRunId() { return GetRunIdForSeason(Season()); }

std::optional<std::string> Analytics::GetRunIdForSeason(int season) {
    const int64_t start = PassTimer::instance ? PassTimer::instance->GetSeasonStartTimestamp(season) : 0;
    if (start <= 0) return std::nullopt;
    return "Run-" + DateTime::FromUnixSeconds(start).ToText("yyyyMMdd");
}

const char* Analytics::GetItemNameForLiveOps(PassRewardType type) {
    constexpr const char* names[] = {nullptr, "coin", "booster_1", "booster_2", "booster_3", "extra_life"};
    return size_t(type) < std::size(names) ? names[size_t(type)] : nullptr;
}

int Analytics::GetDaysSinceInstall() { return PuzzleAnalytics::GetDaysSinceInstall(); }
bool Analytics::WasEventJoinedTrackedForDebug() { return Preferences::GetInt(JoinedKey(Season())) == 1; }
bool Analytics::WasEventCompletedTrackedForDebug() { return Preferences::GetInt(CompletedKey(Season())) == 1; }

// ---- the events

void Analytics::TryTrackEventJoined() {
    if (IsRunning()) SendOnce(JoinedKey(Season()), "live_ops_eventjoined", BuildSharedContext());
}

void Analytics::TrackImpressions(const std::string& trigger) {
    if (!IsRunning()) return;
    JsonValue context = BuildSharedContext();
    context.Set("impression_trigger", trigger);
    SendEvent("live_ops_impressions", context);
}

void Analytics::TrackMilestoneCompleted(int tier, bool isPremium) {
    if (IsRunning()) SendEvent("live_ops_milestonecompleted", ContextOfTrack(tier, isPremium));
}

void Analytics::TrackIAPRewarded(const std::string& placement) {
    if (!IsRunning()) return;
    const int highest = PassProgression::instance->HighestClaimedTier();
    JsonValue context = ContextOfTrack(highest, true);
    context.Set("placement", placement);
    context.Set("max_milestone_level", highest);
    context.Set("final_track_status", "Premium");
    SendEvent("live_ops_iaprewarded", context);
}

void Analytics::TrackItemTransaction(
    int tier, bool isPremium, PassRewardType type, int units, std::optional<int> claimedSeason) {
    const char* item = GetItemNameForLiveOps(type);
    const std::optional<std::string> runId = claimedSeason ? GetRunIdForSeason(*claimedSeason) : std::nullopt;
    if (!item || (claimedSeason ? !runId : !IsRunning())) return;
    JsonValue context = ContextOfTrack(tier, isPremium);
    if (claimedSeason) NameSeason(context, *claimedSeason, *runId);
    context.Set("item_name", item);
    context.Set("transaction_type", "in");
    context.Set("nb_units", units);
    SendEvent("live_ops_itemtransaction", context);
}

void Analytics::TryTrackEventCompleted(std::optional<int> endedSeason) {
    if (!PassTimer::instance || (!endedSeason && !PassTimer::instance->IsCurrentSeasonExpired())) return;
    const int season = endedSeason.value_or(Season());
    const std::optional<std::string> runId = GetRunIdForSeason(season);
    if (!runId) return;
    const int highest = PassProgression::StoredClaimedTier(season);
    const bool hadPremium = PassPurchaseManager::GetPurchasedForSeason(season);  // it need not be the loaded one
    JsonValue context = ContextOfTrack(highest, hadPremium);
    NameSeason(context, season, *runId);
    context.Set("max_milestone_level", highest);
    context.Set("max_win_streak", Preferences::GetInt("max_win_streak"));
    context.Set("final_track_status", TrackName(hadPremium));
    SendOnce(CompletedKey(season), "live_ops_eventcompleted", context);
}

}
