// What a tile's step brings, and where that stands.
#include "liveops/offers/endless/EndlessOfferTileView.h"
#include "engine/base/Text.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "liveops/offers/OfferBoosterIconResolver.h"
#include "liveops/offers/OfferSurroundings.h"
#include "liveops/offers/endless/EndlessOfferLocalization.h"

using Tile = EndlessOfferTileView;
using enum Tile::RewardIconKind;

// The list keeps the order of the enum, and that order decides which rewards get a column and
// which fall into the line of text.
std::vector<Tile::Reward> Tile::RewardsOf(const EndlessOfferReward& bundle) {
    std::vector<Reward> rewards{{Coins, bundle.coins}, {ExtraSlot, bundle.extraSlot},
        {MoveBlockedBucket, bundle.moveBlockedBucket}, {FillABucket, bundle.fillABucket},
        {InfiniteLives, bundle.infiniteLifeMinutes}};
    // Amounts below 1 go, so the size of the list alone chooses between the single look, the
    // columns and the line of text. Bundle amounts of 500, 0, 1, 0 and 30 leave coins, an extra
    // slot and infinite lives: three columns.
    std::erase_if(rewards, [](const Reward& reward) { return reward.amount < 1; });
    return rewards;
}

std::string Tile::FormatAmount(const Reward& reward) {
    if (reward.kind == InfiniteLives) return EndlessOfferLocalization::FormatInfiniteLifeMinutes(reward.amount);
    return reward.kind == Coins ? ThousandsApart(reward.amount) : "x" + std::to_string(reward.amount);
}

// The first binding of a kind wins, and a kind without one gives null, which makes Write hide the
// icon. Boosters stand right after Coins in the enum, so kind - 1 numbers them 0, 1 and 2 for the
// resolver; moving an enumerator would shift these numbers.
const Sprite* Tile::GetRewardSprite(RewardIconKind kind) const {
    for (const RewardIconBinding& binding : _rewardIconBindings)
        if (binding.kind == kind)
            return kind == Coins || kind == InfiniteLives
                       ? binding.sprite
                       : OfferBoosterIconResolver::Resolve(int(kind) - 1, binding.sprite);
    return nullptr;
}

// A column needs both an icon and an amount, so the shorter list counts, and three is the limit
// even if the template has more.
size_t Tile::SlotCount() const { return std::min({_multiRewardIcons.size(), _multiRewardAmounts.size(), size_t(3)}); }

// Null hides both parts, which is how unused slots are cleared when a tile is bound again. A
// reward whose sprite is missing still shows its amount, only without a picture.
void Tile::Write(const Reward* reward, Image* icon, Label* amount) const {
    icon->sprite = reward ? GetRewardSprite(reward->kind) : nullptr;
    icon->object->SetActive(icon->sprite != nullptr);
    amount->object->SetActive(reward != nullptr);
    if (!reward) return;
    amount->SetText(FormatAmount(*reward));
    amount->look.outline = _textOutlineColor;
    Offers::ApplyFont(amount);
}

// One reward fills the single parts, two or more fill the slots, and the look not in use is
// written with null. With no rewards everything ends up hidden.
void Tile::RenderReward() {
    const size_t count = _boundReward.size();
    Write(count == 1 ? &_boundReward[0] : nullptr, _singleRewardIcon, _singleRewardAmount);
    _multiRewardRoot->object->SetActive(count > 1);
    for (size_t slot = 0; slot < SlotCount(); slot++)
        Write(count > 1 && slot < count ? &_boundReward[slot] : nullptr, _multiRewardIcons[slot],
            _multiRewardAmounts[slot]);

    // Side by side and with their pictures: a bare "x2" wouldn't say of what.
    std::vector<std::string> overflow;
    // Five rewards with three slots leave indices 3 and 4 for the line of text.
    for (size_t i = SlotCount(); i < count; i++) {
        const Sprite* icon = GetRewardSprite(_boundReward[i].kind);
        overflow.push_back((icon ? "<sprite=" + icon->name + " 34>" : "") + FormatAmount(_boundReward[i]));
    }
    _overflowRewardDetails->object->SetActive(!overflow.empty());
    _overflowRewardDetails->SetText(Join(overflow, "<space=16>"));
    _overflowRewardDetails->look.outline = _textOutlineColor;
    Offers::ApplyFont(_overflowRewardDetails);
}

static void Put(RectTransform* rect, Vector2 position, Vector2 size) {
    rect->SetSize(size);
    rect->SetAnchoredPosition(position);
}

// How far an icon and its amount must move up to stand in the middle together.
static float Centering(float iconY, float iconHeight, float amountY, float amountHeight) {
    // Takes the lowest and the highest edge of the two and returns minus their middle. An icon at
    // 30 with height 115.2 and an amount at -68 with height 52 span -94 to 87.6, so both move up
    // by 3.2.
    return -(std::min(iconY - iconHeight / 2, amountY - amountHeight / 2) +
               std::max(iconY + iconHeight / 2, amountY + amountHeight / 2)) /
           2;
}

