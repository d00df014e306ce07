/*
 * Enters the outline in SceneDrawing while it is enabled, and takes it out afterwards.
 */
#include "engine/render/Outline.h"

#include "engine/base/TypeTable.h"
#include "engine/render/SceneDrawing.h"

TYPE_TABLE(Outline, Component, FIELD(color), FIELD(width));

void Outline::OnEnable() { SceneDrawing::Add(this); }
void Outline::OnDisable() { SceneDrawing::Remove(this); }
