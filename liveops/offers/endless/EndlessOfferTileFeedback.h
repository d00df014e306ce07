#pragma once
#include "engine/scene/Component.h"

class Particles;

// The life of a tile's button: it pulses and shines while it can be pressed, and gives way under a finger.
class EndlessOfferTileFeedback : public Component {
public:
    void SetAvailable(bool isAvailable);
    void SetPressed(bool isPressed);
    void PlayPress() { Burst(_pressParticle, _pressCleanupTween, _pressCleanupDuration); }
    void PlayReward() { Burst(_rewardParticle, _rewardCleanupTween, _rewardCleanupDuration); }
    void ResetVisuals();

    // Set in the template. Times are unscaled seconds.
    Ref<RectTransform> _buttonRect, _shineRect;
    Ref<CanvasGroup> _shineCanvasGroup;
    Ref<Particles> _pressParticle, _rewardParticle;
    float _pulseScale = 1.05f, _pulseHalfCycle = 0.55f, _shineDuration = 0.55f, _shinePause = 2;
    float _pressCleanupDuration = 1.3f, _rewardCleanupDuration = 2;

protected:
    void OnDisable() override { ResetVisuals(); }

private:
    void CacheRestLook();
    void RestoreIdleLook();
    void HideShine();
    float ShineReach() const;
    void StartPulse();
    void StartShine();
    Tween& MoveButton(Vector3 scale, Vector2 position, float seconds, bool isRelease);
    void Burst(Particles* particles, Ref<Tween>& cleanup, float seconds);

    Ref<Tween> _pulseTween, _shineSequence, _pressSequence, _pressCleanupTween, _rewardCleanupTween;
    Vector3 _buttonBaseScale{1};
    Vector2 _buttonBasePosition{0}, _shineBasePosition{0};
    bool _visualsCached = false, _isAvailable = false, _isPressed = false;
};

// Follows one finger on a tile's button, and tells the feedback whether it is pressed.
class EndlessOfferButtonPressFeedback : public Component {
public:
    Ref<Button> _button;
    Ref<EndlessOfferTileFeedback> _feedback;

protected:
    void OnPointerDown(const PointerEvent& event) override;
    void OnPointerUp(const PointerEvent& event) override;
    void OnPointerEnter(const PointerEvent& event) override { Follow(event, true); }
    void OnPointerExit(const PointerEvent& event) override { Follow(event, false); }
    void OnFrame() override;
    void OnDisable() override { Release(); }

private:
    bool CanPress() const;
    void Follow(const PointerEvent& event, bool isInside);
    void Release();

    int _activePointerId = 0;
    bool _hasActivePointer = false;
};
