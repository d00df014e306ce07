/*
 * Shows one of three bulbs by phase and animates the step to the next one. Bind has to come first,
 * as it stores the bulbs and their rest scales. Each new snap or change first kills the running
 * sequence, so two of them never work on the same bulbs.
 */
#include "game/board/obstacles/LightBlockerVisualTransitions.h"
#include "engine/base/TypeTable.h"
#include "engine/tween/Tween.h"
#include <algorithm>

TYPE_TABLE(LightBlockerVisualTransitions, Component, FIELD(enableTransitions), FIELD(redToYellowSeconds),
    FIELD(redShrinkMul), FIELD(yellowPopFromMul), FIELD(yellowToGreenSeconds), FIELD(yellowShrinkMul),
    FIELD(greenPopFromMul), FIELD(shrinkEase), FIELD(popEase));

void LightBlockerVisualTransitions::Bulb::Show(bool isShown) const {
    if (!object) return;
    object->SetActive(isShown);
    object->SetLocalScale(restScale);
}

void LightBlockerVisualTransitions::Bind(Object* red, Object* yellow, Object* green) {
    KillSequence();
    int i = 0;
    // The scale a bulb has now becomes its rest scale, so it must not be shrunk at this moment.
    for (Object* bulb : {red, yellow, green}) bulbs[i++] = {bulb, bulb ? bulb->LocalScale() : Vector3(1)};
}

void LightBlockerVisualTransitions::SnapToPhase(LightBlocker::LightBlockPhase phase) {
    KillSequence();
    for (int i = 0; i < 3; i++) bulbs[i].Show(i == int(phase));
}

void LightBlockerVisualTransitions::PlayRedToYellow(Callback<void()> onComplete) {
    Play(0, {redToYellowSeconds, redShrinkMul, yellowPopFromMul}, std::move(onComplete));
}
void LightBlockerVisualTransitions::PlayYellowToGreen(Callback<void()> onComplete) {
    Play(1, {yellowToGreenSeconds, yellowShrinkMul, greenPopFromMul}, std::move(onComplete));
}

void LightBlockerVisualTransitions::Play(int from, Change change, Callback<void()> onComplete) {
    const Bulb old = bulbs[from], next = bulbs[from + 1];
    // Without an animation the new bulb is shown at once and onComplete runs before Play returns.
    SnapToPhase(LightBlocker::LightBlockPhase(enableTransitions && old.object && next.object ? from : from + 1));
    if (!enableTransitions || !old.object || !next.object) {
        if (onComplete) onComplete();
        return;
    }
    // Each half lasts at least 0.02 s: 0.32 s splits into 0.16 and 0.16, while 0.03 s becomes 0.02
    // and 0.02.
    const float half = std::max(change.seconds * 0.5f, 0.02f);
    _sequence = &Tweens::NewSequence();
    _sequence->Append(Tweens::Scale(old.object, old.restScale * change.shrinkMul, half).SetEase(shrinkEase));
    _sequence->AppendCallback([old, next, change] {
        old.Show(false);
        // Show sets the rest scale, so the smaller starting scale has to come after it.
        next.Show(true);
        if (next.object) next.object->SetLocalScale(next.restScale * change.popFromMul);
    });
    _sequence->Append(
        Tweens::Scale(next.object, next.restScale, std::max(change.seconds - half, 0.02f)).SetEase(popEase));
    if (onComplete) _sequence->OnComplete(std::move(onComplete));
}

void LightBlockerVisualTransitions::KillSequence() {
    if (_sequence) _sequence->Kill();
    _sequence = nullptr;
}

void LightBlockerVisualTransitions::OnDestroy() { KillSequence(); }