// Runs on each binding with a step, even if the single parts are hidden. Positions start from the
// content's local position, so they are in the space of the content's parent.
void Tile::LayOutSingleReward() {
    const bool isLife = _boundReward.size() == 1 && _boundReward[0].kind == InfiniteLives;
    // The picture for lives is a tenth smaller, 115.2 instead of 128, and the centering below
    // works with the reduced height.
    const Vector2 iconSize = _singleIconSize * (isLife ? 0.9f : 1);
    const Vector2 center =
        Vector2(_rewardContent->object->LocalPosition()) +
        Vector2(0, Centering(_singleIconCenterY, iconSize.y, _singleAmountCenterY, _singleAmountSize.y));
    Put(_singleRewardIcon->Rect(), center + Vector2(0, _singleIconCenterY), iconSize);
    Put(_singleRewardAmount->Rect(), center + Vector2(0, _singleAmountCenterY), _singleAmountSize);
}

namespace {
// Where a reward stands in its column, when there are several. Pixels, from the middle.
struct Column {
    Vector2 iconSize;
    float iconY;
    Vector2 amountSize;
    float amountY;
};
}

static Column InTheMiddle(const Tile& tile, Vector2 room) {
    const float iconY = tile._multiIconCenterY, amountY = tile._multiAmountCenterY;
    // An icon centred at iconY may reach no further than the room's edge, hence twice its distance
    // from the middle is taken off. In a room 160 high with iconY 28 it gets at most 104, and its
    // top is at 80.
    Vector2 icon = glm::min(tile._multiIconSize, Vector2(room.x, room.y - 2 * std::abs(iconY)));
    icon.y = std::min(icon.y, icon.x);
    const Vector2 amount(std::min(tile._multiAmountSize.x, room.x), tile._multiAmountSize.y);
    // The centring uses the icon's final height, so it must follow both limits above. A 120 high
    // icon at 28 and a 52 high amount at -64 move up by 1.
    const float up = Centering(iconY, icon.y, amountY, amount.y);
    return {icon, iconY + up, amount, amountY + up};
}

// Smaller and higher, so that a line of text fits below.
static Column AboveLine(const Tile& tile, Vector2 room) {
    constexpr float iconY = 45, amountY = -25, amountHeight = 36, gap = 8, widest = 120;
    // The first limit keeps the icon's top inside the room, the second keeps its bottom 8 above
    // the amount. The second is always 88; a room 160 high allows only 70.
    const float highest = std::min(room.y - 2 * iconY, 2 * (iconY - amountY - amountHeight / 2 - gap));
    const Vector2 icon = glm::min(tile._multiIconSize, Vector2(std::min(room.x, widest), highest));
    return {icon, iconY, {std::min(tile._multiAmountSize.x, room.x), amountHeight}, amountY};
}

void Tile::LayOutColumns() {
    constexpr float gap = 12;
    const Vector2 area = _rewardContent->Size();
    // Rewards beyond the slots don't add columns, they only switch the layout to the one with a
    // line below.
    const size_t columns = std::min(_boundReward.size(), SlotCount());
    const bool overflows = columns < _boundReward.size();
    // At least one column is assumed, so a tile without rewards doesn't divide by zero.
    const float width = area.x / float(std::max<size_t>(columns, 1));
    const Vector2 room(width - gap, area.y);
    const Column column = overflows ? AboveLine(*this, room) : InTheMiddle(*this, room);
    const float fontSize = overflows      ? _overflowAmountFontSize
                           : columns == 2 ? _twoRewardAmountFontSize
                                          : _threeRewardAmountFontSize;

    Put(_multiRewardRoot, Vector2(_rewardContent->object->LocalPosition()), area);
    for (size_t slot = 0; slot < columns; slot++) {
        // Spreads the columns evenly around the middle. With a width of 100, three stand at -100,
        // 0 and 100, two at -50 and 50. Icon and amount are then placed relative to their column.
        Put(_multiRewardIcons[slot]->Rect()->ParentRect(), {width * (float(slot) - float(columns - 1) / 2), 0},
            {width, area.y});
        Put(_multiRewardIcons[slot]->Rect(), {0, column.iconY}, column.iconSize);
        Put(_multiRewardAmounts[slot]->Rect(), {0, column.amountY}, column.amountSize);
        _multiRewardAmounts[slot]->SetSize(fontSize);
    }
    // The line covers -96 to -60, below the amounts of AboveLine, which end at -43.
    Put(_overflowRewardDetails->Rect(), {0, -78}, {area.x, 36});
}
