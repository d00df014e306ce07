#include "game/flow/tutorial/TutorialPanel.h"
#include "app/startup/BusSystem.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Label.h"
#include "engine/ui/RectTransform.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/level/LevelBase.h"

// unbuilt: no scene holds it yet
TYPE_TABLE(TutorialPanel, Panel, FIELD(instruction), FIELD(hand), FIELD(handVisual), FIELD(circleVisual));

void TutorialPanel::OnEnable() {
    if (InitializeManager::instance) BusSystem::CallTutorialStart();
}

void TutorialPanel::OnDisable() {
    Panel::OnDisable();
    TutorialManager* tutorial = LevelBase::instance ? LevelBase::instance->Get<TutorialManager>() : nullptr;
    if (!tutorial) return;
    tutorial->DisableAllHiddenBallOutlines();
    BusSystem::CallTutorialDone();
}
