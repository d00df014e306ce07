#include "game/board/buckets/Toggle.h"

void Toggle::Initialize(Bucket*) {}  // unbuilt
void Toggle::SetAsSwitchBucket() {}  // unbuilt
void Toggle::ToggleState() {}  // unbuilt
void Toggle::SetSwitchState(bool) {}  // unbuilt
void Toggle::Remove() {}  // unbuilt
void Toggle::SetStateTemp(bool) {}  // unbuilt
void Toggle::ResetStateTemp() {}  // unbuilt
