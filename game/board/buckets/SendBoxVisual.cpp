#include "game/board/buckets/SendBoxVisual.h"

int SendBoxPalette::Index(int) { return 0; }  // unbuilt
Color SendBoxPalette::GetColor(int) { return {}; }  // unbuilt
Color SendBoxPalette::GetShadowColor(int) { return {}; }  // unbuilt
void SendBoxPalette::Apply(SpriteRenderer*, int) {}  // unbuilt
void SendBoxPalette::Apply(MeshRenderer*, int, int) {}  // unbuilt

void SendBoxVisual::Setup(PinDirection, float, int, int) {}  // unbuilt
void SendBoxVisual::Launch(Callback<void()>) {}  // unbuilt
void SendBoxVisual::OnDestroy() {}  // unbuilt
