/*
 * Shows and hides a panel through its object's switch and the alpha of its canvas group. Each call
 * first kills the running fade, as do disabling and destroying, so one fade at most is at work and
 * a killed one no longer hides the object.
 */
#include "game/flow/Panel.h"
#include "engine/base/TypeTable.h"
#include "engine/tween/Tween.h"
#include "engine/ui/CanvasGroup.h"

TYPE_TABLE(Panel, Component);

CanvasGroup* Panel::group() const { return Get<CanvasGroup>(); }

void Panel::StopFade() {
    if (fadeTween) fadeTween->Kill();
    fadeTween = nullptr;
}

void Panel::Active(bool isActive) {
    StopFade();
    if (CanvasGroup* own = group()) own->alpha = isActive ? 1 : 0;
    object->SetActive(isActive);
}

void Panel::ActiveSmooth(bool isActive, float duration, Callback<void()> onComplete) {
    StopFade();
    // On before fading in, off only after fading out, so that both are seen.
    if (isActive) object->SetActive(true);
    const Ref<CanvasGroup> faded = group();
    fadeTween = &Tweens::To([faded] { return faded ? faded->alpha : 0; },
        [faded](float alpha) {
            if (faded) faded->alpha = alpha;
        },
        isActive ? 1 : 0, duration)
                     .SetTarget(this)
                     .OnComplete([panel = Ref(this), isActive, onComplete] {
                         if (!isActive && panel) panel->object->SetActive(false);
                         if (onComplete) onComplete();
                     });
}

void Panel::OnDisable() { StopFade(); }
void Panel::OnDestroy() { StopFade(); }
