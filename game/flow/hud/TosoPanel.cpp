#include "game/flow/hud/TosoPanel.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"

TYPE_TABLE(TosoPanel, Component, FIELD(canvasRect), FIELD(text), FIELD(group), FIELD(defaultViewportPos),
    FIELD(defaultMoveAmount), FIELD(defaultDuration));

PerRun<Ref<TosoPanel>> TosoPanel::instance;

void TosoPanel::OnWake() {
    if (instance) return object->Destroy();
    instance = this;
    object->KeepAcrossScenes();
}

void TosoPanel::OnStart() {
    text->SetText("");
    group->alpha = 0;
}

void TosoPanel::Tell(const std::string& key) {
    if (instance) Tell(key, instance->defaultViewportPos);
}
void TosoPanel::Tell(const std::string& key, Vector2 start) {
    if (instance) instance->ShowTosoText(Texts::Find("UIs", key, key), start);
}

void TosoPanel::ShowTosoText(const std::string& message, Vector2 start, float duration, float moveAmount) {
    for (Tween* running : {tosoTween.Get(), groupTween.Get()})
        if (running) running->Kill(true);
    text->SetText(message);
    const Vector2 size = canvasRect->Size(), from = (start - 0.5f) * size;
    text->Rect()->SetAnchoredPosition(from);
    group->alpha = 1;
    tosoTween =
        &UiMoves::AnchoredMove(text->Rect(), from + Vector2(0, size.y * moveAmount), duration).SetEase(Ease::InQuart);
    groupTween = &UiMoves::Fade(group, 0, duration).SetEase(Ease::InQuart);
}
