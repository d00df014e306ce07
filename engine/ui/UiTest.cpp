#include "engine/ui/UiTest.h"

#include "engine/base/Format.h"
#include "engine/input/Input.h"
#include "engine/physics/Physics.h"
#include "engine/platform/Display.h"
#include "engine/render/Camera.h"
#include "engine/ui/Button.h"
#include "engine/ui/Image.h"
#include "engine/ui/Interface.h"
#include "engine/ui/Label.h"
#include "engine/ui/Mask.h"
#include "engine/ui/Plate.h"
#include "engine/ui/Switch.h"
#include "engine/ui/Texts.h"

static bool HasName(const Object* object, std::string_view name) {
    if (!name.ends_with(object->name) && !object->name.ends_with(name)) return false;      // most end here
    const std::string path = object->Path();
    return path.ends_with(name) &&
           (path.size() == name.size() || name.starts_with('/') || path[path.size() - name.size() - 1] == '/');
}

// Where an element can be seen and touched: its middle, within the display.
static bool MiddleOf(const Object* object, Vector2& middle) {
    const Camera* camera = Camera::Main();
    if (const RectTransform* rect = RectTransform::Of(object))
        middle = Vector2(object->PointToWorld({(Vector2(0.5f) - rect->pivot) * rect->Size(), 0}));
    else if (const Collider* collider = object->GetInChildren<Collider>(); camera && collider)
        middle = Vector2(camera->WorldToScreen(collider->WorldBounds().Center()));
    else return false;
    const Vector2 display = Display::Size();
    return middle.x >= 0 && middle.y >= 0 && middle.x <= display.x && middle.y <= display.y;
}

static std::string Hindrance(Object* object, Vector2* point = nullptr) {
    if (!object) return "there is no such object";
    if (!object->IsActive()) return "it is switched off";
    Vector2 middle{0};
    if (!MiddleOf(object, middle))
        return middle == Vector2(0) ? "fingers don't feel it" : "it lies outside the display";
    if (point) *point = middle;
    if (AlphaOf(object) <= 0.01f) return "it is clear";
    if (const RectTransform* rect = RectTransform::Of(object); rect && rect->ToLocal(middle).x == RectTransform::Unset)
        return "it has no size yet";
    for (const Mask* mask = object->GetInParents<Mask>(); mask;
        mask = mask->object->Parent() ? mask->object->Parent()->GetInParents<Mask>() : nullptr)
        if (const RectTransform* view = RectTransform::Of(mask->object); view && !view->Contains(middle))
            return mask->object->Path() + " doesn't show it now";
    for (const Object* above : ElementsUnder(middle, false, object)) {
        if (above->IsChildOf(object) || object->IsChildOf(above)) continue;
        return above->Path() + " covers it";
    }
    return "";
}

Object* UiTest::Find(std::string_view name) {
    std::vector<Object*> found;
    for (RectTransform* rect : FindAll<RectTransform>(true))
        if (HasName(rect->object, name)) found.push_back(rect->object);
    if (found.empty())
        for (const Label* label : FindAll<Label>())
            if (label->ShownText() == name) found.push_back(label->object);
    for (Object* object : found)
        if (Hindrance(object).empty()) return object;
    return found.empty() ? FindObject(name) : found.front();
}

bool UiTest::IsVisible(std::string_view name) { return Hindrance(Find(name)).empty(); }
std::string UiTest::WhatCovers(std::string_view name) { return Hindrance(Find(name)); }

bool UiTest::PointOf(std::string_view name, Vector2& position) { return Hindrance(Find(name), &position).empty(); }
bool UiTest::PointOf(Object* object, Vector2& position) { return Hindrance(object, &position).empty(); }

void UiTest::Tap(Vector2 position) {
    InputSource::PointerDown(0, position);
    InputSource::PointerUp(0, position);
}

bool UiTest::Press(std::string_view name) {
    Vector2 position{0};
    if (!PointOf(name, position)) return false;
    Tap(position);
    return true;
}

std::string UiTest::TextOf(std::string_view name) {
    std::string text;
    if (const Object* object = Find(name))
        for (const Label* label : object->GetAllInChildren<Label>())
            text += (text.empty() ? "" : " ") + label->ShownText();
    return text;
}

static std::string LookOf(const Object* object, bool isInteractable) {
    std::string look;
    for (const Component* component : object->Components()) {
        if (!component->IsEnabled()) continue;
        if (const auto* graphic = dynamic_cast<const Graphic*>(component); graphic && graphic->Alpha() < 0.1f) continue;
        if (const auto* label = dynamic_cast<const Label*>(component)) look += " \"" + label->ShownText() + "\"";
        else if (const auto* image = dynamic_cast<const Image*>(component))
            look += Format(" {0} {1:0.#}", image->sprite ? image->sprite->name : "plain", image->fillAmount);
        else if (const auto* plate = dynamic_cast<const Plate*>(component)) look += " " + plate->style;
        else if (const auto* toggle = dynamic_cast<const Switch*>(component)) look += toggle->isOn ? " on" : " off";
        else if (const auto* button = dynamic_cast<const Button*>(component))
            look += isInteractable && button->interactable ? " button" : " button off";
    }
    return look;
}

