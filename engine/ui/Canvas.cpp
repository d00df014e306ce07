/*
 * Keeps the list of enabled canvases, fits root canvases to the display and sorts those that draw
 * by themselves. OnWake makes sure of a RectTransform and has FitDisplay place it if the canvas is
 * a root. Scale links interface pixels with display pixels throughout.
 */
#include "engine/ui/Canvas.h"

#include "engine/base/PerRun.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Display.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Mask.h"
#include "engine/ui/RectTransform.h"

#include <algorithm>

TYPE_TABLE(Canvas, Component, FIELD(order), FIELD(ownsOrder), FIELD(fillsDisplay));
TYPE_TABLE(CanvasGroup, Component, FIELD(alpha), FIELD(interactable), FIELD(blocksTouches), FIELD(ignoresParents),
    FIELD(fadesAsOne));
TYPE_TABLE(Mask, Component, FIELD(radius));

static constinit PerRun<std::vector<Canvas*>> canvases;

const std::vector<Canvas*>& Canvas::All() { return canvases; }
void Canvas::OnEnable() { canvases->push_back(this); }
void Canvas::OnDisable() { std::erase(*canvases, this); }

// The smaller ratio counts, so that 1080 x 1920 fits in whole: 1440 x 1920 gives min(1.33, 1) = 1.
float Canvas::Scale() { return std::min(Display::Size().x / Width, Display::Size().y / Height); }

Canvas* Canvas::Of(const Object* object) { return object->GetInParents<Canvas>(true); }
// The search starts at the parent, as from the object itself it would find this canvas.
bool Canvas::IsRoot() const { return !object->Parent() || !object->Parent()->GetInParents<Canvas>(true); }

void Canvas::OnWake() {
    RectTransform* rect = RectTransform::Of(object);
    if (!rect) rect = object->AddComponent<RectTransform>();
    if (IsRoot()) FitDisplay(*rect);
}

// Null also when the canvas on the object is disabled, since only enabled ones are in the list.
const Canvas* Canvas::RootOn(const Object* object) {
    for (const Canvas* canvas : *canvases)
        if (canvas->object == object) return canvas->IsRoot() ? canvas : nullptr;
    return nullptr;
}

void Canvas::FitDisplay(RectTransform& rect) const {
    const float scale = Scale();
    const Vector2 display = Display::Size();
    Vector4 area{0, 0, display};
    if (!fillsDisplay) {
        const Display::Insets unsafe = Display::Unsafe();
        // On 1440 x 1920 the scale is 1 and 180 pixels stay free on either side. An inset of 200
        // on the left would move only that edge further in.
        const float beside = (display.x - Width * scale) / 2;
        area = {std::max(beside, unsafe.left), unsafe.bottom, display.x - std::max(beside, unsafe.right),
            display.y - unsafe.top};
    }
    const Vector2 low(area), high(area.z, area.w), middle = (low + high) * 0.5f;
    rect.isPlaced = true;
    rect.anchorMin = rect.anchorMax = rect.pivot = Vector2(0.5f);
    rect.size = rect.sizeDelta = (high - low) / scale;
    rect.lastLocal = rect.anchoredPosition = middle;
    if (Vector2(object->Position()) != middle) object->SetPosition({middle, 0});
    if (object->LocalScale() != Vector3(scale)) object->SetLocalScale(scale);
}

// Siblings are compared where the two paths part.
static bool IsBefore(const Canvas* a, const Canvas* b) {
    if (a->order != b->order) return a->order < b->order;
    // Both paths run from the canvas up to the top, so shared ancestors stand at the back and are
    // taken off there.
    std::vector<const Object*> pathA, pathB;
    for (const Object* at = a->object; at; at = at->Parent()) pathA.push_back(at);
    for (const Object* at = b->object; at; at = at->Parent()) pathB.push_back(at);
    while (!pathA.empty() && !pathB.empty() && pathA.back() == pathB.back()) {
        pathA.pop_back();
        pathB.pop_back();
    }
    // A path that is used up belongs to a canvas above the other one in the tree, and that one
    // comes first, thus lies lower.
    if (pathA.empty() || pathB.empty()) return pathA.size() < pathB.size();
    return pathA.back()->SiblingIndex() < pathB.back()->SiblingIndex();
}

std::vector<Canvas*> Canvas::InOrder() {
    std::vector<Canvas*> sorted;
    for (Canvas* canvas : *canvases)
        if (canvas->ownsOrder || canvas->IsRoot()) sorted.push_back(canvas);
    std::stable_sort(sorted.begin(), sorted.end(), IsBefore);
    return sorted;
}
