#pragma once
#include "engine/tween/Ease.h"
#include "engine/ui/Layouts.h"

// Small moves and layouts that a scene file could put on its objects; none does. Those in use are in engine/ui:
// RestMoves.h, UiMoves.h and Layouts.h.

// Up to five children share its length; fewer are larger.
class CenteredScalableLayoutGroup : public LayoutGroup {
public:
    enum class Axis : int32_t { Horizontal, Vertical };
    static constexpr int MaxChildren = 5;

    Axis axis = Axis::Horizontal;
    float spacing = 10;
    float scaleWhenFewer = 1.2f;                // the fewer, the closer to this; 0: never larger
    float maxScaleWhenSingle = 1.5f;

    void RebuildLayout();                       // now, instead of at the frame's end
    Vector2 ContentSize() const override;
    void Arrange() override;
};

// A gleam that runs over a button every few seconds.
class AnimationShineButton : public Component {
public:
    Ref<Object> start, end, shine;
    float delay = 2, duration = 1;              // seconds
    Ease ease = Ease::Linear;

protected:
    void OnStart() override;
};

// A text that calls for a tap: it grows and shrinks, or fades out and in.
class BlinkText : public Component {
public:
    bool fadeOut = false;

protected:
    void OnStart() override;
    void OnDisable() override;                  // for good

private:
    Ref<Tween> tween;
};

// Stops the clip of falling balls on its object after the first fifth.
class AnimationBalls : public Component {
protected:
    void OnStart() override;
};

// Clouds that rise into view and then float: the children that are cut-outs, or whose names begin with "Cloud".
class UICloudFloatAnimator : public Component {
public:
    void Play();
    void Stop();

    bool playOnEnable = true, playIntroRise = false;
    bool skipFirstChild = true;                 // the sky behind them
    float floatDuration = 5, introDuration = 0.3f, introStagger = 0.05f;    // seconds
    float floatMinY = 12, floatMaxY = 28;

protected:
    void OnEnable() override;
    void OnDisable() override { Stop(); }

private:
    struct Cloud {
        Ref<Object> object;
        Vector3 rest;
    };
    void Find(const Object* parent, size_t first);
    void Float();
    std::vector<Cloud> clouds;
};
