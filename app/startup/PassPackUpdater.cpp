/*
 * Gives the pass's pack its background and booster icon once, at the start, if the remote booster
 * configuration is variant B.
 */
#include "app/startup/PassPackUpdater.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Image.h"
#include "game/conveyor/boosters/BoosterIconsData.h"

// unbuilt: the pass's pack in the shop
TYPE_TABLE(PassPackUpdater, Component, OPTIONAL_FIELD(background), OPTIONAL_FIELD(boosterIcon));

void PassPackUpdater::OnStart() {
    const InitializeManager* hub = InitializeManager::instance;
    // The booster configuration is null until remote settings are applied; the pictures then stay
    // as they are.
    if (!hub || !hub->remoteBoosterConfig || !hub->remoteBoosterConfig->IsConfigB()) return;
    if (background && hub->boosterIcons) background->sprite = hub->boosterIcons->passBG;
    if (boosterIcon) boosterIcon->sprite = hub->remoteBoosterConfig->GetPassComboBigIcon();
}
