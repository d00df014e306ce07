/*
 * Reports the start and the finish of a level with the state of boosters, streaks and live events
 * around it. OnGameStart stores the level and its objects, and the finish reports that stored
 * level, so the start has to come first. Moves, boosters and the other counters are read from
 * members as they stand, so they must be set before the call that reports them. Live events that
 * aren't running give null, while a running one that brought nothing gives 0.
 */
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/services/analytics/LevelDesignAnalyticsContext.h"
#include "app/startup/remote/BoosterRecords.h"
#include "engine/base/DateTime.h"
#include "engine/base/Log.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "game/level/LevelManager.h"
#include "liveops/collection_bar/CollectionBarManager.h"
#include "liveops/foundation/core_streak/CoreStreakConfig.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/tournament/GlimraRushManager.h"
#include "sdk/Dravik.h"
#include "sdk/PlatformUtils.h"
#include "sdk/analytics/AnalyticsEvents.h"

namespace {
constexpr const char* funnelName = "Mavrin Formula";

// Null where no LevelManager exists; the design then reports zero colours and an empty list.
const LevelData* PlayedLevel() { return LevelManager::instance ? LevelManager::instance->selectedLevel : nullptr; }

bool IsSeasonRunning() {
    return GlimraPass::PassTimer::instance && !GlimraPass::PassTimer::instance->IsCurrentSeasonExpired();
}

// What the level brought in each live event; null while that event isn't running for this player.
JsonValue PassTokens(std::optional<int> won) {
    // Null without a running season or its progression; in a season, a level with no known tokens
    // counts as 0.
    return IsSeasonRunning() && GlimraPass::PassProgression::instance ? JsonValue(won.value_or(0)) : JsonValue();
}
JsonValue RewardTrack() {
    if (!IsSeasonRunning()) return nullptr;
    return GlimraPass::PassPurchaseManager::HasPremium() ? "Premium" : "Free";
}
JsonValue RushTokens(bool isWin) {
    const GlimraRush::GlimraRushManager* rush = GlimraRush::GlimraRushManager::instance;
    if (!rush || !rush->IsActiveEventRunning()) return nullptr;
    // The rush keeps the tokens of the last level, so they are read only for a win and a loss
    // reports 0.
    return isWin ? rush->lastLevelEarnedTokens : 0;
}
JsonValue CollectionBarTokens(bool isWin) {
    using Bar = CollectionBar::CollectionBarManager;
    // The order matters: the instance is touched only after CanRunTokenSystem has agreed.
    if (!Bar::CanRunTokenSystem() || !Bar::instance->currentData.isJoined) return nullptr;
    return isWin ? Bar::instance->lastLevelEarnedTokens : 0;
}

void AddCoreStreak(JsonValue& context) {
    const CoreStreakConfig* streak = CoreStreakConfig::InUse();
    // Rockets and on_fire go by the progress from before this finish, core_streak_at_finish by the
    // present one.
    const int before = CoreStreakConfig::prevProgress;
    context.Set("core_streak_rockets", streak ? streak->GetRocketCount(before) : 0);
    context.Set("core_streak_at_finish", CoreStreakConfig::Progress());
    context.Set("max_core_streak", CoreStreakConfig::MaxReachedProgress());
    // True from the step that completes the streak onwards, and only once the streak is unlocked.
    context.Set("on_fire", streak && streak->IsUnlocked() && before >= streak->completeStep);
}

// The catalogue decides whether there is a fourth booster: three entries mean no, four mean yes.
bool HasFourthBooster() { return BoosterManager::Catalogue().Boosters().size() > 3; }
}

// Gives, for instance, "20260105 - v1.4.0 - Mavrin Formula". The day is that of the call, so a
// level played past midnight has one value at its start and another at its finish.
std::string PuzzleAnalytics::GetLevelFunnel(const std::string& description) {
    return Format("{0} - v{1} - {2}", DateTime::Now().ToText("yyyyMMdd"), PlatformUtils::Version(), description);
}

