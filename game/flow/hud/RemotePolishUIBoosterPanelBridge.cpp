#include "app/startup/InitializeManager.h"
#include "engine/base/TypeTable.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/BoosterPanel.h"

namespace {
// Shows the booster bar of the interface's variant and makes it the UIManager's. Both may be the same bar.
// Part of the gameplay scene.
class RemotePolishUIBoosterPanelBridge : public Component {
public:
    void Apply() {
        const InitializeManager* hub = InitializeManager::instance;
        const bool isGroupB = hub ? hub->remotePolishUI.isGroupB : fallbackIsGroupB;
        Object* chosen = isGroupB ? groupBBoosterPanelObject : controlBoosterPanelObject;
        Object* other = isGroupB ? controlBoosterPanelObject : groupBBoosterPanelObject;
        if (forceActivateSelection && other && other != chosen) other->SetActive(false);
        if (forceActivateSelection && chosen) chosen->SetActive(true);
        if (auto* bar = chosen ? chosen->Get<BoosterPanel>() : nullptr; bar && UIManager::instance)
            UIManager::instance->boosterPanel = bar;
    }

    Ref<Object> groupBBoosterPanelObject, controlBoosterPanelObject;
    bool fallbackIsGroupB = false;
    bool applyOnEnable = true, forceActivateSelection = true, enforceSelectionEveryFrame = true;

protected:
    int ExecutionOrder() const override { return -5; }          // between the UIManager and the level builder
    void OnWake() override { Apply(); }
    void OnStart() override { Apply(); }
    void OnEnable() override {
        if (applyOnEnable) Apply();
    }
    void OnFrame() override {
        if (enforceSelectionEveryFrame) Apply();
    }
};
}

TYPE_TABLE(RemotePolishUIBoosterPanelBridge, Component, FIELD(groupBBoosterPanelObject),
    FIELD(controlBoosterPanelObject), FIELD(fallbackIsGroupB), FIELD(applyOnEnable), FIELD(forceActivateSelection),
    FIELD(enforceSelectionEveryFrame));
