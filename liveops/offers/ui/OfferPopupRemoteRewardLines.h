#pragma once
#include "engine/scene/Component.h"

class Sprite;

// The rows of an offer that say what its product brings: what the purchase would pay now.
class OfferPopupRemoteRewardLines : public Component {
public:
    enum class RewardLineKind : int32_t {
        Coins,
        ExtraSlot,
        MoveBlockedBucket,
        FillABucket,
        InfiniteLifeMinutes,
        NoAds
    };
    enum class RewardAmountDisplay : int32_t { Auto, PlainNumber, PlusAndX, XOnly };
    // A row as the columns of Buy All keep it in their files.
    struct RewardLine {
        Ref<Object> lineRoot;                   // else the object of one of the texts
        RewardLineKind kind = RewardLineKind::Coins;
        RewardAmountDisplay amountDisplay = RewardAmountDisplay::Auto;
        Ref<Label> primaryText, multiplierText;
        Ref<Image> rewardIcon;
    };
    struct RewardLineBinding : RewardLine {
        const Sprite* authoredRewardIcon = nullptr;
        bool authoredRewardIconCached = false;
    };

    void SetPurchaseProductId(const std::string& productId) { _purchaseProductId = productId; }
    void SetRewardLineBindings(std::vector<RewardLineBinding> bindings);    // none change nothing
    void RefreshFromRemote();

    std::vector<RewardLineBinding> rewardLines;

protected:
    void OnEnable() override { Listen(true); }
    void OnDisable() override { Listen(false); }

private:
    void Listen(bool isOn);
    void OnLocalizationChange(std::string) { RefreshFromRemote(); }
    void OnPurchaseResult(bool) { RefreshFromRemote(); }

    std::string _purchaseProductId;
};

struct OfferPopupRewardLineBindingMigrator {
    using Lines = OfferPopupRemoteRewardLines;
    static std::vector<Lines::RewardLineBinding> FromBuyAllColumnSerialized(const std::vector<Lines::RewardLine>& rows);
};
