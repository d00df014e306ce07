/*
 * Fills the front tub with balls, moves the belt on by one place and aims the camera. Tubs and
 * numbers belong together by index, so both lists must be equally long. OnLateFrame calls Aim each
 * time, but it only works anew when the display, its safe area or the page's place has changed, or
 * when Raise has voided what it remembers. Advance starts a tween that carries the tubs through
 * the world and their numbers over the interface, and at its end has the front tub painted and
 * opened.
 */
#include "app/menu/LevelLadder.h"

#include "engine/base/Random.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Display.h"
#include "engine/render/Camera.h"
#include "engine/render/Mesh.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Label.h"
#include "engine/ui/RectTransform.h"
#include "game/flow/SoundManager.h"
#include "liveops/foundation/MainMenuPopupCollision.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

TYPE_TABLE(
    LevelLadder, Component, FIELD(page), FIELD(frontTub), FIELD(heap), FIELD(tubs), FIELD(numbers), FIELD(banners));

void LevelLadder::OnStart() {
    Aim();
    if (heap) FillHeap();
}

// Three full layers and a loose one on top; the same ones each time.
void LevelLadder::FillHeap() {
    RandomStream chance(5);
    constexpr const char* colors[] = {"Red", "Yellow", "Lightblue", "Orange", "Pink", "Purple", "Lime", "Blue"};
    for (int layer = 0; layer < 4; layer++)
        for (int column = 0; column < 5; column++)
            for (int row = 0; row < 5; row++) {
                // Columns and rows 0 and 4 stand at the wall, so the loose layer has 3 * 3 = 9
                // places, of which about three in ten stay empty.
                const bool isLoose = layer == 3, isAtWall = column % 4 == 0 || row % 4 == 0;
                if (isLoose && (isAtWall || chance.Value() < 0.3f)) continue;
                const float shift = isLoose ? chance.Range(-0.02f, 0.02f) : 0;
                const Material* color =
                    LoadAsset<Material>(std::string("balls/") + colors[chance.Range(0, int(std::size(colors)))]);
                auto* ball = Object::Create("Ball", heap)->AddComponent<MeshRenderer>();
                ball->mesh = Mesh::Find("ball");
                ball->materials = {color};
                // Centred on the heap: column 0 lies at -0.28, column 4 at 0.28, and the loose
                // layer at a height of 0.2 + 3 * 0.125 = 0.575.
                ball->object->SetLocalPosition(
                    {float(column - 2) * 0.14f + shift, 0.2f + float(layer) * 0.125f, float(2 - row) * 0.14f});
            }
}

// The tubs stay where they are in the world: the camera, aimed anew with the larger lift, shows
// them higher. Only the numbers have to be moved by hand, and by the same pixels.
void LevelLadder::Raise(float pixels) {
    lift += pixels;
    for (Object* number : numbers) number->SetLocalPosition(number->LocalPosition() + Vector3(0, pixels, 0));
    // No display has this size, so the next Aim can't return early.
    aimedFor = Vector4(-1);
}

// ---- the next level comes

void LevelLadder::Advance(Callback<void()> paintFrontTub) {
    // Two tubs are the least from which a further place can be reckoned. A move under way has the
    // front tub as its target and isn't started twice. Whoever is turned away here never gets the
    // call to paint.
    if (!frontTub || tubs.size() < 2 || tubs.size() != numbers.size() || Tweens::IsTweening(frontTub)) return;
    struct Place {
        Vector3 tub, tubSize, number;
        float numberSize, distance;
    };
    std::vector<Place> places;
    for (size_t i = 0; i < tubs.size(); i++) {
        if (!tubs[i] || !numbers[i]) return;
        const Vector3 tub = tubs[i]->LocalPosition();
        places.push_back({tub, tubs[i]->LocalScale(), numbers[i]->LocalPosition(), Need<Label>(numbers[i]).look.size,
            glm::dot(tubs[i]->Position() - object->Position(), object->Forward())});
    }
    // One more place behind the last, in line with the last two: sizes of 0.8 and 0.7 give 2 * 0.7
    // - 0.8 = 0.6. The last tub comes from there, and places[i + 1] exists for each tub.
    const Place last = places.back(), before = places[places.size() - 2];
    places.push_back(
        {2.0f * last.tub - before.tub, 2.0f * last.tubSize - before.tubSize, 2.0f * last.number - before.number,
            2 * last.numberSize - before.numberSize, 2 * last.distance - before.distance});

    // At 0 each tub stands one place behind its own, at 1 in its own. The places are copied, as
    // the tween outlives this call.
    const auto show = [this, places](float way) {
        for (size_t i = 0; i < tubs.size(); i++) {
            const Place &to = places[i], &from = places[i + 1];
            tubs[i]->SetLocalPosition(glm::mix(from.tub, to.tub, way));
            tubs[i]->SetLocalScale(glm::mix(from.tubSize, to.tubSize, way));
            // What comes nearer seems to speed up, so evenly moved numbers would slide off their
            // tubs. From distance 12 to 8, half the way is 0.5 * 8 / 10 = 0.4 on the screen.
            const float wayOnScreen = way * to.distance / glm::mix(from.distance, to.distance, way);
            numbers[i]->SetLocalPosition(glm::mix(from.number, to.number, wayOnScreen));
            numbers[i]->SetLocalScale(glm::mix(from.numberSize / to.numberSize, 1.0f, wayOnScreen));
        }
    };
    // Until it is there it looks like the others.
    Need<MeshRenderer>(frontTub).SetSharedMaterial(Need<MeshRenderer>(tubs[1]).SharedMaterial());
    Need<Label>(numbers[0]).look.outline = Need<Label>(numbers[1]).look.outline;
    if (Object* lid = frontTub->Find("Lid")) lid->SetActive(true);
    // At once, or the tubs would stand in their new places during the delay and then jump back.
    show(0);
    step = &Tweens::Value(0, 1, 0.6f, show).SetDelay(0.3f).SetEase(Ease::InOutCubic).SetTarget(frontTub);
    step->OnComplete([=, this] {
        paintFrontTub();
        OpenFrontTub();
    });
}

