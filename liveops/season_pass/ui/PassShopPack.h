// The card that sells the premium track in the game's shop.
#pragma once
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"

class Graphic;

namespace GlimraPass {

// Looks again whether the pass is on sale whenever that may have changed.
class PassPackWatcher : public Component {
protected:
    void OnEnable() override;
    void OnDisable() override;
    virtual void OnSaleChanged() = 0;

private:
    void OnNewSeason(int) { OnSaleChanged(); }
};

// The card alone, in a list.
class GlimraPassShopPackController : public PassPackWatcher {
public:
    static void NotifyPurchaseSuccess();
    static bool ShouldShowPack();
    void UpdateVisibility();
    void HideImmediate();
    void HideAnimated();

    Ref<Object> shopPack;  // another object than its own, which has to stay on
    float hideAnimDuration = 0.25f;
    Ease hideEase = Ease::InBack;

protected:
    void OnSaleChanged() override { UpdateVisibility(); }
};

// The card as the right one of two pages that snap into place. Positions run from 0, left, to 1.
class PassPackSnapController : public PassPackWatcher {
public:
    static void NotifyPurchaseSuccess();
    static bool ShouldShowGlimraPassPack();
    void UpdateGlimraPassVisibility();
    void HideGlimraPassPackAnimated();
    bool IsGlimraPassPackVisible() const { return isShown; }

    float HorizontalNormalizedPosition() const;
    void SetNormalizedPosition(float target, bool instant);
    void SnapToLeft(bool instant) { SetNormalizedPosition(0, instant); }
    void SnapToRight(bool instant);
    void SnapToNearest();
    void OnScrollBeginDrag() { dragStart = HorizontalNormalizedPosition(); }
    void OnScrollEndDrag() { SnapToNearest(); }

    // Set in the template. Seconds.
    Ref<ScrollView> scrollRect;
    Ref<Object> glimrapassPack, packAreaRoot;
    bool applySmoothScroll = true;
    float decelerationRate = 0.2f, snapDuration = 0.3f, hideAnimDuration = 0.25f;
    float snapThresholdToRight = 0.2f, snapThresholdToLeft = 0.8f;

protected:
    void OnWake() override;
    void OnSaleChanged() override { UpdateGlimraPassVisibility(); }

private:
    void ShowPack(bool shown);

    bool isShown = false;
    float dragStart = 0;
};

// Beside the scroll view of those pages: tells them when a drag sideways begins and ends.
class PassPackSnapOnEndDrag : public Component {
protected:
    void OnWake() override;
};

// The two dots below those pages; a tap on either half turns to its page.
class PassPackSnapButtonArea : public Component {
public:
    void RefreshIndicator();

    Ref<PassPackSnapController> snapController;
    Ref<Graphic> leftImage, rightImage;
    Color activeColor{1, 1, 1, 1}, inactiveColor{0.7f, 0.7f, 0.7f, 1};
    float activeScale = 1, inactiveScale = 0.9f;

protected:
    void OnLateFrame() override { RefreshIndicator(); }
    void OnPointerClick(const PointerEvent& event) override;
};

}
