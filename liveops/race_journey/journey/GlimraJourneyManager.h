#pragma once
#include "engine/async/Routine.h"
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "liveops/race_journey/EventConfigs.h"
#include "liveops/race_journey/journey/MiniGameLogic.h"

struct LiveOpsRotationConfig;

namespace GlimraJourney {

// Runs the journey: three stages of wins in a row, a game of cards after each. It goes by the trusted clock alone:
// without one nobody joins and nothing counts. One for the run.
class GlimraJourneyManager : public Component {
public:
    // What the menu has yet to show of the last level. Cancel: the player went into one, and there is no result.
    enum class LevelStatus : int32_t { None, Cancel, Fail, Win };

    static PerRun<Ref<GlimraJourneyManager>> instance;
    static PerRun<std::string> LastLoadSourceDescription;  // where the settings came from, for testers
    static PerRun<bool> SuppressSave;  // while a tester plays on a record that will be thrown away
    static constexpr const char* LIVE_OPS_NAME = "glimra_journey";
    static constexpr const char* SaveKey = "GlimraJourneyPlayerPrefs";
    static constexpr const char* ParticipateCountKey = "GlimraJourneyParticipateCount";
    static constexpr const char* MaxWinStreakKey = "GlimraJourneyMaxWinStreakEver";

    GlimraJourneyConfig config;  // a copy of the hub's
    GlimraJourneyData currentData;
    Event<int> onTimerUpdate;  // each second: the seconds left of the run, else of the journey's days
    Event<const GlimraJourneyData&> onDataUpdate;

    void RefreshConfig();  // takes the hub's settings and the weekdays
    void LoadData();
    void SaveData();

    // ---- its days. Times are Unix seconds, and 0 where there is none.
    static bool IsScheduleReady();
    bool IsScheduledNow() const;
    static int64_t CurrentTimeStampUTCNow();
    static int64_t AdvanceTimeStampUTCNow(int minutes);
    bool RemainTimeInSeconds(int& seconds) const;  // of the run; false without one
    int64_t GetScheduleEndTimeUnix() const;
    int GetScheduleRemainingSeconds() const;
    int SecondsLeft() const;  // of the run, else of the journey's days
    // The midnight with which the present journey days began, a week ago at most.
    static int64_t WindowStart(const LiveOpsRotationConfig& rotation, int64_t now);
    // When the present journey days have become more, a run that was joined in them lasts to their new end.
    static bool TryAlignActiveEventEndWithSchedule(
        GlimraJourneyData& data, const LiveOpsRotationConfig& rotation, int64_t trustedNowUnix);
    void EndWhatIsOver();  // and pay what it owes, whatever else is on its way
    void ResetEventOnScheduleEnd();

    // ---- where it stands
    bool IsLockedByLevel() const;
    bool IsFeatureAvailable() const { return IsScheduledNow() && !IsLockedByLevel(); }
    bool CanOptIn() const { return IsFeatureAvailable() && !currentData.isOptedIn && !currentData.isEventCompleted; }
    bool IsEventActive() const;
    bool IsRunOver() const;  // and not ended yet: what it owes may have to wait
    bool IsAllStagesCompleted() const { return currentData.isEventCompleted; }
    int GetCurrentStage() const { return currentData.currentStageIndex + 1; }
    int GetCurrentStageTargetWins() const { return WinsNeeded(currentData.currentStageIndex); }
    int WinsNeeded(int stageIndex) const {
        return std::clamp(config.GetRequiredWinsForStage(stageIndex), 1, MostWinsAskedFor);
    }
    static int ParticipateCount();
    static int MaxWinStreakEver();

    // ---- what the menu is to show
    LevelStatus LastLevelStatus() const { return lastLevelStatus; }
    bool HasPendingLevelResultPresentation() const;
    void ClearPendingLevelResultPresentation() { lastLevelStatus = LevelStatus::None; }
    bool ShouldShowIntroPopup() const;
    void MarkIntroPopupShown();
    bool ShouldShowInfoPopup() const { return !currentData.hasSeenInfoPopup; }
    void MarkInfoPopupSeen() { MarkSeen(currentData.hasSeenInfoPopup); }
    bool ShouldShowStage1Onboarding() const { return !currentData.hasSeenStage1Onboarding; }
    void MarkStage1OnboardingSeen() { MarkSeen(currentData.hasSeenStage1Onboarding); }
    bool ShouldShowMiniGameOnboarding() const { return !currentData.hasSeenMiniGameOnboarding; }
    void MarkMiniGameOnboardingSeen() { MarkSeen(currentData.hasSeenMiniGameOnboarding); }

    // ---- what the player does
    void OptIn();
    void CompleteStage(int stageIndex);  // deals its cards
    RevealResult RevealCard(int cardIndex);
    void ClaimMiniGameReward();  // the reward and the step to the next stage are one save
    void MarkAbandonedMidLevel();
    void ClearAbandonedMidLevel();

    // ---- for testers
    void DEBUG_WinLevel() { OnLevelComplete(true); }
    void DEBUG_LoseLevel() { OnLevelComplete(false); }
    void DEBUG_CompleteCurrentStage() { CompleteStage(currentData.currentStageIndex); }
    void DEBUG_OpenMiniGame(int stageIndex);
    void DEBUG_ResetEvent();
    void DEBUG_ClearData();

protected:
    void OnWake() override;
    void OnStart() override;
    void OnPause(bool paused) override;

private:
    Routine KeepTicking();
    void Tick();
    void OnActiveSceneChanged(Scene* scene);
    bool IsPrizeWaiting() const;
    void CheckExpiration();
    bool IsLeftOverFromEarlierDays(int64_t now) const;
    void EndByTimeout();
    void OnLevelComplete(bool isWin);
    void CountWin();
    void CountLoss();
    void ResolveAbandonedLevel();
    bool TakeWonRewardFromConfig();  // true when that changed it
    void MarkSeen(bool& hasSeen);

    LevelStatus lastLevelStatus = LevelStatus::None;
    std::string lastSceneName;
    std::optional<bool> wasScheduled;  // at the last tick
    bool isPaused = false;
};

// For the journey's screens, which only open where there is a manager.
inline GlimraJourneyManager& Journey() { return *GlimraJourneyManager::instance.Get(); }

}
