// Words and pictures that the tournament's screens share.
#pragma once
#include "engine/base/Callback.h"
#include "liveops/foundation/ui/EventReward.h"

namespace GlimraRush {

std::string RushText(std::string_view key);  // the key is its own fallback
std::string GetLocalizedRank(int rank);  // "1st", "12th"
AmountStyle RushAmounts();  // "+500", "+1", "30m"

// Shows the reward's kinds as the holder's children, each made from a template with "Icon" and "Text", and hides the
// children that are left over. Tells how many it shows.
int ShowRewardItems(Object* holder, const Template* form, const EventReward& reward, int most = 5);

void StartPulse(Object* thing, float toScale);  // for good; one that pulses already goes on
void StopPulse(Object* thing);

}
