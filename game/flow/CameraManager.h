#pragma once
#include "engine/scene/Component.h"

// Marks the camera of a scene; it does nothing.
class CameraManager : public Component {};

// Marks what a camera is to look at.
class CamTarget : public Component {};
