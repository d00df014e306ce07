#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace GlimraJourney {

constexpr int StageCount = 3;  // however many the settings list
constexpr int TOTAL_CARDS = 12;

// The game of cards that follows a stage, as stored.
struct MiniGameSaveData {
    int stageIndex = 0;
    std::vector<int> boardSymbols = std::vector<int>(TOTAL_CARDS);  // a CardSymbol for each card
    std::vector<bool> revealedCards = std::vector<bool>(TOTAL_CARDS);
    int matchedSymbol = -1;  // of the three alike, once they are found
    int matchCount = 0;
    bool isCompleted = false;
    int wonRewardCoins = 0;
    std::string wonRewardBoosterType;
    int wonRewardBoosterAmount = 0;

    MiniGameSaveData() = default;
    MiniGameSaveData(int stageIndex, std::vector<int> board);
    bool IsWon() const { return isCompleted && matchedSymbol >= 0; }
    bool HasAnyRevealedCard() const;
};

// The player's journey, as stored. Stages count from 0.
struct GlimraJourneyData {
    int64_t eventEndTime = 0;  // Unix seconds; 0: never joined
    bool isOptedIn = false;
    bool wasOptedIn = false;  // the last run ended unfinished
    bool isEventCompleted = false;
    int currentStageIndex = 0;
    int currentStreakInStage = 0;
    std::vector<bool> stagesCompleted = std::vector<bool>(StageCount);
    std::vector<bool> stageRewardsClaimed = std::vector<bool>(StageCount);
    std::optional<MiniGameSaveData> miniGameState;  // until its reward is claimed
    int participateCount = 0;
    int maxWinStreakEver = 0;
    int64_t lastIntroPopupDayUtc = 0;  // days since 1970
    int introPopupShownTodayCount = 0;  // the very first showing isn't counted
    int levelsWonSinceLastIntroPopup = 0;
    bool hasSeenFeatureIntroPopup = false;
    bool introDailyCapMigratedToRePromptOnly = false;
    bool hasSeenInfoPopup = false;
    bool hasSeenStage1Onboarding = false;
    bool hasSeenMiniGameOnboarding = false;
    bool abandonedMidLevel = false;  // minimised in a level; still so at the next start, that level is lost

    void StartEvent(int64_t endTime);
    void OnLevelWin();
    void OnLevelFail() { currentStreakInStage = 0; }
    void CompleteStage(int stageIndex);
    void ClaimStageReward(int stageIndex);  // and on to the next stage, or to the end
    void EndEvent(int64_t endTime);
    void ClearProgress();  // as before joining; what was seen and counted stays
    bool Repair();  // of a record that was just read; true when that changed it
    GlimraJourneyData Clone() const { return *this; }

    bool IsUnderWay() const { return isOptedIn && !isEventCompleted; }
    bool IsStageComplete(int stageIndex) const;
    bool IsStageRewardClaimed(int stageIndex) const;
    bool HasPendingMiniGame() const;
    bool HasUnclaimedMiniGameReward() const;
    bool HasPendingVaultContent() const { return HasPendingMiniGame() || HasUnclaimedMiniGameReward(); }
    bool IsStageGrindActive() const;  // a lost level would cost the stage's wins

private:
    bool HasValidMiniGame() const;
    void RepairArrays();
    void RepairMiniGame();
    void RepairSkippedStage();
};

}
