#include "game/flow/BoosterButton.h"

void BoosterButton::SetInteractable(bool) {}  // unbuilt
