#pragma once
#include "game/conveyor/boosters/BoosterTypes.h"

class Sprite;
struct BoosterIconsData;
struct RemoteBoosterConfig;

// An offer names its boosters by place in the bar, 0 to 2; this finds which booster stands there, and its picture.
struct OfferBoosterIconResolver {
    static const Sprite* Resolve(int slot, const Sprite* fallback);  // as the hub has them
    static const Sprite* Resolve(
        int slot, const RemoteBoosterConfig* config, const BoosterIconsData* icons, const Sprite* fallback);
    static bool TryGetBoosterType(int slot, const RemoteBoosterConfig* config, BoosterTypes& type);
    static bool IsSupported(BoosterTypes type) { return int(type) >= 0 && int(type) < BoosterTypesCount; }
};
