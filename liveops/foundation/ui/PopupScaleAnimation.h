#pragma once
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"

namespace GlimraPass {

// A popup that grows out of nothing whenever its object is switched on, and fades to close. Its owner switches it off.
class PopupScaleAnimation : public Component {
public:
    void PlayOpen();
    void PlayClose(Callback<void()> onComplete = nullptr);
    void Close(Callback<void()> onComplete = nullptr) { PlayClose(std::move(onComplete)); }

    Ref<Object> scaleTarget;                    // none: it only fades
    Ref<CanvasGroup> canvasGroup;               // else its own
    float openDuration = 0.35f, openDelay = 0, closeDuration = 0.25f;       // unscaled seconds
    Ease scaleEase = Ease::OutBack;

protected:
    void OnWake() override;
    void OnEnable() override { PlayOpen(); }
    void OnDisable() override;
};

}
