#include "liveops/foundation/ui/EventReward.h"
#include "app/startup/ExtraSlotIconOverrideUtility.h"
#include "app/startup/InitializeManager.h"
#include "engine/scene/Assets.h"
#include "engine/ui/Label.h"
#include "engine/ui/Sprite.h"

int EventReward::Of(EventRewardKind kind) const {
    const int amounts[] = {coins, lifeMinutes, booster1, booster2, booster3};
    return amounts[int(kind)];
}

static std::string MinutesText(int minutes, const AmountStyle& style) {
    if (style.hourUnit.empty() || minutes < 60) return std::to_string(minutes) + style.minuteUnit;
    const std::string hours = std::to_string(minutes / 60) + style.hourUnit;
    return minutes % 60 ? hours + " " + MinutesText(minutes % 60, style) : hours;
}

std::string AmountText(EventRewardKind kind, int amount, const AmountStyle& style) {
    if (kind == EventRewardKind::EndlessLives) return style.lifePrefix + MinutesText(amount, style);
    return (kind == EventRewardKind::Coins ? style.coinPrefix : style.boosterPrefix) + ThousandsApart(amount);
}

std::vector<EventRewardItem> RewardItemsOf(const EventReward& reward, const AmountStyle& style) {
    using enum EventRewardKind;
    std::vector<EventRewardItem> items;
    for (EventRewardKind kind : {Coins, EndlessLives, Booster1, Booster2, Booster3})
        if (reward.Of(kind) > 0) items.push_back({EventRewardIcon(kind), AmountText(kind, reward.Of(kind), style)});
    return items;
}

EventRewardKind BoosterRewardKind(int place) { return EventRewardKind(int(EventRewardKind::Booster1) + place); }

static RemoteBoosterConfig* Boosters() {
    return InitializeManager::instance ? InitializeManager::instance->remoteBoosterConfig.get() : nullptr;
}

BoosterTypes BoosterOfReward(EventRewardKind kind) {
    const size_t place = size_t(kind) - size_t(EventRewardKind::Booster1);
    return Boosters() && place < Boosters()->Boosters().size() ? Boosters()->Boosters()[place] : BoosterTypes(place);
}

const Sprite* EventRewardIcon(EventRewardKind kind) {
    if (kind == EventRewardKind::Coins) return LoadAsset<Sprite>("coin");
    if (kind == EventRewardKind::EndlessLives) return LoadAsset<Sprite>("heart-endless");
    const BoosterTypes booster = BoosterOfReward(kind);
    const Sprite* icon = Boosters() ? Boosters()->GetBoosteerIcon(booster) : nullptr;
    if (booster == BoosterTypes::ExtraSlot) ExtraSlotIconOverrideUtility::TryReplaceSprite(icon);
    return icon;
}
