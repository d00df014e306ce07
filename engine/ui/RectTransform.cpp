/*
 * Turns distances from a parent's edges into anchors, a position and a size, and keeps these in
 * step with the object's own local position. Place translates the distances; Settle then computes
 * size and position from the parent's size and writes the position to the object. Before it
 * writes, Follow compares the object with lastLocal and takes in what something else has moved.
 * LayOutAll walks down from each root canvas, parents before children, since a child's Settle
 * reads the size its parent has just got.
 */
#include "engine/ui/RectTransform.h"

#include "engine/base/TypeTable.h"
#include "engine/platform/Display.h"
#include "engine/scene/FrameSteps.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Graphic.h"
#include "engine/ui/Layouts.h"

#include <glm/common.hpp>

TYPE_TABLE(RectTransform, Component, FIELD(left), FIELD(right), FIELD(top), FIELD(bottom), FIELD(width), FIELD(height),
    FIELD(minWidth), FIELD(anchorMin), FIELD(anchorMax), FIELD(pivot), FIELD(bleed), FIELD(ignoresLayout),
    FIELD(share));

RectTransform* RectTransform::Of(const Object* object) {
    // The class is final, so comparing the exact type is enough and the cast needs no further
    // check.
    for (Component* component : object->Components())
        if (&typeid(*component) == &typeid(RectTransform)) return static_cast<RectTransform*>(component);
    return nullptr;
}

RectTransform* RectTransform::ParentRect() const {
    for (const Object* at = object->Parent(); at; at = at->Parent())
        if (RectTransform* rect = Of(at)) return rect;
    return nullptr;
}

namespace {
// Distances from the edges of one direction become anchors, a position and a size.
struct Span {
    float low, high, length;
};
}
// Low is left or bottom, high is right or top. In a parent of 1080, left 100 and right 20 stretch
// the anchors over 0 … 1 with a size of -120, so 960 remain, and a position of 40 for a pivot of
// 0.5. Left 36 with width 200 anchors at 0 and puts the pivot at 36 + 0.5 * 200 = 136.
static void PlaceAxis(const Span& span, float pivot, float& anchorMin, float& anchorMax, float& position, float& size,
    float& growsFrom, bool& fits) {
    constexpr float unset = RectTransform::Unset;
    const bool hasLow = span.low != unset, hasHigh = span.high != unset;
    fits = false;
    if (hasLow && hasHigh && span.length == unset) {
        anchorMin = 0;
        anchorMax = 1;
        size = -span.low - span.high;
        position = span.low * (1 - pivot) - span.high * pivot;
        growsFrom = pivot;
        return;
    }
    // Without a length the content decides later; until then the size keeps its former value.
    fits = span.length == unset;
    if (!fits) size = span.length;
    // All three given means centred between the two edges: left 100, right 20 and width 200 shift
    // the middle by 40.
    growsFrom = hasLow && hasHigh ? 0.5f : hasLow ? 0 : hasHigh ? 1 : 0.5f;
    anchorMin = anchorMax = growsFrom;
    position = (hasLow && hasHigh ? (span.low - span.high) / 2
                   : hasLow       ? span.low
                   : hasHigh      ? -span.high
                                  : 0) +
               (pivot - growsFrom) * size;
}

void RectTransform::Place() {
    // An axis without distances is placed only the first time, centred; a later Place leaves alone
    // what code has set there.
    const bool hasX = left != Unset || right != Unset || width != Unset,
               hasY = top != Unset || bottom != Unset || height != Unset;
    if (hasX || !isPlaced)
        PlaceAxis({left, right, width}, pivot.x, anchorMin.x, anchorMax.x, anchoredPosition.x, sizeDelta.x, growsFrom.x,
            fitsWidth);
    if (hasY || !isPlaced)
        PlaceAxis({bottom, top, height}, pivot.y, anchorMin.y, anchorMax.y, anchoredPosition.y, sizeDelta.y,
            growsFrom.y, fitsHeight);
    isPlaced = true;
    unstretched = Vector2(Unset);
    lastPut = Vector4(Unset);
    Settle();
}

void RectTransform::OnWake() {
    if (!isPlaced) {
        const Vector2 given(object->LocalPosition());       // what a file or code moved it by
        // Place settles the object, and Follow would count this offset as a movement. Noting it
        // here makes that difference 0, so it is added just once, below.
        lastLocal = given;
        const Vector2 anchors[] = {anchorMin, anchorMax};
        const bool hasAnchors = anchorMin != Vector2(0.5f) || anchorMax != Vector2(0.5f);
        Place();
        // Anchors given without any distances were overwritten by Place; they are put back, and a
        // size of 0 beyond them makes the rectangle fill them exactly.
        if (hasAnchors && left == Unset && right == Unset && width == Unset && top == Unset && bottom == Unset &&
            height == Unset) {
            anchorMin = anchors[0];
            anchorMax = anchors[1];
            fitsWidth = fitsHeight = false;
            sizeDelta = Vector2(0);
        }
        anchoredPosition += given;
    }
    Settle();
}

