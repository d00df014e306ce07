#include "engine/render/Ground.h"

#include "engine/base/TypeTable.h"
#include "engine/render/SceneDrawing.h"

TYPE_TABLE(Ground, Component, FIELD(nearColor), FIELD(farColor), FIELD(cells), FIELD(cellSize), FIELD(shadowArea));
TYPE_TABLE(GroundShadow, Component, FIELD(halfSize), FIELD(radius), FIELD(height), FIELD(strength), FIELD(lift),
    FIELD(staysOnGround));

void Ground::OnEnable() { SceneDrawing::Add(this); }
void Ground::OnDisable() { SceneDrawing::Remove(this); }
void GroundShadow::OnEnable() { SceneDrawing::Add(this); }
void GroundShadow::OnDisable() { SceneDrawing::Remove(this); }
