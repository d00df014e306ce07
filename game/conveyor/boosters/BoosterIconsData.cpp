/*
 * Picks the pictures of boosters out of one record: by type, as a preview for the pass, or for a
 * whole set of prizes. The short GetBoosterIcon reads useNewMove from the catalogue and hands on
 * to the long one. A type without a picture is logged and gives null, while prizes without a
 * fitting combo give null silently.
 */
#include "game/conveyor/boosters/BoosterIconsData.h"

#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Sprite.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "liveops/season_pass/PassRewardTable.h"
#include <set>

RECORD_TABLE(PassBoosterCombo, FIELD(rewards), FIELD(icon));
RECORD_TABLE(BoosterIconsData, FIELD(extraSlot), FIELD(blocked), FIELD(blockedNew), FIELD(fill), FIELD(shuffle),
    FIELD(stash), FIELD(mania), FIELD(passBG), FIELD(passRewardIcon), FIELD(shopPreviewShuffle),
    FIELD(shopPreviewStash), FIELD(shopPreviewMania), FIELD(passBoostersShuffle), FIELD(passBoostersStash),
    FIELD(passBoostersMania));

using enum BoosterTypes;

static const Sprite* Missing(BoosterTypes type) {
    LogError("{0} is not added to the booster icons!", EnumName(type));
    return nullptr;
}

const Sprite* BoosterIconsData::GetBoosterIcon(BoosterTypes type) const {
    return GetBoosterIcon(type, BoosterManager::Catalogue().useNewMove);
}
const Sprite* BoosterIconsData::GetBoosterIcon(BoosterTypes type, bool useNewMove) const {
    switch (type) {
        case ExtraSlot: return extraSlot;
        case MoveBlockedBucket: return useNewMove ? blockedNew : blocked;
        case FillABucket: return fill;
        case Shuffle: return shuffle;
        case Stash: return stash;
        case Mania: return mania;
    }
    // The switch has no default, so a value outside the cases above ends up here.
    return Missing(type);
}

const Sprite* BoosterIconsData::GetPassPackPreview(BoosterTypes type) const {
    return type == Shuffle ? shopPreviewShuffle
           : type == Stash ? shopPreviewStash
           : type == Mania ? shopPreviewMania
                           : Missing(type);
}

const Sprite* BoosterIconsData::GetPassComboIcon(const std::vector<GlimraPass::PassRewardEntry>& rewards) const {
    const InitializeManager* hub = InitializeManager::instance;
    const RemoteBoosterConfig* boosters = hub ? hub->remoteBoosterConfig.get() : nullptr;
    const auto isInUse = [&](BoosterTypes type) { return boosters && boosters->GetBoosterIndex(type) >= 0; };
    // The order is a priority: with both Mania and Stash in the remote config, the Mania combos
    // are used. Without a hub or its config no booster counts as in use.
    const auto* combos = isInUse(Mania)     ? &passBoostersMania
                         : isInUse(Shuffle) ? &passBoostersShuffle
                         : isInUse(Stash)   ? &passBoostersStash
                                            : nullptr;
    if (!combos) return nullptr;
    // Both sides are compared as sets of types, so order and repeats don't matter: prizes A, B, A
    // fit a combo B, A, but not A, B, C.
    std::set<GlimraPass::PassRewardType> wanted;
    for (const GlimraPass::PassRewardEntry& reward : rewards) wanted.insert(reward.type);
    for (const PassBoosterCombo& combo : *combos)
        if (std::set(combo.rewards.begin(), combo.rewards.end()) == wanted) return combo.icon;
    return nullptr;
}
