#include "game/flow/hud/BoosterPanel.h"
#include "engine/base/TypeTable.h"
#include "game/flow/hud/BoosterButton.h"

TYPE_TABLE(BoosterPanel, Panel, OPTIONAL_FIELD(boosterButtons) /* unbuilt */);

BoosterButton* BoosterPanel::GetButton(BoosterTypes) const { return nullptr; }  // unbuilt
void BoosterPanel::UpdateBoosterUI() {}  // unbuilt
void BoosterPanel::OnBoosterClicked(BoosterTypes) {}  // unbuilt
void BoosterPanel::OpenAddBoosterPopup(BoosterTypes) {}  // unbuilt
void BoosterPanel::OpenCoinPurchasePopup() {}  // unbuilt
void BoosterPanel::AddBooster(BoosterTypes, int) {}  // unbuilt
void BoosterPanel::SetExtraSlotActiveness(bool) {}  // unbuilt
