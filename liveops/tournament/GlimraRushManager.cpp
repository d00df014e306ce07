#include "liveops/tournament/GlimraRushManager.h"
#include "app/services/analytics/LiveOpsRecords.h"
#include "app/startup/ConstString.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/AddCount.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Scenes.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/foundation/StoredRecord.h"
#include "liveops/tournament/server/SorvanRushAnalytics.h"
#include "liveops/tournament/server/SorvanRushBridge.h"

TYPE_TABLE(GlimraRush::GlimraRushManager, Component);

namespace GlimraRush {

PerRun<Ref<GlimraRushManager>> GlimraRushManager::instance;

// ---- life

void GlimraRushManager::OnWake() {
    if (instance) return Destroy();
    instance = this;
    config.PopulateDefaults();
    isSourceResolved = true;
    LoadData();
    CheckStaleLevelSession();
}

void GlimraRushManager::OnStart() {
    if (instance.Get() != this) return;
    RefreshConfig();
    OfferPopupTime::EnsureServerSyncStarted();
    Tick();
    BusSystem::OnLevelComplete->Add(this, &GlimraRushManager::OnLevelComplete);
    Scenes::activeSceneChanged->Add(this, &GlimraRushManager::OnActiveSceneChanged);
}

void GlimraRushManager::RefreshConfig() {
    if (Sorvan) return;  // the rules are the server's
    if (const InitializeManager* hub = InitializeManager::instance) {
        config = *hub->glimraRush;
        config.isActive = config.isActive && hub->glimraRushAB.isGroupB;
    }
    EnsureMultipliersConfig();
    if (config.isActive) LoadData();
    else onDataUpdate(currentData);
}

void GlimraRushManager::LoadData() {
    std::optional<GlimraRushData> stored = LoadStoredRecord<GlimraRushData>(SaveKey, "GlimraRush");
    currentData = stored ? std::move(*stored) : GlimraRushData();
    if (!stored) StartNewSeason();
    if (currentData.leaderboard.empty()) {
        InitializeLeaderboard();
        SaveData();
    }
    ClampMultiplierIndexToConfig();
}

void GlimraRushManager::SaveData() {
    if (Sorvan) return Sorvan->SaveUi();
    if (!isSourceResolved) return;
    Preferences::SetText(SaveKey, ToJson(currentData));
    SaveOrLog();
    onDataUpdate(currentData);
}

Routine GlimraRushManager::Tick() {
    for (;;) {
        co_await Seconds(1);
        int seconds = 0;
        CloseSeasonIfOver();
        RemainTimeInSeconds(seconds);
        onTimerUpdate(seconds);
    }
}

// ---- where the season stands

int64_t GlimraRushManager::CurrentTimeStampUTCNow() { return OfferPopupTime::UnixNowSeconds(); }
static int64_t MidnightAfter(int64_t unixSeconds) { return (unixSeconds / 86400 + 1) * 86400; }
int64_t GlimraRushManager::GetNextUTCMidnightUnix() { return MidnightAfter(CurrentTimeStampUTCNow()); }
int GlimraRushManager::ParticipateCount() { return std::max(Preferences::GetInt(ParticipateCountKey), 0); }

DateTime GlimraRushManager::GetRunDate() const {
    return DateTime::FromUnixSeconds(currentData.endTime - config.eventDuration * int64_t(60));
}

bool GlimraRushManager::IsLockedByLevel() const {
    if (Sorvan) return !Sorvan->Ready() || !GameManager::instance || GameManager::instance->level < config.unlockLevel;
    if (!isSourceResolved) return true;
    const bool takesPart = currentData.hasSeenTutorial || currentData.isStarted || currentData.tokens > 0 ||
                           !currentData.claimedMilestones.empty();
    return GameManager::instance && !takesPart && GameManager::instance->level < config.unlockLevel;
}

bool GlimraRushManager::IsActiveEventRunning() const {
    if (Sorvan) return Sorvan->Running() && !IsLockedByLevel();
    return config.isActive && !IsLockedByLevel() && CurrentTimeStampUTCNow() < currentData.endTime &&
           !currentData.inCooldown;
}

bool GlimraRushManager::IsInCooldown() const {
    return !UsesSorvan() && config.isActive && !IsLockedByLevel() && currentData.inCooldown &&
           CurrentTimeStampUTCNow() < currentData.endTime;
}

bool GlimraRushManager::CanStartNewSeason() const {
    return !UsesSorvan() && config.isActive && !IsLockedByLevel() && CurrentTimeStampUTCNow() >= currentData.endTime &&
           !currentData.isFinishedPendingClaim;
}

bool GlimraRushManager::RemainTimeInSeconds(int& seconds) const {
    seconds = Sorvan ? Sorvan->Remaining() : int(currentData.endTime - CurrentTimeStampUTCNow());
    return !Sorvan || Sorvan->Ready();
}

// ---- from season to season

void GlimraRushManager::JoinEvent() {
    if (Sorvan) return void(Sorvan->Join());
    if (!isSourceResolved || currentData.isStarted) return;
    currentData.isStarted = true;
    Preferences::SetInt(ParticipateCountKey, AddCount(ParticipateCount(), 1));
    InitializeLeaderboard();
    SaveData();
    if (PuzzleAnalytics* analytics = PuzzleAnalytics::Instance)
        analytics->LiveOps_EventJoined(AnalyticsName, General(), {0, 0, "Progression", "null"},
            {GetMultiplierValue(0), GetMaxMultiplierReached()}, Currency());
    onDataUpdate(currentData);
}

void GlimraRushManager::EndEventSeason() {
    if (UsesSorvan()) return;
    if (currentData.isStarted) {
        UpdateBotScores(true);
        UpdatePlayerScoreInLeaderboard();
        if (PuzzleAnalytics* analytics = PuzzleAnalytics::Instance)
            analytics->LiveOps_EventCompleted(AnalyticsName, General(), Progression(ReachedMilestone()), Multipliers(),
                Currency(), ReachedMilestone(), MaxWinStreakEver(), PuzzleAnalytics::TrackStatus::Free, std::nullopt,
                GetPlayerRank());
        currentData.isFinishedPendingClaim = true;
    }
    currentData.End(currentData.endTime, false);
    SaveData();
}

void GlimraRushManager::StartNewSeason() {
    const SavesTogether saves;
    currentData.Start(GetNextUTCMidnightUnix());
    InitializeLeaderboard();
    SaveData();
}

// A season that ends later began by a clock that was ahead. Without a trusted time nobody knows: the clock may be
// behind.
static int64_t LatestSeasonEnd() {
    int64_t trusted = 0;
    if (!OfferPopupTime::TryGetTrustedUnixNowSeconds(trusted)) return INT64_MAX;
    trusted = OfferPopupTime::CalculateQaAdjustedUnixSeconds(trusted, OfferPopupTime::DebugOffsetSecondsTotal());
    return MidnightAfter(std::max(trusted, GlimraRushManager::CurrentTimeStampUTCNow()));
}

// Not before the menu is there: the end is reported by the remote rules, and those come during the start. A clock in
// doubt can only end a season that nobody has joined: the next one can be joined at once.
void GlimraRushManager::CloseSeasonIfOver() {
    if (Sorvan || Scenes::ActiveName() == ConstString::INITIALIZER_SCENE) return;
    if (currentData.isStarted && OfferPopupTime::IsTrustedTimeOnItsWay()) return;
    if (const int64_t latest = LatestSeasonEnd(); currentData.endTime > latest && !currentData.isFinishedPendingClaim) {
        currentData.endTime = latest;
        SaveData();
    }
    if (CurrentTimeStampUTCNow() < currentData.endTime) return;
    if (currentData.isStarted) EndEventSeason();
    else if (!currentData.isFinishedPendingClaim) StartNewSeason();
}

// A joined season whose end no tick has noticed yet is finished, not replaced: its reward is owed.
void GlimraRushManager::CheckAndStartNewSeason() {
    if (CanStartNewSeason()) CloseSeasonIfOver();
}

// ---- analytics

void GlimraRushManager::TriggerImpression(ImpressionTrigger trigger) const {
    if (Sorvan) {
        if (Sorvan->Ready())
            SorvanRushAnalytics::TrackImpression(Sorvan->ContainerId(), trigger == ImpressionTrigger::Manual);
        return;
    }
    if (!PuzzleAnalytics::Instance || !IsActiveEventRunning()) return;
    PuzzleAnalytics::Instance->LiveOps_Impressions(
        AnalyticsName, General(), Progression(ReachedMilestone()), Multipliers(), Currency(), trigger);
}

PuzzleAnalytics::LOGeneral GlimraRushManager::General() const {
    return {GameManager::PlayerLevel(), ParticipateCount() - 1, GetRunDate()};
}
PuzzleAnalytics::LOProgression GlimraRushManager::Progression(int milestoneLevel) const {
    return {currentData.currentMultiplierIndex, milestoneLevel, "Progression", "null"};
}
PuzzleAnalytics::LOMultipliers GlimraRushManager::Multipliers() const {
    return {GetMultiplierValue(currentData.currentMultiplierIndex), GetMaxMultiplierReached()};
}
PuzzleAnalytics::LOCurrency GlimraRushManager::Currency() { return {PuzzleAnalytics::Coins()}; }

// ---- for testers

void GlimraRushManager::DEBUG_ForceEndSeason() {
    if (UsesSorvan()) return;
    currentData.isStarted = true;
    EndEventSeason();
}

void GlimraRushManager::DEBUG_AddTokens(int amount) {
    if (UsesSorvan()) return;
    currentData.isStarted = true;
    currentData.tokens = AddCount(currentData.tokens, amount);
    UpdatePlayerScoreInLeaderboard();
    CheckMilestonesOnWin(amount);
    SaveData();
}

void GlimraRushManager::DEBUG_ResetAllData() {
    if (UsesSorvan()) return;
    for (const char* key : {SaveKey, ParticipateCountKey, MaxWinStreakKey}) Preferences::DeleteKey(key);
    currentData = {};
    StartNewSeason();
}

void GlimraRushManager::DEBUG_ResetLeaderboard() {
    if (UsesSorvan()) return;
    InitializeLeaderboard();
    SaveData();
}

}
