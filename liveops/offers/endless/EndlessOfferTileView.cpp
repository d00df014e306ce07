/*
 * Shows one step of the endless offer on a tile and adds the tile's moves to a time line that the
 * caller owns. Bind stores the step and derives lock, button, frame, texts and layout from it;
 * clicks and animations later work from that stored state, so Bind must come first. The animation
 * methods set part of the starting look at once and leave the rest to tweens and callbacks in the
 * time line. Those capture the tile, so it must live as long as they can run. Bind and
 * ResetAnimationVisuals bring the lock graphic and the frame's scale back to rest.
 */
#include "liveops/offers/endless/EndlessOfferTileView.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Sprite.h"
#include "engine/ui/UiMoves.h"
#include "liveops/foundation/ui/RewardFlight.h"
#include "liveops/offers/OfferSurroundings.h"
#include "liveops/offers/endless/EndlessOfferBelt.h"
#include "liveops/offers/endless/EndlessOfferLocalization.h"
#include "liveops/offers/endless/EndlessOfferTileFeedback.h"
#include "liveops/offers/endless/EndlessOfferUnlockGraphic.h"

RECORD_TABLE(EndlessOfferTileView::RewardIconBinding, FIELD(kind), FIELD(sprite));
TYPE_TABLE(EndlessOfferTileView, Component, FIELD(_rewardContent), FIELD(_singleRewardIcon), FIELD(_singleRewardAmount),
    FIELD(_singleIconSize), FIELD(_singleIconCenterY), FIELD(_singleAmountSize), FIELD(_singleAmountCenterY),
    FIELD(_multiRewardRoot), FIELD(_multiRewardIcons), FIELD(_multiRewardAmounts), FIELD(_overflowRewardDetails),
    FIELD(_multiIconSize), FIELD(_multiIconCenterY), FIELD(_multiAmountSize), FIELD(_multiAmountCenterY),
    FIELD(_twoRewardAmountFontSize), FIELD(_threeRewardAmountFontSize), FIELD(_overflowAmountFontSize),
    FIELD(_textOutlineColor), FIELD(_actionButton), FIELD(_feedback), FIELD(_priceLabel), FIELD(_lockState),
    FIELD(_rewardIconBindings), FIELD(_rewardFlyRoot), FIELD(_rewardFlyGroup), FIELD(_rewardFlyIcons),
    FIELD(_rewardFlyAmounts), FIELD(_rewardFlyOverflow), FIELD(_frameImage), FIELD(_activeFrameSprite),
    FIELD(_defaultInactiveFrameSprite), FIELD(_unlockGraphic), FIELD(_activeFrameOverlay), FIELD(_closedLockImage));

using Tile = EndlessOfferTileView;
// The flying copy is measured at 50, starts its flight at 113 and ends at 191, so it visibly rises
// by 78.
static constexpr float FlyRestY = 50, FlyStartY = 113, FlyEndY = 191;

RectTransform* Tile::Rect() const { return RectTransform::Of(object); }

// The handler is added once; Bind only swaps the callback that it calls, so binding again doesn't
// pile up handlers.
void Tile::OnWake() { _actionButton->onClick.Add(this, &Tile::HandleClick); }

void Tile::HandleClick() {
    // The flag is asked again here, so a click that arrives after BlockActionInput neither plays
    // the press nor selects the step.
    if (!_actionButton->interactable) return;
    _feedback->PlayPress();
    if (const Callback<void(int)> select = _onSelected) select(_stepIndex);     // a copy: it may bind this tile anew
}

void Tile::Bind(int stepIndex, const EndlessOfferStep* step, const Standing& standing, Callback<void(int)> onSelected) {
    // Comes before the check for a step, so a tile that is reused in the middle of an unlock drops
    // its opened lock and overlay either way.
    ResetUnlockVisuals();
    _stepIndex = stepIndex;
    _onSelected = std::move(onSelected);
    // Without a step the list is emptied too, so a later AppendRewardFly or SendRewardHome finds
    // nothing to send.
    _boundReward = step ? RewardsOf(step->reward) : std::vector<Reward>();
    object->SetActive(step != nullptr);
    if (!step) return;

    _boundIsPaid = step->IsPaid();
    _boundPrice = standing.price;
    // Only a step still to come is locked: a claimed one and the current one both show without the
    // lock.
    _lockState->SetActive(!standing.isCurrent && !standing.isClaimed);
    // A paid step also needs its price: with an empty one the button stays off until a later Bind
    // brings it. A free step needs only to be current, unclaimed and without a pending purchase.
    _actionButton->interactable = standing.isCurrent && !standing.isClaimed && !standing.isPurchasePending &&
                                  (!_boundIsPaid || !_boundPrice.empty());
    _feedback->SetAvailable(_actionButton->interactable);
    _frameImage->sprite = standing.isCurrent ? _activeFrameSprite : _defaultInactiveFrameSprite;
    // Reads the bound price, payment kind and rewards, so it must follow their assignment above.
    RefreshLocalization();
    LayOutSingleReward();
    LayOutColumns();
}

