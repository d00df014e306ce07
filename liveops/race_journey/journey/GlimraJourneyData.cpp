/*
 * Holds the player's progress through the journey as one stored record, with the rules that move
 * it and the repairs a stored copy may need. Joining clears the old progress, wins raise the
 * streak, completing a stage allows its card game, and claiming that reward opens the next stage
 * or ends the journey. The queries combine these fields, so the order of changes matters: a card
 * game only counts while its stage is completed and unclaimed. Repair is meant for a record that
 * was just read and brings it back to a state these rules could have produced.
 */
#include "liveops/race_journey/journey/GlimraJourneyData.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include <algorithm>

namespace {

// A list of true and false, which the tables don't know by themselves.
struct Flags {
    static JsonValue WriteJson(const std::vector<bool>& flags) {
        JsonValue json = JsonValue::List();
        for (bool flag : flags) json.Add(flag);
        return json;
    }
    // Takes as many flags as the text holds, few or many. Repair brings the lists to their proper
    // length afterwards.
    static std::vector<bool> ReadJson(const JsonValue& json) {
        std::vector<bool> flags;
        for (const JsonValue& flag : json.Items()) flags.push_back(flag.AsBool());
        return flags;
    }
};

}

RECORD_TABLE(GlimraJourney::MiniGameSaveData, FIELD(stageIndex), FIELD(boardSymbols),
    FIELD_WITH(revealedCards, "revealedCards", Flags), FIELD(matchedSymbol), FIELD(matchCount), FIELD(isCompleted),
    FIELD(wonRewardCoins), FIELD(wonRewardBoosterType), FIELD(wonRewardBoosterAmount));
RECORD_TABLE(GlimraJourney::GlimraJourneyData, FIELD(eventEndTime), FIELD(isOptedIn), FIELD(wasOptedIn),
    FIELD(isEventCompleted), FIELD(currentStageIndex), FIELD(currentStreakInStage),
    FIELD_WITH(stagesCompleted, "stagesCompleted", Flags),
    FIELD_WITH(stageRewardsClaimed, "stageRewardsClaimed", Flags), FIELD(miniGameState), FIELD(participateCount),
    FIELD(maxWinStreakEver), FIELD(lastIntroPopupDayUtc), FIELD(introPopupShownTodayCount),
    FIELD(levelsWonSinceLastIntroPopup), FIELD(hasSeenFeatureIntroPopup), FIELD(introDailyCapMigratedToRePromptOnly),
    FIELD(hasSeenInfoPopup), FIELD(hasSeenStage1Onboarding), FIELD(hasSeenMiniGameOnboarding),
    FIELD(abandonedMidLevel));

