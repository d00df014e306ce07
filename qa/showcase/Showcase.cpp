/*
 * Drives the samples of the scene: a belt that carries rows of balls round a spline, a toy that
 * answers a press, a one-shot effect and a bar that fills and empties. The belt builds its rows
 * once in OnStart and from then on only moves them, while the others hand their motion to tweens.
 * The toy and the effect share Show, which also removes what it creates.
 */
#include "qa/showcase/Showcase.h"

#include "engine/base/TypeTable.h"
#include "engine/render/Material.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Particles.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/scene/Time.h"
#include "engine/tween/Tween.h"
#include "engine/ui/ProgressBar.h"
#include "game/shapes/BoardShapes.h"

#include <cmath>

TYPE_TABLE(ShowcaseBelt, Component, FIELD(runs), FIELD(speed), FIELD(path), FIELD(surface));
TYPE_TABLE(ShowcaseToy, Component, FIELD(effect));
TYPE_TABLE(ShowcaseEffect, Component, FIELD(effect), FIELD(place), METHOD(Play));
TYPE_TABLE(ShowcaseBar, Component);

static constexpr float ballDistance = 0.14f, ballWidth = 0.147f;
static constexpr int ballsAcross = 5;

void ShowcaseBelt::OnStart() {
    // Rounded down, so a path of 10 units gets 71 rows. OnFrame spreads them by share of the path,
    // which closes the ring without a gap.
    const int count = int(path->Length() / ballDistance);
    const Template* ball = LoadAsset<Template>("looks/Ball");
    for (int row = 0; row < count; ++row) {
        Object* holder = Object::Create("Balls", object);
        // Cuts the rows into blocks of nearly equal size, which needs at least one colour: 10 rows
        // and 3 colours give 4, 3 and 3.
        const std::string& color = runs[size_t(row) * runs.size() / size_t(count)];
        const auto* material = LoadAsset<Material>("balls/" + color);
        for (int k = 0; k < ballsAcross; ++k) {
            Object* made = ball->Create(holder);
            // Centres the row on the path: five balls sit from -0.294 to 0.294.
            made->SetLocalPosition({(float(k) - (ballsAcross - 1) / 2.0f) * ballWidth, 0, 0});
            Need<MeshRenderer>(made).SetSharedMaterial(material);
        }
        rows.push_back(holder);
    }
}

void ShowcaseBelt::OnFrame() {
    const float step = speed * Time::Delta(), length = path->Length();
    travelled = std::fmod(travelled + step, length);
    surface->OwnMaterial().offset.x -= step;
    for (size_t row = 0; row < rows.size(); ++row) {
        const float place = travelled / length + float(row) / float(rows.size());
        rows[row]->SetPose(
            path->PositionAt(place) + Vector3(0, BeltSurfaceHeight + BallRadius, 0), path->RotationAt(place));
    }
}

// One that plays to its end and goes.
static void Show(const Template* effect, Vector3 place) {
    Object* shown = effect->Create(place, Quaternion(1, 0, 0, 0));
    // The effect may be gone before the delay ends, so the call holds a Ref and tests it.
    Tweens::DelayedCall(Particles::LongestLifeOf(shown), [shown = Ref<Object>(shown)] {
        if (shown) shown->Destroy();
    });
}

void ShowcaseToy::OnPointerDown(const PointerEvent&) {
    // The hop lands where the toy is now, so one still running has to end first, or a quick second
    // tap would leave the toy in the air.
    Tweens::Complete(object);
    Tweens::NewSequence()
        .Append(Tweens::Scale(object, {1.08f, .86f, 1.08f}, .06f))
        .Append(Tweens::Scale(object, 1, .12f))
        .SetTarget(object);
    Tweens::Jump(object, object->Position(), .7f, 1, .35f).SetDelay(.06f).SetEase(Ease::Linear);
    if (effect) Show(effect, Position() + Vector3(0, .5f, 0));
}

void ShowcaseEffect::Play() { Show(effect, place); }

void ShowcaseBar::OnStart() {
    auto* bar = Get<ProgressBar>();
    Tweens::Value(0, 1, 2.5f, [bar](float part) { bar->Set(part); })
        .SetTarget(bar)
        .SetEase(Ease::InOutSine)
        .SetLoops(-1, Loop::Yoyo);
}
