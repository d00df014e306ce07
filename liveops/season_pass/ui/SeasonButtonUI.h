#pragma once
#include "engine/async/Routine.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

class EventButton;

namespace GlimraPass {

// The way into the pass on the main menu: hidden, locked or running. An EventButton on the same object is its look.
class SeasonButtonUI : public Component {
public:
    static PerRun<Ref<SeasonButtonUI>> instance;

    void Refresh();
    void RefreshAfterSnapshot() { Refresh(); }
    void SetUnclaimedCount(int count);
    void RecalculateNotification();
    void RefreshNotification();
    void SetPresentationState(bool isVisible, bool isInteractable);
    void UpdateTimer(const std::string& text);
    static std::string GetSelectedLocaleCode();

    float lockedShakeStrength = 0.2f;

protected:
    void OnWake() override;
    void OnStart() override;

private:
    void SetUnlockedState();
    void RefreshLabel();
    void RefreshIfUnlockEligibilityChanged(int level);
    void OnClicked();
    void OnLockedClicked();
    void OnUnlockedClicked();
    void OnProgressionChanged(int level, int nonLoopLevel);
    void OnPassTimeChanged();
    void OnLevelComplete(bool isWon);
    void OnTierCompleted(int) { RecalculateNotification(); }
    void OnSeasonExpired();

    Ref<EventButton> look;
    bool isUnlocked = false;
    int unclaimedCount = 0;
};

}
