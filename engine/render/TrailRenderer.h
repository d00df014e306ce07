#pragma once
#include "engine/scene/Component.h"
#include <deque>

// A soft band behind a moving object, such as a key on its way to a lock.
class TrailRenderer : public Component {
public:
    float seconds = 0.4f;                       // until it has faded
    float width = 0.2f;                         // at its head; the end is thin
    Color color;
    float glow = 0;                             // 1 adds its light

    void Clear() { points.clear(); }

protected:
    friend struct SceneDrawing;
    void OnEnable() override;
    void OnDisable() override;
    void OnLateFrame() override;

private:
    void Draw(class Painter& painter, Vector3 forward) const;
    struct Point {
        Vector3 position;
        float age;
    };
    std::deque<Point> points;
};
