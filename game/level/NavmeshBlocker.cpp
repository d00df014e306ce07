#include "game/level/NavmeshBlocker.h"

void NavmeshBlocker::OnFrame() {}  // unbuilt
