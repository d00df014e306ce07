// What events give, and how it is written and pictured.
#pragma once
#include "engine/fwd.h"

enum class BoosterTypes : int32_t;

// Boosters are named by their place in the booster bar.
enum class EventRewardKind : int32_t { Coins, EndlessLives, Booster1, Booster2, Booster3 };

// In this order events list what they give.
inline constexpr EventRewardKind EventRewardKinds[] = {EventRewardKind::Coins, EventRewardKind::EndlessLives,
    EventRewardKind::Booster1, EventRewardKind::Booster2, EventRewardKind::Booster3};

struct EventReward {
    int coins = 0, lifeMinutes = 0, booster1 = 0, booster2 = 0, booster3 = 0;

    int Of(EventRewardKind kind) const;
    int& Of(EventRewardKind kind);
    void Add(const EventReward& other, int times = 1);  // a table's amounts below 0 count as 0
    bool IsEmpty() const;  // it gives nothing
    bool operator==(const EventReward&) const = default;
};

// Of a row in an event's table.
template <class Row> EventReward RewardOf(const Row& row) {
    return {row.coins, row.lives, row.booster1, row.booster2, row.booster3};
}

// Each event writes amounts in its own way: {.coinPrefix = "+", .boosterPrefix = "+"} gives "+500", "+1" and "60m".
struct AmountStyle {
    std::string coinPrefix, lifePrefix, boosterPrefix = "x";
    std::string minuteUnit = "m";
    std::string hourUnit;                       // with one, 90 minutes are "1h 30m"
};

std::string AmountText(EventRewardKind kind, int amount, const AmountStyle& style = {});

struct EventRewardItem {
    const Sprite* sprite = nullptr;
    std::string description;
};
std::vector<EventRewardItem> RewardItemsOf(const EventReward& reward, const AmountStyle& style = {});  // coins first

const Sprite* EventRewardIcon(EventRewardKind kind);        // of this player's boosters, in this player's art
EventRewardKind BoosterRewardKind(int place);               // from 0
BoosterTypes BoosterOfReward(EventRewardKind kind);
