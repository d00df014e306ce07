/*
 * Owns the player's race: loads and saves it, counts level results, ends it and pays its prize.
 * Joining sets a deadline, each win moves the race on, and a loss, an abandoned level, the
 * deadline or the end of the race days ends it. A tick each second, along with schedule and clock
 * changes, runs EndWhatIsOver(), which applies endings nobody was there to see. SaveData() stores
 * the record and tells the listeners, so the record must be consistent before each call. A prize
 * is tied to a receipt named by the race's seed, which lets an interrupted payment be taken up
 * later.
 */
#include "liveops/race_journey/race/GlimraRaceManager.h"
#include "app/services/analytics/LiveOpsRecords.h"
#include "app/startup/ConstString.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/AddCount.h"
#include "engine/base/Text.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Texts.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/LatePrize.h"
#include "liveops/foundation/LiveOpsRewards.h"
#include "liveops/foundation/LiveOpsScheduleManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/foundation/StoredRecord.h"
#include "liveops/race_journey/EventConfigs.h"
#include <climits>

TYPE_TABLE(GlimraRace::GlimraRaceManager, Component);

namespace GlimraRace {

using namespace Zubrik::LiveOpsRewards;
using Schedule = LiveOpsScheduleManager;

// Both numbers are kept apart from the race's record, because joining a race clears that.
constexpr const char* ParticipateCountKey = "GlimraRaceParticipateCount";
constexpr const char* MaxWinStreakKey = "GlimraRaceMaxWinStreakEver";
constexpr const char* AnalyticsName = "ruvo_dazar";

PerRun<Ref<GlimraRaceManager>> GlimraRaceManager::instance;

// Null until the settings are there; the getters below then answer 0, and the race counts as not
// available.
static const GlimraRaceConfig* Config() {
    return InitializeManager::instance ? InitializeManager::instance->glimraRace.get() : nullptr;
}

// The races joined before this one.
static PuzzleAnalytics::LOGeneral General() {
    return {GameManager::PlayerLevel(), GlimraRaceManager::ParticipateCount() - 1};
}
static PuzzleAnalytics::LOProgression Progression(int wins) { return {wins, wins, "Progression", "null"}; }

// ---- life

void GlimraRaceManager::OnWake() {
    if (instance) return Destroy();
    instance = this;
}

void GlimraRaceManager::OnStart() {
    // Only the instance loads and subscribes. A second manager would tick over the same record and
    // save it too.
    if (instance.Get() != this) return;
    OfferPopupTime::EnsureServerSyncStarted();
    // Loaded before the ticks and subscriptions, which all work on currentData.
    LoadData();
    KeepTicking();
    BusSystem::OnLevelComplete->Add(this, &GlimraRaceManager::OnLevelComplete);
    Scenes::activeSceneChanged->Add(this, &GlimraRaceManager::OnActiveSceneChanged);
    Schedule::OnScheduleUpdated->Add(this, &GlimraRaceManager::OnScheduleChanged);
    OfferPopupTime::OnServerTimeResynced->Add(this, &GlimraRaceManager::OnScheduleChanged);
}

void GlimraRaceManager::LoadData() {
    const std::optional<GlimraRaceData> stored = LoadStoredRecord<GlimraRaceData>(SaveKey, "GlimraRace");
    if (!stored) return;
    currentData = *stored;
    currentData.Repair();
    // Still paused at loading means that the game was left in the middle of a level. It is only
    // noted here, since EndWhatIsOver() may have to wait for the schedule before it can end the
    // race.
    wasAbandoned = currentData.lastPaused;
    EndWhatIsOver();
}

// The remote settings say how long the player must wait then, and come with the schedule. Nothing ends by the device's
// clock while a server's time is on its way.
void GlimraRaceManager::EndWhatIsOver() {
    if (!Schedule::IsScheduleTimeReady()) return;
    // Comes before the question about the clock, as an abandoned level costs the race at any time.
    // The exchange makes sure it is acted on once.
    if (std::exchange(wasAbandoned, false)) EndStartedRace();
    if (OfferPopupTime::IsTrustedTimeOnItsWay()) return;
    // The race days come first: if they are over, the whole race is reset, and the deadline below
    // finds nothing left to end.
    CheckScheduleExpiration();
    if (currentData.endTime < CurrentTimeStampUTCNow()) EndStartedRace();
    LimitCooldown();
}

// Pays before it ends anything. If the payment must wait, the race stays started and a later tick
// tries again. After a payment isStarted is already cleared, so EndRace() doesn't report the race
// a second time.
void GlimraRaceManager::EndStartedRace() {
    if (!currentData.isStarted || !TryPayWhatIsOwed()) return;
    EndRace();
    SaveData();
}

// Who has reached the goal gets the prize, though there is no more time to fetch it. False: it must wait.
bool GlimraRaceManager::TryPayWhatIsOwed() {
    // Nothing is owed, so the race may end at once.
    if (!currentData.isStarted || !CanClaim() || SharedRewardAmount() < 1) return true;
    if (LatePrize::MustWait(MenuFeature::Race)) return false;
    int coins = 0;
    // Without a GameManager, or during another claim, the answer is false and the prize is tried
    // again later. Any other refusal lets the race end.
    if (!TryClaim(coins)) return GameManager::instance && !_isClaimInProgress;  // refused for good, by its receipt
    LatePrize::Tell(MenuFeature::Race,
        Texts::Find("GlimraRace", "Race") + ": " + Texts::Find("GlimraRace", "You made it!"), {.coins = coins});
    return true;
}

void GlimraRaceManager::SaveData() {
    Preferences::SetText(SaveKey, ToJson(currentData));
    SaveOrLog();
    // Listeners run inside this call and may call back into the manager, so callers finish their
    // changes to currentData first.
    onDataUpdate(currentData);
}

Routine GlimraRaceManager::KeepTicking() {
    for (;;) {
        // Unscaled time goes on while the game's own time is stopped, as deadlines do.
        co_await UnscaledSeconds(1);
        Tick();
    }
}

void GlimraRaceManager::Tick() {
    OfferPopupTime::EnsureServerSyncStarted();
    // Compared before EndWhatIsOver() but announced after it, so listeners learn of the change
    // when the race has already been cleaned up.
    const bool isScheduled = Schedule::IsFeatureScheduledNow(Schedule::RACE), isAvailable = IsAvailableNow();
    const bool hasChanged = (wasScheduled == true && !isScheduled) || wasAvailable != isAvailable;
    EndWhatIsOver();
    if (hasChanged) onDataUpdate(currentData);
    wasScheduled = isScheduled;
    wasAvailable = isAvailable;
    if (Schedule::IsScheduleTimeReady()) RecoverClaimedRaceReward();  // nothing can be reported before
    int seconds;
    RemainTimeInSeconds(seconds);
    onTimerUpdate(seconds);
}

void GlimraRaceManager::OnScheduleChanged() {
    EndWhatIsOver();
    onDataUpdate(currentData);
}

void GlimraRaceManager::OnActiveSceneChanged(Scene* scene) {
    // The exchange stores the new scene and tests the old one. Leaving the menu replaces the last
    // result, so a level left without an end isn't taken for an earlier win or loss.
    const bool leavesMenu = std::exchange(lastSceneName, scene->Name()) == ConstString::MAINMENU_SCENE;
    if (!GameManager::IsQaReplay() && leavesMenu) lastLevelStatus = LevelStatus::Cancel;
    // A replay changes nothing in the race and so causes no save; the listeners are told here on
    // the return to the menu instead.
    if (GameManager::IsQaReplay() && lastSceneName == ConstString::MAINMENU_SCENE) onDataUpdate(currentData);
}

// ---- its settings

int GlimraRaceManager::UnlockLevel() const { return Config() ? Config()->unlockLevel : 0; }
// Who has reached the goal isn't sent on when the settings ask for more.
int GlimraRaceManager::TotalLevels() const {
    // A race won with 5 wins stays at 5 when the settings go up to 7, until the prize is claimed.
    // After that the settings count again.
    const bool isWon = currentData.reachedGoal > 0 && currentData.isStarted && !currentData.isClaimed;
    return !Config() ? 0 : isWon ? currentData.reachedGoal : Config()->TotalLevels();
}
int GlimraRaceManager::TotalParticipants() const { return Config() ? Config()->TotalParticipants() : 0; }
int GlimraRaceManager::RewardAmount() const { return Config() ? Config()->RewardAmount() : 0; }

// How many are left after so many wins, drawn from the race's seed. Before the first win, or if
// the tables have fewer rows than the race has levels, it is the whole field.
int GlimraRaceManager::GetRemainingParticipants(int step) const {
    const GlimraRaceConfig* config = Config();
    if (!config || step < 1) return TotalParticipants();
    // Who has won may have needed more wins than the settings ask for by now, or fewer.
    const int levels = std::min(TotalLevels(), config->TotalLevels());
    if (levels > int(std::min(config->minWin.size(), config->maxWin.size()))) return TotalParticipants();
    return std::clamp(currentData.RemainParticipants(step, config->minWin, config->maxWin), 1, TotalParticipants());
}

int GlimraRaceManager::SharedRewardAmount() const {
    // Whole coins only: 10000 among 7 is 1428 each, and the remaining 4 go to nobody. A prize
    // smaller than the field gives 0, which TryClaim() refuses.
    return TotalLevels() < 1 ? 0 : RewardAmount() / std::max(GetRemainingParticipants(TotalLevels()), 1);
}

// ---- where it stands

int GlimraRaceManager::ParticipateCount() { return std::max(Preferences::GetInt(ParticipateCountKey), 0); }
int GlimraRaceManager::MaxWinStreakEver() { return Preferences::GetInt(MaxWinStreakKey); }
int64_t GlimraRaceManager::CurrentTimeStampUTCNow() { return OfferPopupTime::OfferUnixNowSeconds(); }

// The end of the days of racing; none where every day is one.
static int64_t LastRaceDayEnd() {
    // If the window ends as Monday begins and Monday is no race day, that end counts. If the day
    // it ends on is a race day as well, racing goes on and there is no end.
    const int64_t end = Schedule::GetCurrentScheduleWindowEndUnix(Schedule::RACE);
    return end && !Schedule::IsFeatureScheduledOnDay(Schedule::RACE, DateTime::FromUnixSeconds(end).DayOfWeek())
               ? end
               : INT64_MAX;
}

// When the next race can be joined for whom a wait ends then.
static int64_t NextRaceDay(int64_t time) {
    // If a wait ends on Wednesday at 10:00 and racing is on Saturday, the answer is Saturday at
    // midnight. If Wednesday is a race day, its midnight is already past and the max gives 10:00.
    // Seven steps try each weekday once; without a race day the time is returned as it came.
    const int64_t midnight = DateTime::FromUnixSeconds(time).Date().UnixSeconds();
    for (int days = 0; days < 7; days++) {
        const int64_t start = midnight + days * int64_t(86400);
        if (Schedule::IsFeatureScheduledOnDay(Schedule::RACE, DateTime::FromUnixSeconds(start).DayOfWeek()))
            return std::max(time, start);
    }
    return time;
}

// A race doesn't outlast its days, whatever its own deadline is, and none begins on another day.
bool GlimraRaceManager::RemainTimeInSeconds(int& seconds) const {
    const int64_t end =
        currentData.isStarted ? std::min(currentData.endTime, LastRaceDayEnd()) : NextRaceDay(currentData.endTime);
    // Clamped before it is narrowed, so a very distant time can't turn over into the other sign.
    seconds = int(std::clamp<int64_t>(end - CurrentTimeStampUTCNow(), INT_MIN, INT_MAX));
    return true;
}

bool GlimraRaceManager::IsAvailableNow() const {
    return Config() && Config()->isActive && Schedule::IsFeatureScheduledNow(Schedule::RACE);
}

bool GlimraRaceManager::IsAvailableForJourneyRacePresentationPreview() const {
    // Takes the previewed time instead of the real one, so a tester sees another weekday while the
    // race itself keeps to the real clock.
    int64_t time = 0;
    return Schedule::TryGetJourneyRacePresentationUnixNow(time) && Config() && Config()->isActive &&
           Schedule::GetScheduleWindowEndUnix(&Schedule::Config(), Schedule::RACE, time) != 0;
}

bool GlimraRaceManager::IsLockedByLevel() const {
    // No racing today counts as locked too, and CanStart() relies on that for its check of
    // availability and settings.
    return !IsAvailableNow() || IsLockedByLevelForJourneyRacePresentationPreview();
}

bool GlimraRaceManager::IsLockedByLevelForJourneyRacePresentationPreview() const {
    if (!GameManager::instance || !Config()) return true;
    // Who has raced already isn't locked out when the settings raise the unlock level. The reset
    // at the end of the race days clears these marks, and the level counts again.
    const bool hasRaced =
        currentData.isStarted || currentData.wasStarted || currentData.completedLevels > 0 || currentData.isClaimed;
    return !hasRaced && GameManager::PlayerLevel() < UnlockLevel();
}

bool GlimraRaceManager::IsActive() const {
    return currentData.isStarted && IsAvailableNow() && CurrentTimeStampUTCNow() < currentData.endTime;
}
// False from the deadline on, even with all wins made. A prize still owed then goes through
// CanClaim(), which doesn't ask for the time.
bool GlimraRaceManager::IsCompleted() const { return IsActive() && currentData.completedLevels >= TotalLevels(); }
bool GlimraRaceManager::CanStart() const {
    return !IsLockedByLevel() && !currentData.isStarted && !IsInSeasonCooldown();
}
bool GlimraRaceManager::IsInSeasonCooldown() const {
    return !currentData.isStarted && CurrentTimeStampUTCNow() < currentData.endTime;
}

// ---- from joining to the end

void GlimraRaceManager::StartRace() {
    if (!CanStart()) return;
    RecoverClaimedRaceReward();  // the next seed names another receipt
    wasPrizeRefused = false;
    currentData.Start(AdvanceTimeStampUTCNow(Config()->eventDuration));
    // Counted before the report below, in which General() takes one off: the first race reports 0
    // earlier ones.
    Preferences::SetInt(ParticipateCountKey, AddCount(ParticipateCount(), 1));
    SaveData();
    if (PuzzleAnalytics* analytics = PuzzleAnalytics::Instance)
        analytics->LiveOps_EventJoined(AnalyticsName, General(), Progression(0), {}, {});
}

void GlimraRaceManager::OnLevelComplete(bool isWin) {
    if (GameManager::IsQaReplay() || !currentData.isStarted || !Config() || !Config()->isActive) return;
    if (!OfferPopupTime::IsTrustedTimeOnItsWay()) {  // by a clock in doubt nothing ends, and the result counts
        if (IsLockedByLevel()) return;
        if (!IsActive()) return EndWhatIsOver();  // the time is up, and no tick has noticed
    }
    // Set before the race is touched, because EndRace() reads it to decide whether the player must
    // wait.
    lastLevelStatus = isWin ? LevelStatus::Win : LevelStatus::Fail;
    // With the goal reached, further wins don't count and a loss costs nothing; the prize stays to
    // be claimed.
    if (currentData.completedLevels >= TotalLevels()) return SaveData();
    if (isWin) CountWin();
    else EndRace();
    SaveData();
}

void GlimraRaceManager::CountWin() {
    const int wins = ++currentData.completedLevels;
    // Pins the number of wins this race asked for, which TotalLevels() returns from now on until
    // the claim.
    if (wins >= TotalLevels()) currentData.reachedGoal = wins;
    if (wins > MaxWinStreakEver()) Preferences::SetInt(MaxWinStreakKey, wins);
    if (PuzzleAnalytics* analytics = PuzzleAnalytics::Instance)
        analytics->LiveOps_MilestoneCompleted(AnalyticsName, General(), Progression(wins), {}, {});
}

void GlimraRaceManager::SetPause(bool isPause) {
    // Who has reached the goal can't lose the race by leaving a level, so no pause is noted then.
    if (!IsActive() || IsCompleted()) return;
    currentData.lastPaused = isPause;
    // Saved at once: if the game is closed while paused, the next LoadData() must find the mark.
    SaveData();
}

// Who has lost or abandoned it must wait; after one whose time ran out the next can begin at once. The caller saves.
void GlimraRaceManager::EndRace() {
    // Reported first, as the report is skipped once isStarted is cleared.
    ReportCompleted();
    const int64_t now = CurrentTimeStampUTCNow();
    const bool mustWait = currentData.isStarted && currentData.endTime >= now &&
                          (lastLevelStatus == LevelStatus::Fail || currentData.lastPaused);
    // One second before now is already past, so IsInSeasonCooldown() is false at once and the next
    // race is open, if the day allows.
    currentData.End(mustWait ? AdvanceTimeStampUTCNow(Config() ? Config()->failureCooldownDuration : 0) : now - 1);
}

// One that began by a clock which has been set back since would last for as long as that clock was ahead.
void GlimraRaceManager::LimitCooldown() {
    if (!Config() || currentData.isStarted) return;
    // No wait set here is longer than a whole race or the cooldown after a loss, so a later end
    // can only come from another clock or from other settings.
    const int64_t latest = AdvanceTimeStampUTCNow(std::max(Config()->eventDuration, Config()->failureCooldownDuration));
    if (currentData.endTime <= latest) return;
    currentData.endTime = latest;
    SaveData();
}

// Called when a result has been seen or the panel closes. It clears what WhatIsDue() takes for
// news and leaves the wins, the claim and the deadline alone.
void GlimraRaceManager::RacePreviewed() {
    currentData.wasStarted = currentData.lastPaused = false;
    lastLevelStatus = LevelStatus::None;
    SaveData();
}

// By a device clock that was set back a race that runs hasn't begun; what weekday it is then says nothing.
bool GlimraRaceManager::IsYetToBegin() const {
    int64_t trusted = 0;
    // A race of length 100 joined at 1000 ends at 1100. With the clock back at 900, no race could
    // end later than 1000, so this one lies ahead of the clock. With a trusted time the question
    // doesn't arise.
    return Config() && currentData.isStarted && !OfferPopupTime::TryGetTrustedUnixNowSeconds(trusted) &&
           currentData.endTime > AdvanceTimeStampUTCNow(Config()->eventDuration);
}

void GlimraRaceManager::CheckScheduleExpiration() {
    const bool hasRaced = currentData.isStarted || currentData.wasStarted || currentData.completedLevels > 0;
    // The reset clears all that hasRaced looks at, so it runs once and not on each tick.
    if (!hasRaced || IsYetToBegin() || Schedule::IsFeatureScheduledNow(Schedule::RACE)) return;
    // A prize that must wait puts off the reset as well, since the reset would wipe the wins it is
    // owed for.
    if (TryPayWhatIsOwed()) ResetRaceOnScheduleEnd();
}

void GlimraRaceManager::ResetRaceOnScheduleEnd() {
    RecoverClaimedRaceReward();  // while the claim is still known
    if (currentData.isStarted) EndRace();
    // EndRace() may just have set wasStarted, so the marks are cleared after it. The end time
    // stays, and with it a wait that is still running.
    currentData.completedLevels = currentData.reachedGoal = 0;
    currentData.isClaimed = currentData.wasStarted = currentData.lastPaused = false;
    SaveData();
    LogInfo("[GlimraRace] Haftalık schedule penceresi bittiği için race progress sıfırlandı.");
}

// ---- the prize

std::string GlimraRaceManager::ReceiptScope() const {
    // The seed stays the same until the next race is joined, so a claim and its later recovery
    // find the same receipt.
    return "ombrel.glimra_race." + std::to_string(currentData.randomSeed);
}

bool GlimraRaceManager::CanClaim() const {
    // Asks neither for the deadline nor for isStarted, so a race whose time is up can still be
    // paid.
    return Config() && !currentData.isClaimed && currentData.completedLevels >= TotalLevels();
}

// The next race can be joined at this one's deadline, or a whole race's time after a late claim.
void GlimraRaceManager::EndGrandPrizeSeason() {
    ReportCompleted();
    // A race claimed at 600 with its deadline at 1000 keeps that 1000, which now serves as the end
    // of the wait.
    if (CurrentTimeStampUTCNow() < currentData.endTime) currentData.isStarted = currentData.lastPaused = false;
    else currentData.End(AdvanceTimeStampUTCNow(Config()->eventDuration));
}

void GlimraRaceManager::MarkClaimed() {
    // The season ends before the claim is marked: End() may set wasStarted for a race without a
    // prize, and Claim() clears it again.
    if (currentData.completedLevels >= TotalLevels()) EndGrandPrizeSeason();
    currentData.Claim();
    SaveData();
}

void GlimraRaceManager::Claim() {
    if (CanClaim()) MarkClaimed();
}

// The reports hear of it at once, since the player may leave before the coins have flown.
bool GlimraRaceManager::TryGrant(LiveOpsRewardReceipt& receipt, int coins) const {
    // The money is added only inside this callback, so a first claim and a recovery both depend on
    // the store's word that the receipt is still to be granted.
    return LiveOpsRewardReceiptStore::TryGrant(receipt, [this, coins] {
        GameManager::instance->AddMoney(coins, true);
        ReportPrize(coins);
    });
}

bool GlimraRaceManager::TryClaim(int& coinReward) {
    coinReward = 0;
    // Read before MarkClaimed(), after which TotalLevels() follows the settings again and the
    // share could come out differently.
    const int amount = SharedRewardAmount();
    if (_isClaimInProgress || !CanClaim() || amount <= 0 || !GameManager::instance) return false;
    const SavesTogether saves;                  // on a full disk the next save has the prize and its mark
    LiveOpsRewardReceipt receipt;
    try {
        // The receipt comes before the mark. If it fails here, the race is still unclaimed and the
        // prize can be tried again.
        receipt = LiveOpsRewardReceiptStore::Prepare(ReceiptScope(), std::to_string(amount));
        LiveOpsRewardReceiptStore::Confirm(receipt);
    } catch (const std::exception& problem) {
        LogError("[GlimraRace] Local reward receipt could not be prepared: {0}", problem.what());
        return false;
    }
    // MarkClaimed() saves and calls the listeners. The flag keeps them from starting another claim
    // or a recovery of this one in between.
    _isClaimInProgress = true;
    try {
        MarkClaimed();
        if (TryGrant(receipt, amount)) coinReward = amount;
    } catch (const std::exception& problem) {
        // The race stays marked as claimed and the call returns false; RecoverClaimedRaceReward()
        // takes the receipt up on a later tick.
        LogError("[GlimraRace] Local reward delivery needs review: {0}", problem.what());
    }
    _isClaimInProgress = false;
    return coinReward > 0;
}

// Runs on each tick once the schedule is ready, and before a claim is forgotten. Without a claim
// or a receipt it does nothing.
void GlimraRaceManager::RecoverClaimedRaceReward() {
    if (!currentData.isClaimed || _isClaimInProgress || !GameManager::instance) return;
    try {
        std::optional<LiveOpsRewardReceipt> receipt = LiveOpsRewardReceiptStore::Load(ReceiptScope());
        int amount = 0;
        // The amount comes from the receipt and isn't worked out again, as the settings may have
        // changed since the claim.
        if (receipt && TryParseInt(receipt->reward, amount) && amount >= 0) TryGrant(*receipt, amount);
    } catch (const std::exception& problem) {
        LogError("[GlimraRace] Local reward recovery needs review: {0}", problem.what());
    }
}

// ---- analytics

void GlimraRaceManager::ReportCompleted() const {
    // A race that is no longer started has been reported already, so several endings in a row give
    // one report.
    if (!currentData.isStarted || !PuzzleAnalytics::Instance) return;
    const int wins = currentData.completedLevels;
    PuzzleAnalytics::Instance->LiveOps_EventCompleted(
        AnalyticsName, General(), Progression(wins), {}, {}, wins, MaxWinStreakEver());
}

void GlimraRaceManager::ReportImpression(ImpressionTrigger trigger) const {
    if (PuzzleAnalytics* analytics = PuzzleAnalytics::Instance)
        analytics->LiveOps_Impressions(AnalyticsName, {GameManager::PlayerLevel(), ParticipateCount()},
            Progression(currentData.completedLevels), {}, {}, trigger);
}

void GlimraRaceManager::ReportPrize(int coins) const {
    PuzzleAnalytics* analytics = PuzzleAnalytics::Instance;
    if (!analytics) return;
    // The wins are still there at this point, because a claim doesn't clear them.
    analytics->LiveOps_ItemTransaction(AnalyticsName, General(), currentData.completedLevels, "coin", "in", coins);
    analytics->OnItemTransaction(
        ItemIAP::Coins, coins, 1, Placement::glimra_race, ItemIAP::Coins, GameManager::PlayerLevel() - 1);
}

// ---- for testers

static bool IsDebuggerOn() { return InitializeManager::instance && InitializeManager::instance->isDebuggerActive; }

void GlimraRaceManager::DEBUG_ShortenTime(int minutes) {
    if (!IsDebuggerOn()) return;
    // Moves the deadline of a running race, or else the end of the wait. Five minutes take off 300
    // seconds, and the next tick ends what is then over.
    currentData.endTime -= minutes * int64_t(60);
    SaveData();
}

void GlimraRaceManager::DEBUG_LevelComplete(bool isWin) {
    // Goes the way of a real result, so the same conditions apply and the race may end here.
    if (IsDebuggerOn()) OnLevelComplete(isWin);
}

void GlimraRaceManager::DEBUG_CompleteRace() {
    if (!IsDebuggerOn()) return;
    currentData.completedLevels = TotalLevels();
    SaveData();
}

void GlimraRaceManager::DEBUG_ResetRace() {
    if (!IsDebuggerOn()) return;
    // Ends the race as if its time had run out, without a cooldown.
    currentData.End(CurrentTimeStampUTCNow() - 1);
    SaveData();
}

void GlimraRaceManager::DEBUG_ClearData() {
    if (!IsDebuggerOn()) return;
    for (const char* key : {SaveKey, ParticipateCountKey, INTRO_SAVE, FIRST_SHOW_SAVE}) Preferences::DeleteKey(key);
    SaveOrLog();
}

}
