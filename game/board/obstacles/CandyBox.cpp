#include "game/board/obstacles/CandyBox.h"

void CandyBox::Initialize(LevelBase*, const CandyBoxData&, Grid*) {}  // unbuilt
