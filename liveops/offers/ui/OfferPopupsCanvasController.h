#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "liveops/offers/OfferPopupKind.h"

class Particles;

// The layer of the main menu that shows the panels of the offers, one at a time. While one is up it takes every touch.
class OfferPopupsCanvasController : public Component {
public:
    enum class OfferPopupPanelId : int32_t {
        GlimraFavor,
        BronzeGlimraKit,
        SilverGlimraKit,
        GoldGlimraKit,
        PurchaseSuccess,
        PurchaseFail,
        Endless
    };
    using enum OfferPopupPanelId;
    static constexpr int PanelCount = int(Endless) + 1;
    struct OfferPopupPanelBinding {
        OfferPopupPanelId id = GlimraFavor;
        Ref<Object> panel;
    };

    static PerRun<Ref<OfferPopupsCanvasController>> Instance;
    static OfferPopupsCanvasController* Find(); // that one, else one that hasn't woken
    static OfferPopupPanelId PanelOf(OfferPopupKind kind) {
        return kind == OfferPopupKind::Endless ? Endless : OfferPopupPanelId(int(kind) - 1);
    }

    bool IsAnyPanelOpen() const;
    bool IsPanelOpen(OfferPopupPanelId id) const;
    void Open(OfferPopupPanelId id);            // any other goes at once
    void Close(OfferPopupPanelId id, Callback<void()> onComplete = nullptr);
    void CloseAllOtherPanels(OfferPopupPanelId keep);
    void CloseAllImmediate();
    void ClosePurchaseFeedback();

    void OpenGlimraFavor() { Open(GlimraFavor); }
    void OpenBronzeGlimraKit() { Open(BronzeGlimraKit); }
    void OpenSilverGlimraKit() { Open(SilverGlimraKit); }
    void OpenGoldGlimraKit() { Open(GoldGlimraKit); }
    void OpenPurchaseSuccess() { Open(PurchaseSuccess); }
    void OpenPurchaseFail() { Open(PurchaseFail); }
    void OpenEndless() { Open(Endless); }
    void CloseGlimraFavor() { Close(GlimraFavor); }
    void CloseBronzeGlimraKit() { Close(BronzeGlimraKit); }
    void CloseSilverGlimraKit() { Close(SilverGlimraKit); }
    void CloseGoldGlimraKit() { Close(GoldGlimraKit); }
    void ClosePurchaseSuccess() { Close(PurchaseSuccess); }
    void ClosePurchaseFail() { Close(PurchaseFail); }
    void CloseEndless() { Close(Endless); }

    // Set in the scene file. Each of the menu's two looks may bring panels of its own; where it has none, these serve.
    Ref<CanvasGroup> canvasGroup;
    float fadeDuration = 0.3f;
    Ref<Object> glimraFavorPanel, bronzeGlimraKitPanel, silverGlimraKitPanel, goldGlimraKitPanel, purchaseSuccessPanel,
        purchaseFailPanel, endlessPanel;
    Ref<Object> oldPanelsParent, newPanelsParent;
    std::vector<OfferPopupPanelBinding> oldPanels, newPanels;
    bool deactivateAllPanelsInAwake = true;

protected:
    void OnWake() override;
    void OnDisable() override;

private:
    Object* SharedPanel(OfferPopupPanelId id) const;
    Object* PanelFor(OfferPopupPanelId id) const;
    void DeactivateKnownPanels();
    void ApplyVariantVisibility();
    void Fade(bool isIn);
};

// Base of the offers' panels: when one goes, nothing of it moves on. Overrides call these hooks too.
class OfferPanel : public Component {
public:
    Ref<CanvasGroup> rootCanvasGroup;  // else its own
    std::vector<Ref<Particles>> stopParticlesOnDisable;

protected:
    OfferPanel() = default;
    void OnWake() override;
    void OnDisable() override;
};
