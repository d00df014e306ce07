#pragma once
#include "liveops/tournament/GlimraRushManager.h"

class EventButton;

namespace GlimraRush {

enum class GlimraRushWidgetState : int32_t { Loading, Locked, Join, Running, Claim, Waiting, Cooldown };

struct GlimraRushWidgetStateResolver {
    static GlimraRushWidgetState Resolve(bool ready, bool locked, bool joined, bool pendingClaim, bool personalReward,
        bool cooldown, int remaining, bool usesSorvan);
};

// The tournament's button on the main menu, beside an EventButton: the time left, what there is to claim, and how far
// the next milestone is.
class GlimraRushWidget : public Component {
public:
    static bool IsReadyForWidget(const GlimraRushManager* rush);
    static bool HasClaimablePersonalReward();
    static float GetProgressRatio(int tokens);  // within the first milestone that isn't claimed
    void SetFillForTokenCount(int tokens, float seconds = 0);
    void Refresh();

protected:
    void OnStart() override;

private:
    void OnDataUpdate(const GlimraRushData&) { Refresh(); }
    void TimerUpdate(int seconds);
    void ApplyUnreadyPresentation();
    void OnClicked();
    Routine TriggerTokenFly();

    Ref<EventButton> look;
    Routine tokenFlyTrigger;
    bool isShowingPreview = false;
};

// The tokens of the last win fly to the tournament's button and fill its arc. Beside a TokenFlight on the main menu.
class GlimraRushTokenGainFlyAnimation : public Component {
public:
    static PerRun<Ref<GlimraRushTokenGainFlyAnimation>> Instance;
    static bool WillHandleTokenGain();
    static int IconCount(int tokens);

    void TryPlayTokenGainAnimation();  // once race and journey have left the menu
    bool IsHandling() const;
    void CompleteCurrentAnimationImmediately();

    Ref<GlimraRushWidget> widget;

protected:
    void OnWake() override { Instance = this; }

private:
    void Fly();
};

}
