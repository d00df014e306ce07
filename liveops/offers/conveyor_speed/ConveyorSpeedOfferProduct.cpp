#include "liveops/offers/conveyor_speed/ConveyorSpeedOfferProduct.h"
#include "engine/platform/Preferences.h"

bool ConveyorSpeedOfferProduct::IsPurchased() { return Preferences::GetInt(PlayerPrefsKey, 0) == 1; }
bool ConveyorSpeedOfferProduct::SpeedBoostOn() { return Preferences::GetInt("ConveyorSpeedUiBoostOn_v1", 0) == 1; }
