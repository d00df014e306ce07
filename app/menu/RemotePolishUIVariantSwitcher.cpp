#include "app/menu/RemotePolishUIVariantSwitcher.h"
#include "app/services/shop_ui/HeaderShopUI.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/TypeTable.h"

TYPE_TABLE(PolishUIVariant, Component, FIELD(fallbackIsGroupB), FIELD(applyOnEnable));
TYPE_TABLE(RemotePolishUIVariantSwitcher, PolishUIVariant, FIELD(groupBObject), FIELD(controlObject));
// In no scene: the menu has only one pair to switch.
TYPE_TABLE(RemotePolishUIVariantSwitcherList, PolishUIVariant, FIELD(activeWhenGroupB), FIELD(activeWhenControl));

void PolishUIVariant::OnEnable() {
    if (applyOnEnable) Apply();
}

void PolishUIVariant::Apply() {
    const InitializeManager* hub = InitializeManager::instance;
    Show(hub ? hub->remotePolishUI.isGroupB : fallbackIsGroupB);
    if (auto* header = object->GetInParents<HeaderShopUI>()) header->RefreshLifeUiAfterVariantSwitch();
}

void RemotePolishUIVariantSwitcher::Show(bool isGroupB) {
    if (groupBObject) groupBObject->SetActive(isGroupB);
    if (controlObject) controlObject->SetActive(!isGroupB);
}

void RemotePolishUIVariantSwitcherList::Show(bool isGroupB) {
    for (Object* each : activeWhenGroupB)
        if (each) each->SetActive(isGroupB);
    for (Object* each : activeWhenControl)
        if (each) each->SetActive(!isGroupB);
}
