#include "engine/ui/WorldText.h"

#include "engine/base/TypeTable.h"
#include "engine/render/SceneDrawing.h"

TYPE_TABLE(WorldText, Component, FIELD(text), FIELD(size), FIELD(color), FIELD(outline), FIELD(outlineWidth), FIELD(isCovered), FIELD(order));

void WorldText::OnEnable() { SceneDrawing::Add(this); }
void WorldText::OnDisable() { SceneDrawing::Remove(this); }
