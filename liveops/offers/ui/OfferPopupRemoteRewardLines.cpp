/*
 * Writes what a product pays into a list of rows and hides the rows for which it pays nothing.
 * RefreshFromRemote takes a snapshot from the store and, for each row, finds the amount, the icon
 * and the texts. It runs when called from outside and again on a change of language or a purchase
 * result while the component is enabled. The product id must be set beforehand.
 */
#include "liveops/offers/ui/OfferPopupRemoteRewardLines.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "game/flow/BusSystem.h"
#include "liveops/offers/OfferBoosterIconResolver.h"
#include "liveops/offers/OfferPopupLocalization.h"
#include "liveops/offers/OfferSurroundings.h"

RECORD_TABLE(OfferPopupRemoteRewardLines::RewardLine, FIELD(lineRoot), FIELD(kind), FIELD(amountDisplay),
    FIELD(primaryText), OPTIONAL_FIELD(multiplierText), FIELD(rewardIcon));
// In no scene under this name: it is a record, and the entries of "rewardLines" are such.
TYPE_TABLE(OfferPopupRemoteRewardLines::RewardLineBinding, OfferPopupRemoteRewardLines::RewardLine);
TYPE_TABLE(OfferPopupRemoteRewardLines, Component, FIELD(rewardLines));

namespace {
using Lines = OfferPopupRemoteRewardLines;
using Kind = Lines::RewardLineKind;
using Display = Lines::RewardAmountDisplay;

// NoAds counts as 1 or 0, and as 0 for a player who owns it already, which hides its row.
int AmountOf(Kind kind, const ProductReward& reward) {
    switch (kind) {
        case Kind::Coins: return reward.coinAmount;
        case Kind::ExtraSlot: return reward.extraSlotAmount;
        case Kind::MoveBlockedBucket: return reward.moveBlockedBucketAmount;
        case Kind::FillABucket: return reward.fillABucketAmount;
        case Kind::InfiniteLifeMinutes: return reward.lifeMinute;
        case Kind::NoAds: return reward.grantsNoAds && !Offers::OwnsNoAds();
    }
    return 0;
}

Object* RootOf(const Lines::RewardLine& line) {
    if (line.lineRoot) return line.lineRoot;
    const Label* text = line.primaryText ? line.primaryText : line.multiplierText;
    return text ? text->object : nullptr;
}

void ShowIcon(Lines::RewardLineBinding& line) {
    // Relies on the order of the enum: the three boosters stand together from ExtraSlot to
    // FillABucket.
    if (!line.rewardIcon || line.kind < Kind::ExtraSlot || line.kind > Kind::FillABucket) return;
    // The authored sprite is kept once, before the first replacement; later calls would otherwise
    // hand the resolver its own earlier result. Kind less one gives the slot, so ExtraSlot is 0
    // and FillABucket is 2.
    if (!std::exchange(line.authoredRewardIconCached, true)) line.authoredRewardIcon = line.rewardIcon->sprite;
    if (const Sprite* icon = OfferBoosterIconResolver::Resolve(int(line.kind) - 1, line.authoredRewardIcon))
        line.rewardIcon->sprite = icon;
}

// The two halves of a row's text; the second is empty but for "+2 x2".
std::pair<std::string, std::string> TextsOf(const Lines::RewardLine& line, int amount) {
    // Empty texts switch the labels off in Write; the row then speaks through its icon.
    if (line.kind == Kind::NoAds) return {};
    if (line.kind == Kind::InfiniteLifeMinutes)
        return {OfferPopupLocalization::FormatInfiniteLifeMinutes(amount, "min"), ""};
    Display display = line.amountDisplay;
    // With an amount of 2, Auto gives "2" for coins, "+2 x2" for an extra slot and "x2" for the
    // other boosters.
    if (display == Display::Auto)
        display = line.kind == Kind::Coins       ? Display::PlainNumber
                  : line.kind == Kind::ExtraSlot ? Display::PlusAndX
                                                 : Display::XOnly;
    // The space leads the second half so that both halves can be joined in a single label.
    if (display == Display::PlusAndX) return {Format("+{0}", amount), Format(" x{0}", amount)};
    return {display == Display::XOnly ? Format("x{0}", amount) : ThousandsApart(amount), ""};
}

void Write(Label* label, const std::string& text) {
    if (!label) return;
    label->SetText(text);
    label->object->SetActive(!text.empty());
    Offers::ApplyFont(label);
}

void ShowAmount(const Lines::RewardLine& line, int amount) {
    const auto [first, second] = TextsOf(line, amount);
    // A row with one label gets both halves in it; with no label at all, Write receives null and
    // does nothing.
    if (!line.primaryText || !line.multiplierText)
        return Write(line.primaryText ? line.primaryText : line.multiplierText, first + second);
    Write(line.primaryText, first);
    Write(line.multiplierText, second);
}
}

// A new language changes the minutes text and perhaps the font, and a purchase can change whether
// NoAds is owned.
void Lines::Listen(bool isOn) {
    Offers::Listen(isOn, *BusSystem::OnLocalizationChange, this, &Lines::OnLocalizationChange);
    if (IAPManager::Instance)
        Offers::Listen(isOn, IAPManager::Instance->OnPurchaseResult, this, &Lines::OnPurchaseResult);
}

void Lines::SetRewardLineBindings(std::vector<RewardLineBinding> bindings) {
    if (!bindings.empty()) rewardLines = std::move(bindings);
}

void Lines::RefreshFromRemote() {
    // Without an id the rows stay as they are, whereas an id without a snapshot makes every amount
    // 0 and hides them all.
    if (_purchaseProductId.empty()) return;
    const IAPManager* store = IAPManager::Instance;
    const std::optional<ProductReward> reward =
        store ? store->GetOfferVisualSnapshot(_purchaseProductId) : std::nullopt;
    for (RewardLineBinding& line : rewardLines) {
        const int amount = reward ? AmountOf(line.kind, *reward) : 0;
        ShowIcon(line);
        if (amount > 0) ShowAmount(line, amount);
        // Comes after ShowAmount, because the root may be the very label that Write has just
        // switched off for an empty text.
        Offers::SetActive(RootOf(line), amount > 0);
    }
}

std::vector<Lines::RewardLineBinding> OfferPopupRewardLineBindingMigrator::FromBuyAllColumnSerialized(
    const std::vector<Lines::RewardLine>& rows) {
    std::vector<Lines::RewardLineBinding> bindings;
    // Only the base part is copied; the icon cache starts empty and is filled on first use by
    // ShowIcon.
    for (const Lines::RewardLine& row : rows) bindings.push_back({row});
    return bindings;
}
