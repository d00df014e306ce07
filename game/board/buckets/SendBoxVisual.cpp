/*
 * Shows a send box on the board and plays its one launch. Setup turns it, colours glove and
 * button, fits the lid to the covered cells and hands the button root to the board; it has to run
 * before Launch, which uses the renderers found there. Launch plans a curve from glove to button,
 * flies and presses, and then has the lid flattened before it reports back. From Setup on, button
 * root and visual are separate objects, so each has its own end: the root goes with the lid, the
 * visual with the glove, and OnDestroy clears the root if no launch came.
 */
#include "game/board/buckets/SendBoxVisual.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Particles.h"
#include "engine/scene/Assets.h"
#include "engine/ui/SpriteRenderer.h"
#include "game/flow/SoundManager.h"
#include "game/level/LevelBase.h"
#include <algorithm>
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>
#include <glm/gtx/norm.hpp>

TYPE_TABLE(SendBoxVisual, Component, FIELD(rotateRoot), FIELD(launcher), FIELD(buttonRoot), FIELD(button),
    FIELD(coverBox), FIELD(gloveFlyDuration), FIELD(gloveArcHeight), FIELD(gloveWorldYaw), FIELD(glovePressTiltZ),
    FIELD(glovePressOffset), FIELD(gloveIdleBobHeight), FIELD(gloveIdleBobDuration), FIELD(pressParticle),
    FIELD(buttonPressDepth), FIELD(buttonPushDuration), FIELD(buttonHideDuration), FIELD(boxShrinkDelay),
    FIELD(boxShrinkDuration));

// ---- colours

static constexpr Color baseColors[] = {
    {0.774f, 0.032f, 0}, {0.09f, 0.42f, 0.96f}, {0.2f, 0.76f, 0.15f}, {1, 0.79f, 0.05f}, {0.6f, 0.2f, 0.9f}};
// Row for row with baseColors. Both need SendBoxPalette::Count entries, since Index is the only
// bound on the lookup.
static constexpr Color shadowColors[] = {
    {0.415f, 0.135f, 0.166f}, {0.11f, 0.18f, 0.42f}, {0.1f, 0.32f, 0.14f}, {0.56f, 0.38f, 0.09f}, {0.28f, 0.11f, 0.4f}};

// The remainder of a negative number is negative in C++, so Count is added before the second
// remainder: -7 gives -2, then 3.
int SendBoxPalette::Index(int id) { return (id % Count + Count) % Count; }
Color SendBoxPalette::GetColor(int id) { return baseColors[Index(id)]; }
Color SendBoxPalette::GetShadowColor(int id) { return shadowColors[Index(id)]; }

void SendBoxPalette::Apply(SpriteRenderer* sprite, int id) {
    if (sprite) sprite->color = GetColor(id);
}

void SendBoxPalette::Apply(MeshRenderer* renderer, int id, int materialIndex) {
    if (!renderer) return;
    Material& material = renderer->OwnMaterial(materialIndex);
    material.SetColor(GetColor(id));
    material.shade = GetShadowColor(id);
}

// ---- over the board

static Object* BucketParent() {
    const LevelBase* level = LevelBase::instance.Get();
    return level ? level->bucketParent.Get() : nullptr;
}

