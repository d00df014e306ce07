#pragma once
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "liveops/season_pass/PassRewardTable.h"
#include "liveops/season_pass/PassSaves.h"

class ProgressBar;
namespace VroskTemplate::LiveOpsReceipts {
struct LiveOpsLevelReceipt;
}

namespace GlimraPass {

// Where so many tokens stand in a table.
struct PassStanding {
    int tier = 1;  // the highest that is complete
    int tokensInWindow = 0, windowSize = 0;  // on the way to the next; full after the last

    static PassStanding Of(const PassRewardTable* table, int tokens);
    float Fill() const { return windowSize > 0 ? float(tokensInWindow) / float(windowSize) : 0; }
};

// The player's tokens and tiers in the season that is loaded. One for the run.
class PassProgression : public Component {
public:
    static PerRun<Ref<PassProgression>> instance;
    static PerRun<int> PendingTokenGainToShow;  // the last gain, until the menu has shown it
    static void ClearPendingTokenGain() { PendingTokenGainToShow = 0; }

    void LoadSeason(int season);
    void AddTokens(int amount);
    static void QueueDeferredTokensFromFirstUnlockWin(int amount);  // held back until the pass opens for the first time
    void ApplyDeferredTokensFromFirstUnlockWin();
    void Recalculate();
    void RecalculateTier() { standing = PassStanding::Of(Table(), totalTokens); }
    void UpdateUI();

    // Only the highest tier claimed on either track; what was handed out is in PassClaimSave.
    void ClaimTier(int tier);
    void ClaimAllAvailable() { ClaimTier(GetCompletedTierCount()); }
    void SaveClaimedTier();

    const PassRewardTable* Table() const { return passConfig ? passConfig->rewardTable : nullptr; }
    int LoadedSeasonIndex() const { return loadedSeasonIndex; }  // −1: none
    int SeasonStartLevel() const { return seasonStartLevel; }
    int TotalTokens() const { return totalTokens; }
    int TotalWins() const { return totalTokens; }
    int CurrentTier() const { return standing.tier; }
    int TierForDisplay() const;
    int WinsInCurrentTier() const { return standing.tokensInWindow; }
    int WinsRequiredForCurrentTier() const { return standing.windowSize; }
    float CurrentFill() const { return standing.Fill(); }
    int HighestClaimedTier() const { return highestClaimedTier; }
    int GetCompletedTierCount() const { return CompletedAt(totalTokens); }
    int UnclaimedTierCount() const;
    int UnlockedUnclaimedTierCount() const;
    int GetUnclaimedCountForTokenCount(int tokens) const;  // rewards, on both tracks
    float GetFillProgressForTokenCount(int tokens) const { return PassStanding::Of(Table(), tokens).Fill(); }
    std::vector<int> GetBoundaries() const { return GetCumulativeBoundaries(Table()); }

    // Of any season, loaded or not.
    int ReachedTierOf(int season) const;
    static int StoredTokens(int season);
    static int StoredClaimedTier(int season);

    // The totals at which the tiers are complete.
    static std::vector<int> GetCumulativeBoundaries(const PassRewardTable* table);
    static int GetCumulativeBoundary(const PassRewardTable* table, int index);
    static int TotalWinsForTier(int tier) { return (tier + tier * tier) / 2; }

    // For the server-backed mode, and false without it: PassServerHooks.cpp.
    bool MergeSorvanTokens(int cloudTokens);  // the higher total counts
    bool HasStableReceiptAwardConfig(int season, const std::string& instanceId) const;
    bool TryApplyLevelWinReceipt(
        const VroskTemplate::LiveOpsReceipts::LiveOpsLevelReceipt& receipt, int season, bool defersUntilOnboarding);

    // For testers.
    void DebugRecalculate();
    void DebugResetProgress();
    void DebugSetStartLevel(int level);
    void DebugAddTokens(int amount);

    const PassConfig* passConfig = nullptr;  // the hub's
    Ref<ProgressBar> fillBar;  // a screen may lend these three
    Ref<Label> tierText, progressText;

    Event<int> OnTierCompleted;  // how many are complete; once, however many a gain crossed
    Event<int> OnProgressUpdated;  // all tokens

protected:
    void OnWake() override;

private:
    int CompletedAt(int tokens) const;
    void Recalculate(int completedBefore);

    int loadedSeasonIndex = -1, seasonStartLevel = 0, totalTokens = 0, highestClaimedTier = 0;
    PassStanding standing;
};

}
