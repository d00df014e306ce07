#include "engine/ui/Likeness.h"
#include "engine/scene/Object.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Plate.h"
#include <algorithm>

static bool IsSeen(const Object* part) { return part->IsActiveSelf() && RectTransform::Of(part); }

static std::vector<const Object*> SeenParts(const Object* original) {
    std::vector<const Object*> seen;
    for (const Object* child : original->Children())
        if (IsSeen(child)) seen.push_back(child);
    return seen;
}

template <class T> static void Copy(const Object* original, Object* copy, auto... fields) {
    const T* from = original->Get<T>();
    if (!from) return;
    T* to = copy->Get<T>() ? copy->Get<T>() : copy->AddComponent<T>();
    ((to->*fields = from->*fields), ...);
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

static void CopyPlace(const Object* original, Object* copy) {
    RectTransform::Of(copy)->SetSize(RectTransform::Of(original)->Size());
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
    auto* rect = copy->Get<RectTransform>() ? copy->Get<RectTransform>() : copy->AddComponent<RectTransform>();
    rect->pivot = RectTransform::Of(original)->pivot;
    rect->bleed = RectTransform::Of(original)->bleed;
    CopyPlace(original, copy);
    CopyGraphics(original, copy);
    if (const auto* from = original->Get<CanvasGroup>()) copy->AddComponent<CanvasGroup>()->alpha = from->alpha;
    for (const Object* part : SeenParts(original)) MakeLikeness(part, copy);
    return copy;
}

void UpdateLikeness(Object* likeness, const Object* original) {
    CopyGraphics(original, likeness);
    RectTransform::Of(likeness)->SetSize(RectTransform::Of(original)->Size());
    const std::vector<const Object*> seen = SeenParts(original);
    if (!std::ranges::equal(seen, likeness->Children(), {}, &Object::name, &Object::name)) {
        while (likeness->ChildCount() > 0) likeness->Child(0)->DestroyNow();
        for (const Object* part : seen) MakeLikeness(part, likeness);
    }
    for (size_t i = 0; i < seen.size(); i++) {
        CopyPlace(seen[i], likeness->Child(int(i)));
        UpdateLikeness(likeness->Child(int(i)), seen[i]);
    }
}
