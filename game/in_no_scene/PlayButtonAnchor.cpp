#include "game/in_no_scene/PlayButtonAnchor.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Camera.h"
#include "engine/scene/Need.h"
#include "engine/ui/RectTransform.h"

// In no scene: the ladder brings its first box to the Play button instead, on every display.
TYPE_TABLE(PlayButtonAnchor, Component, FIELD(cameraPosY), OPTIONAL_FIELD(mainCamera));

Routine PlayButtonAnchor::PlaceAtEndOfFrame() {
    co_await EndOfFrame();
    const Camera* camera = mainCamera ? mainCamera.Get() : Camera::Main();
    if (!camera) co_return;
    const float part = Clamp01((camera->fieldOfView - 55) / 10);
    Need<RectTransform>(this).SetAnchoredPosition({0, Lerp(cameraPosY.x, cameraPosY.y, part)});
}
