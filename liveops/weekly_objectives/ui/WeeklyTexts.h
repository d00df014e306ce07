// The words of the weekly missions, from the table WeeklyMissions.
#pragma once
#include "engine/fwd.h"
#include "liveops/foundation/ui/EventReward.h"

namespace WeeklyObjectives {

std::string WeeklyText(std::string_view key, std::string_view fallback);
std::string WeeklyText(std::string_view key, std::string_view fallback, int number);  // a bad pattern: the fallback
void Write(Label* label, std::string_view text);  // in the font of the player's language

std::optional<EventRewardKind> BoosterOfMission(std::string_view type);  // the one that it asks to use, if any
std::string GetFormattedDescription(std::string_view type, int target);
std::string GetBoosterKey(BoosterTypes booster, int amount);
AmountStyle WeeklyAmountStyle();  // "50", "1H 30m", "x1"
std::string GetRewardAmountText(EventRewardKind kind, int amount);

// Fills one of the template Weekly/Reward; it is hidden when there is nothing to show.
void ShowReward(Object* slot, std::string_view rewardType, int amount);
void ShowTokens(Object* slot, int tokens);

}
