// From joining over the levels of a stage to its cards and their reward.
#include "liveops/race_journey/journey/GlimraJourneyManager.h"
#include "app/services/ads/AdsManager.h"
#include "app/startup/ConstString.h"
#include "engine/base/AddCount.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Scenes.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/EventPayment.h"
#include "liveops/race_journey/journey/GlimraJourneyLiveOpsAnalytics.h"

namespace GlimraJourney {

using Analytics = GlimraJourneyLiveOpsAnalytics;

void GlimraJourneyManager::OptIn() {
    // Without a known time nobody joins, since the run's end couldn't be checked.
    if (!CanOptIn() || !CurrentTimeStampUTCNow()) return;
    currentData.StartEvent(GetScheduleEndTimeUnix());
    // Kept under a key of its own besides the count in the record. The reports read this one.
    Preferences::SetInt(ParticipateCountKey, AddCount(ParticipateCount(), 1));
    SaveData();
    Analytics::TrackEventJoined();
}

// ---- levels

void GlimraJourneyManager::OnLevelComplete(bool isWin) {
    const int64_t now = CurrentTimeStampUTCNow();
    // With the time unknown, a level counts neither as won nor as lost.
    if (GameManager::IsQaReplay() || !IsFeatureAvailable() || !now) return;
    // The level has come to its result, so it can't be taken for an abandoned one any more.
    currentData.abandonedMidLevel = false;
    // Only wins before joining bring the next intro popup closer.
    if (!currentData.isOptedIn) currentData.levelsWonSinceLastIntroPopup += isWin;
    if (currentData.IsUnderWay()) {
        // A level that finishes after the run's end changes no streak. It only closes the run,
        // unless a prize has to wait for the menu, and the save below covers that.
        if (currentData.eventEndTime < now) {
            if (!IsPrizeWaiting()) EndByTimeout();
        } else if (isWin) CountWin();
        else if (currentData.IsStageGrindActive()) CountLoss();
    }
    SaveData();
}

void GlimraJourneyManager::CountWin() {
    lastLevelStatus = LevelStatus::Win;
    currentData.OnLevelWin();
    const int stage = currentData.currentStageIndex, streak = currentData.currentStreakInStage;
    // The best streak also has a key outside the record, and the final report reads it from there.
    if (streak > MaxWinStreakEver()) Preferences::SetInt(MaxWinStreakKey, streak);
    Analytics::TrackWinMilestone(streak, stage);
    // At least, not exactly, as the settings may have lowered the number of wins. Wins still count
    // while the cards wait, and the second test keeps them from completing the stage again.
    if (streak >= WinsNeeded(stage) && !currentData.IsStageComplete(stage)) CompleteStage(stage);
}

void GlimraJourneyManager::CountLoss() {
    lastLevelStatus = LevelStatus::Fail;
    // Nothing is saved here; both callers do that afterwards.
    currentData.OnLevelFail();
}

// ---- a level that is left by closing the game

void GlimraJourneyManager::OnPause(bool paused) {
    isPaused = paused;
    if (instance.Get() != this) return;
    // Coming back takes the mark away. It stays only when the game is closed while paused, and
    // then the next start finds it.
    if (!paused) return ClearAbandonedMidLevel();
    const AdsManager* ads = AdsManager::Instance;
    if (!ads || !ads->ShouldSuppressLifeLossOnPause()) MarkAbandonedMidLevel();
}

void GlimraJourneyManager::MarkAbandonedMidLevel() {
    // After Win or Fail the level's result has already been counted, so leaving then must not cost
    // the streak.
    const bool isUndecided = lastLevelStatus == LevelStatus::None || lastLevelStatus == LevelStatus::Cancel;
    if (GameManager::IsQaReplay() || !IsFeatureAvailable() || !currentData.IsStageGrindActive() || !isUndecided) return;
    // The old value is looked at so that pausing again with the mark already set doesn't save
    // again.
    if (Scenes::ActiveName() == ConstString::GAME_SCENE && !std::exchange(currentData.abandonedMidLevel, true))
        SaveData();
}

void GlimraJourneyManager::ClearAbandonedMidLevel() {
    if (!GameManager::IsQaReplay() && std::exchange(currentData.abandonedMidLevel, false)) SaveData();
}

// Who is only away for now may still come back. What weekday it is by a clock that is in doubt plays no part.
void GlimraJourneyManager::ResolveAbandonedLevel() {
    // The exchange stands last: while paused or without a ready schedule the mark is kept for a
    // later try.
    if (isPaused || !IsScheduleReady() || !std::exchange(currentData.abandonedMidLevel, false)) return;
    // The run may have ended or the stage been completed since the mark was set; then only the
    // mark goes.
    if (currentData.IsStageGrindActive()) {
        CountLoss();
        LogInfo("[GlimraJourney] Mid-level abandon resolved as Fail — stage streak reset.");
    }
    SaveData();
}

// ---- the cards

void GlimraJourneyManager::CompleteStage(int stageIndex) {
    // Read before it is set, so dealing new cards for a stage that is already completed doesn't
    // report the milestone twice.
    const bool wasComplete = currentData.IsStageComplete(stageIndex);
    currentData.CompleteStage(stageIndex);
    if (!wasComplete) Analytics::TrackStageCompleteMilestone(stageIndex);

    std::optional<MiniGameSaveData>& game = currentData.miniGameState;
    // A full board for this stage is kept, so calling this again doesn't reshuffle cards the
    // player has begun to turn.
    const bool isDealt = game && game->stageIndex == stageIndex && game->boardSymbols.size() == TOTAL_CARDS &&
                         !currentData.IsStageRewardClaimed(stageIndex);
    // Only the first stage can have a forced card, and only while its introduction is due; -1
    // means none.
    const int forced = stageIndex == 0 && ShouldShowMiniGameOnboarding() ? MiniGameLogic::TutorialForcedCardIndex : -1;
    if (!isDealt) game = MiniGameSaveData(stageIndex, MiniGameLogic::GenerateBoard(config, Random::Stream(), forced));
    SaveData();
}

RevealResult GlimraJourneyManager::RevealCard(int cardIndex) {
    if (!currentData.miniGameState) return {};
    const RevealResult result = MiniGameLogic::RevealCard(*currentData.miniGameState, cardIndex);
    // Does nothing until the card just turned has won the game. The save after it then holds the
    // card and the reward together.
    TakeWonRewardFromConfig();
    SaveData();
    return result;
}

bool GlimraJourneyManager::TakeWonRewardFromConfig() {
    std::optional<MiniGameSaveData>& game = currentData.miniGameState;
    if (!game || !game->IsWon()) return false;
    // A local copy, since the tie below refers to its fields.
    const RewardItem reward = config.GetStageReward(game->stageIndex).Of(game->matchedSymbol);
    const auto configured = std::tie(reward.coins, reward.boosterType, reward.boosterAmount);
    auto stored = std::tie(game->wonRewardCoins, game->wonRewardBoosterType, game->wonRewardBoosterAmount);
    if (stored == configured) return false;
    // The tie holds references, so this writes into the stored game. Until it is claimed, a won
    // reward follows the settings, and true tells the caller to save.
    stored = configured;
    return true;
}

static void Pay(const MiniGameSaveData& game) {
    const int stage = game.stageIndex, place = BoosterPlace(game.wonRewardBoosterType);
    if (game.wonRewardCoins > 0) EventPayment::Pay(EventRewardKind::Coins, game.wonRewardCoins);
    // Called even for 0 coins; the report drops amounts below 1 itself.
    Analytics::TrackItemTransaction("coin", game.wonRewardCoins, stage, stage + 1);
    if (place < 0 || game.wonRewardBoosterAmount < 1) return;
    EventPayment::Pay(BoosterRewardKind(place), game.wonRewardBoosterAmount);
    Analytics::TrackItemTransaction(
        Analytics::NormalizeBoosterItemName(game.wonRewardBoosterType), game.wonRewardBoosterAmount, stage, stage + 1);
}

void GlimraJourneyManager::ClaimMiniGameReward() {
    // Without a game manager the cards stay as they are, and the reward can be claimed later.
    if (!currentData.miniGameState || !currentData.miniGameState->isCompleted || !GameManager::instance) return;
    const SavesTogether saves;
    // Taken out of the record before anything is paid, so a second call finds no game and pays
    // nothing. The copy still tells the stage and the reward.
    const MiniGameSaveData game = *std::exchange(currentData.miniGameState, std::nullopt);
    Pay(game);
    currentData.ClaimStageReward(game.stageIndex);
    // Only claiming the last stage gets here, so both numbers are the full count of stages.
    if (currentData.isEventCompleted) Analytics::TryTrackEventCompleted(StageCount, StageCount);
    SaveData();
}

}
