// The record and its week.
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Time.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/foundation/StoredRecord.h"

// Keeps the player's weekly record, settles which week and which mission table apply, and carries
// the player from one week to the next. Waking takes a table, loads the record and checks its
// week; after that each frame looks for a new day, a week that waits to begin, rewards to deliver
// and a requested server refresh. A change of week runs from CheckCycleReset through StartNewCycle
// to TryBeginWeek, which stores debts and new week together or restores the old state.
// currentData, cycleStartUtc and config describe the same week and have to change together.
TYPE_TABLE(WeeklyObjectives::WeeklyObjectivesManager, Component);

namespace WeeklyObjectives {

PerRun<Ref<WeeklyObjectivesManager>> WeeklyObjectivesManager::instance;
PerRun<std::string> WeeklyObjectivesManager::LastLoadSourceDescription;
// Raised by Publish once the record is saved, with the day counted from 1 and the mission's index.
PerRun<Event<int, int>> WeeklyObjectivesManager::OnMissionProgressChanged;
PerRun<Event<>> WeeklyObjectivesManager::OnSorvanRewardDeliveryChanged;

void WeeklyObjectivesManager::OnWake() {
    // The first instance outlives its scene, so a later one removes itself before it can load the
    // record a second time.
    if (instance) return object->Destroy();
    instance = this;
    object->KeepAcrossScenes();
    if (LastLoadSourceDescription->empty()) LastLoadSourceDescription = "Not Loaded";
    RefreshConfig();
    LoadData();
    InitializeCycle();
}

void WeeklyObjectivesManager::OnStart() {
    // On waking, the table was taken before the record was loaded. Only with the record in place
    // can TakeTable find the snapshot of a week that the player is in.
    RefreshConfig();
    OfferPopupTime::EnsureServerSyncStarted();
    BusSystem::OnLevelComplete->Add(this, &WeeklyObjectivesManager::OnLevelComplete);
    Scenes::sceneLoaded->Add(this, &WeeklyObjectivesManager::OnSceneLoaded);
    TrackDailyLogin();
}

void WeeklyObjectivesManager::OnFrame() {
    // TrackDailyLogin notes the day before any of its early returns, so this fires once per change
    // of day and not on every frame.
    if (GetCurrentDayIndex() != dayOfLogin) TrackDailyLogin();  // it is midnight, and the player is here
    if (localRolloverWaitingForConfig && CanBeginWeek()) {
        // Lowered first, because InitializeCycle may have to raise it again.
        localRolloverWaitingForConfig = false;
        InitializeCycle();                      // asks again: a server's time may have come
    }
    if (pendingLocalRewardCount > 0 && Time::RealSinceStart() >= nextLocalRewardRetryRealtime)
        TryDeliverLocalPendingRewards();
    // The booster manager may appear later than this object, so it is looked for on each frame
    // until found. The flag keeps a booster from being counted twice.
    if (!subscribedToBoosterManager && BoosterManager::instance) {
        BoosterManager::instance->OnBoosterUsedOnly.Add(this, &WeeklyObjectivesManager::OnBoosterUsed);
        subscribedToBoosterManager = true;
    }
    // The request is taken only when no refresh is running. One that arrives during a refresh
    // stays set and starts another afterwards.
    if (!sorvanRefreshInProgress && std::exchange(sorvanSyncRefreshRequested, false)) StartSorvanRefresh();
}

// ---- table and record

bool WeeklyObjectivesManager::IsTableReady() {
    return InitializeManager::instance && InitializeManager::instance->IsWeeklyConfigReady();
}

// A week begun by a clock that is about to be corrected could be the wrong one, so the trusted
// time is awaited as well as the table.
bool WeeklyObjectivesManager::CanBeginWeek() { return IsTableReady() && !OfferPopupTime::IsTrustedTimeOnItsWay(); }

// The publisher's, as a rule. But a week that the player takes part in keeps the table that it began with and will be
// paid by: with another one its progress would count for other missions.
void WeeklyObjectivesManager::TakeTable() {
    if (const InitializeManager* hub = InitializeManager::instance) {
        config = hub->weeklyObjectives;
        config->isActive = hub->weeklyObjectivesStatus.isActive;
        config->unlockLevel = hub->weeklyObjectivesStatus.unlockLevel;
    }
    // A new object is filled with the defaults, rather than the publisher's empty table. This also
    // serves when there is no hub yet and config has no days.
    if (config->days.empty()) {
        config = std::make_shared<WeeklyObjectivesConfig>();
        config->PopulateDefaults();
    }
    if (!currentData.isStarted || currentData.cycleConfigJson.empty()) return;
    WeeklyObjectivesConfig ofTheWeek = GetSourceCycleConfig();
    if (ofTheWeek.days.empty()) return;
    // The switch and the unlock level stay the publisher's even during a running week, so the
    // event can be turned off while the missions keep their old table.
    ofTheWeek.isActive = config->isActive;
    ofTheWeek.unlockLevel = config->unlockLevel;
    // Put into a new object, which leaves the publisher's table as it came for the next week.
    config = std::make_shared<WeeklyObjectivesConfig>(std::move(ofTheWeek));
}

void WeeklyObjectivesManager::RefreshConfig() {
    if (IsServerBacked()) return;
    TakeTable();
    // A record with a start but no table gets one now. Not before the settings are ready, or the
    // defaults might be frozen into it, and not for a week that is already over, whose table
    // GetSourceCycleConfig chooses.
    const bool lacksSnapshot = currentData.cycleConfigJson.empty() && !currentData.cycleStartDateStr.empty();
    if (lacksSnapshot && IsTableReady() && !IsLocalCycleRollover()) {
        const SavesTogether save;               // a failure must not stop the hub
        currentData.cycleConfigJson = ToJson(*config);
        PersistLocalRewardJournal();
    }
    LogInfo("[WeeklyObjectivesManager] RefreshConfig: config.isActive={0}, config.unlockLevel={1}", config->isActive,
        config->unlockLevel);
}

void WeeklyObjectivesManager::LoadData() {
    const SavesTogether save;
    currentData =
        LoadStoredRecord<WeeklyObjectivesData>(SAVE_KEY, "WeeklyObjectivesManager").value_or(WeeklyObjectivesData());
    if (currentData.missionProgress.empty()) InitializeMissionProgress();
    // Needs the loaded record: it sets the pending count from it and settles deliveries that were
    // cut short.
    ReviewLocalRewardJournal();
}

// A server's week never takes the place of the local one.
void WeeklyObjectivesManager::PersistLocalRewardJournal() {
    if (IsServerBacked() && !sorvanCloudProgress && currentData.cycleStartDateStr.empty()) return;
    // Despite the method's name the whole record is written, not just the rewards.
    Preferences::SetText(SorvanLocalSaveKey(), ToJson(currentData));
    Preferences::Save();
}

void WeeklyObjectivesManager::SaveData() {
    // The write comes first. If it throws, neither the server flush nor the listeners get to see a
    // state that wasn't stored.
    PersistLocalRewardJournal();
    QueueSorvanProgressFlush();
    onDataUpdate(currentData);
}

// ---- the week

DateTime WeeklyObjectivesManager::GetStartOfWeekUtc(const DateTime& time) {
    const DateTime day = time.ToUtc().Date();
    // Steps back to Monday, 00:00 UTC. With Sunday as 0, Monday gives (1 + 6) % 7 = 0 days,
    // Wednesday 2 and Sunday 6.
    return day.AddDays(-((int(day.DayOfWeek()) + 6) % 7));
}

// Exactly seven days is old enough. A start that lies ahead gives a negative span and isn't.
static bool IsAWeekOld(const DateTime& start) { return OfferPopupTime::UtcNow() - start >= TimeSpan::FromDays(7); }

bool WeeklyObjectivesManager::IsEventEnded() const {
    // Without a start date there is no week that could have ended, whatever cycleStartUtc holds.
    return !currentData.cycleStartDateStr.empty() && TimeLeft() <= TimeSpan();
}

TimeSpan WeeklyObjectivesManager::TimeLeft() const {
    if (sorvanCloudProgress) return sorvanEndUtc - OfferPopupTime::UtcNow();
    // More than seven days when the clock stands before the start of the week.
    return cycleStartUtc - OfferPopupTime::UtcNow() + TimeSpan::FromDays(7);
}

int WeeklyObjectivesManager::GetCurrentDayIndex() const {
    // Counted from 0, while the days of the table count from 1: two days and five hours after the
    // start gives 2, the third day. A finished week stays on its last day, and a clock before the
    // start gives 0.
    return IsEventEnded() ? 6 : std::clamp((OfferPopupTime::UtcNow() - cycleStartUtc).Days(), 0, 6);
}

int WeeklyObjectivesManager::GetRemainTimeInSeconds() const {
    // Limited before the cast, since converting a double that doesn't fit an int is undefined. A
    // week that is over gives 0.
    return int(std::clamp(TimeLeft().TotalSeconds(), 0.0, double(std::numeric_limits<int>::max())));
}

// True only for a week that has run its full length. A clock set back also leads to another week,
// but then nothing is owed.
bool WeeklyObjectivesManager::IsLocalCycleRollover() const {
    const std::optional<DateTime> start = ParseCycleStart(currentData.cycleStartDateStr);
    return start && IsAWeekOld(*start);
}

void WeeklyObjectivesManager::InitializeCycle() {
    const std::optional<DateTime> start = ParseCycleStart(currentData.cycleStartDateStr);
    if (!start) return StartNewCycle();
    // Set before the check, which compares the present week with this field and not with the text
    // in the record.
    cycleStartUtc = *start;
    CheckCycleReset();
}

void WeeklyObjectivesManager::CheckCycleReset() {
    // Tests for a different week and not just a later one, so a clock set back before the recorded
    // week also ends up in StartNewCycle.
    if (GetStartOfWeekUtc(OfferPopupTime::UtcNow()) != cycleStartUtc) StartNewCycle();
}

void WeeklyObjectivesManager::StartNewCycle() {
    if (IsServerBacked()) return;               // its weeks come with a refresh
    // While this is set, OnFrame tries again as soon as the table and the time are there.
    localRolloverWaitingForConfig = !CanBeginWeek();
    if (localRolloverWaitingForConfig) return;
    const bool isRollover = IsLocalCycleRollover();
    // Both copies are made before TryBeginWeek replaces record and table; tracking the finished
    // week needs them afterwards.
    const WeeklyObjectivesConfig finishedTable = isRollover ? GetSourceCycleConfig() : *config;
    const WeeklyObjectivesData finished = currentData;
    if (!TryBeginWeek(isRollover ? &finishedTable : nullptr)) return;

    // An end that couldn't be saved comes again; a week that lies ahead has none yet.
    if (isRollover || !ParseCycleStart(finished.cycleStartDateStr)) TrackEventCompleted(finished, finishedTable);
    onDataUpdate(currentData);
    TrackDailyLogin();
    LogInfo("[WeeklyObjectivesManager] Started new 7-day weekly cycle. Aligned Start Utc: {0}. Auto-started: {1}",
        cycleStartUtc.ToText(), currentData.isStarted);
    // Returning to a left week keeps the count unless the player has joined it just now, so the
    // same week isn't reported as joined twice.
    const bool isNew = currentData.participationCount > finished.participationCount;
    if (isNew && currentData.isStarted) TrackEventJoined();
    if (isRollover) TryDeliverLocalPendingRewards();
    // This comes to an end: every return takes a week off the stored list, and a fresh week starts
    // in the present one.
    if (IsLocalCycleRollover()) StartNewCycle();        // a week that was left has ended meanwhile
}

// A device clock that was set back says nothing against the week that it left: that one goes on once its days are here.
static std::vector<WeeklyObjectivesData> LeftWeeks() {
    return LoadStoredRecord<std::vector<WeeklyObjectivesData>>(
        WeeklyObjectivesManager::LeftWeeksKey, "WeeklyObjectivesManager")
        .value_or(std::vector<WeeklyObjectivesData>());
}

static bool HasBegun(const WeeklyObjectivesData& week) {
    const std::optional<DateTime> start = ParseCycleStart(week.cycleStartDateStr);
    return start && *start <= OfferPopupTime::UtcNow();
}

void WeeklyObjectivesManager::LeaveWeekAhead() const {
    // Only a week with a readable start that still lies ahead is kept. One that has begun would be
    // found again at once by ReturnToLeftWeek.
    if (!ParseCycleStart(currentData.cycleStartDateStr) || HasBegun(currentData)) return;
    std::vector<WeeklyObjectivesData> weeks = LeftWeeks();
    weeks.push_back(currentData);
    constexpr size_t most = 5;
    // With a sixth week the one stored first is dropped.
    if (weeks.size() > most) weeks.erase(weeks.begin());
    // Not saved here. The write that follows in TryBeginWeek stores this list and the new record
    // together.
    Preferences::SetText(LeftWeeksKey, ToJson(weeks));
}

bool WeeklyObjectivesManager::ReturnToLeftWeek() {
    std::vector<WeeklyObjectivesData> weeks = LeftWeeks();
    const auto found = std::ranges::find_if(weeks, &HasBegun);
    if (found == weeks.end()) return false;
    // Debts belong to the player, not to the week. The left week's own list dates from when it was
    // left, and rewards paid since then would be paid again from it.
    found->localPendingRewards = std::move(currentData.localPendingRewards);
    found->hasSeenTutorial |= currentData.hasSeenTutorial;
    // Weeks played in the meantime have raised the count, and the older number would take them
    // back.
    found->participationCount = currentData.participationCount;
    currentData = std::move(*found);
    cycleStartUtc = *ParseCycleStart(currentData.cycleStartDateStr);
    if (!currentData.isStarted && currentData.hasSeenTutorial && !IsEventEnded()) {  // they have joined meanwhile
        currentData.isStarted = true;
        currentData.participationCount++;
    }
    weeks.erase(found);
    Preferences::SetText(LeftWeeksKey, ToJson(weeks));
    // Needs the returned record in place, as its snapshot decides the table if the player has
    // joined.
    TakeTable();
    return true;
}

void WeeklyObjectivesManager::BeginFreshWeek() {
    cycleStartUtc = GetStartOfWeekUtc(OfferPopupTime::UtcNow());
    currentData.cycleStartDateStr = cycleStartUtc.ToText();
    // Emptied before TakeTable, which would otherwise hold on to the old week's table for a player
    // who had joined it.
    currentData.cycleConfigJson.clear();
    TakeTable();
    currentData.cycleConfigJson = ToJson(*config);
    currentData.totalTokens = 0;
    currentData.claimedMilestones.clear();
    currentData.loginDates.clear();
    // Whoever has finished the tutorial takes part in each fresh week without joining again. That
    // flag and the pending rewards are carried over.
    currentData.isStarted = currentData.hasSeenTutorial;
    currentData.participationCount++;
    ResetMissionProgress();
}

// What the old week owes and the new week are saved as one, or the old week stays.
bool WeeklyObjectivesManager::TryBeginWeek(const WeeklyObjectivesConfig* finishedTable) {
    // A rollover goes without this grouping, so that a failed write throws and reaches the catch
    // below.
    std::optional<SavesTogether> save;
    if (!finishedTable) save.emplace();  // nothing is owed: also a full disk lets the player in
    // config isn't part of the checkpoint, because TakeTable finds it again from the restored
    // record. The left weeks live in Preferences and are kept separately as text.
    const auto checkpoint = std::tuple(currentData, cycleStartUtc, pendingLocalRewardCount);
    const std::string leftWeeks = Preferences::GetText(LeftWeeksKey);
    try {
        // Both read the old week out of currentData, so they come before anything replaces it.
        if (finishedTable) CaptureRolloverRewards(*finishedTable);
        else LeaveWeekAhead();
        if (!ReturnToLeftWeek()) BeginFreshWeek();
        PersistLocalRewardJournal();
        return true;
    } catch (const std::exception& error) {
        std::tie(currentData, cycleStartUtc, pendingLocalRewardCount) = checkpoint;
        TakeTable();
        Preferences::SetText(LeftWeeksKey, leftWeeks);
        try {
            // The failed attempt may have left the new record in Preferences, and the next save
            // from anywhere would store it. Writing the old one back prevents that.
            PersistLocalRewardJournal();
        } catch (const std::exception& second) {
            LogError("[WeeklyObjectivesManager] Could not restore the previous weekly checkpoint: {0}", second.what());
        }
        LogError("[WeeklyObjectivesManager] Weekly rollover checkpoint failed; old cycle retained: {0}", error.what());
        return false;
    }
}

// ---- joining

int WeeklyObjectivesManager::PlayerLevel() { return GameManager::instance ? GameManager::instance->level : 1; }

bool WeeklyObjectivesManager::IsLockedByLevel() const {
    // With an unlock level of 10, level 9 is locked and 10 is open. Once the tutorial is seen or
    // the week joined, a higher unlock level no longer shuts the player out.
    return !currentData.hasSeenTutorial && !currentData.isStarted && PlayerLevel() < config->unlockLevel;
}

void WeeklyObjectivesManager::JoinEvent() {
    CheckCycleReset();  // the menu may have stood open since last week
    // Asked after the check above, which may have begun a week that the player is already part of.
    if (!config->isActive || currentData.isStarted) return;
    const SavesTogether save;
    currentData.isStarted = true;
    // The table may have changed between the start of the week and now. From here on the week
    // keeps the one that the player joined with.
    if (!IsServerBacked()) currentData.cycleConfigJson = ToJson(*config);
    // BeginFreshWeek has already counted this week, so joining doesn't add to it; only a count of
    // 0 is raised to 1.
    currentData.participationCount = std::max(currentData.participationCount, 1);
    SaveData();
    // Missions count only once isStarted is set. This brings in the login days that were noted
    // before joining.
    TrackDailyLogin();
    TrackEventJoined();
}

void WeeklyObjectivesManager::CompleteTutorial() {
    const SavesTogether save;
    // Doesn't join the present week; it makes the following ones start by themselves.
    currentData.hasSeenTutorial = true;
    SaveData();
}

}
