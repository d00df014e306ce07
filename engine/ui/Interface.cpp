/*
 * Walks the trees of the canvases, front to back to find what a finger meets and back to front to
 * draw. Both walks carry an InterfacePlace, which hands the fading and touch rights of the groups
 * down from parent to child. A canvas of its own order is left out of its parent's walk and is
 * entered as a root instead. Drawing takes two passes: FindCover lays everything out and finds the
 * last graphic that hides the whole display, then Visit skips the graphics before it. The static
 * objects hook these walks into input and rendering.
 */
#include "engine/ui/Interface.h"

#include "engine/input/Input.h"
#include "engine/platform/Display.h"
#include "engine/render/CameraLayer.h"
#include "engine/render/Gpu.h"
#include "engine/render/Painter.h"
#include "engine/render/Particles.h"
#include "engine/render/Picture.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Graphic.h"
#include "engine/ui/Mask.h"
#include "engine/ui/Pen.h"
#include "engine/ui/Plate.h"
#include "engine/ui/ScrollView.h"
#include "engine/ui/Switch.h"

#include <algorithm>
#include <glm/geometric.hpp>
#include <glm/gtc/matrix_transform.hpp>

// Compares the very type, so a class derived from T isn't found. A disabled component counts as
// missing.
template <class T> static T* Exactly(const Object* object) {
    for (Component* component : object->Components())
        if (&typeid(*component) == &typeid(T) && component->IsEnabled()) return static_cast<T*>(component);
    return nullptr;
}

InterfacePlace InterfacePlace::Enter(Object* child) const {
    InterfacePlace place = *this;
    place.object = child;
    // A child without a rectangle goes on with the one above it and draws there.
    if (RectTransform* own = RectTransform::Of(child)) place.rect = own;
    if (const CanvasGroup* group = Exactly<CanvasGroup>(child)) {
        // The parents' values are dropped before the group's own are applied: 0.5 within 0.5 gives
        // 0.25, but with ignoresParents 0.5.
        if (group->ignoresParents) {
            place.alpha = 1;
            place.takesTouches = place.isInteractable = true;
        }
        place.alpha *= group->alpha;
        place.takesTouches &= group->blocksTouches;
        place.isInteractable &= group->interactable;
    }
    return place;
}

// Climbs to the root first and then enters each object on the way down, so a nested canvas starts
// with what its parents do to it.
static InterfacePlace PlaceOf(Object* object) {
    InterfacePlace above;
    if (object->Parent()) above = PlaceOf(object->Parent());
    return above.Enter(object);
}
InterfacePlace InterfacePlace::Root(const Canvas* canvas) { return PlaceOf(canvas->object); }
float AlphaOf(const Object* object) { return PlaceOf(const_cast<Object*>(object)).alpha; }
bool IsInteractable(const Object* object) { return PlaceOf(const_cast<Object*>(object)).isInteractable; }

static bool DrawsAlone(const Object* object) {
    const Canvas* canvas = Exactly<Canvas>(object);
    return canvas && canvas->ownsOrder;
}

// ---- touches

// Fingers are thick: buttons answer on at least 126 x 126.
static bool ContainsFinger(const RectTransform& rect, Vector2 position) {
    constexpr float least = 126;
    const Vector2 local = rect.ToLocal(position);
    Vector4 area = rect.LocalArea();
    // Spreads what is lacking over both sides: 100 x 50 gains 13 left and right and 38 above and
    // below.
    const float sideways = std::max(0.0f, least - rect.Size().x) / 2,
                upwards = std::max(0.0f, least - rect.Size().y) / 2;
    area += Vector4(-sideways, -upwards, sideways, upwards);
    return local.x >= area.x && local.x <= area.z && local.y >= area.y && local.y <= area.w;
}

bool InterfacePlace::StopsTouch(Vector2 position) const {
    // A rectangle whose ToLocal answers Unset can't be hit. The generous test comes first, as it
    // lets through whatever the exact one would.
    if (!takesTouches || !rect || rect->ToLocal(position).x == RectTransform::Unset || !ContainsFinger(*rect, position))
        return false;
    // Graphics and scroll views need the finger truly inside; a button or switch also takes it in
    // the margin around it. It stops the touch even when it isn't interactable, so nothing below
    // is pressed in its place.
    const bool isInside = rect->Contains(position);
    for (Component* component : object->Components()) {
        if (!component->IsEnabled()) continue;
        if (isInside) {
            if (const auto* graphic = dynamic_cast<const Graphic*>(component); graphic && graphic->takesTouches)
                return true;
            if (dynamic_cast<ScrollView*>(component)) return true;
        }
        if (dynamic_cast<Button*>(component) || dynamic_cast<Switch*>(component)) return true;
    }
    return false;
}

namespace {
struct TouchSearch {
    Vector2 position;
    bool onlyFirst;
    const Object* target;
    bool (*counts)(const InterfacePlace& place, Vector2 position);
    std::vector<Object*> found;

