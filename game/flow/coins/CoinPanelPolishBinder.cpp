/*
 * Shows the player's money on several counters and picks the one where flying coins land. A range
 * of balances, shared by all counters within a run, holds back the gain of a win: it is queued,
 * peeked at by counters that get enabled, and consumed once. A separate flag tells counters to
 * leave their text alone while coins fly. Each counter writes through Show or counts through
 * SetMoney, and both stop the earlier count first.
 */
#include "game/flow/coins/CoinPanelPolishBinder.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Label.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/GamePanel.h"

TYPE_TABLE(CoinPanelPolishBinder, Component, FIELD(moneyText), OPTIONAL_FIELD(coinFlyHudTarget), FIELD(coinIconRect),
    FIELD(subscribeCoinEvent), FIELD(servesBothVariants));

// ---- what all counters share

namespace {
// The ends mean something only while isQueued is set. Consuming clears that flag alone, and
// isAnimating lives on until it is set otherwise or all is forgotten.
struct FlyCoinRange {
    bool isQueued = false, isAnimating = false;
    int from = 0, to = 0;
};
}
static PerRun<FlyCoinRange> range;

void CoinPanelPolishBinder::QueueFlyCoinHudRange(int from, int to) { *range = {true, range->isAnimating, from, to}; }
bool CoinPanelPolishBinder::TryPeekFlyCoinHudRange(int& from, int& to) {
    // Without a queued range the caller's two numbers stay untouched, so they may be read only
    // after true.
    if (!range->isQueued) return false;
    from = range->from;
    to = range->to;
    return true;
}
bool CoinPanelPolishBinder::TryConsumeFlyCoinHudRange(int& from, int& to) {
    const bool wasQueued = TryPeekFlyCoinHudRange(from, to);
    range->isQueued = false;
    return wasQueued;
}
void CoinPanelPolishBinder::MoveFlyCoinHudRange(int by) {
    // Both ends move, so the gain to be shown stays the same: 100 to 150, moved by 20, becomes 120
    // to 170.
    for (int* end : {&range->from, &range->to}) *end = AddCount(*end, by);
}
bool CoinPanelPolishBinder::IsFlyCoinHudAnimating() { return range->isAnimating; }
void CoinPanelPolishBinder::SetFlyCoinHudAnimating(bool isAnimating) { range->isAnimating = isAnimating; }
void CoinPanelPolishBinder::ForgetFlight() { *range = {}; }

bool CoinPanelPolishBinder::IsRemotePolishGroupB() {
    return InitializeManager::instance && InitializeManager::instance->remotePolishUI.isGroupB;
}

void CoinPanelPolishBinder::RefreshAllFromGameManagerInstant() {
    for (CoinPanelPolishBinder* counter : FindAll<CoinPanelPolishBinder>(true)) counter->UpdateMoneyText();
}
void CoinPanelPolishBinder::RefreshAllFromGameManagerTween(float seconds) {
    if (!GameManager::instance) return;
    for (CoinPanelPolishBinder* counter : FindAll<CoinPanelPolishBinder>(true))
        counter->SetMoney(GameManager::instance->money, seconds);
}

static bool IsOfSecondVariant(const Object* object) {
    // The mark may be in the name of the object itself or of anything above it.
    for (; object; object = object->Parent())
        if (object->name.find("[Polish]") != std::string::npos) return true;
    return false;
}

// One in the level's HUD before all others. The second variant also takes a counter that is hidden.
Object* CoinPanelPolishBinder::TryGetCoinFlyTargetTransform() {
    const bool wantsSecond = IsRemotePolishGroupB();
    const Object* hud =
        UIManager::instance && UIManager::instance->gamePanel ? UIManager::instance->gamePanel->object : nullptr;
    Object* hidden = nullptr;
    Object* outsideHud = nullptr;
    for (const CoinPanelPolishBinder* counter : FindAll<CoinPanelPolishBinder>(true)) {
        // A counter for both variants has no mark to go by, so it must be active and can't become
        // the hidden fallback.
        const bool fits = counter->servesBothVariants ? counter->object->IsActive()
                                                      : IsOfSecondVariant(counter->object) == wantsSecond;
        Object* target = fits ? counter->GetCoinFlyTargetTransform() : nullptr;
        if (!target) continue;
        if (!counter->object->IsActive()) hidden = hidden ? hidden : target;
        else if (hud && counter->object->IsChildOf(hud)) return target;
        else if (!outsideHud) outsideHud = target;
    }
    // The search ran to its end, so no active counter in the HUD fits. The first active one
    // elsewhere comes next, then, for the second variant only, the first hidden one.
    return outsideHud ? outsideHud : wantsSecond ? hidden : nullptr;
}

// ---- one counter

Object* CoinPanelPolishBinder::GetCoinFlyTargetTransform() const {
    if (coinFlyHudTarget) return coinFlyHudTarget->object;
    if (coinIconRect) return coinIconRect->object;
    return moneyText ? moneyText->object : nullptr;
}

void CoinPanelPolishBinder::OnWake() {
    if (!moneyText) moneyText = object->GetInChildren<Label>(true);
}

// Without the coins of a win that have still to fly.
void CoinPanelPolishBinder::ShowBalance() {
    int from, to;
    // Coins in flight tell the counter its amounts. Otherwise, with a win from 100 to 150 still
    // queued, this shows 100 although 150 is stored.
    if (IsFlyCoinHudAnimating()) return;
    if (TryPeekFlyCoinHudRange(from, to)) Show(from);
    else UpdateMoneyText();
}

void CoinPanelPolishBinder::OnStart() {
    if (!subscribeCoinEvent) return;
    BusSystem::OnCoinAdded->Add(this, &CoinPanelPolishBinder::OnCoinAdded);
    BusSystem::OnCoinSimulated->Add(this, &CoinPanelPolishBinder::OnCoinSimulated);
}

// The text may stop halfway through a count; ShowBalance settles it when the counter is enabled
// again.
void CoinPanelPolishBinder::OnDisable() { StopCounting(); }

void CoinPanelPolishBinder::StopCounting() {
    if (valueTween) valueTween->Kill();
}

void CoinPanelPolishBinder::Show(int amount) {
    StopCounting();
    inGameCurrency = amount;
    if (moneyText) moneyText->SetText(ThousandsApart(amount));
}

// Unlike ShowBalance, this heeds neither a queued range nor coins in flight, and shows the full
// balance.
void CoinPanelPolishBinder::UpdateMoneyText() {
    if (GameManager::instance) Show(GameManager::instance->money);
}

void CoinPanelPolishBinder::SyncCoinHudWithGameState(bool ignoreEndPanel) {
    if (ignoreEndPanel || GamePanel::MayShowCoins()) UpdateMoneyText();
}

void CoinPanelPolishBinder::SetMoney(int target, float seconds) {
    StopCounting();
    // The goal counts as shown from the start, so quick additions add up: from 100, two of 10
    // count to 110 and then from 110 to 120.
    const int from = std::exchange(inGameCurrency, target);
    if (moneyText) valueTween = &UiMoves::Count(moneyText, from, target, seconds);
}
