#pragma once
#include "engine/scene/Component.h"

// The coin counter with its flying coins.
class CoinPanelPolishBinder : public Component {
public:
    static void QueueFlyCoinHudRange(int balanceBeforeReward, int balanceAfterReward);  // counted up when the coins fly
};
