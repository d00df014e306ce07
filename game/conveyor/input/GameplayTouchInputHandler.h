#pragma once
#include "engine/scene/Component.h"

// While the player holds a finger on the gameplay screen, all belts run at twice their speed.
// A transparent layer below the level's interface; the HUD makes sure that there is one.
class GameplayTouchInputHandler : public Component {
public:
    static GameplayTouchInputHandler* EnsureOnCanvas(Object* canvasRoot);
    static bool IsGameplayInputBlocked();
    static bool TryEvaluateHoldGate(std::string& reason);
    static std::string DescribeHoldGate();
    void ForceResetBoost();

protected:
    void OnStart() override;
    void OnEnable() override;
    void OnDisable() override;
    void OnFrame() override;
    void OnPause(bool paused) override;
    void OnPointerDown(const PointerEvent& event) override;
    void OnPointerUp(const PointerEvent& event) override;

private:
    void TryActivateBoost();
    void TryDeactivateBoost();
    void ApplyBoost(bool isActive);
    void OnLevelComplete(bool) { ForceResetBoost(); }

    bool isScreenHoldActive = false;
    double nextIdleGateLogTime = 0;             // unscaled
};
