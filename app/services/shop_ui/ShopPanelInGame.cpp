/*
 * Fades the shop in and out over a level and sends bought coins to a visible counter. OpenPanel
 * activates the object, and OnEnable then counts the visit and refreshes what is for sale.
 * ClosePanel deactivates it only when its fade has ended, so the board stays shut until then. A
 * purchase goes on to the base class, except in a QA replay, where a press buys nothing.
 */
#include "app/services/shop_ui/ShopPanelInGame.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/services/shop_ui/HeaderShopUI.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/GameManager.h"
#include "game/flow/SoundManager.h"
#include "game/flow/coins/CoinAnimationUI.h"
#include "game/flow/coins/CoinPanelPolishBinder.h"

TYPE_TABLE(ShopPanelInGame, ShopPanelBase, METHOD(OpenPanel), METHOD(ClosePanel), METHOD(OnPanelToggled));

static constexpr float FadeSeconds = 0.3f;

void ShopPanelInGame::OnEnable() {
    if (PuzzleAnalytics* analytics = PuzzleAnalytics::Instance) {
        analytics->IncrementShopOpen();
        analytics->ShopCustomEvent();
    }
    ShopPanelBase::OnEnable();
    ShowWhatIsForSale();
}

void ShopPanelInGame::OpenPanel() {
    auto* group = Get<CanvasGroup>();
    // A closing fade still under way would otherwise go on to deactivate the panel that is being
    // opened again.
    Tweens::Kill(group);
    object->SetActive(true);
    group->alpha = 0;
    group->interactable = true;
    UiMoves::Fade(group, 1, FadeSeconds).SetUnscaled();
    SoundManager::Play("Popup");
}

void ShopPanelInGame::ClosePanel() {
    const Ref group = Get<CanvasGroup>();
    // The exchange lets only the first call through: a second one during the fade finds
    // interactable already false and plays no second sound.
    if (!object->IsActiveSelf() || !std::exchange(group->interactable, false)) return;
    SoundManager::Play("Popup");
    Tweens::Kill(group);
    UiMoves::Fade(group, 0, FadeSeconds).SetEase(Ease::Linear).SetUnscaled().OnComplete([this] {
        object->SetActive(false);
    });
}

Object* ShopPanelInGame::ResolveInGameCoinFlyTargetTransform() const {
    Object* counter = CoinPanelPolishBinder::TryGetCoinFlyTargetTransform();
    // A counter that is missing or hidden can't be flown to, so the header's takes its place.
    return counter && counter->IsActive() ? counter : header->CoinTarget();
}

void ShopPanelInGame::AimRewards(const std::string& productId, Object* button) {
    if (CoinAnimationUI::Instance)
        CoinAnimationUI::Instance->SetStarterAndTargeter(button, ResolveInGameCoinFlyTargetTransform());
    AimLives(productId, button);
}

void ShopPanelInGame::OnBuyButtonClicked(const std::string& productId) {
    if (!GameManager::IsQaReplay()) ShopPanelBase::OnBuyButtonClicked(productId);
}
