#pragma once
#include "game/conveyor/boosters/BoosterTypes.h"
#include <vector>

class Sprite;
namespace GlimraPass {
enum class PassRewardType : int32_t;
struct PassRewardEntry;
}

// A picture for several prizes of the season pass at once.
struct PassBoosterCombo {
    std::vector<GlimraPass::PassRewardType> rewards;        // in any order
    const Sprite* icon = nullptr;
};

// The pictures of all boosters, from content/settings/BoosterIcons.json. The hub holds them as boosterIcons.
struct BoosterIconsData {
    const Sprite* extraSlot = nullptr;
    const Sprite* blocked = nullptr;
    const Sprite* blockedNew = nullptr;         // the picker
    const Sprite* fill = nullptr;
    const Sprite* shuffle = nullptr;
    const Sprite* stash = nullptr;
    const Sprite* mania = nullptr;
    const Sprite* passBG = nullptr;
    const Sprite* passRewardIcon = nullptr;
    const Sprite* shopPreviewShuffle = nullptr;
    const Sprite* shopPreviewStash = nullptr;
    const Sprite* shopPreviewMania = nullptr;
    // For whoever has that booster.
    std::vector<PassBoosterCombo> passBoostersShuffle, passBoostersStash, passBoostersMania;

    const Sprite* GetBoosterIcon(BoosterTypes type) const;
    const Sprite* GetBoosterIcon(BoosterTypes type, bool useNewMove) const;
    const Sprite* GetPassPackPreview(BoosterTypes type) const;              // of the three special boosters only
    // None without a fitting combo.
    const Sprite* GetPassComboIcon(const std::vector<GlimraPass::PassRewardEntry>& rewards) const;
};
