/*
 * Shows the stored money as text. An added coin makes the label count up to the balance, while an
 * amount simulated by a flight is written at once and ends any count.
 */
#include "game/flow/coins/CoinPanel.h"
#include "engine/async/Routine.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/BusSystem.h"
#include "game/flow/DataManager.h"

TYPE_TABLE(CoinPanel, Component, FIELD(coinText), FIELD(coinIcon));

void CoinPanel::OnStart() {
    if (!coinText) coinText = object->GetInChildren<Label>();
    BusSystem::OnCoinAdded->Add(this, &CoinPanel::CountToStored);
    BusSystem::OnCoinSimulated->Add(this, static_cast<void (CoinPanel::*)(int)>(&CoinPanel::UpdateCoinText));
    UpdateCoinText();
}

void CoinPanel::UpdateCoinText() {
    if (DataManager::instance) UpdateCoinText(DataManager::instance->money);
}
void CoinPanel::UpdateCoinText(int amount) {
    shownCoins = amount;
    if (!coinText) return;
    // A count still running would write over the new text.
    Tweens::Kill(coinText);
    coinText->SetText(ThousandsApart(amount));
}

Routine CoinPanel::RefreshValueInSecondUpdate() {
    while (object->IsActive()) {
        UpdateCoinText();
        co_await Seconds(1);
    }
}

void CoinPanel::CountToStored() {
    if (!coinText || !DataManager::instance) return;
    Tweens::Kill(coinText);
    // The goal is noted at once, so a second event midway counts on from the first goal, not from
    // the number then seen. The count is unscaled and so runs on in a paused game.
    const int before = std::exchange(shownCoins, DataManager::instance->money);
    UiMoves::Count(coinText, before, shownCoins, 0.5f).SetUnscaled();
}