namespace GlimraJourney {

static bool IsStage(int index) { return index >= 0 && index < StageCount; }
// A stage out of range, or one beyond the end of a list that was read too short, counts as not
// set, so callers may pass any index.
static bool IsSet(const std::vector<bool>& byStage, int index) {
    return IsStage(index) && index < int(byStage.size()) && byStage[size_t(index)];
}

MiniGameSaveData::MiniGameSaveData(int stageIndex, std::vector<int> board) : stageIndex(stageIndex) {
    // An empty board leaves the twelve zeros of the default in place, so the board still has its
    // full size.
    if (!board.empty()) boardSymbols = std::move(board);
}

bool MiniGameSaveData::HasAnyRevealedCard() const {
    return std::count(revealedCards.begin(), revealedCards.end(), true) > 0;
}

// ---- from joining to the end

void GlimraJourneyData::StartEvent(int64_t endTime) {
    // Must come first, since it also clears isOptedIn, which is set again below.
    ClearProgress();
    eventEndTime = endTime;
    isOptedIn = true;
    abandonedMidLevel = false;
    participateCount++;
}

// The streak is raised before it is compared: with a streak of 3 and a best of 3, both become 4.
void GlimraJourneyData::OnLevelWin() { maxWinStreakEver = std::max(maxWinStreakEver, ++currentStreakInStage); }

void GlimraJourneyData::CompleteStage(int stageIndex) {
    // A list that was read too short would otherwise be written past its end.
    RepairArrays();
    if (IsStage(stageIndex)) stagesCompleted[size_t(stageIndex)] = true;
}

void GlimraJourneyData::ClaimStageReward(int stageIndex) {
    // A claimed stage thus always counts as completed too, also when only the claim was known.
    CompleteStage(stageIndex);
    if (IsStage(stageIndex)) stageRewardsClaimed[size_t(stageIndex)] = true;
    // With three stages, claiming index 2 ends the journey and leaves the stage and streak as they
    // are. Claiming index 0 goes on to stage 1 with a streak of 0.
    isEventCompleted = stageIndex >= StageCount - 1;
    if (isEventCompleted) return;
    currentStageIndex = stageIndex + 1;
    currentStreakInStage = 0;
}

void GlimraJourneyData::EndEvent(int64_t endTime) {
    // Read before isOptedIn is cleared, as IsUnderWay depends on it. A completed journey gives
    // false here.
    wasOptedIn = IsUnderWay();
    isOptedIn = false;
    eventEndTime = endTime;
}

void GlimraJourneyData::ClearProgress() {
    isOptedIn = wasOptedIn = isEventCompleted = false;
    currentStageIndex = currentStreakInStage = 0;
    stagesCompleted = stageRewardsClaimed = std::vector<bool>(StageCount);
    miniGameState.reset();
}

// ---- where it stands

bool GlimraJourneyData::IsStageComplete(int stageIndex) const { return IsSet(stagesCompleted, stageIndex); }
bool GlimraJourneyData::IsStageRewardClaimed(int stageIndex) const { return IsSet(stageRewardsClaimed, stageIndex); }

bool GlimraJourneyData::HasValidMiniGame() const {
    // The cards count only in the span between completing their stage and claiming its reward, and
    // only with a full board.
    return IsUnderWay() && miniGameState && miniGameState->boardSymbols.size() == TOTAL_CARDS &&
           IsStageComplete(miniGameState->stageIndex) && !IsStageRewardClaimed(miniGameState->stageIndex);
}

bool GlimraJourneyData::HasPendingMiniGame() const { return HasValidMiniGame() && !miniGameState->isCompleted; }
bool GlimraJourneyData::HasUnclaimedMiniGameReward() const { return HasValidMiniGame() && miniGameState->IsWon(); }

bool GlimraJourneyData::IsStageGrindActive() const {
    // While cards or their reward are waiting, a loss costs nothing, because that stage is already
    // won.
    return IsUnderWay() && !HasPendingVaultContent() && !IsStageComplete(currentStageIndex);
}

// ---- repairs

bool GlimraJourneyData::Repair() {
    // The whole record is compared as text, so a change made by any of the repairs below is
    // noticed.
    const std::string before = ToJson(*this);
    RepairArrays();
    // Done before the skipped stages are looked for, or a stage that was claimed but not marked
    // completed would throw the player back.
    for (int stage = 0; stage < StageCount; stage++)
        if (IsStageRewardClaimed(stage)) CompleteStage(stage);
    // Runs once for each record, as the exchange returns the old flag and leaves it true. Only a
    // count from someone who has already seen the intro is reset.
    if (!std::exchange(introDailyCapMigratedToRePromptOnly, true) && hasSeenFeatureIntroPopup)
        introPopupShownTodayCount = 0;
    // Needs the stage flags repaired above, since they decide whether the cards still count.
    RepairMiniGame();
    RepairSkippedStage();
    // Clamped only after the skipped stages were checked, so that check still sees the stored
    // index. The loop further down then steps over claimed stages and ends at the last one,
    // because claiming it completes the journey.
    currentStageIndex = std::clamp(currentStageIndex, 0, StageCount - 1);
    for (int* count : {&currentStreakInStage, &maxWinStreakEver, &participateCount, &levelsWonSinceLastIntroPopup})
        *count = std::clamp(*count, 0, 1'000'000);
    while (IsUnderWay() && IsStageRewardClaimed(currentStageIndex)) ClaimStageReward(currentStageIndex);
    return ToJson(*this) != before;
}

void GlimraJourneyData::RepairArrays() {
    stagesCompleted.resize(StageCount);
    stageRewardsClaimed.resize(StageCount);
}

void GlimraJourneyData::RepairMiniGame() {
    if (!miniGameState) return;
    const auto isSymbol = [](int symbol) { return symbol >= 0 && symbol <= 2; };
    // This also drops a game that is completed without a matched symbol: it is neither pending nor
    // won, and would block a new deal.
    if (!HasPendingVaultContent() || !std::ranges::all_of(miniGameState->boardSymbols, isSymbol)) {
        LogWarning("[GlimraJourney] Geçersiz veya tamamlanmamış mini-game state temizlendi.");
        return miniGameState.reset();
    }
    miniGameState->revealedCards.resize(TOTAL_CARDS);
    // Whoever has turned a card needs no introduction to the cards any more.
    if (miniGameState->HasAnyRevealedCard()) hasSeenMiniGameOnboarding = true;
}

void GlimraJourneyData::RepairSkippedStage() {
    // Goes back to the first stage that was passed without being completed. At index 2 with only
    // stage 0 completed, it returns to stage 1 with no streak and no cards. The lowered index also
    // ends the loop.
    for (int stage = 0; stage < std::min(currentStageIndex, StageCount); stage++) {
        if (IsStageComplete(stage)) continue;
        LogWarning("[GlimraJourney] Stage {0} kazanılmadan Stage {1}'e geçilmiş. Hatalı ilerleme düzeltildi.",
            stage + 1, int64_t(currentStageIndex) + 1);
        miniGameState.reset();
        currentStageIndex = stage;
        currentStreakInStage = 0;
    }
}

}
