// The manager's life, its record, and the runs of the calendar.
#include "liveops/collection_bar/CollectionBarManager.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/SaveOrLog.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "liveops/collection_bar/CollectionBarAnalytics.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/foundation/StoredRecord.h"
#include <algorithm>
#include <climits>

TYPE_TABLE(CollectionBar::CollectionBarManager, Component);

namespace CollectionBar {

// While the source reads like this, no new run is entered and no claims are synced.
constexpr const char* NotLoaded = "Not Loaded";
// Lies outside the record, so a finished tutorial stays finished even if the record is lost.
constexpr const char* LifetimeOnboardingKey = "Collection_OnboardingTutorialCompleted";

PerRun<Event<>> CollectionBarScreens::onRefreshWidgets, CollectionBarScreens::onSeasonStartDue,
    CollectionBarScreens::onLevelEnded;
PerRun<Ref<CollectionBarManager>> CollectionBarManager::instance;
PerRun<std::string> CollectionBarManager::LastLoadSourceDescription;
PerRun<bool> CollectionBarManager::IsTokenSystemActive;
PerRun<int> CollectionBarManager::PendingTokenGainToShow;

// ---- life

void CollectionBarManager::OnWake() {
    if (instance) return Destroy();
    instance = this;
    // Set before RefreshConfig, so that a calendar not yet confirmed can't replace the saved run.
    LastLoadSourceDescription = NotLoaded;
    // The record must be there before RefreshConfig compares its run with the calendar.
    LoadData();
    RefreshConfig();
}

void CollectionBarManager::OnStart() {
    // A second manager, turned away in OnWake, must not subscribe or start another timer.
    if (instance.Get() != this) return;
    RefreshConfig();
    OfferPopupTime::EnsureServerSyncStarted();
    SyncPendingClaimsFromProgress(true);
    BusSystem::OnLevelComplete->Add(this, &CollectionBarManager::OnLevelComplete);
    TimerLoop();
}

void CollectionBarManager::OnPause(bool isPaused) {
    if (isPaused) SyncPendingClaimsFromProgress(true);
}

Routine CollectionBarManager::TimerLoop() {
    for (;;) {
        // Comes first, so that the time sent out belongs to the run that is current now.
        EnsureCycleFromServerTime();
        int seconds = 0;
        RemainTimeInSeconds(seconds);
        onTimerUpdate(seconds);
        co_await UnscaledSeconds(1);
    }
}

void CollectionBarManager::RefreshConfig() {
    if (const InitializeManager* hub = InitializeManager::instance) {
        config = *hub->collectionBar;
        // The switch and the unlock level come from a separate status record and replace those
        // copied with the configuration.
        config.isActive = hub->collectionBarStatus.isActive;
        config.unlockLevel = hub->collectionBarStatus.unlockLevel;
    }
    if (config.missions.empty() || config.milestones.empty()) {
        // One missing list discards the whole configuration. As the reset comes first, the values
        // PopulateDefaults keeps are those of the struct: inactive, level 80 and four days.
        config = {};
        config.PopulateDefaults();
    }
    LogInfo(
        "[CollectionBarManager] RefreshConfig: isActive={0}, unlockLevel={1}, weekdayEnabled={2}({3}d), "
        "weekendEnabled={4}({5}d), fixedEnabled={6}({7}d), source={8}",
        config.isActive, config.unlockLevel, config.weekdayEventEnabled, config.weekdayDurationDays,
        config.weekendEventEnabled, config.weekendDurationDays, config.fixedDurationEnabled, config.fixedDurationDays,
        *LastLoadSourceDescription);
    // The order matters: first the right run, then the claims from its tokens, then the screens
    // that show both.
    EnsureCycleFromServerTime();
    SyncPendingClaimsFromProgress(true);
    TellScreens();
}

bool CollectionBarManager::IsScheduleConfigAuthoritative() {
    return !LastLoadSourceDescription->empty() && *LastLoadSourceDescription != NotLoaded;
}

// ---- the record

void CollectionBarManager::LoadData() {
    // With no record to load, the player starts from an empty one.
    currentData = LoadStoredRecord<CollectionBarData>(SaveKey, "CollectionBarManager").value_or(CollectionBarData());
    leftRuns = LoadStoredRecord<std::vector<CollectionBarData>>(LeftRunsKey, "CollectionBarManager")
                   .value_or(std::vector<CollectionBarData>());
    currentData.tokens = std::max(currentData.tokens, 0);
    if (Preferences::GetInt(LifetimeOnboardingKey) == 1) currentData.hasSeenOnboardingTutorial = true;
}

void CollectionBarManager::SaveDataSilent() {
    // The record may have just changed what the flag depends on, such as the run or its window.
    RefreshTokenSystemActiveState();
    Preferences::SetText(SaveKey, ToJson(currentData));
    SaveOrLog();
}

void CollectionBarManager::SaveData() {
    SaveDataSilent();
    TellScreens();
}

void CollectionBarManager::TellScreens() {
    onDataUpdate(currentData);
    CollectionBarScreens::onRefreshWidgets->Raise();
}

// ---- the calendar

bool CollectionBarManager::IsLockedByLevel() const {
    // The unlock level itself is open: with 80, level 79 is locked and level 80 isn't. Without a
    // GameManager the bar counts as locked.
    return !GameManager::instance || GameManager::instance->level < config.unlockLevel;
}

bool CollectionBarManager::IsEventActive() const {
    if (!IsFeatureAvailable() || currentData.cycleEndUnix <= 0) return false;
    // The player has just come back, and the device's clock may have been changed meanwhile: what ran still runs.
    if (*IsTokenSystemActive && OfferPopupTime::IsTrustedTimeOnItsWay()) return true;
    const int64_t now = OfferPopupTime::UnixNowSeconds();
    // The end is exclusive: in a window from 100 to 200, second 199 still counts and 200 doesn't.
    return now >= currentData.cycleStartUnix && now < currentData.cycleEndUnix;
}

bool CollectionBarManager::RemainTimeInSeconds(int& seconds) const {
    const int64_t left = currentData.cycleEndUnix > 0 ? currentData.cycleEndUnix - OfferPopupTime::UnixNowSeconds() : 0;
    // Never negative, and capped before the conversion so that a distant end can't overflow the
    // int.
    seconds = int(std::clamp<int64_t>(left, 0, INT_MAX));
    return seconds > 0;
}

void CollectionBarManager::EnsureCycleFromServerTime() {
    OfferPopupTime::EnsureServerSyncStarted();
    // Runs change only by a settled clock; a wrong device time could otherwise close or replace a
    // run that is still going. With the feature switched off, the record stays as it is.
    if (config.isActive && !OfferPopupTime::IsTrustedTimeOnItsWay()) {
        const CycleWindow window =
            CollectionBarScheduler::ResolveCycle(DateTime::FromUnixSeconds(OfferPopupTime::UnixNowSeconds()), &config);
        // No window closes the run, another run id enters a new one, and the same id with another
        // type or other bounds only moves it. The last case also reopens a run whose bounds were
        // set to 0.
        if (!window.isActive) CloseWindow();
        else if (window.runId != currentData.runId) EnterRun(window);
        else if (window.eventType != currentData.eventType || window.startUnix != currentData.cycleStartUnix ||
                 window.endUnix != currentData.cycleEndUnix)
            MoveOnto(window);
    }
    RefreshTokenSystemActiveState();
    // TimerLoop comes here every second, so the screens are told only when the event turns from
    // not running to running.
    const bool wasRunning = std::exchange(isRunning, IsEventActive());
    if (!isRunning || wasRunning) return;
    TellScreens();  // the menu may have opened while the device's clock was wrong
    TryPresentSeasonStartForNewCycle();
}

void CollectionBarManager::CloseWindow() {
    // An end of 0 marks a closed window, so repeated checks report and save nothing more. Tokens
    // and pending claims stay, and RewardLeftBehind can still offer them.
    if (currentData.cycleEndUnix < 1) return;
    CollectionBarAnalytics::TryTrackEventCompleted();
    currentData.cycleStartUnix = currentData.cycleEndUnix = 0;
    SaveData();
}

static bool IsWeekLikeEventType(std::string_view type) { return type == "weekday" || type == "weekend"; }
static bool IsScheduleModeFlip(std::string_view saved, std::string_view now) {
    // Going from weekday to weekend isn't a flip; that is an ordinary new run.
    return (saved == "fixed" && IsWeekLikeEventType(now)) || (IsWeekLikeEventType(saved) && now == "fixed");
}

bool CollectionBarManager::HasProgressWorthPreserving() const {
    return currentData.tokens > 0 || currentData.isJoined || currentData.pendingLevelTokens > 0 ||
           !currentData.grantedMilestones.empty() || !currentData.pendingClaimMilestones.empty();
}

void CollectionBarManager::EnterRun(const CycleWindow& window) {
    // A provisional calendar may name a different run, and entering it would set the player's
    // progress aside. The saved run stays until the source is known.
    if (!IsScheduleConfigAuthoritative())
        return LogInfo(
            "[CollectionBarManager] Deferring ResetForNewRun until config is authoritative. saved={0}/{1}, "
            "provisional={2}/{3}, source={4}",
            currentData.runId, currentData.eventType, window.runId, window.eventType, *LastLoadSourceDescription);

    // A change of schedule mode keeps the progress: a fixed run with 18 tokens goes on as a
    // weekday run with the same 18 tokens, grants and claims.
    if (IsScheduleModeFlip(currentData.eventType, window.eventType) && HasProgressWorthPreserving()) {
        LogInfo(
            "[CollectionBarManager] Migrating schedule mode without wipe: {0}/{1} → {2}/{3} (tokens={4}, source={5})",
            currentData.eventType, currentData.runId, window.eventType, window.runId, currentData.tokens,
            *LastLoadSourceDescription);
        const SavesTogether saves;
        // An older run of that name would take this one's claims; what it still owes waits under another one.
        if (const auto older = FindLeftRun(window.runId); older != leftRuns.end()) {
            // Lengthens the name until it is free: "Run-20260105 earlier", then "Run-20260105
            // earlier earlier".
            std::string name = window.runId;
            while (FindLeftRun(name) != leftRuns.end()) name += " earlier";
            older->runId = name;
        }
        // Sets only the text; the SaveData in MoveOnto stores it along with the current record.
        SaveLeftRuns();
        MoveOnto(window);
    } else {
        // Reported while currentData still holds the run that ends.
        CollectionBarAnalytics::TryTrackEventCompleted();
        // A gain not yet shown belongs to the old run's total.
        ClearPendingTokenGain();
        const SavesTogether saves;
        LeaveRunFor(window);
        SaveData();
        LogInfo("[CollectionBarManager] New cycle: {0} {1} {2}→{3}", window.eventType, window.runId, window.startUnix,
            window.endUnix);
    }
    TryPresentSeasonStartForNewCycle();
}

void CollectionBarManager::LeaveRunFor(const CycleWindow& window) {
    // Copied before the reset wipes it. A run without an id or any progress has nothing to come
    // back to.
    if (!currentData.runId.empty() && HasProgressWorthPreserving()) leftRuns.push_back(currentData);
    currentData.ResetForNewRun(window.runId, window.eventType, window.startUnix, window.endUnix);
    // The calendar can return to a run left earlier. Its tokens and grants are taken up again, so
    // its milestones can't be paid twice, while the two values that outlast runs come from the
    // newer record. The bounds are the saved ones; the next calendar check corrects them if they
    // differ.
    if (const auto known = FindLeftRun(window.runId); known != leftRuns.end()) {
        known->participationCount = currentData.participationCount;
        known->hasSeenOnboardingTutorial = currentData.hasSeenOnboardingTutorial;
        currentData = *known;
        leftRuns.erase(known);
    }
    constexpr size_t most = 5;
    const auto isSettled = [this](const CollectionBarData& run) { return !PendingRewardOf(run).HasAnyReward(); };
    // Only a run that owes nothing may go, and at most one each time. When a sixth run joins the
    // list, the earliest settled one is dropped; if all six still owe a reward, all six stay.
    const auto oldest = std::ranges::find_if(leftRuns, isSettled);
    if (leftRuns.size() > most && oldest != leftRuns.end()) leftRuns.erase(oldest);
    SaveLeftRuns();
}

// Gives end() if there is none. Adding to or erasing from leftRuns makes the result unusable.
std::vector<CollectionBarData>::iterator CollectionBarManager::FindLeftRun(std::string_view runId) {
    return std::ranges::find(leftRuns, runId, &CollectionBarData::runId);
}

void CollectionBarManager::SaveLeftRuns() const { Preferences::SetText(LeftRunsKey, ToJson(leftRuns)); }

void CollectionBarManager::MoveOnto(const CycleWindow& window) {
    // Tokens, grants and claims stay untouched; only the run's name, type and bounds change.
    currentData.runId = window.runId;
    currentData.eventType = window.eventType;
    currentData.cycleStartUnix = window.startUnix;
    currentData.cycleEndUnix = window.endUnix;
    SaveData();
}

void CollectionBarManager::TryPresentSeasonStartForNewCycle() {
    if (ShouldShowSeasonStartPopup()) CollectionBarScreens::onSeasonStartDue->Raise();
}

// ---- joining

bool CollectionBarManager::HasSeenSeasonStartPopupForCurrentSeason() const {
    // Either the record or the separate key is enough. An empty run id never counts as seen.
    return !currentData.runId.empty() && (currentData.seasonStartPopupShownSeasonId == currentData.runId ||
                                             Preferences::GetInt(GetSeasonStartPopupPrefsKey()) == 1);
}

void CollectionBarManager::MarkSeasonStartPopupSeenForCurrentSeason() {
    if (currentData.runId.empty()) return;
    currentData.seasonStartPopupShownSeasonId = currentData.runId;
    Preferences::SetInt(GetSeasonStartPopupPrefsKey(), 1);
    SaveOrLog();
}

void CollectionBarManager::JoinEvent() {
    // Called before the return below, so it also reaches a player who has already joined.
    ActivateTokenSystemForCurrentSeason();
    if (currentData.isJoined) return;
    currentData.isJoined = currentData.hasSeenFtue = true;
    // A negative saved count is treated as 0, so the first join reports 1.
    currentData.participationCount = std::max(currentData.participationCount, 0) + 1;
    SaveData();
    CollectionBarAnalytics::TrackEventJoined(currentData.participationCount);
}

void CollectionBarManager::ConfirmSeasonStart() {
    const SavesTogether saves;
    // Comes before joining, because the token system is active only once this season's start has
    // been seen.
    MarkSeasonStartPopupSeenForCurrentSeason();
    JoinEvent();
    // JoinEvent returns without saving if the player had already joined, so the mark in the record
    // needs this save.
    SaveData();
}

static void EnsureLifetimeOnboardingPrefs() {
    if (Preferences::GetInt(LifetimeOnboardingKey) == 1) return;
    Preferences::SetInt(LifetimeOnboardingKey, 1);
    SaveOrLog();
}

bool CollectionBarManager::HasCompletedOnboardingForCurrentSeason() {
    // One of three marks is enough: the record's flag, the lifetime key, or the key of the current
    // run. Whichever is found is then copied to the first two, so the tutorial stays done in later
    // runs.
    if (!currentData.hasSeenOnboardingTutorial && Preferences::GetInt(LifetimeOnboardingKey) != 1 &&
        (currentData.runId.empty() || Preferences::GetInt(GetOnboardingCompletedPrefsKey()) != 1))
        return false;
    currentData.hasSeenOnboardingTutorial = true;
    EnsureLifetimeOnboardingPrefs();
    return true;
}

void CollectionBarManager::MarkOnboardingCompletedForCurrentSeason() {
    currentData.hasSeenOnboardingTutorial = true;
    if (!currentData.runId.empty()) {
        currentData.onboardingCompletedSeasonId = currentData.runId;
        Preferences::SetInt(GetOnboardingCompletedPrefsKey(), 1);
    }
    // The record's own text isn't rewritten here; after a restart LoadData sets the flag again
    // from the lifetime key.
    EnsureLifetimeOnboardingPrefs();
    SaveOrLog();
}

// ---- for testers

void CollectionBarManager::DEBUG_ClearGrantedMilestones() {
    // The tokens stay, so the next sync makes every reached milestone with a valid number
    // claimable again.
    currentData.grantedMilestones.clear();
    SaveData();
}

void CollectionBarManager::DEBUG_ForceEndCycle() {
    CollectionBarAnalytics::TryTrackEventCompleted();
    currentData.eventType.clear();
    // The run id stays, so if the calendar still holds this run's window, the next check puts the
    // bounds back.
    currentData.cycleStartUnix = currentData.cycleEndUnix = 0;
    SaveData();
}

void CollectionBarManager::DEBUG_ResetAllData() {
    // The empty run id makes the calendar check below enter a run as new. The lifetime onboarding
    // key isn't deleted, so the tutorial still counts as done after a restart.
    currentData = {};
    IsTokenSystemActive = false;
    leftRuns.clear();
    Preferences::DeleteKey(SaveKey);
    Preferences::DeleteKey(LeftRunsKey);
    Preferences::DeleteKey(CollectionBarData::LastSeenTokensKey);
    SaveOrLog();
    EnsureCycleFromServerTime();
    // Called in any case, as the calendar check tells the screens only when something changes.
    TellScreens();
}

void CollectionBarManager::DEBUG_ForceRefreshCycle() {
    EnsureCycleFromServerTime();
    CollectionBarScreens::onRefreshWidgets->Raise();
}

}