    // What is drawn last lies on top. True ends the search.
    bool Visit(const InterfacePlace& place) {
        // Outside a mask the children can't be seen and aren't searched, but the object itself may
        // still count.
        const bool isMasked = Exactly<Mask>(place.object) && place.rect && !place.rect->Contains(position);
        if (!isMasked)
            for (int i = place.object->ChildCount(); i-- > 0;) {
                Object* child = place.object->Child(i);
                if (child->IsActive() && !DrawsAlone(child) && Visit(place.Enter(child))) return true;
            }
        // Whatever was found so far is drawn over the target, its own children included. Ending
        // here also ends the search through the canvases below.
        if (place.object == target) return true;
        if (!counts(place, position)) return false;
        found.push_back(place.object);
        return onlyFirst;
    }
};
}

static std::vector<Object*> Search(TouchSearch search) {
    const std::vector<Canvas*> canvases = Canvas::InOrder();
    for (size_t i = canvases.size(); i-- > 0;)
        if (search.Visit(InterfacePlace::Root(canvases[i]))) break;
    return search.found;
}

std::vector<Object*> ElementsUnder(Vector2 position, bool onlyFirst, const Object* target) {
    const auto stops = [](const InterfacePlace& place, Vector2 at) { return place.StopsTouch(at); };
    return Search({position, onlyFirst, target, stops, {}});
}

std::vector<Object*> PlatesOver(Vector2 position, const Object* target) {
    const auto hides = [](const InterfacePlace& place, Vector2 at) {
        // Only the groups' fading is asked: a plate at 0.3 or less lets enough through to count as
        // not hiding.
        return place.alpha > 0.3f && Exactly<Plate>(place.object) && place.rect && place.rect->Contains(at);
    };
    return Search({position, false, target, hides, {}});
}

static TouchLayer interfaceLayer(
    0, [](Vector2 position, bool onlyFirst) { return ElementsUnder(position, onlyFirst); });

// ---- drawing

struct InterfaceDrawing {
    // The struct is made as {pen, cover}, so these two must stay first and in this order.
    Pen& pen;
    const Graphic* cover = nullptr;             // hides all before it
    float scale = Canvas::Scale();
    Vector2 display = Display::Size();

    Pen::Frame FrameOf(const RectTransform& rect, Vector2 shift) const {
        const Matrix& world = rect.object->ToWorld();
        const Vector4 area = rect.LocalArea();
        Pen::Frame frame;
        frame.right = Vector2(world[0]);
        frame.down = -Vector2(world[1]);
        // The world's y goes up and the pen's down, hence the minus. An unturned, unscaled object
        // at 540, 960 whose area reaches from -200, -75 to 200, 75 gets its origin at 340, 1035:
        // the upper left corner.
        frame.origin = Vector2(world[3]) + frame.right * area.x - frame.down * area.w + shift;
        frame.scale = scale;
        return frame;
    }

    // Shadows and hanging icons reach beyond their rectangle, but not far.
    bool IsOnDisplay(const Pen::Frame& frame, Vector2 size) const {
        const float far = 240 * scale;
        const Vector2 middle = frame.origin + (frame.right * size.x + frame.down * size.y) * 0.5f;
        // With absolute values a turned rectangle gets the half size of the upright box around it.
        const Vector2 reach = (glm::abs(frame.right) * size.x + glm::abs(frame.down) * size.y) * 0.5f + far;
        return middle.x + reach.x > 0 && middle.y + reach.y > 0 && middle.x - reach.x < display.x &&
               middle.y - reach.y < display.y;
    }

    // The interface lies flat in a world of the display's pixels.
    void DrawParticles(const Particles& particles) {
        static Painter& painter = *new Painter;
        // What the pen has gathered so far must be drawn first, or it would land on top of the
        // particles.
        pen.Finish();
        // Depth left behind by earlier drawing would hide particles.
        Gpu::Get().ClearDepth();
        painter.Begin(glm::ortho(0.0f, display.x, 0.0f, display.y, -5000.0f, 5000.0f));
        particles.Draw(painter, {1, 0, 0}, {0, 1, 0});
        const PixelArea seen = pen.MaskedArea();
        // Points to a local, so it must be taken back before this method returns.
        Gpu::Get().limit = &seen;
        painter.End();
        Gpu::Get().limit = nullptr;
    }

    bool FillsDisplay(const Pen::Frame& frame, Vector2 size) const {
        const Vector2 end = frame.origin + frame.right * size.x + frame.down * size.y;
        constexpr float part = .5f;             // of a pixel
        // A turned rectangle is refused at once, as its corners could leave gaps. The half pixel
        // forgives rounding.
        return frame.right.y == 0 && frame.down.x == 0 && frame.origin.x <= part && end.y <= part &&
               frame.origin.y >= display.y - part && end.x >= display.x - part;
    }

