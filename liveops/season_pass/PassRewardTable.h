#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct RemotePassv225;
enum class EventRewardKind : int32_t;

namespace GlimraPass {

enum class PassRewardType : int32_t { None, Coin, AddSlot, MoveBlockBox, FillABox, EndlessLives, Chest };

std::optional<EventRewardKind> EventKindOf(PassRewardType type);  // none for a chest

struct PassRewardEntry {
    PassRewardType type = PassRewardType::None;
    int amount = 0;                             // pieces, or minutes of endless lives
};

using PassRewards = std::vector<PassRewardEntry>;

struct PassRewardEntryList {
    PassRewards rewards;
};

struct PassTierData {
    int tierNumber = 0;
    int levelsRequired = 0;                     // only told by PassLegacyUpgradeMigration
    int tokensRequired = 0;                     // after the tier before
    PassRewards freeRewards, premiumRewards;
};

// The prizes of a season, built in as content/settings/SeasonPassRewards.json. A tier's place in the list is its
// number.
struct PassRewardTable {
    std::vector<PassTierData> tiers;

    const PassTierData* GetTier(int number) const;  // from 1; none outside the table
    int TierCount() const { return int(tiers.size()); }
    void ApplyRemoteJson(const std::string& json);  // another table; one without tiers changes nothing
    void ApplyTier1PremiumOverride(const std::string& json);

    // For authoring.
    std::string ExportToJson() const;
    void PopulateFromPDF();  // the built-in tiers
    void AddTier(int number, int levelsRequired, int tokensRequired, PassRewards free, PassRewards premium);
    static PassRewardEntry R(PassRewardType type, int amount) { return {type, amount}; }
};

// The season's rules.
struct PassConfig {
    int unlockLevel = 60;
    int firstDuration = 14, duration = 14;  // days, of the first and of later seasons
    int firstRunStartTimestamp = 0;  // Unix seconds; 0: no fixed start
    const PassRewardTable* rewardTable = nullptr;

    void ApplyRemoteConfig(const RemotePassv225& record);
    bool IsUnlocked(int playerLevel) const { return playerLevel >= unlockLevel; }
};

}
