#include "liveops/foundation/ui/EventReward.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/AddCount.h"
#include "engine/scene/Assets.h"
#include "engine/ui/Label.h"
#include "engine/ui/Sprite.h"
#include "game/conveyor/boosters/ExtraSlotIconOverrideUtility.h"

static constexpr int EventReward::* AmountOfKind[] = {&EventReward::coins, &EventReward::lifeMinutes,
    &EventReward::booster1, &EventReward::booster2, &EventReward::booster3};

int EventReward::Of(EventRewardKind kind) const { return this->*AmountOfKind[int(kind)]; }
int& EventReward::Of(EventRewardKind kind) { return this->*AmountOfKind[int(kind)]; }

void EventReward::Add(const EventReward& other, int times) {
    for (EventRewardKind kind : EventRewardKinds)
        Of(kind) = AddCount(Of(kind), int64_t(times) * std::max(other.Of(kind), 0));
}

bool EventReward::IsEmpty() const {
    return std::ranges::none_of(EventRewardKinds, [this](EventRewardKind kind) { return Of(kind) > 0; });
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
    std::vector<EventRewardItem> items;
    for (EventRewardKind kind : EventRewardKinds)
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
