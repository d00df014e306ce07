#include "game/end_of_level/EndPanel.h"

void EndPanel::ResetForNewLevel() {}  // unbuilt
void EndPanel::Success() {}  // unbuilt
void EndPanel::Fail(FailType) {}  // unbuilt
