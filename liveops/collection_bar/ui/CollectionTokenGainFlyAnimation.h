#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

namespace CollectionBar {

class CollectionBarWidget;

// Lets the tokens of the last wins fly into the bar, on the TokenFlight of its object. One for each visit to the menu.
// However a flight ends, the pending gain is cleared and the caller is told once.
class CollectionTokenGainFlyAnimation : public Component {
public:
    static PerRun<Ref<CollectionTokenGainFlyAnimation>> Instance;
    static bool WillHandleTokenGain();
    static bool IsAnyHandling() { return Instance && Instance->IsHandling(); }

    bool IsHandling() const;
    void TryPlayTokenGainAnimation(Callback<void()> onComplete);  // once race and journey have left the menu
    void Play(int tokenCount, Callback<void()> onComplete);  // at once
    void CompleteCurrentAnimationImmediately();

    // Set in the scene file.
    Ref<CollectionBarWidget> widget;
    int tokenCountOverride = 0;  // above 0 it is played instead of the pending gain
    int maxSpawnedIcons = 15;

protected:
    void OnWake() override;

private:
    void NotifyLand();
    void Finish(int tokensAfter);

    Callback<void()> _onComplete;
    bool _isCutShort = false;
};

}
