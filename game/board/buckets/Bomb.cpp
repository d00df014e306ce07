#include "game/board/buckets/Bomb.h"

void Bomb::SetBombCount() {}  // unbuilt
void Bomb::DefuseBomb() {}  // unbuilt
void Bomb::DecreaseCount() {}  // unbuilt
