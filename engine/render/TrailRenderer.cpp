/*
 * Lays points along the way of its object and draws a band through them that thins and fades with
 * age. OnLateFrame adds points at the front and drops old ones at the back, so ages rise from
 * front to back. Draw joins neighbours by four-cornered pieces that face the camera.
 */
#include "engine/render/TrailRenderer.h"

#include "engine/base/TypeTable.h"
#include "engine/render/Painter.h"
#include "engine/render/SceneDrawing.h"
#include "engine/scene/Time.h"

TYPE_TABLE(TrailRenderer, Component, FIELD(seconds), FIELD(width), FIELD(color), FIELD(glow));

void TrailRenderer::OnEnable() { SceneDrawing::Add(this); }

void TrailRenderer::OnDisable() {
    SceneDrawing::Remove(this);
    // Otherwise the band would reach from the old place to the new one when it is enabled again
    // elsewhere.
    Clear();
}

void TrailRenderer::OnLateFrame() {
    for (Point& point : points) point.age += Time::Delta();
    while (!points.empty() && points.back().age > seconds) points.pop_back();
    const Vector3 now = Position();
    // A new point needs a step of more than a tenth of the width, 0.02 for a width of 0.2, so a
    // resting object adds none while its last point lives.
    if (points.empty() || glm::distance(points.front().position, now) > width * .1f) points.push_front({now, 0});
}

void TrailRenderer::Draw(Painter& painter, Vector3 forward) const {
    const int count = int(points.size());
    // Kept between calls of rim: where the way runs along the view and has no direction across,
    // the last good one serves. The calls must therefore go from front to back.
    Vector3 side(0);
    const auto rim = [&](int k) {               // half as wide as the band, across the way on the display
        const Vector3 along =
            points[size_t(std::max(0, k - 1))].position - points[size_t(std::min(count - 1, k + 1))].position;
        const Vector3 across = glm::cross(along, forward);
        if (glm::length(across) > 1e-5f) side = glm::normalize(across);
        // With width 0.2 and seconds 0.4, a point of age 0.1 gives 0.2 * 0.5 * 0.75 = 0.075.
        return side * width * .5f * (1 - Clamp01(points[size_t(k)].age / seconds));
    };
    for (int k = 0; k + 1 < count; ++k) {
        const Vector3 a = points[size_t(k)].position, b = points[size_t(k + 1)].position, sideA = rim(k),
                      sideB = rim(k + 1);
        const float seen = 1 - Clamp01(points[size_t(k)].age / seconds);
        painter.DrawPicture(Texture(),
            {{a - sideA, a + sideA, b + sideB, b - sideB}, {0, 0, 1, 1}, color.WithAlpha(color.a * seen), glow}, 15);
    }
}
