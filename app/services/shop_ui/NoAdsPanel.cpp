#include "app/services/shop_ui/NoAdsPanel.h"
#include "app/services/purchases/IAPManager.h"
#include "app/services/shop_ui/ProductItemUI.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/SoundManager.h"

TYPE_TABLE(NoAdsPanel, Panel, FIELD(noAdsIcon), FIELD(closeBtn), FIELD(buyBtn), FIELD(productItem), METHOD(OpenPanel),
    METHOD(ClosePanel), METHOD(BuyNoAds));

static constexpr float FadeSeconds = 0.3f;

void NoAdsPanel::OnStart() {
    UiMoves::AnchoredMove(noAdsIcon, {0, -30}, 1)
        .SetRelative()
        .SetEase(Ease::OutSine)
        .SetLoops(-1, Loop::Yoyo)
        .SetUnscaled();
}

void NoAdsPanel::OpenPanel() {
    if (std::exchange(isOpen, true)) return;
    SoundManager::Play("Popup");
    ActiveSmooth(true, FadeSeconds);
    for (Object* button : {closeBtn->object, buyBtn->object}) {
        Tweens::Kill(button);
        button->SetLocalScale(0);
        Tweens::Scale(button, 1, 0.5f).SetEase(Ease::OutBack).SetUnscaled();
    }
}

void NoAdsPanel::ClosePanel() {
    if (!std::exchange(isOpen, false)) return;
    SoundManager::Play("Popup");
    OnPanelClose();
    ActiveSmooth(false, FadeSeconds);
}

void NoAdsPanel::BuyNoAds() {
    if (isOpen) productItem->BuyProduct();
}

// Bought, restored, or paid for long after the tap: what it offers is the player's.
void NoAdsPanel::OnFrame() {
    if (isOpen && IAPManager::NoAds()) ClosePanel();
}