void SendBoxVisual::Setup(PinDirection direction, float cellSpacing, int coverLength, int colorId) {
    // Read before the turn below, which may carry the launcher along. Put back afterwards with a
    // yaw about the world's up axis, it makes the glove face the same way for each direction of
    // the box.
    const Quaternion launcherRotation = launcher ? launcher->Rotation() : Quaternion(1, 0, 0, 0);
    (rotateRoot ? rotateRoot.Get() : object)
        ->SetLocalEuler({0, ForWay(direction, {0.0f, 0.0f, 180.0f, 90.0f, -90.0f}), 0});
    if (launcher) {
        launcher->SetRotation(Euler(0, gloveWorldYaw, 0) * launcherRotation);
        gloveRenderer = launcher->GetInChildren<MeshRenderer>(true);
        // Set only when the mesh sits below the launcher. It can then tilt by itself while the
        // flight turns the launcher; with the mesh on the launcher there is no separate tilt.
        if (gloveRenderer && gloveRenderer->object != launcher) gloveModel = gloveRenderer->object;
        SendBoxPalette::Apply(gloveRenderer, colorId, 0);
        // Bobs without end until Launch kills it. A height or duration of 0 turns it off.
        if (gloveIdleBobHeight > 0 && gloveIdleBobDuration > 0)
            Tweens::LocalMoveY(launcher, launcher->LocalPosition().y + gloveIdleBobHeight, gloveIdleBobDuration)
                .SetEase(Ease::InOutSine)
                .SetLoops(-1, Loop::Yoyo);
    }
    if (button) buttonRenderer = button->GetInChildren<MeshRenderer>(true);
    SendBoxPalette::Apply(buttonRenderer, colorId, 0);
    if (!buttonRoot) return;
    // Halfway between the first and the last covered cell: 1 spacing away for one cell, 1.5 for
    // two. Position and lid are set before the change of parent, because these local values are
    // meant for the template's own parent.
    buttonRoot->SetLocalPosition({0, buttonRoot->LocalPosition().y, float(coverLength + 1) * cellSpacing * 0.5f});
    FitCoverBox(cellSpacing, coverLength);
    if (Object* board = BucketParent()) buttonRoot->SetParent(board);
}

// From the middle of the first covered cell to that of the last, and its own width more.
void SendBoxVisual::FitCoverBox(float cellSpacing, int coverLength) {
    const MeshRenderer* lid = coverBox ? coverBox->Get<MeshRenderer>() : nullptr;
    if (!lid || !lid->mesh) return;
    const Bounds bounds = lid->LocalBounds();
    if (bounds.Size().z <= 0.0001f) return;
    const Vector3 scale = coverBox->LocalScale();
    // A scale for z, not a distance. With spacing 1 and a lid mesh 1 wide and 1 long at scale 1,
    // two cells give (1 + 1) / 1 = 2. Lengths 0 and 1 both give just the lid's width.
    const float length =
        (float(std::max(coverLength - 1, 0)) * cellSpacing + bounds.Size().x * scale.x) / bounds.Size().z;
    coverBox->SetLocalScale({scale.x, scale.y, length});
    // Scaling also moves a mesh whose middle is off its pivot; this brings the middle back to the
    // root's origin. A centre at 0.5 with length 2 needs -1.
    coverBox->SetLocalPosition({0, coverBox->LocalPosition().y, -bounds.Center().z * length});
}

void SendBoxVisual::OnDestroy() {
    // After a launch the root is destroyed once the lid is gone, and a root still below this
    // object goes with it. Only one that was handed to the board and not launched is left to clear
    // here.
    if (launched || !buttonRoot || buttonRoot->IsChildOf(object)) return;
    Tweens::Kill(buttonRoot);
    buttonRoot->Destroy();
}

// ---- the glove flies to the button, turns over on its way, and presses

struct SendBoxVisual::Flight {
    Vector3 points[4];                          // of a cubic curve
    Vector3 side;                               // it turns over about this axis
    // World rotations of the launcher: before the flight, relative to the frame of the curve, and
    // at the press. The two below are local ones of the model.
    Quaternion start, offset, punch;
    Quaternion modelStart, modelPress;

    Vector3 At(float u) const {
        const float v = 1 - u;
        return v * v * v * points[0] + 3 * v * v * u * points[1] + 3 * v * u * u * points[2] + u * u * u * points[3];
    }
    Vector3 TangentAt(float u) const {
        const float v = 1 - u;
        return 3 * v * v * (points[1] - points[0]) + 6 * v * u * (points[2] - points[1]) +
               3 * u * u * (points[3] - points[2]);
    }
    // The curve leaves straight up and arrives straight down, so this frame makes half a turn
    // about side on the way. Times offset, it gives start at one end and punch at the other.
    Quaternion Along(Vector3 tangent) const { return LookRotation(glm::cross(side, tangent), tangent); }
};

