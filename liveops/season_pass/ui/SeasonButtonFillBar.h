#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"

class Tween;

namespace GlimraPass {

// The arc round the season button: how far the next tier is. Won tokens move it on as they land, or, where none fly,
// tick by tick. Amounts are parts of the whole circle.
class SeasonButtonFillBar : public Component {
public:
    void RefreshFill(bool instant);
    void SetFillForTokenCount(int tokenCount);
    void SetFillAmount(float target, bool instant);
    void SetFillRange(float min, float max);
    float ProgressToFillAmount(float progress) const;
    void UpdateNotificationForTokenCount(int tokenCount);
    void SetNotificationCountToTierIndex(int count);
    void NotifyFillFullForNotification();
    void PlayFullThenResetSequence();
    Routine PlayFullThenResetAndWait();
    Routine PlayTokenGainTickAnimation(int tokenCount);
    void OnProgressUpdated(int total);

    float fillAmountMin = 0.1f, fillAmountMax = 0.8f;
    // In seconds.
    float toFullDuration = 0.25f, toEmptyDuration = 0.2f, progressChangeDuration = 0.3f, tokenTickDuration = 0.12f;
    Ease toFullEase = Ease::OutQuad, toEmptyEase = Ease::InQuad;
    bool tokenTickHaptic = true;

protected:
    void OnEnable() override;
    void OnDisable() override;

private:
    void Show(float amount);
    Tween& Move(float amount, float seconds);
    void ShowGainOrRefresh(bool instant);

    float fillAmount = 0, lastProgress = -1;
    bool hasJustSwept = false;
    Routine ticks;
};

}
