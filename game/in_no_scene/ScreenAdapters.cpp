#include "game/in_no_scene/ScreenAdapters.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Display.h"
#include "engine/ui/RectTransform.h"

// In no scene: kept for screens that want it.
TYPE_TABLE(SafeAreaHandler, Component, FIELD(applyToChildren), OPTIONAL_FIELD(specificChildren));
// In no scene: kept for screens that want it.
TYPE_TABLE(UIScreenAdapter, Component, FIELD(tabletAspectThreshold), FIELD(tabletScale), FIELD(phoneScale));

// Left, bottom, right and top, as fractions of the display.
static Vector4 SafeArea() {
    const Display::Insets unsafe = Display::Unsafe();
    const Vector2 size = Display::Size();
    return {Vector2(unsafe.left, unsafe.bottom) / size, 1.0f - Vector2(unsafe.right, unsafe.top) / size};
}

void SafeAreaHandler::OnFrame() {
    if (SafeArea() != lastSafeArea) RefreshSafeArea();
}

void SafeAreaHandler::RefreshSafeArea() {
    lastSafeArea = SafeArea();
    if (applyToChildren)
        for (const Object* child : object->Children()) ApplySafeAreaToChild(RectTransform::Of(child));
    else
        for (RectTransform* child : specificChildren) ApplySafeAreaToChild(child);
}

void SafeAreaHandler::ApplySafeAreaToChild(RectTransform* child) const {
    const Vector4 area = SafeArea();
    if (child) child->SetAnchors({area.x, area.y}, {area.z, area.w});
}

// Of the display: a canvas keeps its column on a tablet, too.
float UIScreenAdapter::Aspect() const {
    return Display::Size().y >= 1 ? Display::Size().x / Display::Size().y : 0.5625f;
}

void UIScreenAdapter::OnFrame() {
    if (Aspect() != lastAspect) Adapt();
}

void UIScreenAdapter::Adapt() {
    lastAspect = Aspect();
    const float scale = lastAspect > tabletAspectThreshold ? tabletScale : phoneScale;
    object->SetLocalScale({scale, scale, 1});
}
