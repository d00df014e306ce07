#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// In no scene: components wait with CallLater or a Routine.
// Calls back once after some seconds, and once after some frames; a new request takes the place of the waiting one
// of its kind. One for the run.
class DelayManager : public Component {
public:
    static PerRun<Ref<DelayManager>> instance;

    void Delay(float seconds, Callback<void()> callback) { DelayWithDuration(seconds, std::move(callback)); }
    void Delay(int frames, Callback<void()> callback) { DelayWithFrameCount(frames, std::move(callback)); }
    void DelayWithDuration(float seconds, Callback<void()> callback) { byDuration = {seconds, std::move(callback)}; }
    void DelayWithFrameCount(int frames, Callback<void()> callback) { byFrames = {float(frames), std::move(callback)}; }
    void CancelDuration() { byDuration = {}; }
    void CancelFrameCount() { byFrames = {}; }
    void CancelAll() { byDuration = byFrames = {}; }

protected:
    void OnWake() override;
    void OnFrame() override;

private:
    struct Slot {
        float left = 0;
        Callback<void()> callback;
        void Pass(float amount);
    };
    Slot byDuration, byFrames;
};
