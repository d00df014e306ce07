/*
 * Builds a lasting picture of an element out of fresh objects that carry just what is drawn.
 * MakeLikeness walks down the active children of the original and copies canvas, place, graphics,
 * mask and group of each into a new object. UpdateLikeness walks the same tree again later and
 * refreshes the copy, pairing children by their order and names, so those names must stay as they
 * were made. LeaveFadingLikeness makes a copy next to the original, takes the names away and
 * destroys it once it has faded.
 */
#include "engine/ui/Likeness.h"
#include "engine/scene/Object.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Mask.h"
#include "engine/ui/Plate.h"
#include "engine/ui/UiMoves.h"
#include <algorithm>

// Asks for the child's own switch, so the parts of an original whose parent is switched off are
// still found.
static std::vector<const Object*> SeenParts(const Object* original) {
    std::vector<const Object*> seen;
    for (const Object* child : original->Children())
        if (child->IsActiveSelf()) seen.push_back(child);
    return seen;
}

// The fields are member pointers, assigned one after the other. A component that the copy already
// has is reused, so this serves for making and for updating.
template <class T> static void Copy(const Object* original, Object* copy, auto... fields) {
    const T* from = original->Get<T>();
    if (!from) return;
    T* to = copy->Get<T>() ? copy->Get<T>() : copy->AddComponent<T>();
    ((to->*fields = from->*fields), ...);
    to->SetEnabled(from->IsEnabled());
    to->takesTouches = false;
}

static void CopyGraphics(const Object* original, Object* copy) {
    Copy<Plate>(
        original, copy, &Plate::look, &Plate::color, &Plate::press, &Plate::arcWidth, &Plate::arcFrom, &Plate::arcTo);
    Copy<Image>(original, copy, &Image::sprite, &Image::color, &Image::keepsShape, &Image::inset, &Image::fill,
        &Image::fillAmount, &Image::grey, &Image::onlyTint, &Image::part, &Image::shadow);
    Copy<Label>(original, copy, &Label::text, &Label::color, &Label::style, &Label::look, &Label::align, &Label::anchor,
        &Label::inset, &Label::wraps, &Label::maxLines, &Label::smallest, &Label::evenDigits, &Label::font,
        &Label::sprites);
}

// What has no rectangle of its own fills the one above it; a layout may give it one later.
static void CopyRectangle(const Object* original, Object* copy) {
    const RectTransform* from = RectTransform::Of(original);
    if (!from) return;
    RectTransform* rect = RectTransform::Of(copy);
    if (!rect) rect = copy->AddComponent<RectTransform>();
    rect->pivot = from->pivot;
    rect->bleed = from->bleed;
    // The place is copied from the original, so a layout in the new parent must not move it.
    rect->ignoresLayout = true;
    rect->SetSize(from->Size());
}

static void CopyPlace(const Object* original, Object* copy) {
    CopyRectangle(original, copy);
    copy->SetLocalPosition(original->LocalPosition());
    copy->SetLocalRotation(original->LocalRotation());
    copy->SetLocalScale(original->LocalScale());
}

Object* MakeLikeness(const Object* original, Object* parent) {
    Object* copy = Object::Create(original->name, parent);
    if (const auto* from = original->Get<Canvas>()) {
        auto* canvas = copy->AddComponent<Canvas>();
        canvas->order = from->order;
        canvas->ownsOrder = from->ownsOrder;
        canvas->fillsDisplay = from->fillsDisplay;
    }
    CopyPlace(original, copy);
    CopyGraphics(original, copy);
    if (const auto* from = original->Get<Mask>()) copy->AddComponent<Mask>()->radius = from->radius;
    if (const auto* from = original->Get<CanvasGroup>()) {
        auto* group = copy->AddComponent<CanvasGroup>();
        group->alpha = from->alpha;
        group->fadesAsOne = from->fadesAsOne;
    }
    for (const Object* part : SeenParts(original)) MakeLikeness(part, copy);
    return copy;
}

// The root keeps its own position, rotation and scale; only the parts below it follow the
// original. Canvas, mask and group are read when a part is made, not here.
void UpdateLikeness(Object* likeness, const Object* original) {
    CopyGraphics(original, likeness);
    CopyRectangle(original, likeness);
    const std::vector<const Object*> seen = SeenParts(original);
    // Another number, order or name of active children makes all parts anew. With the same names
    // the existing objects are kept and refreshed below.
    if (!std::ranges::equal(seen, likeness->Children(), {}, &Object::name, &Object::name)) {
        while (likeness->ChildCount() > 0) likeness->Child(0)->DestroyNow();
        for (const Object* part : seen) MakeLikeness(part, likeness);
    }
    for (size_t i = 0; i < seen.size(); i++) {
        CopyPlace(seen[i], likeness->Child(int(i)));
        UpdateLikeness(likeness->Child(int(i)), seen[i]);
    }
}

// Or who looks for a name would find what has gone.
static void Unname(Object* likeness) {
    likeness->name = "Fading";
    for (Object* part : likeness->Children()) Unname(part);
}

void LeaveFadingLikeness(const Object* original, float seconds) {
    Object* parent = original->Parent();
    if (!parent || !parent->IsActive()) return;
    // Sizes are copied as they are now, so the layout has to run before the copy is made.
    if (RectTransform* rect = RectTransform::Of(original)) rect->LayOut();  // it may have opened in this frame
    Object* left = MakeLikeness(original, parent);
    Unname(left);
    left->SetSiblingIndex(original->SiblingIndex() + 1);
    // MakeLikeness has already added a group if the original has one.
    auto* group = left->Get<CanvasGroup>() ? left->Get<CanvasGroup>() : left->AddComponent<CanvasGroup>();
    group->blocksTouches = group->interactable = false;
    group->fadesAsOne = true;
    UiMoves::Fade(group, 0, seconds).SetUnscaled().OnComplete([left] { left->Destroy(); });
}