void PuzzleAnalytics::OnGameStart(int levelId, int objects, const std::string& levelName, int loopCount) {
    level = levelId;
    numberObjects = objects;
    if (objects == 0) LogInfo("[PuzzleAnalytics] Level {0} started: {1}", level, levelName);
    else LogInfo("[PuzzleAnalytics] Level {0} started: {1}, loop {2}", level, levelName, loopCount);

    GameStartedParameters report;
    report.level = std::to_string(level);
    // At the start these are the moves the level begins with, provided they were set before this
    // call.
    report.levelMoves = movesLeft;
    report.numberOfObjectives = float(numberObjects);
    report.eventContextProperties.Set("level_funnel", GetLevelFunnel(funnelName));
    LevelDesignAnalyticsContext::MergeInto(report.eventContextProperties, PlayedLevel());
    Dravik::OnGameStarted(report);
}

void PuzzleAnalytics::OnGameFinish(std::optional<int> battlePassTokensThisLevel) {
    // A level counts as won when no move is left, so 0 wins and 3 loses. Objectives left have no
    // say in it.
    const bool isWin = movesLeft <= 0;
    // Must run before the context is built, which reads the streaks: after two wins and a loss,
    // the report of the loss already shows a current streak of 0 and a best one of 2.
    CountOutcome(isWin);

    GameFinishedParameters report;
    report.level = std::to_string(level);
    report.status = isWin;
    report.softCurrencyUsed = float(softCurrencyUsed);
    report.objectivesLeft = objectivesLeft;
    report.nbInGameBoostersUsed = nbInGameBoostersUsed;
    report.movesUsed = movesUsed;
    report.movesLeft = movesLeft;
    report.egpsUsed = egpsUsed;
    report.eventContextProperties = FinishContext(isWin, battlePassTokensThisLevel);
    LogInfo(
        "[PuzzleAnalytics] Level {0} finished: won {1}, moves {2} used and {3} left, objectives left {4}, "
        "coins spent {5}, continues {6}, {7}",
        level, isWin, movesUsed, movesLeft, objectivesLeft, softCurrencyUsed, egpsUsed,
        report.eventContextProperties.ToText());
    Dravik::OnGameFinished(report);
}

JsonValue PuzzleAnalytics::FinishContext(bool isWin, std::optional<int> passTokens) const {
    // Keys set to null are sent on purpose, so every finish has the same base set. The pass tokens
    // appear twice, under their own key and as the collected live currency.
    JsonValue context = JsonValue::Object({
        {"booster_1", booster1_addslot},
        {"booster_2", booster2_moveblockedbox},
        {"booster_3", booster3_fillabox},
        {"coin_balance", coin_balance},
        {"is_payer_user", is_payer_user()},
        {"nb_shop_open", nb_shop_open()},
        {"max_win_streak", max_win_streak()},
        {"level_funnel", GetLevelFunnel(funnelName)},
        {"booster_name", BoosterNames()},
        {"battle_pass_tokens_collected", PassTokens(passTokens)},
        {"glimra_rush_tokens_collected", RushTokens(isWin)},
        {"collection_bar_tokens_collected", CollectionBarTokens(isWin)},
        {"current_win_streak", winCount},
        {"reward_track_type", RewardTrack()},
        {"stage_number", nullptr},
        {"liveops_currency_collected", PassTokens(passTokens)},
        {"liveops_currency_used", nullptr},
        {"life_balance", Lives()},
        {"endless_life_balance", LifeSystem::Instance ? LifeSystem::Instance->RestOfTime() / 60 : 0},
        {"booster_1_balance", BoosterBalance(0)},
        {"booster_2_balance", BoosterBalance(1)},
        {"booster_3_balance", BoosterBalance(2)},
    });
    AddCoreStreak(context);
    // Without a fourth booster its two keys are missing altogether, unlike the null values above.
    if (HasFourthBooster()) {
        context.Set("booster_4", booster4_used);
        context.Set("booster_4_balance", BoosterBalance(3));
    }
    // Comes last and overwrites, so the design wins should a key ever be in both.
    LevelDesignAnalyticsContext::MergeInto(context, PlayedLevel());
    return context;
}
