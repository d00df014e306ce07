#include "liveops/offers/endless/EndlessOfferTileFeedback.h"
#include "engine/base/TypeTable.h"
#include "engine/input/Input.h"
#include "engine/render/Particles.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/UiMoves.h"

TYPE_TABLE(EndlessOfferTileFeedback, Component, FIELD(_buttonRect), FIELD(_shineRect), FIELD(_shineCanvasGroup),
    FIELD(_pressParticle), FIELD(_rewardParticle), FIELD(_pulseScale), FIELD(_pulseHalfCycle), FIELD(_shineDuration),
    FIELD(_shinePause), FIELD(_pressCleanupDuration), FIELD(_rewardCleanupDuration));
TYPE_TABLE(EndlessOfferButtonPressFeedback, Component, FIELD(_button), FIELD(_feedback));

using Feedback = EndlessOfferTileFeedback;

static void Stop(Ref<Tween>& tween) {
    if (Tween* running = std::exchange(tween, nullptr)) running->Kill();
}

static void PutOut(Particles* particles) {
    if (!particles) return;
    particles->Clear();
    particles->object->SetActive(false);
}

void Feedback::CacheRestLook() {
    if (std::exchange(_visualsCached, true)) return;
    if (_shineRect) _shineBasePosition = _shineRect->AnchoredPosition();
    if (!_buttonRect) return;
    _buttonBaseScale = _buttonRect->object->LocalScale();
    _buttonBasePosition = _buttonRect->AnchoredPosition();
}

float Feedback::ShineReach() const { return ((_buttonRect ? _buttonRect->Size().x : 0) + _shineRect->Size().x) / 2; }

void Feedback::HideShine() {
    if (_shineRect) _shineRect->SetAnchoredPosition({-ShineReach(), _shineBasePosition.y});
    if (_shineCanvasGroup) _shineCanvasGroup->alpha = 0;
}

void Feedback::RestoreIdleLook() {
    if (!_visualsCached) return;                // nothing has moved yet
    HideShine();
    if (!_buttonRect) return;
    _buttonRect->object->SetLocalScale(_buttonBaseScale);
    _buttonRect->SetAnchoredPosition(_buttonBasePosition);
}

void Feedback::SetAvailable(bool isAvailable) {
    isAvailable = isAvailable && IsActiveAndEnabled();
    if (std::exchange(_isAvailable, isAvailable) == isAvailable) return;
    if (isAvailable) {
        CacheRestLook();
        StartPulse();
        return StartShine();
    }
    for (Ref<Tween>* tween : {&_pulseTween, &_shineSequence, &_pressSequence}) Stop(*tween);
    _isPressed = false;
    RestoreIdleLook();
}

void Feedback::StartPulse() {
    if (!_buttonRect || !_isAvailable || _isPressed || _pulseTween) return;
    _pulseTween = &Tweens::Scale(_buttonRect->object, _buttonBaseScale * _pulseScale, _pulseHalfCycle)
                       .SetEase(Ease::InOutSine)
                       .SetLoops(-1, Loop::Yoyo)
                       .SetUnscaled()
                       .LinkTo(object);
}

void Feedback::StartShine() {
    if (!_shineRect || !_shineCanvasGroup || !_buttonRect) return;
    HideShine();
    _shineSequence =
        &Tweens::NewSequence()
             .AppendInterval(_shinePause)
             .AppendCallback([this] { HideShine(); })
             .Append(UiMoves::AnchoredMove(_shineRect, {ShineReach(), _shineBasePosition.y}, _shineDuration)
                     .SetEase(Ease::Linear))
             .Join(UiMoves::Fade(_shineCanvasGroup, 1, 0.08f))
             .AppendCallback([this] { _shineCanvasGroup->alpha = 0; })
             .SetLoops(-1)
             .SetUnscaled()
             .LinkTo(object);
}

Tween& Feedback::MoveButton(Vector3 scale, Vector2 position, float seconds, bool isRelease) {
    const Ease ease = isRelease ? Ease::OutSine : Ease::OutQuad;
    Stop(_pulseTween);
    Stop(_pressSequence);
    _pressSequence = &Tweens::NewSequence()
                          .Append(Tweens::Scale(_buttonRect->object, scale, seconds).SetEase(ease))
                          .Join(UiMoves::AnchoredMove(_buttonRect, position, seconds).SetEase(ease))
                          .SetUnscaled()
                          .LinkTo(object);
    return *_pressSequence;
}

void Feedback::SetPressed(bool isPressed) {
    if (!_isAvailable || !_buttonRect || std::exchange(_isPressed, isPressed) == isPressed) return;
    if (isPressed)
        MoveButton(_buttonBaseScale * Vector3(0.96f, 0.9f, 1), _buttonBasePosition + Vector2(0, -3), 0.06f, false);
    else MoveButton(_buttonBaseScale, _buttonBasePosition, 0.1f, true).OnComplete([this] { StartPulse(); });
}

void Feedback::Burst(Particles* particles, Ref<Tween>& cleanup, float seconds) {
    if (!particles || !IsActiveAndEnabled()) return;
    Stop(cleanup);
    particles->object->SetActive(true);
    particles->Restart();
    cleanup = &Tweens::DelayedCall(seconds, [particles] { PutOut(particles); }).SetUnscaled().SetTarget(particles);
}

void Feedback::ResetVisuals() {
    SetAvailable(false);
    Stop(_pressCleanupTween);
    Stop(_rewardCleanupTween);
    PutOut(_pressParticle);
    PutOut(_rewardParticle);
}

// ---- the finger

bool EndlessOfferButtonPressFeedback::CanPress() const {
    return _button && _button->CanBePressed() && _feedback && _feedback->IsActiveAndEnabled();
}

void EndlessOfferButtonPressFeedback::OnPointerDown(const PointerEvent& event) {
    if (_hasActivePointer || !CanPress()) return;
    _hasActivePointer = true;
    _activePointerId = event.id;
    _feedback->SetPressed(true);
}

void EndlessOfferButtonPressFeedback::OnPointerUp(const PointerEvent& event) {
    if (!_hasActivePointer || event.id != _activePointerId) return;
    if (_feedback && !CanPress()) _feedback->SetAvailable(false);
    Release();
}

void EndlessOfferButtonPressFeedback::Follow(const PointerEvent& event, bool isInside) {
    if (_hasActivePointer && event.id == _activePointerId && CanPress()) _feedback->SetPressed(isInside);
}

void EndlessOfferButtonPressFeedback::OnFrame() {
    if (!_hasActivePointer || CanPress()) return;
    if (_feedback) _feedback->SetAvailable(false);
    Release();
}

void EndlessOfferButtonPressFeedback::Release() {
    _hasActivePointer = false;
    if (_feedback) _feedback->SetPressed(false);
}
