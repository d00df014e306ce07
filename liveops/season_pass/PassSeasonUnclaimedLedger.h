// Rewards that were reached but not claimed outlive their season: they are kept here until a popup hands them over.
#pragma once
#include "liveops/season_pass/PassRewardTable.h"
#include "liveops/season_pass/PassSaves.h"
#include <optional>

namespace GlimraPass {

struct TierRow {
    int tier = 0;
    PassRewards rewards;
};
using UnclaimedTierSnapshot = TierRow;

// Those of one track, up to the tier that was reached, that give something and aren't claimed.
std::vector<TierRow> UnclaimedTiers(
    const PassRewardTable* table, int reached, bool isPremium, const PassNumberSet& claimed);

struct UnclaimedAtEndData {
    int seasonIndex = 0, hadPremium = 0;
    std::vector<UnclaimedTierSnapshot> tiers, tiersFree;  // the former are the premium ones, bought or not

    bool IsEmpty() const { return tiers.empty() && tiersFree.empty(); }
};

// The one record that older builds kept of the last season. It counts only while no season is pending.
class PassUnclaimedAtEndSave {
public:
    static void SaveSnapshotForEndedSeason(int season, int currentTier, bool hadPremium, const PassRewardTable* table,
        const PassNumberSet& premiumClaimed, const PassNumberSet& freeClaimed, bool forceRefresh);
    static void Save(int season, bool hadPremium, std::vector<TierRow> premium, std::vector<TierRow> free);
    static std::optional<UnclaimedAtEndData> Load();
    static bool HasSavedUnclaimed();
    static bool IsSnapshotFullyClaimed(const std::optional<UnclaimedAtEndData>& data);
    static void Clear();
};

// What each season still owes, which ended season the claim popup offers, and when that popup may open.
class PassSeasonUnclaimedLedger {
public:
    static constexpr int EndClaimMinSecondsAfterSchedule = 14;

    struct LedgerFile {
        int seasonIndex = 0, hadPremium = 0;
        std::vector<TierRow> tiersFree, tiersPremium;
        std::string table;                      // a hash of the one that they are of

        bool IsEmpty() const { return tiersFree.empty() && tiersPremium.empty(); }
    };

    static void RebuildForSeasonFromProgression(int season);
    static bool HasStoredUnclaimed(int season);
    static void ClearLedgerForSeason(int season);

    static int PendingEndClaimSeason();  // −1: none
    static void SetPendingEndClaimForSeason(int season);  // one that still owes something waits behind it
    static void ClearPendingEndClaimSeason();
    static void KeepForClaimPopup(int endedSeason);  // pending, up to date and scheduled
    static void TakeUpEarlierSeason();  // once none that owes something is pending

    // The popup waits for the next launch, or for a few seconds.
    static void TryScheduleEndClaimPopupIfPendingLedgerHasUnclaimed(int endedSeason);
    static void ScheduleEndClaimPopupAfterNextAppRestart();
    static void MarkEndClaimPopupShownThisSession();
    static void ClearScheduleEndClaimPopupAfterRelaunch();
    static void FlushPreferencesBestEffort();
    static void BumpAppLaunchSequenceOncePerProcess();

    static bool HasUnclaimedForClaimPopup();
    static bool CanShowEndSeasonClaimPopupNow();
    static std::optional<UnclaimedAtEndData> BuildDataForClaimPopup(int& seasonIndex);
    static void OnClaimPopupCompletedForSeason(int season);
};

}
