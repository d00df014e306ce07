#pragma once
#include "game/fwd.h"

// A zip that opens and closes with every move; while it is closed the bucket can't be tapped.
struct Toggle {
    bool isToggle = false;
    Ref<Object> toggleRenderer;                 // lies where other buckets have their lid
    Ref<Animator> zipAnimator;                  // switch "Open", states "ToggleOpen" and "ToggleClose"
    bool isToggleActive = false;                // closed
    bool switchState = false;                   // closed at the start; then equal to isToggleActive

    void Initialize(Bucket* newBucket);
    void SetAsSwitchBucket();
    void ToggleState();
    void SetSwitchState(bool closed);
    void Remove();
    void SetStateTemp(bool open);               // while a booster lifts the bucket
    void ResetStateTemp();

private:
    void SetClosed(bool closed);
    void ShowZip(bool open);
    void ShowLids(bool shown);
    Bucket* bucket = nullptr;
};
