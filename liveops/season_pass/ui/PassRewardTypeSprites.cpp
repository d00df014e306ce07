/*
 * Picks the template that shows a tier's rewards, then fills the object made from it with pictures
 * and amounts. The look-ups take a lone reward by its type and several by their sorted list of
 * types, falling back from floating templates to plain ones and from the premium track to the free
 * one. The display half works on the finished object and reads the same reward list again, so both
 * halves must be given the same rewards. While the player has other boosters, their pictures
 * replace the ones in the template.
 */
#include "liveops/season_pass/ui/PassRewardTypeSprites.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Format.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "game/conveyor/boosters/BoosterIconsData.h"
#include "game/conveyor/boosters/ExtraSlotIconOverrideUtility.h"
#include "liveops/foundation/ui/EventReward.h"
#include <algorithm>

RECORD_TABLE(
    GlimraPass::PassRewardTypeTemplateEntry, FIELD(type), FIELD(templatePremium), FIELD(templateFloatingPremium));
RECORD_TABLE(GlimraPass::RewardCombinationEntry, FIELD(types), FIELD(templateFree), FIELD(templatePremium),
    FIELD(templateFloatingFree), FIELD(templateFloatingPremium));
RECORD_TABLE(GlimraPass::PassRewardTypeSprites, FIELD(entries), FIELD(combinationEntries), FIELD(tier1PremiumTemplate),
    FIELD(tier1PremiumFloatingTemplate), FIELD(otherCombinationTemplate));

