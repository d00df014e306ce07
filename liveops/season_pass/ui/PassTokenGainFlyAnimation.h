#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

namespace GlimraPass {

class SeasonButtonFillBar;

// The tokens of the last won level fly into the season button; a TokenFlight on the same object shows them.
class PassTokenGainFlyAnimation : public Component {
public:
    static PerRun<Ref<PassTokenGainFlyAnimation>> Instance;
    static bool WillHandleTokenGain();
    static int PendingGain();  // never more than the season has

    void TryPlayTokenGainAnimation();  // waits while race or journey have the menu
    void CompleteCurrentAnimationImmediately();
    void ShowWhatHasLanded();  // on arc and badge, while tokens are on their way
    bool IsHandling() const;

    // Set in the scene file.
    Ref<SeasonButtonFillBar> fillBar;

protected:
    void OnWake() override;
    void OnStart() override { TryPlayTokenGainAnimation(); }

private:
    void Fly();
    void Land(int landed);

    int tokensInFlight = 0, landedTokens = 0;
};

}