static void AddSeen(const InterfacePlace& place, const std::string& path, std::vector<SeenElement>& all) {
    if (place.alpha < 0.1f || !place.rect) return;
    const Object* object = place.object;
    if (const std::string look = LookOf(object, place.isInteractable); !look.empty()) {
        const RectTransform& rect = *place.rect;
        const Vector2 middle(rect.object->PointToWorld({(Vector2(0.5f) - rect.pivot) * rect.Size(), 0}));
        const Vector2 display = Display::Size();
        if (middle.x >= 0 && middle.y >= 0 && middle.x <= display.x && middle.y <= display.y)
            all.push_back({path, look, middle});
    }
    for (Object* child : object->Children())
        if (child->IsActive()) {
            const auto* canvas = child->Get<Canvas>();
            if (!canvas || !canvas->ownsOrder) AddSeen(place.Enter(child), path + "/" + child->name, all);
        }
}

std::vector<SeenElement> UiTest::AllSeen() {
    std::vector<SeenElement> all;
    for (const Canvas* canvas : Canvas::InOrder()) AddSeen(InterfacePlace::Root(canvas), canvas->object->Path(), all);
    return all;
}

static std::string ProblemOf(const Label& label, Vector2 size) {
    const TextLayout& layout = label.LayoutIn(size);
    if (layout.missingLetter) return Format("no font has the letter U+{0:X4}", int(layout.missingLetter));
    const float lastStep = 0.025f;              // text shrinks in steps, and takes one beyond its limit
    if (layout.scale < label.smallest - lastStep) return Format("it fits only at {0} %", int(layout.scale * 100));
    const LocalizedText* bound = label.object->Get<LocalizedText>();
    const std::string key = Texts::KeyMissedFor(bound ? bound->fallback : label.text);
    return key.empty() ? "" : Format("{0} has no entry in \"{1}\"", key, Texts::Selected());
}

std::vector<std::string> UiTest::TextProblems() {
    std::vector<std::string> problems;
    for (const Label* label : FindAll<Label>()) {
        const RectTransform* rect = RectTransform::Of(label->object);
        Vector2 middle{0};
        if (label->text.empty() || !rect || !MiddleOf(label->object, middle) || AlphaOf(label->object) <= 0.01f)
            continue;
        if (const std::string problem = ProblemOf(*label, rect->Size()); !problem.empty())
            problems.push_back(Format("{0} \"{1}\": {2}", label->object->Path(), label->ShownText(), problem));
    }
    return problems;
}

std::vector<std::string> UiTest::CutTexts() {
    std::vector<std::string> problems;
    const Vector2 display = Display::Size();
    const auto covers = [](const Object* above, Vector2 point) {
        const RectTransform* rect = RectTransform::Of(above);
        return rect && rect->Contains(point);
    };
    const auto fillsDisplay = [&](const Object* above) {
        return covers(above, {1, display.y / 2}) && covers(above, {display.x - 1, display.y / 2});
    };
    for (const Label* label : FindAll<Label>()) {
        Object* object = label->object;
        const RectTransform* rect = RectTransform::Of(object);
        if (label->text.empty() || !rect || AlphaOf(object) <= 0.01f || object->GetInParents<Mask>()) continue;
        const Vector2 size = label->LayoutIn(rect->Size()).size, half = size * 0.4f;
        const float aside = (rect->Size().x - size.x) / 2 - label->inset;
        Vector3 middle((Vector2(0.5f) - rect->pivot) * rect->Size(), 0);
        middle.x += label->align == TextAlign::Center ? 0 : label->align == TextAlign::Left ? -aside : aside;
        int covered = 0, visible = 0;
        std::string cover;
        for (const Vector2 corner : {Vector2(0), Vector2(-1, -1), Vector2(-1, 1), Vector2(1, -1), Vector2(1, 1)}) {
            const Vector2 point(object->PointToWorld(middle + Vector3(corner * half, 0)));
            bool isCovered = false;
            for (const Object* above : PlatesOver(point, object)) {
                if (above->IsChildOf(object) || object->IsChildOf(above)) continue;
                if (fillsDisplay(above)) covered = -100;
                isCovered = true;
                cover = above->Path();
            }
            isCovered ? covered++ : visible++;
        }
        if (covered > 0 && visible > 0)
            problems.push_back(Format("{0} \"{1}\": {2} cuts it", object->Path(), label->ShownText(), cover));
    }
    return problems;
}
