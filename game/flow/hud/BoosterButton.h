#pragma once
#include "engine/scene/Component.h"
#include "game/conveyor/boosters/BoosterTypes.h"

// A button of the booster bar, with the booster's count, its price or its lock.
class BoosterButton : public Component {
public:
    BoosterTypes boosterType{};
    void SetInteractable(bool isInteractable);  // a button that can't be pressed is pale
};
