#include "game/flow/hud/BoosterButton.h"

void BoosterButton::SetInteractable(bool) {}  // unbuilt
