#include "liveops/foundation/ui/PopupScaleAnimation.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/SoundManager.h"

TYPE_TABLE(GlimraPass::PopupScaleAnimation, Component, OPTIONAL_FIELD(scaleTarget), OPTIONAL_FIELD(canvasGroup),
    FIELD(openDuration), FIELD(openDelay), FIELD(closeDuration), FIELD(scaleEase));

namespace GlimraPass {

void PopupScaleAnimation::OnWake() {
    if (!canvasGroup) canvasGroup = Get<CanvasGroup>();
}

void PopupScaleAnimation::OnDisable() { Tweens::Kill(this); }

void PopupScaleAnimation::PlayOpen() {
    Tweens::Kill(this);
    if (scaleTarget) {
        scaleTarget->SetLocalScale(0);
        Tweens::Scale(scaleTarget, 1, openDuration)
            .SetDelay(openDelay)
            .SetEase(scaleEase)
            .SetUnscaled()
            .SetTarget(this);
    }
    if (canvasGroup) {
        canvasGroup->interactable = true;
        canvasGroup->alpha = 0;
        UiMoves::Fade(canvasGroup, 1, openDuration).SetDelay(openDelay).SetUnscaled().SetTarget(this);
    }
    SoundManager::Play("Popup");
}

void PopupScaleAnimation::PlayClose(Callback<void()> onComplete) {
    Tweens::Kill(this);
    const auto end = [this, onComplete] {
        if (scaleTarget) scaleTarget->SetLocalScale(0);
        if (onComplete) onComplete();
    };
    if (!canvasGroup) return end();
    canvasGroup->interactable = false;          // a second touch finds nothing any more
    UiMoves::Fade(canvasGroup, 0, closeDuration).SetUnscaled().SetTarget(this).OnComplete(end);
    SoundManager::Play("Popup");
}

}
