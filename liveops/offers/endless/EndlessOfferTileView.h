#pragma once
#include "engine/scene/Component.h"
#include "liveops/offers/endless/EndlessOfferDefinition.h"
#include <optional>

class EndlessOfferTileFeedback;
class EndlessOfferUnlockGraphic;
class Sequence;

// One of the six tiles of the endless offer: the rewards of a step, its price, its lock. It decides nothing, and keeps
// no tween: all its moves go into the panel's time line.
class EndlessOfferTileView : public Component {
public:
    enum class RewardIconKind : int32_t { Coins, ExtraSlot, MoveBlockedBucket, FillABucket, InfiniteLives };
    struct RewardIconBinding {
        RewardIconKind kind = RewardIconKind::Coins;
        const Sprite* sprite = nullptr;
    };
    struct Standing {
        bool isClaimed = false, isCurrent = false, isPurchasePending = false;
        std::string price;                      // of a paid step; without one it can't be bought
    };

    RectTransform* Rect() const;
    // Without a step the tile goes.
    void Bind(int stepIndex, const EndlessOfferStep* step, const Standing& standing, Callback<void(int)> onSelected);
    void RefreshLocalization();
    void BlockActionInput();
    void ShowClaimed();

    void AppendRewardFly(Sequence& timeline, float duration);
    void SendRewardHome() const;  // beside it
    void InsertUnlockOpen(Sequence& timeline, float start, float duration);
    void InsertCurrentActivation(Sequence& timeline, float start, float duration);
    void PunchCurrentFrame(Sequence& timeline);
    void ResetAnimationVisuals();

    // Set in the template, all of them. One reward stands alone, up to three side by side, the rest in a line of text.
    Ref<RectTransform> _rewardContent;
    Ref<Image> _singleRewardIcon;
    Ref<Label> _singleRewardAmount;
    Vector2 _singleIconSize{128, 128}, _singleAmountSize{240, 52};
    float _singleIconCenterY = 30, _singleAmountCenterY = -68;
    Ref<RectTransform> _multiRewardRoot;
    std::vector<Ref<Image>> _multiRewardIcons;
    std::vector<Ref<Label>> _multiRewardAmounts;
    Ref<Label> _overflowRewardDetails;
    Vector2 _multiIconSize{120, 120}, _multiAmountSize{140, 52};
    float _multiIconCenterY = 28, _multiAmountCenterY = -64;
    float _twoRewardAmountFontSize = 64, _threeRewardAmountFontSize = 48, _overflowAmountFontSize = 72;
    Color _textOutlineColor = Color::Hex(0x3C4E1A);
    std::vector<RewardIconBinding> _rewardIconBindings;
    Ref<Button> _actionButton;
    Ref<EndlessOfferTileFeedback> _feedback;
    Ref<Label> _priceLabel;
    Ref<Object> _lockState;
    Ref<Image> _closedLockImage;
    Ref<EndlessOfferUnlockGraphic> _unlockGraphic;
    Ref<RectTransform> _rewardFlyRoot;
    Ref<CanvasGroup> _rewardFlyGroup;
    std::vector<Ref<Image>> _rewardFlyIcons;
    std::vector<Ref<Label>> _rewardFlyAmounts;
    Ref<Label> _rewardFlyOverflow;
    Ref<Image> _frameImage, _activeFrameOverlay;
    const Sprite *_activeFrameSprite = nullptr, *_defaultInactiveFrameSprite = nullptr;

protected:
    void OnWake() override;

private:
    struct Reward {
        RewardIconKind kind;
        int amount;
    };
    void HandleClick();
    void ResetUnlockVisuals();
    void ConfigureRewardFly();
    void CopyToFly(const Image* from, Image* to) const;
    void CopyToFly(const Label* from, Label* to) const;
    void CopyRectToFlyRoot(const RectTransform* source, RectTransform* target) const;

    // EndlessOfferTileView.Rewards.cpp
    static std::vector<Reward> RewardsOf(const EndlessOfferReward& bundle);
    static std::string FormatAmount(const Reward& reward);
    const Sprite* GetRewardSprite(RewardIconKind kind) const;
    size_t SlotCount() const;
    void RenderReward();
    void Write(const Reward* reward, Image* icon, Label* amount) const;
    void LayOutSingleReward();
    void LayOutColumns();

    Callback<void(int)> _onSelected;
    int _stepIndex = -1;
    std::vector<Reward> _boundReward;
    bool _boundIsPaid = false;
    std::string _boundPrice;
};
