#include "game/flow/CoinPanel.h"
#include "app/startup/BusSystem.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "game/flow/DataManager.h"

TYPE_TABLE(CoinPanel, Component, FIELD(coinText), FIELD(coinIcon));

void CoinPanel::OnStart() {
    if (!coinText) coinText = object->GetInChildren<Label>();
    BusSystem::OnCoinAdded->Add(this, static_cast<void (CoinPanel::*)()>(&CoinPanel::UpdateCoinText));
    BusSystem::OnCoinSimulated->Add(this, static_cast<void (CoinPanel::*)(int)>(&CoinPanel::UpdateCoinText));
    UpdateCoinText();
}

void CoinPanel::UpdateCoinText() {
    if (DataManager::instance) UpdateCoinText(DataManager::instance->money);
}
void CoinPanel::UpdateCoinText(int amount) {
    if (coinText) coinText->SetText(ThousandsApart(amount));
}
