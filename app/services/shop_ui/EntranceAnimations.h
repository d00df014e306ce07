// How the contents of a panel come in. Scene files put these on their objects; all go by unscaled time.
#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"

// Pops buttons in from nothing, each time its object becomes active, once the layout on it has placed them.
class ButtonEntrance : public Component {
public:
    std::vector<Ref<Object>> buttons;
    float delayBeforeStart = 0.5f, animationDuration = 0.3f;

protected:
    void OnDisable() override;
    void EnableObj(bool isShown);  // what is on the buttons; they keep their places
    void EnableLayout(bool isEnabled);
    void Shrink();
    void Pop(Object* button) const;
};

// … all together.
class AnimationButtons : public ButtonEntrance {
protected:
    void OnEnable() override { Play(); }

private:
    Routine Play();
};

// … one after the other.
class AnimationContainer : public ButtonEntrance {
public:
    float delayBetweenButtons = 0.1f;

protected:
    void OnEnable() override { Play(); }

private:
    Routine Play();
};

// Unrolls banners to both sides, then shows what stands on them. Once.
class AnimationFlags : public Component {
public:
    std::vector<Ref<Object>> transformsR, transformsL;
    float delayBeforeStart = 0.5f;
    float speed = 0.25f;  // seconds of unrolling
    float durationToShowContainer = 0.5f;
    Ref<Object> container;

protected:
    void OnStart() override { Play(); }
    void OnDisable() override;

private:
    Routine Play();
    std::vector<Ref<Object>> Flags() const;
};