namespace GlimraPass {

using enum PassRewardType;

static bool IsShown(PassRewardType type) { return type != None && type != Chest; }

// The order of the arguments is the order of preference; null when none of them is set.
static const Template* FirstOf(std::initializer_list<const Template*> templates) {
    const auto found = std::ranges::find_if(templates, [](const Template* each) { return each != nullptr; });
    return found == templates.end() ? nullptr : *found;
}

const Template* PassRewardTypeSprites::GetTemplate(PassRewardType type) const {
    for (const PassRewardTypeTemplateEntry& entry : entries)
        if (IsShown(type) && entry.type == type && entry.templatePremium) return entry.templatePremium;
    return nullptr;
}

const Template* PassRewardTypeSprites::GetFloatingTemplate(PassRewardType type) const {
    for (const PassRewardTypeTemplateEntry& entry : entries) {
        // The fallback to the plain template happens within one entry, before later entries of the
        // same type are tried.
        const Template* found = FirstOf({entry.templateFloatingPremium, entry.templatePremium});
        if (IsShown(type) && entry.type == type && found) return found;
    }
    return nullptr;
}

const Template* PassRewardTypeSprites::GetTier1PremiumFloatingTemplate() const {
    return FirstOf({tier1PremiumFloatingTemplate, tier1PremiumTemplate});
}

std::vector<PassRewardType> PassRewardTypeSprites::GetOrderedTypesFromRewards(const PassRewards& rewards) {
    std::vector<PassRewardType> types;
    for (const PassRewardEntry& reward : rewards)
        if (IsShown(reward.type)) types.push_back(reward.type);
    // SameTypeSet compares position by position, so both sides must be ascending: AddSlot and Coin
    // become Coin, AddSlot. Duplicates stay, and two coin rewards match a row that lists Coin
    // twice.
    std::ranges::sort(types);
    return types;
}

const Template* PassRewardTypeSprites::GetTemplateForRewards(const PassRewards& rewards, bool isPremium) const {
    // A lone reward ignores the track and doesn't fall back to otherCombinationTemplate.
    if (rewards.size() <= 1) return rewards.empty() ? nullptr : GetTemplate(rewards[0].type);
    const std::vector<PassRewardType> types = GetOrderedTypesFromRewards(rewards);
    for (const RewardCombinationEntry& row : combinationEntries) {
        // A row without a usable template is passed over even if its types match, so a later row
        // or the general template can still serve.
        const Template* found = FirstOf({isPremium ? row.templatePremium : nullptr, row.templateFree});
        if (found && SameTypeSet(row.types, types)) return found;
    }
    return otherCombinationTemplate;
}

const Template* PassRewardTypeSprites::GetFloatingTemplateForRewards(const PassRewards& rewards, bool isPremium) const {
    if (rewards.size() <= 1) return rewards.empty() ? nullptr : GetFloatingTemplate(rewards[0].type);
    const std::vector<PassRewardType> types = GetOrderedTypesFromRewards(rewards);
    for (const RewardCombinationEntry& row : combinationEntries) {
        const Template* found = isPremium
                                    ? FirstOf({row.templateFloatingPremium, row.templatePremium, row.templateFree})
                                    : FirstOf({row.templateFloatingFree, row.templateFree});
        if (found && SameTypeSet(row.types, types)) return found;
    }
    // The loop above has already tried the plain templates of matching rows, so for several
    // rewards this ends at otherCombinationTemplate.
    return GetTemplateForRewards(rewards, isPremium);
}

// ---- pictures

static const InitializeManager* HubWithOtherBoosters() {
    // Null stands for the classic boosters, and also for a hub or remote config that isn't there
    // yet.
    const InitializeManager* hub = InitializeManager::instance;
    return hub && hub->remoteBoosterConfig && hub->remoteBoosterConfig->IsConfigB() ? hub : nullptr;
}

const Sprite* PassRewardDisplay::OtherBoosterIcon(PassRewardType type) {
    // Coins and lives lie outside this range and keep the template's picture. The test must come
    // before EventKindOf, whose result is dereferenced.
    if (!HubWithOtherBoosters() || type < AddSlot || type > FillABox) return nullptr;
    return EventRewardIcon(*EventKindOf(type));
}

// The boosters of a combination stand side by side, unless there is one picture of them all.
static void ShowCombination(const Object* icons, const PassRewards& rewards) {
    // Follows the enum from the value 1 on, since the index plus one is cast to the type below:
    // "MoveBlockBox" at 2 is type 3.
    constexpr const char* names[] = {"Coin", "AddSlot", "MoveBlockBox", "FillABox", "EndlessLives"};
    const InitializeManager* hub = HubWithOtherBoosters();
    const Sprite* ofAll = hub && hub->boosterIcons ? hub->boosterIcons->GetPassComboIcon(rewards) : nullptr;
    bool isPictured = false;
    for (int i = 0; i < int(std::size(names)); i++) {
        Object* icon = icons->Find(names[i]);
        if (!icon) continue;
        const auto type = PassRewardType(i + 1);
        icon->SetActive(!isPictured && std::ranges::find(rewards, type, &PassRewardEntry::type) != rewards.end());
        if (const Sprite* other = ofAll ? ofAll : PassRewardDisplay::OtherBoosterIcon(type))
            Need<Image>(icon).sprite = other;
        // The first active icon carries the common picture and the later ones go dark. For AddSlot
        // and FillABox with such a picture, AddSlot shows it and FillABox is switched off.
        isPictured |= ofAll && icon->IsActiveSelf();
    }
}

void PassRewardDisplay::ShowIcons(Object* display, const PassRewards& rewards) {
    if (const Object* icons = display->Find("Icons")) ShowCombination(icons, rewards);
    else if (const Sprite* other = rewards.size() == 1 ? OtherBoosterIcon(rewards[0].type) : nullptr) {
        const Ref image = display->GetInChildren<Image>(true);
        image->sprite = other;
        RectTransform& rect = Need<RectTransform>(image);
        // Scales the size it finds, so a second call on the same object would leave 0.49 of the
        // first size.
        rect.SetSize(rect.Size() * 0.7f);
    }
    ExtraSlotIconOverrideUtility::TryReplaceImagesInHierarchy(display);
}

// ---- amounts

void PassRewardDisplay::ShowAmounts(Object* display, const PassRewards& rewards) {
    const std::vector<Label*> texts = display->GetAllInChildren<Label>(true);
    if (texts.empty() || rewards.empty()) return;
    // For 7 coins and 3 AddSlot the first text says "x3" and the second "7". With a single text
    // the coins go unwritten.
    texts[0]->SetText(
        rewards.size() == 1 ? FormatRewardText(rewards[0]) : Format("x{0}", GetMinAmountForDisplayRewards(rewards)));
    if (rewards.size() == 1 || texts.size() < 2 || GetCoinAmount(rewards) < 1) return;
    texts[1]->SetText(ThousandsApart(GetCoinAmount(rewards)));
    texts[1]->object->SetActive(true);
}

std::string PassRewardDisplay::FormatRewardText(const PassRewardEntry& reward) {
    if (reward.type == EndlessLives) return std::to_string(reward.amount) + Texts::Find("UIs", "m (Minute)", "m");
    if (reward.type == Coin) return ThousandsApart(reward.amount);
    return reward.amount < 1 ? "" : Format("x{0}", reward.amount);
}

int PassRewardDisplay::GetMinAmountForDisplayRewards(const PassRewards& rewards) {
    // Zero means that nothing was found yet. A list of coins alone ends at 1 and reads "x1".
    int least = 0;
    for (const PassRewardEntry& reward : rewards)
        if (reward.type != Coin && reward.amount > 0 && (least == 0 || reward.amount < least)) least = reward.amount;
    return std::max(least, 1);
}

int PassRewardDisplay::GetCoinAmount(const PassRewards& rewards) {
    // Added up in 64 bits, so that several large amounts are clamped at the end instead of
    // overflowing on the way.
    int64_t coins = 0;
    for (const PassRewardEntry& reward : rewards)
        if (reward.type == Coin) coins += reward.amount;
    return int(std::clamp<int64_t>(coins, 0, INT32_MAX));
}

}