// Works from the bound values alone, so texts can be redone after a change of language without a
// new Bind. The rewards are written again because the duration of infinite lives is worded text as
// well.
void Tile::RefreshLocalization() {
    _priceLabel->SetText(_boundIsPaid ? _boundPrice : EndlessOfferLocalization::Get(EndlessOfferLocalization::FreeKey));
    Offers::ApplyFont(_priceLabel);
    RenderReward();
}

// Stops taps but doesn't tell the feedback; ShowClaimed does both.
void Tile::BlockActionInput() { _actionButton->interactable = false; }

void Tile::ShowClaimed() {
    BlockActionInput();
    _feedback->SetAvailable(false);
    _lockState->SetActive(false);
}

// ---- the reward rises from the taken tile

void Tile::AppendRewardFly(Sequence& timeline, float duration) {
    // Nothing to show or no time to show it in: the time line stays untouched and the reward
    // effect isn't played.
    if (_boundReward.empty() || duration <= 0) return;
    _feedback->PlayReward();
    Object* fly = _rewardFlyRoot->object;
    fly->SetActive(true);
    fly->SetLocalScale(1);
    // The copies are measured in the space of this root, so it must stand at its rest place with
    // scale 1 while ConfigureRewardFly runs. Measuring after the move to the start or after the
    // scaling would put the copies off their originals.
    _rewardFlyRoot->SetAnchoredPosition({0, FlyRestY});
    _rewardFlyGroup->alpha = 1;
    ConfigureRewardFly();
    _rewardFlyRoot->SetAnchoredPosition({0, FlyStartY});
    fly->SetLocalScale(1.2f);
    _frameImage->sprite = _activeFrameSprite;
    _frameImage->object->SetLocalScale(1.08f);
    // All four moves start together at 0. The two scalings are capped by the flight's duration, so
    // with 0.1 seconds they take 0.1 instead of 0.15 and 0.25. The root ends transparent but still
    // active, until ResetAnimationVisuals switches it off.
    timeline.Insert(0, UiMoves::AnchoredMove(_rewardFlyRoot, {0, FlyEndY}, duration).SetEase(Ease::OutCubic))
        .Insert(0, Tweens::Scale(fly, 1, std::min(duration, 0.15f)).SetEase(Ease::OutSine))
        .Insert(0, UiMoves::Fade(_rewardFlyGroup, 0, duration).SetEase(Ease::InQuad))
        .Insert(0, Tweens::Scale(_frameImage->object, 1, std::min(duration, 0.25f)).SetEase(Ease::OutSine));
}

// It was paid just before.
void Tile::SendRewardHome() const {
    constexpr float belowHead = 400;
    for (const auto& [kind, amount] : _boundReward) {
        // Coins and lives have their own kinds; the rest are boosters, numbered from 0 by kind - 1
        // as in GetRewardSprite.
        const EventRewardKind flying = kind == RewardIconKind::Coins           ? EventRewardKind::Coins
                                       : kind == RewardIconKind::InfiniteLives ? EventRewardKind::EndlessLives
                                                                               : BoosterRewardKind(int(kind) - 1);
        RewardFlight::Fly(flying, amount, _rewardFlyRoot->object, belowHead);
        if (flying == EventRewardKind::Coins) PaidCoins(amount).CountAsTheyLand();
    }
}

// A copy of what the tile shows.
void Tile::ConfigureRewardFly() {
    for (size_t slot = 0; slot < std::min(_rewardFlyIcons.size(), _rewardFlyAmounts.size()); slot++) {
        // A single reward is copied from the single parts, because the columns are hidden then. It
        // would also count as used, so isSingle has to be asked first below.
        const bool isSingle = slot == 0 && _boundReward.size() == 1,
                   isUsed = slot < std::min(_boundReward.size(), SlotCount());
        CopyToFly(isSingle ? _singleRewardIcon.Get()
                  : isUsed ? _multiRewardIcons[slot].Get()
                           : nullptr,
            _rewardFlyIcons[slot].Get());
        CopyToFly(isSingle ? _singleRewardAmount.Get()
                  : isUsed ? _multiRewardAmounts[slot].Get()
                           : nullptr,
            _rewardFlyAmounts[slot].Get());
    }
    CopyToFly(_boundReward.size() > SlotCount() ? _overflowRewardDetails.Get() : nullptr, _rewardFlyOverflow.Get());
}

