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
    closedFor = 0;
    if (!tub) return;
    if (auto* renderer = tub->Get<MeshRenderer>())
        renderer->SetSharedMaterial(
            LoadAsset<Material>(std::string("toys/") + TubColors[size_t(tubs) % std::size(TubColors)]));
    if (Object* lid = tub->Find("Lid")) lid->SetActive(false);
    tubs++;
}

void StartPicture::Throw() {
    const int number = int(balls.size());
    int layer = number / (Across * Across), place = number % (Across * Across), side = Across;
    if (layer == Layers - 1) side = Across - 2;
    const int column = place % side - side / 2, row = place / side - side / 2;
    auto* renderer = Object::Create("Ball", tub)->AddComponent<MeshRenderer>();
    renderer->mesh = Mesh::Find("ball .072");
    renderer->materials = {LoadAsset<Material>(
        std::string("balls/") + Colors[RandomStream(uint64_t(number + tubs * 100)).Next() % std::size(Colors)])};
    balls.push_back({renderer->object, {float(column) * 0.14f, 0.2f + float(layer) * 0.125f, float(row) * -0.14f}});
}

void StartPicture::OnFrame() {
    if (!tub) return;
    const float delta = std::min(Time::UnscaledDelta(), 0.1f);
    for (untilNext -= delta; untilNext <= 0 && int(balls.size()) < BallsPerTub; untilNext += Pause) {
        Throw();
        balls.back().age = -untilNext - delta;  // two of one slow frame don't fly in one place
    }

    for (Ball& ball : balls) {
        if (!ball.object || ball.age > Flight) continue;
        ball.age += delta;
        const float way = std::min(ball.age / Flight, 1.0f), left = 1 - way;            // an arc over the rim
        const Vector3 from(-1.25f, 0.5f, 0.1f), over(-0.35f, 1.75f, 0.05f);
        ball.object->SetLocalPosition(left * left * from + 2 * left * way * over + way * way * ball.place);
    }

    if (int(balls.size()) < BallsPerTub || balls.back().age <= Flight) {
        const float grown = std::min(1.0f, float(balls.size()) * Pause / 0.25f);
        tub->SetLocalScale(tubs > 1 ? 0.6f + 0.4f * grown : 1);
        return;
    }
    closedFor += delta;
    if (Object* lid = tub->Find("Lid")) {
        lid->SetActive(true);
        lid->SetLocalPosition({0, 0.674f + 0.8f * std::max(0.0f, 1 - closedFor / LidFalls), 0});
    }
    const float leaving = std::clamp((closedFor - LidRests) / 0.15f, 0.0f, 1.0f);
    tub->SetLocalScale(
        closedFor < LidFalls ? 1 : 1 + 0.08f * std::max(0.0f, 1 - (closedFor - LidFalls) / 0.2f) - 0.4f * leaving);
    if (leaving >= 1) BeginTub();
}

// The tub is 480 pixels of the interface wide, on every display.
void StartPicture::OnLateFrame() {
    Camera* camera = Get<Camera>();
    if (!camera) return;
    room = wantsRoom ? std::min(1.0f, room + Time::UnscaledDelta() / 0.3f) : 0;
    const float pixelsPerUnit = 475 * (1 - room / 2) * Canvas::Scale();
    camera->orthographicSize = Display::Size().y / 2 / pixelsPerUnit;
    const float above = (room * 560 - 70) * Canvas::Scale() / pixelsPerUnit;            // of the picture's middle
    object->SetPosition(Vector3(0, 0.35f, 0) - object->Forward() * 12.0f - object->Up() * above);
}
