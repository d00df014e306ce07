#include "engine/ui/Likeness.h"
#include "engine/scene/Object.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Plate.h"

static bool IsSeen(const Object* part) { return part->IsActiveSelf() && RectTransform::Of(part); }

static void CopyGraphics(const Object* original, Object* copy) {
    if (const auto* from = original->Get<Plate>()) {
        auto* plate = copy->Get<Plate>() ? copy->Get<Plate>() : copy->AddComponent<Plate>();
        plate->look = from->look;
        plate->color = from->color;
        plate->press = from->press;
        plate->takesTouches = false;
    }
    if (const auto* from = original->Get<Image>()) {
        auto* image = copy->Get<Image>() ? copy->Get<Image>() : copy->AddComponent<Image>();
        image->sprite = from->sprite;
        image->color = from->color;
        image->inset = from->inset;
        image->onlyTint = from->onlyTint;
        image->fill = from->fill;
        image->fillAmount = from->fillAmount;
        image->shadow = from->shadow;
    }
    if (const auto* from = original->Get<Label>()) {
        auto* label = copy->Get<Label>() ? copy->Get<Label>() : copy->AddComponent<Label>();
        label->text = from->text;
        label->style = from->style;
        label->look = from->look;
        label->color = from->color;
        label->align = from->align;
        label->evenDigits = from->evenDigits;
        label->maxLines = from->maxLines;
        label->font = from->font;
        label->sprites = from->sprites;
    }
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
    for (const Object* child : original->Children())
        if (IsSeen(child)) MakeLikeness(child, copy);
    return copy;
}

void UpdateLikeness(Object* likeness, const Object* original) {
    CopyGraphics(original, likeness);
    RectTransform::Of(likeness)->SetSize(RectTransform::Of(original)->Size());
    int next = 0;
    for (const Object* child : original->Children()) {
        if (!IsSeen(child) || next == likeness->ChildCount()) continue;
        Object* copy = likeness->Child(next++);
        CopyPlace(child, copy);
        UpdateLikeness(copy, child);
    }
}