// If a tween moved the object from 100 to 130, the anchored position grows by 30. Noting the new
// place makes a second call add nothing, so even getters may call this.
void RectTransform::Follow() const {
    const Vector2 local(object->LocalPosition());
    anchoredPosition += local - lastLocal;
    lastLocal = local;
}

Vector2 RectTransform::AnchorPoint() const {
    return (glm::mix(anchorMin, anchorMax, pivot) - parentPivot) * parentSize;
}

// Edges that bleed run on to the display's, in the parent's own pixels.
static void Bleed(const std::string& edges, const Object* parent, Vector4& area) {
    // The area counts from the parent's pivot: with that at 540 on the display and a scale of 0.5,
    // the display's left edge lies at -1080. One scale serves both axes, and turning is not
    // considered.
    const float scale = parent ? parent->Scale().x : 1;
    if (scale == 0) return;                     // nothing of it is seen, and no size would reach an edge
    const Vector2 middle = parent ? Vector2(parent->Position()) : Vector2(0), display = Display::Size();
    const auto runs = [&](std::string_view edge) { return edges == "all" || edges.find(edge) != std::string::npos; };
    // Taking the smaller or larger value means that bleeding only ever enlarges the area.
    if (runs("left")) area.x = std::min(area.x, -middle.x / scale);
    if (runs("bottom")) area.y = std::min(area.y, -middle.y / scale);
    if (runs("right")) area.z = std::max(area.z, (display.x - middle.x) / scale);
    if (runs("top")) area.w = std::max(area.w, (display.y - middle.y) / scale);
}

void RectTransform::Settle() {
    if (const RectTransform* parent = ParentRect()) {
        parentSize = parent->size;
        parentPivot = parent->pivot;
    }
    Follow();
    size = (anchorMax - anchorMin) * parentSize + sizeDelta;
    // In a parent of 1080 with pivot 0.5, an anchor at 0 lies at -540. The position 136 from left
    // 36 and width 200 gives -404, so the left edge is at -504, which is 36 from the parent's.
    Vector2 local = AnchorPoint() + anchoredPosition;
    if (!bleed.empty()) {
        const Vector2 corner = local - pivot * size;
        Vector4 area{corner, corner + size};
        Bleed(bleed, object->Parent(), area);
        size = {area.z - area.x, area.w - area.y};
        // The area may have grown on one side only, so the pivot's place is worked out anew from
        // its corner.
        local = Vector2(area) + pivot * size;
    }
    if (local == lastLocal) return;
    lastLocal = local;
    object->SetLocalPosition({local, object->LocalPosition().z});
}

void RectTransform::FitContent() {
    if (!fitsWidth && !fitsHeight) return;
    // The width is passed on for graphics whose height depends on it; it is 0 while the content
    // decides the width as well.
    const float wide = fitsWidth ? 0 : (anchorMax.x - anchorMin.x) * parentSize.x + sizeDelta.x;
    Vector2 content{0};
    if (const LayoutGroup* group = Layout()) content = group->ContentSize();
    else
        for (const Ref<Graphic>& graphic : graphics)
            if (graphic) content = glm::max(content, graphic->ContentSize(wide));
    if (fitsWidth && content.x > 0) content.x = std::max(content.x, minWidth);
    Follow();
    for (int axis = 0; axis < 2; axis++) {
        if (!(axis ? fitsHeight : fitsWidth) || content[axis] <= 0 || content[axis] == OwnSize()[axis]) continue;
        // A layout has stretched this axis, so only the element's own size is noted and the
        // stretched one stays.
        if (unstretched[axis] != Unset) {
            unstretched[axis] = content[axis];
            continue;
        }
        // Keeps the point growsFrom in place: growing from the left edge with pivot 0.5, a change
        // from 100 to 160 moves the pivot by 30.
        anchoredPosition[axis] += (pivot[axis] - growsFrom[axis]) * (content[axis] - sizeDelta[axis]);
        sizeDelta[axis] = content[axis];
    }
}

void RectTransform::KnowComponents() const {
    const std::vector<Component*>& all = object->Components();
    // The list holds at least this component, so back() is valid; the search is repeated only when
    // the count or the last entry differs.
    if (knownComponents == all.size() && lastComponent == all.back()) return;
    knownComponents = all.size();
    lastComponent = all.back();
    layout = object->Get<LayoutGroup>();
    graphics.clear();
    for (Graphic* graphic : object->GetAll<Graphic>()) graphics.push_back(graphic);
}

