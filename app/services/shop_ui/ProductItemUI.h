#pragma once
#include "engine/scene/Component.h"

// The card of one product: shows what it brings, from the purchase service's table, and can buy it. On the menu what
// was bought flies out of it.
class ProductItemUI : public Component {
public:
    void RefreshProductTexts();  // it goes when nothing would be bought
    void BuyProduct();
    void ApplyAddSlotIconOverride();
    static std::string ReturnMinuteLife(int minutes);  // "45m"; from 60 on whole hours, "1h"

    // Set in the scene file; any text or picture may be missing.
    std::string productID;
    Ref<Label> coinText, lifeText, extraText, moveText, fillText;
    Ref<Image> extraImg, moveImg, fillImg;  // of the boosters, by place in the bar
    bool useSpaceInCoin = false;
    bool sendsAllHome = false;  // not only boosters: the shop has flights of its own for coins and lives
    bool hidesWhatIsLacking = false;  // an empty text takes its parent, and so its picture, away

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    void OnLocalizationChanged(std::string) { RefreshProductTexts(); }
    void OnPurchaseStarted(const std::string& startedId);
    void OnPurchaseResult(const std::string& endedId, bool isBought);
    void Write(Label* label, const std::string& text) const;

    bool isAwaited = false;                     // its purchase, which began while it was seen
};
