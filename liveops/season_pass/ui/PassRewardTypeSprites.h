// How the rewards of a tier are pictured and written.
#pragma once
#include "engine/fwd.h"
#include "liveops/season_pass/PassRewardTable.h"

namespace GlimraPass {

// Of one reward alone, on both tracks.
struct PassRewardTypeTemplateEntry {
    PassRewardType type = PassRewardType::None;
    const Template *templatePremium = nullptr, *templateFloatingPremium = nullptr;
};

struct RewardCombinationEntry {
    std::vector<PassRewardType> types;  // ascending
    const Template *templateFree = nullptr, *templatePremium = nullptr;
    const Template *templateFloatingFree = nullptr, *templateFloatingPremium = nullptr;
};

// Which template shows which rewards, from content/settings/SeasonPassLooks.json. Each look-up may give none.
struct PassRewardTypeSprites {
    std::vector<PassRewardTypeTemplateEntry> entries;
    std::vector<RewardCombinationEntry> combinationEntries;
    const Template *tier1PremiumTemplate = nullptr, *tier1PremiumFloatingTemplate = nullptr;
    const Template* otherCombinationTemplate = nullptr;  // for what only a remote table combines

    const Template* GetTemplate(PassRewardType type) const;
    const Template* GetFloatingTemplate(PassRewardType type) const;
    const Template* GetTemplateForRewards(const PassRewards& rewards, bool isPremium) const;
    const Template* GetFloatingTemplateForRewards(const PassRewards& rewards, bool isPremium) const;
    const Template* GetTier1PremiumTemplate() const { return tier1PremiumTemplate; }
    const Template* GetTier1PremiumFloatingTemplate() const;

    static std::vector<PassRewardType> GetOrderedTypesFromRewards(const PassRewards& rewards);
    static bool SameTypeSet(const std::vector<PassRewardType>& a, const std::vector<PassRewardType>& b) {
        return a == b;
    }
};

// Fills an object that was made from one of those templates. One for several rewards has a picture for each type,
// named after it, in its child "Icons".
struct PassRewardDisplay {
    static void ShowIcons(Object* display, const PassRewards& rewards);
    static void ShowAmounts(Object* display, const PassRewards& rewards);
    static const Sprite* OtherBoosterIcon(PassRewardType type);  // none while the player has the classic boosters

    static std::string FormatRewardText(const PassRewardEntry& reward);
    static int GetMinAmountForDisplayRewards(const PassRewards& rewards);  // of all but coins
    static int GetCoinAmount(const PassRewards& rewards);
};

}
