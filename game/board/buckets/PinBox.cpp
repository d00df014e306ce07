#include "game/board/buckets/PinBox.h"

Vector2Int PinDirectionExtensions::ToGridDirection(PinDirection) { return {}; }  // unbuilt

void PinBox::Initialize(Bucket*) {}  // unbuilt
