#pragma once
#include "app/services/analytics/PuzzleAnalytics.h"
#include "engine/async/Routine.h"
#include "engine/base/Event.h"
#include "liveops/race_journey/race/GlimraRaceData.h"

namespace Zubrik::LiveOpsRewards {
struct LiveOpsRewardReceipt;
}

namespace GlimraRace {

struct GlimraRaceConfig;
using ImpressionTrigger = PuzzleAnalytics::ImpressionTrigger;

// Runs the race: so many wins in a row before the time is up, against a field that thins out. Those who arrive share
// the prize. One for the run.
class GlimraRaceManager : public Component {
public:
    // What the menu has yet to show of the last level. Cancel: the player went into one, and there is no result.
    enum class LevelStatus : int32_t { None, Cancel, Fail, Win };

    static PerRun<Ref<GlimraRaceManager>> instance;
    static constexpr const char* SaveKey = "GlimraRacePlayerPrefs";
    static constexpr const char* INTRO_SAVE = "GlimraRaceIntroduction";
    static constexpr const char* FIRST_SHOW_SAVE = "GlimraRaceFirstShow";

    GlimraRaceData currentData;
    Event<int> onTimerUpdate;  // each second: the seconds to the deadline or the cooldown's end
    Event<const GlimraRaceData&> onDataUpdate;

    // ---- its settings; 0 without the hub
    int UnlockLevel() const;
    int TotalLevels() const;
    int TotalParticipants() const;
    int RewardAmount() const;
    int GetRemainingParticipants(int step) const;  // after so many wins, the player included
    int SharedRewardAmount() const;

    // ---- where it stands
    bool IsAvailableNow() const;  // switched on, and this is one of its days
    bool IsLockedByLevel() const;
    bool IsActive() const;
    bool IsCompleted() const;
    bool CanStart() const;
    bool IsInSeasonCooldown() const;
    LevelStatus LastLevelStatus() const { return lastLevelStatus; }
    static int ParticipateCount();
    static int MaxWinStreakEver();
    static int64_t CurrentTimeStampUTCNow();
    static int64_t AdvanceTimeStampUTCNow(int minutes) { return CurrentTimeStampUTCNow() + minutes * int64_t(60); }
    bool RemainTimeInSeconds(int& seconds) const;  // as onTimerUpdate tells them; always true
    bool IsAvailableForJourneyRacePresentationPreview() const;
    bool IsLockedByLevelForJourneyRacePresentationPreview() const;

    // ---- what happens to it
    void LoadData();
    void EndWhatIsOver();  // what each tick does
    void StartRace();
    void ReturnToMainMenu() { OnLevelComplete(false); }  // leaving a level loses it
    void SetPause(bool isPause);
    void RacePreviewed();  // the player has seen how it went
    void ClearPendingLevelResultPresentation() { lastLevelStatus = LevelStatus::None; }
    void ResetRaceOnScheduleEnd();

    // ---- the prize
    bool wasPrizeRefused = false;  // in this run of the game: the menu doesn't lead there again by itself
    bool TryClaim(int& coinReward);  // pays once
    void Claim();  // marks it as claimed, and pays nothing
    void RecoverClaimedRaceReward();  // pays one that was claimed, but whose grant never began
    void FinalizeClaim() { RecoverClaimedRaceReward(); }

    // ---- analytics of the screens
    void ReportImpression(ImpressionTrigger trigger) const;
    void ReportPrize(int coins) const;

    // ---- for testers; nothing without the debugger
    void DEBUG_ShortenTime(int minutes);
    void DEBUG_LevelComplete(bool isWin);
    void DEBUG_CompleteRace();
    void DEBUG_ResetRace();
    void DEBUG_ClearData();

protected:
    void OnWake() override;
    void OnStart() override;

private:
    Routine KeepTicking();
    void Tick();
    void EndStartedRace();
    void CheckScheduleExpiration();
    bool TryPayWhatIsOwed();
    bool IsYetToBegin() const;
    void OnScheduleChanged();
    void OnActiveSceneChanged(Scene* scene);
    void OnLevelComplete(bool isWin);
    void CountWin();
    void EndRace();
    void LimitCooldown();
    void EndGrandPrizeSeason();
    bool CanClaim() const;
    bool TryGrant(Zubrik::LiveOpsRewards::LiveOpsRewardReceipt& receipt, int coins) const;
    void MarkClaimed();
    std::string ReceiptScope() const;
    void ReportCompleted() const;
    void SaveData();

    LevelStatus lastLevelStatus = LevelStatus::None;
    std::string lastSceneName;
    std::optional<bool> wasScheduled, wasAvailable;  // at the last tick
    bool wasAbandoned = false;  // by closing the game in a level; until that has ended the race
    bool _isClaimInProgress = false;
};

}
