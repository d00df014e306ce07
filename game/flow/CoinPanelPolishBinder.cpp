#include "game/flow/CoinPanelPolishBinder.h"

void CoinPanelPolishBinder::QueueFlyCoinHudRange(int, int) {}  // unbuilt
