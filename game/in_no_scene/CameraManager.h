#pragma once
#include "engine/scene/Component.h"

// In no scene: the camera is engine/render/Camera.h, and game/level/LevelBase.Framing.cpp aims it at the board.
// Marks the camera of a scene; it does nothing.
class CameraManager : public Component {};

// Marks what a camera is to look at.
class CamTarget : public Component {};
