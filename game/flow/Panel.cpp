#include "game/flow/Panel.h"

void Panel::Active(bool) {}  // unbuilt
void Panel::ActiveSmooth(bool, float, Callback<void()>) {}  // unbuilt
CanvasGroup* Panel::group() const { return nullptr; }  // unbuilt
void Panel::OnDisable() {}  // unbuilt
void Panel::OnDestroy() {}  // unbuilt
