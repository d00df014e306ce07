#include "app/services/shop_ui/PassPackUpdater.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Image.h"
#include "game/conveyor/boosters/BoosterIconsData.h"

TYPE_TABLE(PassPackUpdater, Component, FIELD(background), FIELD(boosterIcon));

void PassPackUpdater::OnStart() {
    const InitializeManager* hub = InitializeManager::instance;
    if (!hub || !hub->remoteBoosterConfig || !hub->remoteBoosterConfig->IsConfigB()) return;
    if (background && hub->boosterIcons) background->sprite = hub->boosterIcons->passBG;
    const Sprite* special = hub->remoteBoosterConfig->GetPassComboBigIcon();
    if (boosterIcon && special) boosterIcon->sprite = special;
}
