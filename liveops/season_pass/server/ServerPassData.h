// How the pass reads the server's data of a season.
#pragma once
#include "backend/liveops/battle_pass/BattlePassData.h"
#include "liveops/season_pass/PassRewardTable.h"

namespace GlimraPass::ServerPassData {

using Data = Nakama::BattlePass::BattlePassData;
using Milestone = Nakama::BattlePass::BattlePassMilestoneData;
using Nakama::BattlePass::Amounts;
using Nakama::BattlePass::Tags;

constexpr const char *FreeTrackId = "free", *PremiumTrackId = "battlepass_premium";
constexpr const char* TokenBalanceKey = "tokens";  // of the balance, and of what a milestone requires
constexpr const char *UnlockLevelTag = "UnlockLevel", *ProductIdTag = "ProductId";
constexpr const char *TokensEasyTag = "TokensEasy", *TokensMediumTag = "TokensMedium", *TokensHardTag = "TokensHard",
                     *TokensVeryHardTag = "TokensVeryHard";
constexpr int DefaultMaxLives = 5, LegacyPremiumMaxLives = 8;

inline const char* TrackId(bool isPremium) { return isPremium ? PremiumTrackId : FreeTrackId; }

int ReadBalance(const Data& data, const std::string& key);  // never below 0
bool HasPositiveTag(const Tags& tags, const std::string& key);
void ReadPositiveTag(const Tags& tags, const std::string& key, int& destination);  // kept when the tag is no number

// The server counts tokens from the season's start, the table from the tier before.
std::vector<PassTierData> BuildTiers(const Data& data);
int ReadRequirement(const Milestone* milestone, const std::string& key, int fallback);  // at least the fallback
PassRewards ConvertRewards(const Amounts& rewards);
bool TryMapReward(const std::string& key, PassRewardType& type);

// The first premium tier raises the cap of lives.
bool IsPremiumOpen(const Data& data);
bool IsTierOneClaimed(const Data& data);
std::optional<int> ReadPremiumMaxLives(const Data& data);
std::optional<int> ResolveMaxLivesForSnapshot(const Data& data, bool seasonActive, bool locallyClaimed);

bool IsFullyReset(const Data& data);

}
