/*
 * Turns a slot into a picture in two lookups: the remote config names the booster, the icon table
 * has its sprite. Where either fails, the caller's fallback is returned.
 */
#include "liveops/offers/OfferBoosterIconResolver.h"
#include "app/startup/InitializeManager.h"
#include "game/conveyor/boosters/BoosterIconsData.h"
#include "game/conveyor/boosters/ExtraSlotIconOverrideUtility.h"

const Sprite* OfferBoosterIconResolver::Resolve(int slot, const Sprite* fallback) {
    const InitializeManager* hub = InitializeManager::instance;
    if (!hub) return fallback;
    const RemoteBoosterConfig* config = hub->remoteBoosterConfig.get();
    const Sprite* icon = Resolve(slot, config, hub->boosterIcons, fallback);
    // The replacement also applies to a fallback, when the booster is known but has no icon.
    if (BoosterTypes type; TryGetBoosterType(slot, config, type) && type == BoosterTypes::ExtraSlot)
        ExtraSlotIconOverrideUtility::TryReplaceSprite(icon);
    return icon;
}

const Sprite* OfferBoosterIconResolver::Resolve(
    int slot, const RemoteBoosterConfig* config, const BoosterIconsData* icons, const Sprite* fallback) {
    BoosterTypes type;
    if (!icons || !TryGetBoosterType(slot, config, type)) return fallback;
    // The config can't be null here, since TryGetBoosterType fails without one.
    const Sprite* icon = icons->GetBoosterIcon(type, config->useNewMove);
    return icon ? icon : fallback;
}

bool OfferBoosterIconResolver::TryGetBoosterType(int slot, const RemoteBoosterConfig* config, BoosterTypes& type) {
    // Written even on failure, so the type counts only when the result is true.
    type = BoosterTypes::ExtraSlot;
    return slot >= 0 && slot <= 2 && config && config->TryGetBoosterAt(slot, type) && IsSupported(type);
}
