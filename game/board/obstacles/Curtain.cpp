#include "game/board/obstacles/Curtain.h"

void Curtain::DecreaseCount() {}  // unbuilt
void Curtain::UpdateCountText(int) {}  // unbuilt
void Curtain::SetActive(bool) {}  // unbuilt
void Curtain::OnStart() {}  // unbuilt
