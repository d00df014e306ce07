#pragma once
#include "engine/scene/Component.h"

class LocalizedText;
class RVLayoutSetup;
enum class ContinueKind;

// The two buttons that pay for going on, coins and a video, and above them what they pay for. From the templates
// Losing/Payments and Losing/NamedPayments.
class PaymentRow : public Component {
public:
    void Show(ContinueKind kind, int price, int discount);  // hides itself where nothing can be had
    void UpdateButtonRVStatus();  // without videos the coins take the whole row
    std::string TitleOf(ContinueKind kind) const;  // key of the text

    std::string addSlotTitle = "Add Slot", fillABoxTitle = "Fill a Box";

    // Set in the template.
    Ref<RVLayoutSetup> rvLayoutSetup;
    Ref<Label> coinCostText, discountCoinText;  // what is charged; the price without the discount
    Ref<Object> buttonRV;
    Ref<LocalizedText> actionTitleText;  // these two may be missing
    Ref<Image> actionIcon;
};

// Fades a screen out while its own object is held, for a look at the board.
class BoardPeek : public Component {
public:
    Ref<CanvasGroup> canvasGroup;
    float peekFadeDuration = 0.25f;

protected:
    void OnPointerDown(const PointerEvent&) override { FadeTo(0); }
    void OnPointerUp(const PointerEvent&) override { FadeTo(1); }
    void OnPointerExit(const PointerEvent&) override { FadeTo(1); }
    void OnDisable() override;

private:
    void FadeTo(float alpha);
};
