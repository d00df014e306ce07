/*
 * Shows a ring and its backdrop at a point of the display; a point in the world is projected
 * through a camera first and then takes the same path.
 */
#include "game/flow/tutorial/FTUEFocus.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Camera.h"
#include "engine/ui/RectTransform.h"
#include <algorithm>

TYPE_TABLE(FTUEFocus, Component, FIELD(focusImage), FIELD(backgroundImage), METHOD(Unfocus));

void FTUEFocus::Focus(float screenX, float screenY, float scale) {
    backgroundImage->SetActive(true);
    focusImage->SetActive(true);
    // Zero would make the ring vanish and a negative scale would mirror it.
    scale = std::max(scale, 0.01f);
    focusImage->SetLocalScale({scale, scale, 1});
    RectTransform* ring = RectTransform::Of(focusImage);
    if (const RectTransform* parent = ring ? ring->ParentRect() : nullptr)
        ring->SetAnchoredPosition(parent->ToLocal({screenX, screenY}));
    else focusImage->SetPosition({screenX, screenY, 0});
}

void FTUEFocus::FocusWorld(Vector3 point, const Camera* camera) {
    if (!camera) camera = Camera::Main();
    if (!camera) return;
    const Vector3 onDisplay = camera->WorldToScreen(point);
    // A negative depth lies behind the camera, where the projection would still give a point, but
    // a false one.
    if (onDisplay.z < 0) Unfocus();
    else Focus(onDisplay.x, onDisplay.y, 1);
}

void FTUEFocus::Unfocus() {
    focusImage->SetLocalScale(1);
    focusImage->SetActive(false);
    backgroundImage->SetActive(false);
}
