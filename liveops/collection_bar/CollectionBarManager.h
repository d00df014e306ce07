#pragma once
#include "engine/async/Routine.h"
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "liveops/collection_bar/CollectionBarData.h"
#include "liveops/collection_bar/CollectionBarScheduler.h"
#include <map>

namespace CollectionBar {

// The stretch of the bar from one milestone to the next, and how much of it is done.
struct Segment {
    int current = 0, target = 1;
    float fill01 = 0;
};

// What the manager asks of the screens, which it doesn't know.
struct CollectionBarScreens {
    static PerRun<Event<>> onRefreshWidgets, onSeasonStartDue, onLevelEnded;
};

// Runs the collection bar: tokens for won levels, prizes at its milestones. One for the run of the game; it must wake
// before the hub applies the remote configuration. Milestones that it hands out by pointer last until RefreshConfig.
class CollectionBarManager : public Component {
public:
    static PerRun<Ref<CollectionBarManager>> instance;
    static PerRun<std::string> LastLoadSourceDescription;  // where the settings came from; "Not Loaded" until they have
    static PerRun<bool> IsTokenSystemActive;
    static PerRun<int> PendingTokenGainToShow;  // already counted in the tokens, but not yet flown into the bar
    static constexpr const char* SaveKey = "CollectionBarPlayerData";

    CollectionBarConfig config;
    CollectionBarData currentData;
    int lastLevelEarnedTokens = 0;
    Event<const CollectionBarData&> onDataUpdate;
    Event<int> onTimerUpdate;  // each second: those left in the run, or 0

    // ---- the run
    void RefreshConfig();  // takes the hub's settings
    void EnsureCycleFromServerTime();
    void SaveData();
    void SaveDataSilent();  // tells nobody
    bool IsLockedByLevel() const;
    bool IsFeatureAvailable() const { return config.isActive && !IsLockedByLevel(); }
    bool IsEventActive() const;
    const std::string& GetCurrentSeasonId() const { return currentData.runId; }
    bool RemainTimeInSeconds(int& seconds) const;

    // ---- joining. The two marks don't save the record.
    bool HasSeenSeasonStartPopupForCurrentSeason() const;
    bool ShouldShowSeasonStartPopup() const { return IsEventActive() && !HasSeenSeasonStartPopupForCurrentSeason(); }
    void MarkSeasonStartPopupSeenForCurrentSeason();
    void JoinEvent();
    void ConfirmSeasonStart();  // seen, joined and saved, all at once
    bool HasCompletedOnboardingForCurrentSeason();  // once done, it is done for all runs
    void MarkOnboardingCompletedForCurrentSeason();

    // ---- tokens
    void RefreshTokenSystemActiveState();
    void ActivateTokenSystemForCurrentSeason() { RefreshTokenSystemActiveState(); }
    bool IsTokenSystemCurrentlyActive() const { return *IsTokenSystemActive && IsEventActive(); }
    static bool CanRunTokenSystem() { return instance && instance->IsTokenSystemCurrentlyActive(); }
    bool CanGainTokens();
    static int ResolveCompletedLevelDifficulty();  // 0 easy … 3 very hard
    int ResolveTokensForLevelWin(int& difficulty) const;
    void AwardTokensFromLevelWin(int amount);
    void AddPendingLevelTokens(int amount);
    void DiscardPendingLevelTokens();
    static void SetPendingTokenGain(int amount);
    static void AddPendingTokenGain(int amount);
    static void ClearPendingTokenGain() { SetPendingTokenGain(0); }

