// The journey's life, its save and its days.
#include "liveops/race_journey/journey/GlimraJourneyManager.h"
#include "app/startup/ConstString.h"
#include "app/startup/InitializeManager.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Scenes.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/LatePrize.h"
#include "liveops/foundation/LiveOpsScheduleManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/foundation/StoredRecord.h"
#include "liveops/race_journey/journey/GlimraJourneyLiveOpsAnalytics.h"
#include "liveops/race_journey/journey/GlimraJourneyLocalization.h"

TYPE_TABLE(GlimraJourney::GlimraJourneyManager, Component);

namespace GlimraJourney {

using Analytics = GlimraJourneyLiveOpsAnalytics;
using Schedule = LiveOpsScheduleManager;

constexpr int64_t SecondsADay = 86400;

PerRun<Ref<GlimraJourneyManager>> GlimraJourneyManager::instance;
PerRun<std::string> GlimraJourneyManager::LastLoadSourceDescription;
// While true, SaveData does nothing at all: it writes no record and doesn't tell the listeners
// either.
PerRun<bool> GlimraJourneyManager::SuppressSave;

// ---- life

void GlimraJourneyManager::OnWake() {
    // The first manager stays; a later one removes itself without touching the save.
    if (instance) return Destroy();
    instance = this;
    if (LastLoadSourceDescription->empty()) LastLoadSourceDescription = std::string("Not Loaded");
    // Comes before the settings, because refreshing them may align, expire or complete what was
    // loaded.
    LoadData();
    RefreshConfig();
}

void GlimraJourneyManager::OnStart() {
    // A second manager must neither tick nor listen, or each level would be counted twice.
    if (instance.Get() != this) return;
    // Picks up a hub that wasn't there yet in OnWake.
    RefreshConfig();
    OfferPopupTime::EnsureTrustedServerSyncStarted();
    KeepTicking();
    BusSystem::OnLevelComplete->Add(this, &GlimraJourneyManager::OnLevelComplete);
    Scenes::activeSceneChanged->Add(this, &GlimraJourneyManager::OnActiveSceneChanged);
    Schedule::OnScheduleUpdated->Add(this, &GlimraJourneyManager::RefreshConfig);
    OfferPopupTime::OnServerTimeResynced->Add(this, &GlimraJourneyManager::RefreshConfig);
}

void GlimraJourneyManager::LoadData() {
    const std::optional<GlimraJourneyData> stored =
        LoadStoredRecord<GlimraJourneyData>(SaveKey, "GlimraJourney", "LoadData parse hatası");
    currentData = stored.value_or(GlimraJourneyData());
    // Repair also changes a fresh record, as it sets the migration flag. Asking for a stored one
    // keeps a first start from writing a save.
    if (currentData.Repair() && stored) SaveData();
    // Has an effect only if the schedule's time is ready by now; otherwise the mark waits for a
    // refresh or a tick.
    ResolveAbandonedLevel();
}

void GlimraJourneyManager::SaveData() {
    if (*SuppressSave) return;
    Preferences::SetText(SaveKey, ToJson(currentData));
    SaveOrLog();
    onDataUpdate(currentData);
}

void GlimraJourneyManager::RefreshConfig() {
    // Without a hub the settings held so far stay, and only the defaults are filled in.
    if (const InitializeManager* hub = InitializeManager::instance) {
        config = *hub->glimraJourney;
        // These two come from the status and must follow the copy, which would overwrite them.
        config.isActive = hub->glimraJourneyStatus.isActive;
        config.unlockLevel = hub->glimraJourneyStatus.unlockLevel;
    }
    config.PopulateDefaults();
    // Changed settings also change a reward that is won but not yet claimed.
    if (TakeWonRewardFromConfig()) SaveData();

    if (IsScheduleReady()) {
        const int64_t now = CurrentTimeStampUTCNow();
        // Has to come before the expiry check, or a run whose end lies too early in the present
        // window would be closed instead of extended.
        if (config.isActive && now && TryAlignActiveEventEndWithSchedule(currentData, Schedule::Config(), now))
            SaveData();
        CheckExpiration();
        ResolveAbandonedLevel();  // the menu opens sooner than the first tick comes
        // A damaged save has lost its cards, or the settings ask for fewer wins than before.
        const int stage = currentData.currentStageIndex;
        // With a streak of 4 and the wins needed lowered from 5 to 3, the stage is completed here
        // without another level. If it is already complete but has no cards, it only gets new
        // ones.
        const bool isWon = currentData.IsStageComplete(stage) || currentData.currentStreakInStage >= WinsNeeded(stage);
        if (currentData.IsUnderWay() && isWon && !currentData.miniGameState) CompleteStage(stage);
    }
    onDataUpdate(currentData);
}

Routine GlimraJourneyManager::KeepTicking() {
    for (;;) {
        co_await UnscaledSeconds(1);
        Tick();
    }
}

void GlimraJourneyManager::Tick() {
    OfferPopupTime::EnsureTrustedServerSyncStarted();
    Schedule::NotifyJourneyRacePresentationChanged();
    if (IsScheduleReady()) {
        ResolveAbandonedLevel();
        const bool isScheduled = IsScheduledNow();
        // Listeners hear of the schedule only when it opens or closes, not every second.
        if (std::exchange(wasScheduled, isScheduled) != isScheduled) onDataUpdate(currentData);
    }
    // Runs after abandoned levels are resolved, and checks by itself whether the time is ready.
    CheckExpiration();
    onTimerUpdate(SecondsLeft());
}

void GlimraJourneyManager::OnActiveSceneChanged(Scene* scene) {
    // Stores the new scene's name and compares the old one in a single step.
    const bool wasInMenu = std::exchange(lastSceneName, scene->Name()) == ConstString::MAINMENU_SCENE;
    const bool isInMenu = lastSceneName == ConstString::MAINMENU_SCENE;
    // Leaving the menu wipes the last level's result. Otherwise a win before would make the next
    // level look decided, and closing the game in it would not be marked.
    if (!GameManager::IsQaReplay() && wasInMenu && !isInMenu) lastLevelStatus = LevelStatus::Cancel;
    if (GameManager::IsQaReplay() && isInMenu) onDataUpdate(currentData);
}

// ---- its days

bool GlimraJourneyManager::IsScheduleReady() { return Schedule::IsScheduleTimeReady(); }

bool GlimraJourneyManager::IsScheduledNow() const {
    return config.isActive && IsScheduleReady() && Schedule::IsFeatureScheduledNow(LIVE_OPS_NAME);
}

int64_t GlimraJourneyManager::CurrentTimeStampUTCNow() {
    int64_t now = 0;
    // 0 stands for a time that isn't known, and callers have to test for it before they compare.
    return OfferPopupTime::TryGetLiveOpsUnixNowSeconds(now) ? now : 0;
}

int64_t GlimraJourneyManager::AdvanceTimeStampUTCNow(int minutes) {
    const int64_t now = CurrentTimeStampUTCNow();
    // An unknown time stays 0 instead of becoming a small but wrong one.
    return now ? now + minutes * int64_t(60) : 0;
}

// A countdown only shows, so the device's clock will do until there is a trusted one.
static int SecondsUntil(int64_t time) {
    return int(std::clamp<int64_t>(time - OfferPopupTime::OfferUnixNowSeconds(), 0, INT32_MAX));
}

bool GlimraJourneyManager::RemainTimeInSeconds(int& seconds) const {
    // Needs a joined, unfinished run with an end; in all other cases the seconds are 0 and the
    // answer is false.
    const bool isRunning = currentData.IsUnderWay() && currentData.eventEndTime >= 1 && IsScheduleReady();
    seconds = isRunning ? SecondsUntil(currentData.eventEndTime) : 0;
    return seconds > 0;
}

int64_t GlimraJourneyManager::GetScheduleEndTimeUnix() const {
    return IsScheduledNow() ? Schedule::GetCurrentScheduleWindowEndUnix(LIVE_OPS_NAME) : 0;
}

// Outside the schedule the end is 0, which lies in the past and is clamped to 0 seconds.
int GlimraJourneyManager::GetScheduleRemainingSeconds() const { return SecondsUntil(GetScheduleEndTimeUnix()); }

int GlimraJourneyManager::SecondsLeft() const {
    int seconds = 0;
    // A joined run counts down to its own end, all else to the end of the scheduled window.
    return RemainTimeInSeconds(seconds) ? seconds : GetScheduleRemainingSeconds();
}

int64_t GlimraJourneyManager::WindowStart(const LiveOpsRotationConfig& rotation, int64_t now) {
    const auto isJourneyDay = [&](DateTime day) {
        return Schedule::IsFeatureScheduledOnDay(&rotation, LIVE_OPS_NAME, day.DayOfWeek());
    };
    DateTime first = DateTime::FromUnixSeconds(now).Date();
    // 0 means that today is no journey day.
    if (!isJourneyDay(first)) return 0;
    // Goes back day by day while the day before belongs to the journey too. With Friday to Sunday
    // scheduled, a Sunday leads to Friday at midnight. The limit of seven steps ends the search
    // when every weekday is scheduled.
    for (int days = 0; days < 7 && isJourneyDay(first.AddDays(-1)); days++) first = first.AddDays(-1);
    return first.UnixSeconds();
}

// Without a pause between them they have no end of their own.
static bool IsEveryDay(int64_t windowStart, int64_t now) { return now - windowStart >= 7 * SecondsADay; }

bool GlimraJourneyManager::TryAlignActiveEventEndWithSchedule(
    GlimraJourneyData& data, const LiveOpsRotationConfig& rotation, int64_t trustedNowUnix) {
    const int64_t start = WindowStart(rotation, trustedNowUnix);
    // Such a window has no start to compare with, so the run keeps its end.
    if (!data.IsUnderWay() || !start || IsEveryDay(start, trustedNowUnix)) return false;
    const int64_t end = Schedule::GetScheduleWindowEndUnix(&rotation, LIVE_OPS_NAME, trustedNowUnix);
    // Only an end inside the present window is moved, and only to a later time. With a window from
    // Friday to Monday at midnight, an end on Saturday becomes Monday's, while one from last week
    // stays and expires.
    if (data.eventEndTime <= start || data.eventEndTime >= end) return false;
    data.eventEndTime = end;
    return true;
}

// A reward that wasn't fetched in time comes where the player sees it.
bool GlimraJourneyManager::IsPrizeWaiting() const {
    // With the time unknown this compares with 0, so a run that has an end isn't taken for over.
    return currentData.HasPendingVaultContent() && currentData.eventEndTime <= CurrentTimeStampUTCNow() &&
           LatePrize::MustWait(MenuFeature::Journey);
}

void GlimraJourneyManager::CheckExpiration() {
    if (!IsPrizeWaiting()) EndWhatIsOver();
}

void GlimraJourneyManager::EndWhatIsOver() {
    const int64_t now = CurrentTimeStampUTCNow();
    // Nothing is ended or wiped on a clock that isn't ready.
    if (!IsScheduleReady() || !now) return;
    if (IsRunOver()) {
        EndByTimeout();
        SaveData();
    }
    // Asked after the timeout, so a run that was just closed outside its days is also cleared in
    // the same pass.
    if (IsLeftOverFromEarlierDays(now)) ResetEventOnScheduleEnd();
}

bool GlimraJourneyManager::IsLeftOverFromEarlierDays(int64_t now) const {
    const GlimraJourneyData& data = currentData;
    // Without a rotation there are no days between which progress would have to be cleared. On a
    // journey day, the next test clears only a completed run that ended no later than the window's
    // start, so one finished in this window stays visible until it closes.
    if (!Schedule::Config().isRotationEnabled) return false;
    // The game need not have been opened between one week's journey and the next.
    if (const int64_t start = WindowStart(Schedule::Config(), now))
        return data.isEventCompleted && data.eventEndTime >= 1 &&
               data.eventEndTime <= (IsEveryDay(start, now) ? now : start);
    // From here on today is no journey day. A joined run that isn't completed may still play on to
    // its own end.
    if (data.isOptedIn) return data.isEventCompleted || data.eventEndTime <= now;
    // Any trace of a run that isn't joined any more is enough. ClearProgress removes every one of
    // them, so the reset doesn't repeat with each tick.
    return data.wasOptedIn || data.currentStreakInStage > 0 || data.currentStageIndex > 0 || data.isEventCompleted ||
           data.miniGameState;
}

static EventReward RewardOf(const MiniGameSaveData& game) {
    EventReward reward{.coins = game.wonRewardCoins};
    const int place = BoosterPlace(game.wonRewardBoosterType);
    // A booster type that isn't known is left out, and the coins remain.
    if (place >= 0) reward.Of(BoosterRewardKind(place)) = game.wonRewardBoosterAmount;
    return reward;
}

// The caller saves. Who has completed a stage gets its reward, though there is no more time to turn its cards.
void GlimraJourneyManager::EndByTimeout() {
    const SavesTogether saves;
    // Turns the cards in order until the game is completed, so the reward comes about by the same
    // rules as when the player turns them.
    for (int card = 0; card < TOTAL_CARDS && currentData.HasPendingMiniGame(); card++) RevealCard(card);
    if (currentData.HasUnclaimedMiniGameReward()) {
        // Copied first, because claiming empties the stored game that the message below still
        // needs.
        const MiniGameSaveData game = *currentData.miniGameState;
        ClaimMiniGameReward();
        const std::string words = GlimraJourneyLocalization::StageCompleteKey(game.stageIndex + 1);
        LatePrize::Tell(MenuFeature::Journey, GlimraJourneyLocalization::GetString(words), RewardOf(game));
    }
    if (currentData.isEventCompleted) return;   // reported with its last reward
    const int completed = Analytics::GetMaxStageCompleted1Based(currentData);
    // Must come before EndEvent: the report takes the run's date from isOptedIn and the end time,
    // and both change there.
    if (currentData.isOptedIn) Analytics::TryTrackEventCompleted(completed, std::max(completed, GetCurrentStage()));
    // One second back, so the end already lies in the past for every check.
    currentData.EndEvent(CurrentTimeStampUTCNow() - 1);
}

void GlimraJourneyManager::ResetEventOnScheduleEnd() {
    // A run that is still going gets its due reward and its report before the progress is wiped.
    if (currentData.IsUnderWay()) EndByTimeout();
    currentData.ClearProgress();
    SaveData();
    LogInfo("[GlimraJourney] Haftalık schedule penceresi bittiği için event progress sıfırlandı.");
}

// ---- where it stands

bool GlimraJourneyManager::IsLockedByLevel() const {
    // Whoever has once joined isn't locked out again when the unlock level is raised.
    const bool hasJoined = currentData.isOptedIn || currentData.wasOptedIn || currentData.isEventCompleted;
    return !hasJoined && GameManager::instance && GameManager::instance->level < config.unlockLevel;
}

bool GlimraJourneyManager::IsEventActive() const {
    const int64_t now = CurrentTimeStampUTCNow();
    return IsFeatureAvailable() && currentData.IsUnderWay() && now && now < currentData.eventEndTime;
}

bool GlimraJourneyManager::IsRunOver() const {
    const int64_t now = CurrentTimeStampUTCNow();
    // A run without an end time, stored as 0, never counts as over.
    return currentData.IsUnderWay() && currentData.eventEndTime >= 1 && currentData.eventEndTime < now;
}

int GlimraJourneyManager::ParticipateCount() { return Preferences::GetInt(ParticipateCountKey); }
int GlimraJourneyManager::MaxWinStreakEver() { return Preferences::GetInt(MaxWinStreakKey); }

// ---- what the menu is to show

bool GlimraJourneyManager::HasPendingLevelResultPresentation() const {
    // Cancel and None leave the menu nothing to present, but a won and unclaimed card reward does.
    const bool hasResult = lastLevelStatus == LevelStatus::Fail || lastLevelStatus == LevelStatus::Win;
    return IsFeatureAvailable() && currentData.IsUnderWay() && (hasResult || currentData.HasUnclaimedMiniGameReward());
}

bool GlimraJourneyManager::ShouldShowIntroPopup() const {
    const int64_t now = CurrentTimeStampUTCNow();
    if (!CanOptIn() || !now) return false;
    // The very first showing needs neither won levels nor room under the daily cap.
    if (!currentData.hasSeenFeatureIntroPopup) return true;
    // A count from another day is read as 0 and left unchanged here; it is reset when the popup is
    // next marked as shown.
    const int shownToday =
        currentData.lastIntroPopupDayUtc == now / SecondsADay ? currentData.introPopupShownTodayCount : 0;
    return shownToday < config.introPopupDailyCap &&
           currentData.levelsWonSinceLastIntroPopup >= config.introPopupLevelInterval;
}

void GlimraJourneyManager::MarkIntroPopupShown() {
    const int64_t today = CurrentTimeStampUTCNow() / SecondsADay;
    // An unknown time gives day 0, and then nothing is recorded.
    if (!today) return;
    if (std::exchange(currentData.lastIntroPopupDayUtc, today) != today) currentData.introPopupShownTodayCount = 0;
    // The old value decides: the first showing leaves the count at 0, a second on the same day
    // makes it 1, and the first on the next day starts from 0 and makes it 1 again.
    if (std::exchange(currentData.hasSeenFeatureIntroPopup, true)) currentData.introPopupShownTodayCount++;
    currentData.levelsWonSinceLastIntroPopup = 0;
    SaveData();
}

// Pass a field of currentData, since that is the record SaveData writes.
void GlimraJourneyManager::MarkSeen(bool& hasSeen) {
    if (!std::exchange(hasSeen, true)) SaveData();
}

// ---- for testers

void GlimraJourneyManager::DEBUG_OpenMiniGame(int stageIndex) {
    // Leaves the end time as it is. CompleteStage then deals the cards and saves.
    currentData.isOptedIn = true;
    CompleteStage(stageIndex);
}

void GlimraJourneyManager::DEBUG_ResetEvent() {
    // Comes before the completed flag is cleared, otherwise a completed journey would be
    // remembered as one that ended unfinished.
    currentData.EndEvent(CurrentTimeStampUTCNow() - 1);
    currentData.isEventCompleted = false;
    SaveData();
}

void GlimraJourneyManager::DEBUG_ClearData() {
    for (const char* key : {SaveKey, ParticipateCountKey, MaxWinStreakKey}) Preferences::DeleteKey(key);
    LoadData();
    // LoadData doesn't save when it finds no record, so the fresh one is written here, which also
    // tells the listeners.
    SaveData();
}

}
