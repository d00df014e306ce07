#pragma once
#include "engine/base/Callback.h"
#include "engine/scene/Component.h"

// Base of full-screen panels and popups, which show and hide by the alpha of their canvas group.
// The last call wins: a running fade is always stopped first.
class Panel : public Component {
public:
    void Active(bool isActive);                 // at once
    void ActiveSmooth(bool isActive, float duration, Callback<void()> onComplete = nullptr);
    CanvasGroup* group() const;

protected:
    void OnDisable() override;                  // whoever overrides it calls this one too
    void OnDestroy() override;

private:
    void StopFade();

    Ref<Tween> fadeTween;
};
