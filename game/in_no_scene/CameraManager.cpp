#include "game/in_no_scene/CameraManager.h"
#include "engine/base/TypeTable.h"

// In no scene: kept for screens that want it.
TYPE_TABLE(CameraManager, Component);
// In no scene: kept for screens that want it.
TYPE_TABLE(CamTarget, Component);