SendBoxVisual::Flight SendBoxVisual::PlanFlight() {
    constexpr Vector3 up(0, 1, 0);
    Flight flight;
    flight.start = launcher->Rotation();
    Vector3 top = button->Position();
    if (buttonRenderer) {
        const Bounds bounds = buttonRenderer->WorldBounds();
        top = {bounds.Center().x, bounds.max.y, bounds.Center().z};
    }
    Vector3 way = top - launcher->Position();
    way.y = 0;
    // With the glove right above the button there is no horizontal way, and normalizing it would
    // divide by zero.
    if (glm::length(way) < 0.01f) way = (rotateRoot ? rotateRoot.Get() : object)->Forward();
    flight.side = glm::normalize(glm::cross(up, glm::normalize(way)));
    flight.offset = glm::inverse(flight.Along(up)) * flight.start;
    flight.punch = glm::angleAxis(Pi, flight.side) * flight.start;

    // It stands on its lowest point, with its middle over the button.
    Vector3 stand(0);
    if (gloveModel) {
        flight.modelStart = gloveModel->LocalRotation();
        const Vector3 euler = gloveModel->LocalEuler();
        flight.modelPress = Euler(euler.x, euler.y, glovePressTiltZ);
    }
    // Poses the real glove as it will press, measures its bounds, and puts it back before anything
    // is drawn from it. The result is the lowest point relative to the launcher, which is then
    // taken off the target position.
    if (gloveRenderer) {
        launcher->SetRotation(flight.punch);
        if (gloveModel) gloveModel->SetLocalRotation(flight.modelPress);
        const Bounds bounds = gloveRenderer->WorldBounds();
        stand = Vector3(bounds.Center().x, bounds.min.y, bounds.Center().z) - launcher->Position();
        if (gloveModel) gloveModel->SetLocalRotation(flight.modelStart);
        launcher->SetRotation(flight.start);
    }
    const Vector3 from = launcher->Position(), to = top - stand + glovePressOffset;
    // A cubic with both inner points at one height rises three quarters of the way to them. For
    // ends at 0 and an arc of 1.3 they lie at 1.73 and the top at 1.3. The minimum of 0.01 keeps
    // them above both ends, so the curve still starts upwards and ends downwards.
    const float height = std::max(from.y, to.y) + std::max(gloveArcHeight, 0.01f) / 0.75f;
    flight.points[0] = from;
    flight.points[1] = {from.x, height, from.z};
    flight.points[2] = {to.x, height, to.z};
    flight.points[3] = to;
    return flight;
}

