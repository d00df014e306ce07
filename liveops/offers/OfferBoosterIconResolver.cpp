#include "liveops/offers/OfferBoosterIconResolver.h"
#include "app/startup/InitializeManager.h"
#include "game/conveyor/boosters/BoosterIconsData.h"

const Sprite* OfferBoosterIconResolver::Resolve(int slot, const Sprite* fallback) {
    const InitializeManager* hub = InitializeManager::instance;
    return hub ? Resolve(slot, hub->remoteBoosterConfig.get(), hub->boosterIcons, fallback) : fallback;
}

const Sprite* OfferBoosterIconResolver::Resolve(
    int slot, const RemoteBoosterConfig* config, const BoosterIconsData* icons, const Sprite* fallback) {
    BoosterTypes type;
    if (!icons || !TryGetBoosterType(slot, config, type)) return fallback;
    const Sprite* icon = icons->GetBoosterIcon(type, config->useNewMove);
    return icon ? icon : fallback;
}

bool OfferBoosterIconResolver::TryGetBoosterType(int slot, const RemoteBoosterConfig* config, BoosterTypes& type) {
    type = BoosterTypes::ExtraSlot;
    return slot >= 0 && slot <= 2 && config && config->TryGetBoosterAt(slot, type) && IsSupported(type);
}
