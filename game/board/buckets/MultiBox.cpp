#include "game/board/buckets/MultiBox.h"

void MultiBox::Initialize(Bucket*) {}  // unbuilt