void SendBoxVisual::Launch(Callback<void()> onLidGone) {
    // A second call does nothing, and its callback isn't called.
    if (std::exchange(launched, true)) return;
    // Off the bucket, which leaves while the glove is still in flight.
    if (Object* board = BucketParent()) object->SetParent(board);
    // With no glove or button there is nothing to press, but the lid still has to go and the
    // caller still has to hear of it.
    if (!launcher || !button) {
        HideButtonAndBox(onLidGone);
        return object->Destroy();
    }
    // The idle bob has to stop before the flight is planned from the launcher's position, or it
    // would go on pulling at the height.
    Tweens::Kill(launcher);
    const Flight flight = PlanFlight();
    const Ref<Object> glove = launcher, model = gloveModel, pressed = button;
    const Vector3 contact = flight.points[3], pushed = contact - Vector3(0, buttonPressDepth, 0);
    const float pressAt = PressDelay();

    Sequence& press = Tweens::NewSequence();
    press.Append(Tweens::Value(0, 1, gloveFlyDuration, [=](float u) {
        glove->SetPosition(flight.At(u));
        Vector3 tangent = flight.TangentAt(u);
        // The target was shifted by stand and offset, so the curve may lean out of the plane
        // across side. That part is taken out to keep the frame square; if next to nothing
        // remains, the last rotation stays.
        tangent -= flight.side * glm::dot(tangent, flight.side);
        if (glm::length2(tangent) > 0.000001f) glove->SetRotation(flight.Along(tangent) * flight.offset);
    }).SetEase(gloveFlyCurve));
    if (model)
        press.Join(Tweens::Value(0, 1, gloveFlyDuration, [=](float part) {
            model->SetLocalRotation(glm::slerp(flight.modelStart, flight.modelPress, part));
        }).SetTarget(model));
    press.AppendCallback([=, this] {
        // Sets the exact contact pose, so that the push starts there whatever the last step of the
        // curve gave.
        glove->SetPose(contact, flight.punch);
        PlayPressParticle();
        SoundManager::Play("SendboxButton");
    });
    press.Append(Tweens::MoveY(pressed, pressed->Position().y - buttonPressDepth, buttonPushDuration));
    press.Join(Tweens::Move(glove, pushed, buttonPushDuration));
    press.AppendCallback([=, this] { HideButtonAndBox(onLidGone); });
    // With the defaults the glove shrinks from 0.45 to 0.65, which ends the sequence. The lid
    // needs until 0.72, so its tween is linked to the button root and not to this object.
    press.Insert(pressAt + 0.03f, Tweens::Scale(glove, 0, 0.2f).SetEase(Ease::InBack));
    press.LinkTo(object).OnComplete([this] { object->Destroy(); });
}

void SendBoxVisual::HideButtonAndBox(Callback<void()> onLidGone) {
    const Ref<Object> root = buttonRoot, lid = coverBox;
    // Without a root or a lid the caller is told at once, otherwise when the lid is flat.
    if (!root) return onLidGone();
    for (Object* part : root->Children())
        if (part != lid) Tweens::Scale(part, 0, buttonHideDuration).SetEase(Ease::InBack);
    if (!lid) {
        onLidGone();
        // The root stays until its parts have finished shrinking.
        Tweens::DelayedCall(buttonHideDuration, [root] { root->Destroy(); }).LinkTo(root);
        return;
    }
    const MeshRenderer* mesh = lid->Get<MeshRenderer>();
    const Vector3 scale = lid->LocalScale(), place = lid->LocalPosition();
    const float foot = mesh ? mesh->LocalBounds().min.y * scale.y : 0;
    // Flat, on its foot.
    Tweens::Value(1, 0, boxShrinkDuration,
        [=](float part) {
            lid->SetLocalScale({scale.x, scale.y * part, scale.z});
            // Scaling about the pivot would lift the underside, so the lid sinks by as much. With
            // its foot at -0.5 and half the height left, the underside is at -0.25, and the shift
            // of -0.25 brings it back to -0.5.
            lid->SetLocalPosition(place + Vector3(0, foot * (1 - part), 0));
        })
        .SetDelay(boxShrinkDelay)
        .SetEase(Ease::InQuad)
        .LinkTo(root)
        .OnComplete([root, onLidGone] {
            onLidGone();
            root->Destroy();
        });
}

void SendBoxVisual::PlayPressParticle() {
    if (!pressParticle || !button) return;
    Object* effect = Need(pressParticle).Create(BucketParent());
    effect->SetPosition(button->Position());
    // An effect that reports no lifetime is kept for 3 seconds. It hangs on the board, so it can
    // outlast the visual.
    const float life = Particles::LongestLifeOf(effect);
    Tweens::DelayedCall(life > 0 ? life : 3, [effect = Ref<Object>(effect)] { effect->Destroy(); }).LinkTo(effect);
}