    // The last one that leaves nothing of what was drawn before.
    void FindCover(const InterfacePlace& place) {
        // A cover that is missed merely costs time, while a wrong one would lose part of the
        // picture. So whatever lies in a faded group is passed over.
        if (place.alpha < 1 || !place.rect) return;
        for (Component* component : place.object->Components()) {
            const auto* graphic = scene::Cast<Graphic>(component);
            // No early return: the walk has the order of drawing, so the last match stays.
            if (graphic && graphic->IsEnabled() && graphic->color.a >= 1 && graphic->HidesAll() &&
                FillsDisplay(FrameOf(*place.rect, Vector2(0)), place.rect->Size()))
                cover = graphic;
        }
        // The mask may cut its children, so they can't promise to fill the display.
        if (Exactly<Mask>(place.object)) return;
        for (int i = 0; i < place.object->ChildCount(); i++) {
            Object* child = place.object->Child(i);
            if (child->IsActive() && !DrawsAlone(child)) FindCover(place.Enter(child));
        }
    }

    // The shift is how far a pressed plate above has gone down, in pixels of the display.
    void Visit(InterfacePlace place, Vector2 shift) {
        if (place.alpha <= 0.001f || !place.rect) return;
        const CanvasGroup* group = Exactly<CanvasGroup>(place.object);
        // The whole subtree is drawn at full strength into a picture of its own, which is then
        // faded once. Faded one by one, two overlapping plates at 0.5 would shine through each
        // other.
        const bool isOnePicture = group && group->fadesAsOne && place.alpha < 0.999f;
        const float fade = place.alpha;
        if (isOnePicture) {
            pen.BeginPicture();
            // The children start from 1, since EndPicture applies the kept fade.
            place.alpha = 1;
        }
        Pen::Frame frame = FrameOf(*place.rect, shift);
        const bool isSeen = IsOnDisplay(frame, place.rect->Size());
        for (Component* component : place.object->Components()) {
            auto* graphic = scene::Cast<Graphic>(component);
            if (!graphic || !graphic->IsEnabled()) continue;
            // Cleared before the test below, so the cover itself is drawn, and so is what follows
            // it. Until then the walk goes on without drawing, because shifts and masks still have
            // to be kept.
            if (graphic == cover) cover = nullptr;
            if (isSeen && graphic->color.a > 0 && !cover) {
                pen.Place(frame, place.rect->Size(), place.alpha);
                graphic->Draw(pen);
            }
            // The plate has been drawn by now. Later components of this object and its children go
            // down with it; siblings don't, as the shift is a copy.
            if (const auto* plate = scene::Cast<Plate>(component); plate && plate->press > 0) {
                const Vector2 pressed = frame.down * plate->PressDepth();
                shift += pressed;
                frame.origin += pressed;
            }
        }
        if (const Particles* particles = Exactly<Particles>(place.object); particles && !cover)
            DrawParticles(*particles);
        const Mask* mask = Exactly<Mask>(place.object);
        if (mask) {
            // The mask's own radius wins, then the plate's unless that is left to the style, else
            // 0. The plate's line stays visible: with radius 40 and a line of 6 the mask lies 6
            // further in, with radius 34.
            const auto* plate = place.object->Get<Plate>();
            const float radius = mask->radius >= 0                          ? mask->radius
                                 : plate && plate->look.radius != FromStyle ? plate->look.radius
                                                                            : 0;
            const bool hasOwnFoot = mask->radius < 0 && plate && plate->look.bottomRadius != FromStyle;
            const float foot = hasOwnFoot ? plate->look.bottomRadius : radius;
            const float line = mask->radius < 0 && plate ? std::max(0.0f, plate->look.lineWidth) : 0;
            pen.PushMask(frame, {line, line, place.rect->Size() - 2 * line}, std::max(0.0f, radius - line),
                std::max(0.0f, foot - line));
        }
        for (int i = 0; i < place.object->ChildCount(); i++) {
            Object* child = place.object->Child(i);
            if (child->IsActive() && !DrawsAlone(child)) Visit(place.Enter(child), shift);
        }
        // Closed in the reverse order of opening; nothing may return between the push and this
        // pop.
        if (mask) pen.PopMask();
        if (isOnePicture) pen.EndPicture(fade);
    }
};

static Pen& InterfacePen() {
    static Pen& pen = *new Pen;
    return pen;
}

static const Graphic* FindCover() {
    RectTransform::LayOutAll();                 // the display may have got another size since
    // This walk draws nothing; the pen is there because the struct needs one.
    InterfaceDrawing all{InterfacePen()};
    for (const Canvas* canvas : Canvas::InOrder()) all.FindCover(InterfacePlace::Root(canvas));
    return all.cover;
}
static const SceneCover interfaceCover([] { return FindCover() != nullptr; });

static PictureLayer interfacePicture(100, "interface", [] {
    Pen& pen = InterfacePen();
    // FindCover lays everything out, so it must come before the walk. The scale and display size
    // are read after it, as they follow in the struct.
    InterfaceDrawing all{pen, FindCover()};
    pen.Begin(Display::Size());
    for (const Canvas* canvas : Canvas::InOrder()) all.Visit(InterfacePlace::Root(canvas), Vector2(0));
    pen.End();
});
