#include "game/level/BucketClickHandler.h"

void BucketClickHandler::OnPointerDown(const PointerEvent&) {}  // unbuilt
