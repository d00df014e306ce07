#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"

namespace GlimraPass {

// A claimed reward rises from where it stood and fades, above every screen. One for the run. Each call gives back what
// floats, or none when there is nothing to show.
class PassClaimFloatingReward : public Component {
public:
    static PerRun<Ref<PassClaimFloatingReward>> Instance;

    // The template's first label gets "x" and the minimum, its second the coins; 0 leaves one as it is.
    Object* ShowFloatingReward(const RectTransform* source, const Template* form, int minimum = 0, int coins = 0);
    Object* ShowFloatingRewardFromSource(const RectTransform* source);      // a likeness of the source itself

    float spawnScaleMultiplier = 1, moveUpAmount = 80, duration = 0.6f;
    Ease moveEase = Ease::OutQuad;
    Ref<Object> container;

protected:
    void OnWake() override;

private:
    Object* Float(Object* reward, const RectTransform* source) const;
};

}
