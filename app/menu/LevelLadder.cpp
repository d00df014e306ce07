#include "app/menu/LevelLadder.h"

#include "engine/base/TypeTable.h"
#include "engine/platform/Display.h"
#include "engine/render/Camera.h"
#include "engine/render/Mesh.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/RectTransform.h"

#include <cmath>
#include <glm/geometric.hpp>

TYPE_TABLE(LevelLadder, Component, FIELD(page), FIELD(frontTub));

void LevelLadder::OnStart() {
    Aim();
    if (!frontTub) return;
    // Three full layers and a loose one on top; the same ones each time.
    int64_t seed = 5;
    const auto chance = [&] { return double(seed = seed * 16807 % 2147483647) / 2147483647; };
    static const char* const colors[] = {"Red", "Yellow", "Lightblue", "Orange", "Pink", "Purple", "Lime", "Blue"};
    for (int layer = 0; layer < 4; layer++)
        for (int column = 0; column < 5; column++)
            for (int row = 0; row < 5; row++) {
                const bool isLoose = layer == 3, isAtWall = column % 4 == 0 || row % 4 == 0;
                if (isLoose && (isAtWall || chance() < 0.3)) continue;
                const double shift = isLoose ? chance() * 0.04 - 0.02 : 0;
                const Material* color = LoadAsset<Material>(std::string("balls/") + colors[int(chance() * 8)]);
                auto* ball = Object::Create("Ball", frontTub)->AddComponent<MeshRenderer>();
                ball->mesh = Mesh::Find("ball");
                ball->materials = {color};
                ball->object->SetLocalPosition({float((column - 2) * 0.14 + shift), 0.2f + float(layer) * 0.125f, float(2 - row) * 0.14f});
            }
}

void LevelLadder::OnLateFrame() { Aim(); }

void LevelLadder::Aim() {
    Camera* camera = Get<Camera>();
    if (!camera) return;
    const Vector2 display = Display::Size();
    const float scale = Canvas::Scale(), pageAt = page ? page->OnDisplay().x : display.x / 2;
    const Vector4 now{display, Display::Unsafe().bottom, pageAt};
    if (now == aimedFor) return;
    aimedFor = now;

    // Where the foot of the front tub lies beside the picture's middle, and where it is to lie: 12 above Play.
    constexpr float height = 1920, opening = 21 * Pi / 180, footAboveSafeEdge = 260 + 196 + 12;
    const float focal = height / 2 / std::tan(opening / 2);
    const Vector3 foot = Vector3(0, 0.04f, -0.6f) - object->Position();
    const float footBesideMiddle = focal * glm::dot(foot, object->Up()) / glm::dot(foot, object->Forward());
    const Vector2 middle{pageAt, now.z + (footAboveSafeEdge - footBesideMiddle) * scale};

    // A picture around that middle which is large enough to fill the display.
    const Vector2 half = glm::max(middle, display - middle);
    camera->fieldOfView = 2 * std::atan(half.y / (focal * scale)) * 180 / Pi;
    camera->area = {(middle - half) / display, 2.0f * half / display};
}