    // ---- claims
    void SyncPendingClaimsFromProgress(bool saveIfChanged);  // never raises onDataUpdate
    void TryAutoGrantMilestones() { SyncPendingClaimsFromProgress(true); }
    void FlushPendingClaimStateToDisk() { SyncPendingClaimsFromProgress(true); }
    bool HasPendingReward();
    std::vector<Milestone> GetClaimableMilestones() const;  // reached and not granted, the cheapest first
    const Milestone* GetNextClaimableMilestone() const;
    bool HasClaimableMilestones() const { return GetNextClaimableMilestone(); }
    const Milestone* GetNextPendingRewardMilestone();
    void SetPendingReward(int milestoneIndex, bool isPending);
    // What was reached in a run that has ended, or before the event was switched off; empty: nothing.
    CollectionBarRewardData RewardLeftBehind() const;
    // Pays what of it wasn't paid yet and marks it, in one save. False: it can't be paid now, and nothing has changed.
    bool ClaimRewardPopup(const CollectionBarRewardData& claim);

    // ---- milestones
    const Milestone* GetMilestoneByIndex(int milestoneIndex) const;
    int GetCumulativeBoundary(int milestoneIndex) const;
    const Milestone* GetNextMilestone() const;  // the cheapest that isn't granted
    int GetPreviousMilestoneBoundary(const Milestone* next) const;
    const Milestone* GetDisplayTargetMilestone(int tokens) const;  // the cheapest above that count
    const Milestone* GetMilestoneAtExactTokens(int tokens) const;
    const Milestone* GetFollowingMilestone(const Milestone* milestone) const;
    int GetOverflowTokensPastMilestone(const Milestone* milestone) const;

    static Segment GetSegmentProgressForMilestone(int tokens, const Milestone* milestone);
    static Segment GetSegmentProgressForTokens(int tokens);  // a reached milestone stays full until it is granted
    static Segment GetSegmentProgress();
    static Segment GetSegmentProgressForDisplayTokens(int tokens);  // a reached milestone gives way to the next at once

    // ---- for testers
    void DEBUG_AddTokens(int amount);
    void DEBUG_SetTokens(int amount);
    void DEBUG_ClearGrantedMilestones();
    void DEBUG_ForceEndCycle();
    void DEBUG_ResetAllData();
    void DEBUG_ForceRefreshCycle();

protected:
    void OnWake() override;
    void OnStart() override;
    void OnPause(bool isPaused) override;
    void OnQuit() override { OnPause(true); }

private:
    void LoadData();
    void TellScreens();
    Routine TimerLoop();
    static bool IsScheduleConfigAuthoritative();
    void CloseWindow();
    void EnterRun(const CycleWindow& window);
    void LeaveRunFor(const CycleWindow& window);
    std::vector<CollectionBarData>::iterator FindLeftRun(std::string_view runId);
    void SaveLeftRuns() const;
    void MoveOnto(const CycleWindow& window);
    bool HasProgressWorthPreserving() const;
    void TryPresentSeasonStartForNewCycle();
    std::string GetSeasonStartPopupPrefsKey() const { return "Collection_SeasonStartPopupShown_" + currentData.runId; }
    std::string GetOnboardingCompletedPrefsKey() const { return "Collection_OnboardingCompleted_" + currentData.runId; }
    void OnLevelComplete(bool isWin);
    void SetTokens(int tokens);
    static void GrantRewards(const CollectionBarData& run, const EventReward& reward, int milestoneLevel);
    void MarkMilestoneGranted(int milestoneIndex);
    CollectionBarRewardData PendingRewardOf(const CollectionBarData& run) const;

    bool isRunning = false;  // when it was last looked at
    // The last ones with progress: for a claim whose popup was open when its run ended, and for a device whose clock
    // was wrong for a while, which comes back to a run and mustn't pay it again.
    static constexpr const char* LeftRunsKey = "CollectionBarLeftRuns";
    std::vector<CollectionBarData> leftRuns;
};

// Collects the tokens of missions within a level, which only a win then pays. One for its scene.
class CollectionBarMissionTracker : public Component {
public:
    static PerRun<Ref<CollectionBarMissionTracker>> instance;

    void BeginLevelSession();
    void ReportAction(const std::string& missionType, int amount);
    void DiscardPendingOnFail();
    void FlushPendingOnWin();

protected:
    void OnWake() override;
};

}
