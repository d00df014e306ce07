#include "app/services/shop_ui/EntranceAnimations.h"
#include "engine/base/TypeTable.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Graphic.h"
#include "engine/ui/Layouts.h"

TYPE_TABLE(ButtonEntrance, Component, FIELD(buttons), FIELD(delayBeforeStart), FIELD(animationDuration));
TYPE_TABLE(AnimationButtons, ButtonEntrance);
TYPE_TABLE(AnimationContainer, ButtonEntrance, FIELD(delayBetweenButtons));
TYPE_TABLE(AnimationFlags, Component, FIELD(transformsR), FIELD(transformsL), FIELD(delayBeforeStart), FIELD(speed),
    FIELD(durationToShowContainer), FIELD(container));

void ButtonEntrance::OnDisable() {
    for (const Object* button : buttons) Tweens::Kill(button);
}

void ButtonEntrance::EnableObj(bool isShown) {
    for (const Object* button : buttons) {
        if (auto* face = button->Get<Graphic>()) face->SetEnabled(isShown);
        for (Object* child : button->Children()) child->SetActive(isShown);
    }
}

void ButtonEntrance::EnableLayout(bool isEnabled) {
    if (auto* layout = Get<LayoutGroup>()) layout->SetEnabled(isEnabled);
}

void ButtonEntrance::Shrink() {
    for (const Ref<Object>& button : buttons) button->SetLocalScale(0);
}

void ButtonEntrance::Pop(Object* button) const {
    Tweens::Scale(button, 1, animationDuration).SetEase(Ease::OutBack).SetUnscaled();
}

Routine AnimationButtons::Play() {
    EnableObj(false);
    EnableLayout(true);
    co_await UnscaledSeconds(0.5);
    EnableLayout(false);
    Shrink();
    EnableObj(true);
    co_await UnscaledSeconds(delayBeforeStart);
    for (Object* button : buttons)
        if (button->IsActiveSelf()) Pop(button);
}

Routine AnimationContainer::Play() {
    EnableLayout(true);
    Shrink();
    co_await UnscaledSeconds(delayBeforeStart);
    EnableLayout(false);
    for (const Ref<Object>& button : buttons) {
        if (!button->IsActiveSelf()) continue;
        Pop(button);
        co_await UnscaledSeconds(delayBetweenButtons);
    }
}

std::vector<Ref<Object>> AnimationFlags::Flags() const {
    std::vector<Ref<Object>> flags = transformsR;
    flags.insert(flags.end(), transformsL.begin(), transformsL.end());
    return flags;
}

Routine AnimationFlags::Play() {
    for (Object* flag : Flags()) flag->SetLocalScale({0, 1, 1});
    co_await UnscaledSeconds(delayBeforeStart);
    for (Object* flag : Flags()) Tweens::ScaleX(flag, 1, speed).SetEase(Ease::OutBack).SetUnscaled();
    co_await UnscaledSeconds(speed + durationToShowContainer);
    container->SetActive(true);
}

// It never plays again, so a panel that is closed half-way must find it finished.
void AnimationFlags::OnDisable() {
    for (const Ref<Object>& flag : Flags())
        if (flag) flag->SetLocalScale(1);
    if (container) container->SetActive(true);
}
