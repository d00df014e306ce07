#pragma once
#include "engine/base/PerRun.h"
#include "liveops/season_pass/PassRewardTable.h"
#include <set>

namespace GlimraPass {

// Switched off: PassTimer::BindSorvanInstance takes a season that is under way over as it stands. These are the rules
// by which an older install's pass would move to the server's season. Times are Unix seconds.
class PassLegacyUpgradeMigration {
public:
    using Tiers = std::set<int>;

    // Preferences. Those that end in "_" are followed by the season.
    static constexpr const char* LastSeasonIndexKey = "GlimraPass_LastSeasonIndex";
    static constexpr const char* JournalPrefix = "GlimraPass_LegacyUpgrade_v1_";
    static constexpr const char* OwnerJournalKey = "GlimraPass_LegacyUpgradeOwner_v1";
    static constexpr const char* TokensKey = "GlimraPass_SeasonTokens_";
    static constexpr const char* ClaimedTierKey = "GlimraPass_ClaimedTier_";
    static constexpr const char* FreeClaimedKey = "GlimraPass_FreeClaimed_";
    static constexpr const char* PremiumClaimedKey = "GlimraPass_PremiumClaimed_";
    static constexpr const char* ClaimSuppressionPrefix = "GlimraPass_LegacyClaimSuppression_v1_";
    static constexpr const char* ClaimReviewPrefix = "GlimraPass_LegacyClaimReview_v1_";
    static constexpr const char* FirstUnlockTimestampKey = "GlimraPass_FirstUnlockTimestamp";
    static constexpr const char* FirstUnlockSeasonIndexKey = "GlimraPass_FirstUnlockSeasonIndex";
    static constexpr const char* OnboardingShownKey = "GlimraPass_OnboardingShown";

    // What the bridge asks.
    static void CaptureLegacyConfig(const PassConfig*) {}
    static bool TryMigrate(const PassConfig*, const std::string& /*instanceId*/, int /*season*/, int /*tokensEasy*/,
        int /*medium*/, int /*hard*/, int /*veryHard*/) {
        return false;
    }
    static bool RequiresClaimReview(const std::string& /*instanceId*/, const PassConfig*) { return false; }
    static bool IsLegacyClaimSuppressed(int /*season*/, const std::string& /*trackId*/, int /*tier*/) { return false; }

    // Is it the same season, with the same prizes?
    struct LegacyConfig {
        bool _captured = false;
        int _unlockLevel = 0, _firstRunStartTimestamp = 0, _firstDuration = 0, _duration = 0;
        std::string _rewardTableSignature;
    };
    static PerRun<LegacyConfig> legacy;
    static bool TryGetLegacySeasonBounds(
        int runStart, int firstDurationDays, int durationDays, int season, int64_t& start, int64_t& end);
    static bool HasEquivalentTiming(const std::string& instanceId, int sourceSeason, int64_t& activeEnd);
    static bool HasEquivalentConfig(const PassConfig* active);
    static std::string BuildRewardTableSignature(const PassRewardTable* table);
    static std::string BuildRewardListSignature(const PassRewards& rewards);  // whatever their order
    static bool IsOwnerJournalCompatible(const std::string& existing, const std::string& expected) {
        return existing.empty() || existing == expected;
    }
    static bool TryGetLegacySeasonIndex(bool hasSavedIndex, int savedIndex, int& index);

    // Claims, as texts of tier numbers with commas between them. Nothing from here on saves by itself.
    static bool HasClaimedLegacyRewards(const std::string& free, const std::string& premium, int highestClaimedTier);
    static void AddTiers(Tiers& tiers, const std::string& text);
    static bool ContainsTier(const std::string& text, int tier);
    // Gives those of the source.
    static Tiers MergeClaims(const std::string& destinationPrefix, const std::string& sourceKey, int destinationSeason);
    static void SaveLegacyClaimSuppression(int season, const std::string& trackId, const Tiers& imported);

    // The first unlock.
    static bool IsValidTimestamp(int64_t timestamp);
    static int64_t ReadValidTimestamp(const std::string& text);  // or 0
    static bool IsTimestampValidForSeason(int64_t timestamp, int64_t activeSeasonEnd);
    static int64_t SelectEarliestValidTimestamp(int64_t legacyTimestamp, int64_t scoped);
    static bool TryMapFirstUnlockSeasonIndex(
        bool hasLegacyIndex, int legacyIndex, int source, int destination, int& mapped);
    static bool ShouldCopyOnboardingShown(int destination, int legacyValue) {
        return destination != 1 && legacyValue == 1;
    }
    static void MigrateFirstUnlockAndOnboardingState(int source, int destination, int64_t activeSeasonEnd);

    static void LogSkip(const std::string& reason);  // once a run
};

}