void Tile::CopyToFly(const Image* from, Image* to) const {
    // A source without a sprite hides its copy, just as Write hides the original; a null source
    // does the same and copies nothing.
    to->object->SetActive(from && from->sprite);
    if (!from) return;
    to->sprite = from->sprite;
    to->color = from->color;
    CopyRectToFlyRoot(from->Rect(), to->Rect());
}

void Tile::CopyToFly(const Label* from, Label* to) const {
    to->object->SetActive(from != nullptr);
    if (!from) return;
    to->text = from->text;
    to->look = from->look;
    to->font = from->font;
    CopyRectToFlyRoot(from->Rect(), to->Rect());
}

void Tile::CopyRectToFlyRoot(const RectTransform* source, RectTransform* target) const {
    // The bounds hold the lower corner in x and y and the upper one in z and w. From (-64, -20,
    // 64, 100) the copy gets the size 128 by 120 and its middle at (0, 40).
    const Vector4 bounds = BoundsIn(_rewardFlyRoot->object, source);
    target->SetSize({bounds.z - bounds.x, bounds.w - bounds.y});
    target->SetAnchoredPosition(Vector2(bounds.x + bounds.z, bounds.y + bounds.w) / 2.0f);
}

// ---- the next tile's turn

void Tile::InsertUnlockOpen(Sequence& timeline, float start, float duration) {
    // A tile whose lock is already gone has nothing to open.
    if (duration <= 0 || !_lockState->IsActiveSelf()) return;
    _unlockGraphic->ResetVisuals();
    _unlockGraphic->object->SetActive(false);
    // The swap waits for the start time, so the ordinary closed lock stays in view until the drawn
    // one replaces it.
    timeline.InsertCallback(start, [this] {
        _closedLockImage->SetEnabled(false);
        _unlockGraphic->object->SetActive(true);
    });
    timeline.Insert(start, Tweens::Value(0, 1, duration, [this](float open) {
        _unlockGraphic->SetOpenProgress(open);
    }).SetEase(Ease::OutCubic));
}

void Tile::InsertCurrentActivation(Sequence& timeline, float start, float duration) {
    if (duration <= 0) return;
    // The break is drawn by the graphic that InsertUnlockOpen switches on, so that one must be in
    // the time line earlier for the fragments to be seen.
    if (_lockState->IsActiveSelf()) {
        // Linear, because the graphic already bends the fragments' path as the progress grows.
        timeline.Insert(start, Tweens::Value(0, 1, duration, [this](float broken) {
            _unlockGraphic->SetBreakProgress(broken);
        }).SetEase(Ease::Linear));
        timeline.InsertCallback(start + duration, [this] {
            _lockState->SetActive(false);
            _unlockGraphic->object->SetActive(false);
        });
    }
    // Made transparent before it is switched on, so the active frame doesn't flash up ahead of its
    // fade.
    _activeFrameOverlay->SetAlpha(0);
    _activeFrameOverlay->object->SetActive(true);
    _frameImage->object->SetLocalScale(1);
    // These times are fixed, whatever the duration: the fade takes 0.22 seconds, the bounce 0.1
    // and then 0.14.
    timeline.Insert(start, UiMoves::Fade(_activeFrameOverlay, 1, 0.22f).SetEase(Ease::OutSine))
        .Insert(start, Tweens::Scale(_frameImage->object, 1.06f, 0.1f).SetEase(Ease::OutBack))
        .Insert(start + 0.1f, Tweens::Scale(_frameImage->object, 1, 0.14f).SetEase(Ease::OutSine));
}

void Tile::PunchCurrentFrame(Sequence& timeline) {
    _frameImage->sprite = _activeFrameSprite;
    _frameImage->object->SetLocalScale(1);
    timeline.Join(Tweens::Scale(_frameImage->object, 1.08f, 0.12f).SetEase(Ease::OutBack))
        .Append(Tweens::Scale(_frameImage->object, 1, 0.16f).SetEase(Ease::OutSine));
    // The lock goes at once, not when the time line gets there.
    _lockState->SetActive(false);
}

// ---- back to rest

void Tile::ResetUnlockVisuals() {
    // Undoes what the unlock and activation moves change, whether they finished or were cut short.
    // The frame's sprite and the lock state stay as they are; Bind sets those.
    _closedLockImage->SetEnabled(true);
    _unlockGraphic->ResetVisuals();
    _unlockGraphic->object->SetActive(false);
    _activeFrameOverlay->object->SetActive(false);
    _frameImage->object->SetLocalScale(1);
}

void Tile::ResetAnimationVisuals() {
    ResetUnlockVisuals();
    _feedback->ResetVisuals();
    _rewardFlyRoot->object->SetActive(false);
}
