#include "app/startup/StartPicture.h"

#include "engine/base/Random.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Display.h"
#include "engine/render/Camera.h"
#include "engine/render/Mesh.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Time.h"
#include "engine/ui/Canvas.h"
#include <algorithm>

TYPE_TABLE(StartPicture, Component, FIELD(tub));

static constexpr int Layers = 4, Across = 5;
static constexpr int BallsPerTub = Layers * Across * Across - 16;           // the top layer leaves the edge free
static constexpr float Pause = 0.06f, Flight = 0.45f;                       // seconds between two balls, and of each
static constexpr float LidFalls = 0.2f, LidRests = 0.9f;
static const char* const Colors[] = {"Red", "Yellow", "Lightblue", "Orange", "Pink", "Purple", "Lime", "Blue"};
static const char* const TubColors[] = {"Green", "Blue", "Orange", "Pink", "Purple"};

void StartPicture::OnStart() { BeginTub(); }

void StartPicture::BeginTub() {
    for (const Ball& ball : balls)
        if (ball.object) ball.object->Destroy();
    balls.clear();
    closedFor = untilNext = 0;
    if (!tub) return;
    const char* color = TubColors[size_t(tubs) % std::size(TubColors)];
    if (auto* renderer = tub->Get<MeshRenderer>())
        renderer->SetSharedMaterial(LoadAsset<Material>(std::string("toys/") + color));
    if (Object* lid = tub->Find("Lid")) lid->SetActive(false);
    tubs++;
}

bool StartPicture::IsFull() const { return int(balls.size()) >= BallsPerTub; }

void StartPicture::Throw() {
    const int number = int(balls.size());
    const int layer = number / (Across * Across), place = number % (Across * Across);
    const int side = layer == Layers - 1 ? Across - 2 : Across;
    const int column = place % side - side / 2, row = place / side - side / 2;
    const char* color = Colors[RandomStream(uint64_t(number + tubs * 100)).Next() % std::size(Colors)];
    auto* renderer = Object::Create("Ball", tub)->AddComponent<MeshRenderer>();
    renderer->mesh = Mesh::Find("ball .072");
    renderer->materials = {LoadAsset<Material>(std::string("balls/") + color)};
    balls.push_back({renderer->object, {float(column) * 0.14f, 0.2f + float(layer) * 0.125f, float(row) * -0.14f}});
}

void StartPicture::OnFrame() {
    if (!tub) return;
    const float delta = std::min(Time::UnscaledDelta(), 0.1f);
    ThrowDueBalls(delta);
    MoveBalls(delta);
    if (IsFull() && balls.back().age > Flight) CloseAndLeave(delta);
    else if (tubs > 1) tub->SetLocalScale(0.6f + 0.4f * std::min(1.0f, float(balls.size()) * Pause / 0.25f));
}

void StartPicture::ThrowDueBalls(float delta) {
    for (untilNext -= delta; untilNext <= 0 && !IsFull(); untilNext += Pause) {
        Throw();
        balls.back().age = -untilNext - delta;  // two of one slow frame don't fly in one place
    }
}

// In an arc over the rim.
void StartPicture::MoveBalls(float delta) {
    const Vector3 from(-1.25f, 0.5f, 0.1f), over(-0.35f, 1.75f, 0.05f);
    for (Ball& ball : balls) {
        if (!ball.object || ball.age > Flight) continue;
        ball.age += delta;
        const float way = std::min(ball.age / Flight, 1.0f), left = 1 - way;
        ball.object->SetLocalPosition(left * left * from + 2 * left * way * over + way * way * ball.place);
    }
}

// The lid falls, the tub jumps a little, rests and shrinks away.
void StartPicture::CloseAndLeave(float delta) {
    closedFor += delta;
    if (Object* lid = tub->Find("Lid")) {
        lid->SetActive(true);
        lid->SetLocalPosition({0, 0.674f + 0.8f * std::max(0.0f, 1 - closedFor / LidFalls), 0});
    }
    const float leaving = std::clamp((closedFor - LidRests) / 0.15f, 0.0f, 1.0f);
    const float jump = closedFor < LidFalls ? 0 : std::max(0.0f, 1 - (closedFor - LidFalls) / 0.2f);
    tub->SetLocalScale(1 + 0.08f * jump - 0.4f * leaving);
    if (leaving >= 1) BeginTub();
}

// The tub is equally wide on every display: 475 pixels of the interface for each unit.
void StartPicture::OnLateFrame() {
    Camera* camera = Get<Camera>();
    if (!camera) return;
    room = wantsRoom ? std::min(1.0f, room + Time::UnscaledDelta() / 0.3f) : 0;
    const float pixelsPerUnit = 475 * (1 - room / 2) * Canvas::Scale();
    camera->orthographicSize = Display::Size().y / 2 / pixelsPerUnit;
    const float above = (room * 560 - 70) * Canvas::Scale() / pixelsPerUnit;            // of the picture's middle
    object->SetPosition(Vector3(0, 0.35f, 0) - object->Forward() * 12.0f - object->Up() * above);
}
