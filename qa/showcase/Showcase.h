// The showcase scene: what the engine can do, to be seen and touched. Nothing of the game needs it.
#pragma once
#include "engine/scene/Component.h"
#include "engine/spline/Spline.h"

class MeshRenderer;
class ProgressBar;
class Template;

// Rows of balls that run round a closed path.
class ShowcaseBelt : public Component {
public:
    std::vector<std::string> runs;              // colours, each for as many balls as fit
    float speed = 0.8f;                         // units a second
    Ref<Spline> path;
    Ref<MeshRenderer> surface;                  // wears the running pattern

protected:
    void OnStart() override;
    void OnFrame() override;

private:
    std::vector<Ref<Object>> rows;              // from the path's start
    float travelled = 0;
};

// A toy that hops when it is tapped and lets its effect fly.
class ShowcaseToy : public Component {
public:
    const Template* effect = nullptr;

protected:
    void OnPointerDown(const PointerEvent& event) override;
};

// Shows one effect over the toys. Its button calls Play.
class ShowcaseEffect : public Component {
public:
    const Template* effect = nullptr;
    Vector3 place{0};
    void Play();
};

// Fills a bar, over and over.
class ShowcaseBar : public Component {
protected:
    void OnStart() override;
};