void LevelLadder::OpenFrontTub() {
    Tweens::PunchScale(frontTub, {0.07f, -0.09f, 0.07f}, 0.35f, 2);
    SoundManager::Play("Popup", 1.2f);
    Object* lid = frontTub->Find("Lid");
    if (!lid) return;
    Tweens::LocalJump(lid, lid->LocalPosition() + Vector3(2.2f, -0.3f, -0.2f), 0.5f, 1, 0.45f);
    Tweens::LocalRotate(lid, {0, 0, -100}, 0.45f);
    // It shrinks for as long as it flies and turns, so nothing is left to see when it is switched
    // off.
    Tweens::Scale(lid, 0, 0.45f).SetEase(Ease::InCubic).OnComplete([lid] { lid->SetActive(false); });
}

// ---- the camera

void LevelLadder::OnLateFrame() {
    MainMenuPopupCollision::HoldWhileCovered(step);
    Aim();
    MakeRoomForBanner();
}

void LevelLadder::MakeRoomForBanner() {
    if (!banners || tubs.size() != numbers.size() || tubs.empty()) return;
    const RectTransform *banner = RectTransform::Of(banners), *number = RectTransform::Of(numbers.back());
    if (!banner || !number || !tubs.back()) return;
    constexpr float apart = 118 / 2 + 32 + 40;  // half the banner, the timer on its foot, half the number
    // At scale 1 and a banner at 1500, a number higher than 1500 - 131 = 1369 is covered. It is
    // asked anew after each frame, so tub and number return when the banner goes.
    const bool isCovered = std::ranges::any_of(banners->Children(), &Object::IsActiveSelf) &&
                           number->OnDisplay().y + apart * Canvas::Scale() > banner->OnDisplay().y;
    tubs.back()->SetActive(!isCovered);
    numbers.back()->SetActive(!isCovered);
}

void LevelLadder::Aim() {
    Camera* camera = Get<Camera>();
    if (!camera) return;
    const Vector2 display = Display::Size();
    const float scale = Canvas::Scale(), aside = page ? page->OnDisplay().x - display.x / 2 : 0;
    // Up to 80% of the display's width the picture moves just as the page does. Beyond, it hurries
    // ahead: at a width of 1000 and 1000 aside by 0.2 * 1000 * 0.3 = 60 more.
    const float pageAt =
        display.x / 2 + aside +
        std::clamp(std::abs(aside) / display.x - 0.8f, 0.0f, 0.2f) * aside * 0.3f;  // no ball's shadow stays in view
    const Vector4 now{display, Display::Unsafe().bottom, pageAt};
    if (now == aimedFor) return;
    aimedFor = now;

    // Where the foot of the front tub lies beside the picture's middle, and where it is to lie: 12 above Play.
    constexpr float height = 1920, opening = 21 * Pi / 180, footAboveSafeEdge = 260 + 196 + 12;
    // The distance in interface pixels, about 5180, at which a picture 1920 high fills 21 degrees.
    // Multiplied by the scale it fixes the tub's size, whatever the display's shape.
    const float focal = height / 2 / std::tan(opening / 2);
    const Vector3 foot = Vector3(0, 0.04f, -0.6f) - object->Position();
    const float footBesideMiddle = focal * glm::dot(foot, object->Up()) / glm::dot(foot, object->Forward());
    const Vector2 middle{pageAt, now.z + (footAboveSafeEdge + lift - footBesideMiddle) * scale};

    // A picture around that middle which is large enough to fill the display.
    const Vector2 half = glm::max(middle, display - middle);
    camera->fieldOfView = 2 * std::atan(half.y / (focal * scale)) * 180 / Pi;
    camera->area = {(middle - half) / display, 2.0f * half / display};
}