LayoutGroup* RectTransform::Layout() const {
    KnowComponents();
    LayoutGroup* group = layout;
    return group && group->IsEnabled() ? group : nullptr;
}

void RectTransform::SetAnchors(Vector2 min, Vector2 max) {
    Follow();
    anchorMin = min;
    anchorMax = max;
    Settle();
}

void RectTransform::SetPivot(Vector2 newPivot) {
    Follow();
    const Vector2 change = newPivot - pivot;
    // The pivot moves within the rectangle, but so does its point between the anchors. From 0 to
    // 0.5 with a size of 1008 in a stretched parent of 1080 this adds 504 - 540 = -36; with equal
    // anchors it would be the full 504.
    anchoredPosition += change * size - (anchorMax - anchorMin) * change * parentSize;
    pivot = newPivot;
    Settle();
}

Vector2 RectTransform::AnchoredPosition() const {
    Follow();
    return anchoredPosition;
}

void RectTransform::SetAnchoredPosition(Vector2 position) {
    // Has to come before the assignment: otherwise Settle would add a movement not yet taken in to
    // the new position.
    Follow();
    anchoredPosition = position;
    Settle();
}

void RectTransform::SetSizeDelta(Vector2 newSize) {
    sizeDelta = newSize;
    // A size set by code ends both the stretching by a layout and the fitting to the content,
    // which would replace it at the next layout.
    unstretched = Vector2(Unset);
    lastPut = Vector4(Unset);
    fitsWidth = fitsHeight = false;
    Settle();
}

void RectTransform::SetSize(Vector2 newSize) { SetSizeDelta(newSize - (anchorMax - anchorMin) * parentSize); }

Vector4 RectTransform::LocalArea() const { return {-pivot * size, (Vector2(1) - pivot) * size}; }

void RectTransform::WorldCorners(Vector3 corners[4]) const {
    const Vector4 area = LocalArea();
    const Vector2 places[] = {{area.x, area.y}, {area.x, area.w}, {area.z, area.w}, {area.z, area.y}};
    for (int i = 0; i < 4; i++) corners[i] = object->PointToWorld({places[i], 0});
}

// The interface lies flat on the display, so its world is the display's pixels.
Vector2 RectTransform::ToLocal(Vector2 position) const {
    const Matrix& world = object->ToWorld();
    const float a = world[0][0], b = world[1][0], c = world[0][1], d = world[1][1], determinant = a * d - b * c;
    // A scale of 0 cannot be inverted. The infinite result lies beyond every finite edge, so
    // Contains says no.
    if (determinant == 0) return Vector2(Unset);
    const Vector2 from = position - Vector2(world[3]);
    return Vector2(d * from.x - b * from.y, a * from.y - c * from.x) / determinant;
}

bool RectTransform::Contains(Vector2 position) const {
    const Vector2 local = ToLocal(position);
    const Vector4 area = LocalArea();
    return local.x >= area.x && local.x <= area.z && local.y >= area.y && local.y <= area.w;
}

Vector2 RectTransform::OnDisplay() const { return Vector2(object->Position()); }

bool RectTransform::IsInsideOfRectUI(const RectTransform* other) const {
    Vector3 corners[4];
    WorldCorners(corners);
    // Both are flat and have straight sides, so four corners within mean that the whole rectangle
    // is.
    for (const Vector3& corner : corners)
        if (!other->Contains(Vector2(corner))) return false;
    return true;
}

// ---- the whole tree

struct Layouter {
    static void LayOut(Object* object, bool isBelowCanvas = false) {        // there no other one is a root
        // Everything below an inactive object is skipped with it and keeps its former size and
        // place.
        if (!object->IsActive()) return;
        if (RectTransform* rect = RectTransform::Of(object)) {
            if (const Canvas* canvas = isBelowCanvas ? nullptr : Canvas::RootOn(object)) {
                canvas->FitDisplay(*rect);
                isBelowCanvas = true;
            } else {
                const Vector2 before = rect->size;
                rect->FitContent();
                rect->Settle();
                if (rect->size != before) rect->Settle();
            }
            // Comes after the rectangle has its size, which the arrangement shares out, and before
            // the walk goes on to the children.
            if (LayoutGroup* group = rect->Layout()) group->Arrange();
        }
        for (int i = 0; i < object->ChildCount(); i++) LayOut(object->Child(i), isBelowCanvas);
    }
};

void RectTransform::LayOut() { Layouter::LayOut(object); }
void RectTransform::LayOutAll() {
    // Canvases within others are left out here, as the walk from their root reaches them.
    for (Canvas* canvas : Canvas::All())
        if (canvas->IsRoot()) Layouter::LayOut(canvas->object);
}
static FrameStep layoutStep(FramePhase::Layout, 0, "interface", &RectTransform::LayOutAll);
