#include "game/end_of_level/EGPController.h"

PerRun<Ref<EGPController>> EGPController::Instance;

bool EGPController::IsAnyPopupOpen() { return false; }  // unbuilt
void EGPController::OnWake() {}  // unbuilt
