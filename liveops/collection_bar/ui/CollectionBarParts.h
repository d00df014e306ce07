// Words and look-ups that the collection bar's screens share.
#pragma once
#include "engine/fwd.h"
#include "liveops/foundation/ui/EventReward.h"

namespace CollectionBar {

std::string BarText(std::string_view key);  // the key is its own fallback
AmountStyle BarAmounts();  // "500", "x1", "30m"
std::string TimerText(int seconds);
std::string HeaderTimerText(int seconds);  // with a clock before it
int SecondsLeft();  // in the run; 0 without one
bool IsOnMainMenu();

// The root itself or the first object below it with that name, in whatever case; inactive ones too.
Object* FindNamed(Object* root, std::string_view name);
void Switch(Object* part, bool isOn);  // a missing one is skipped

}
