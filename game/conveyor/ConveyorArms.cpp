/*
 * Runs a side arm's standing queue: it sets the points on their path, shows hidden balls in their
 * colour as they near the head, outlines them during a tutorial and closes gaps. Start launches
 * timed routines that work on conveyorPoints, where index 0 is the head. ConveyorArmsChecker takes
 * balls off that head and calls back here to reveal the next hidden run and to step the pattern.
 * The list and the children of the points' container describe the same queue, so code that drops a
 * point must take it out of both.
 */
#include "game/conveyor/ConveyorArms.h"
#include "engine/async/Routine.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Outline.h"
#include "engine/scene/Time.h"
#include "engine/tween/Tween.h"
#include "game/conveyor/ArmsFollower.h"
#include "game/conveyor/Ball.h"
#include "game/conveyor/ConveyorArmsChecker.h"
#include "game/conveyor/CustomSplineFollower.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/level/FXPoolManager.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "game/level/QuestionMark.h"

TYPE_TABLE(ConveyorArms, Conveyor, FIELD(armsChecker), FIELD(followerStartValue), FIELD(moveDirection));

// ---- start; the level root places points and balls

void ConveyorArms::OnWake() {
    Conveyor::OnWake();
    // Set after the base's wake, so that the arm's own start value stands whatever the base did
    // with the field.
    minFollowerPosition = followerStartValue;
}

void ConveyorArms::OnStart() {
    // The three routines run side by side, each with its own wait: one frame, 0.5 seconds and 2
    // seconds. Conveyor::OnStart isn't called, so an arm gets none of the base's start work.
    SetUpAfterFrame();
    OutlineHiddenBallsInTutorial();
    RevealHeadAfterStart();
}

Routine ConveyorArms::SetUpAfterFrame() {
    co_await NextFrame();
    SetupCustomSplineFollowers();
}

void ConveyorArms::SetupCustomSplineFollowers() {
    RefreshConveyorPoints();
    LevelBase* level = LevelBase::instance.Get();
    if (conveyorPoints.size() < 2 || !level) return;
    for (Object* point : conveyorPoints)
        if (auto* follower = point->Get<CustomSplineFollower>()) {
            // SetSpline also moves the point to its present position on the path, so it needn't
            // wait for a step to stand right.
            follower->SetSpline(conveyorComputer);
            follower->followSpeed = level->followerSpeed;
        }
    level->ApplySavedConveyorUiBoostIfNeeded();
}

// ---- hidden runs show their colour when their first ball becomes the head of the queue

Routine ConveyorArms::RevealHeadAfterStart() {
    co_await Seconds(2);
    CheckAndRevealFirstHiddenArmsFollower(false);
}

void ConveyorArms::CheckAndRevealFirstHiddenArmsFollower(bool fromFillABucket) {
    // With false, places 1 to 3 hidden in one colour and another colour at 4, the walk starts at 1
    // and reveals three points. If place 0 is hidden in that same colour, it starts at 0 and
    // reveals four.
    size_t start = fromFillABucket ? 0 : 1;     // else the present head is about to go
    const auto followerAt = [this](size_t index) {
        Object* point = index < conveyorPoints.size() ? conveyorPoints[index].Get() : nullptr;
        return point ? point->Get<ArmsFollower>() : nullptr;
    };
    const ArmsFollower* first = followerAt(start);
    // This one place decides: if it has no follower or is already shown, hidden runs further back
    // stay hidden.
    if (!first || !first->isHidden) return;
    const BallTypes colour = first->ballType;
    if (const ArmsFollower* head = followerAt(0); head && head->isHidden && head->ballType == colour)
        start = 0;     // of the same run
    for (size_t i = start; i < conveyorPoints.size(); i++) {
        ArmsFollower* follower = followerAt(i);
        // A point without a follower doesn't end the run; a shown one or another colour does.
        if (!follower) continue;
        if (!follower->isHidden || follower->ballType != colour) break;
        RevealPoint(follower->object, colour);
        follower->RevealBall();
    }
}

static void FadeToMaterial(MeshRenderer* renderer, const Material* target) {
    if (!target) return;
    // A copy, since the tween writes into the renderer's own material and must blend from the
    // colours it had at the start. When the fade ends, the shared target takes the place of the
    // own material.
    const Material before = renderer->OwnMaterial();
    Tweens::Value(0, 1, 0.5f,
        [renderer = Ref<MeshRenderer>(renderer), before, target](float t) {
            if (!renderer) return;
            Material& own = renderer->OwnMaterial();
            own.color = Lerp(before.color, target->color, t);
            own.shade = Lerp(before.shade, target->shade, t);
            own.light = Lerp(before.light, target->light, t);
        })
        .LinkTo(renderer->object)
        .OnComplete([renderer = Ref<MeshRenderer>(renderer), target] {
            if (renderer) renderer->SetSharedMaterial(target);
        });
}

void ConveyorArms::RevealPoint(Object* point, BallTypes colour) {
    // The holders are children 0 to 4, so the mark is looked for at 5. It is switched off, not
    // removed, which leaves the child indices as they are.
    if (point->ChildCount() > HolderCount && point->Child(HolderCount)->Get<QuestionMark>()) {
        Object* mark = point->Child(HolderCount);
        FXPoolManager::PlayFX("particles/HiddenUnlock", mark->Position());
        mark->SetActive(false);
    }
    for (int k = 0; k < std::min(HolderCount, point->ChildCount()); k++) {
        Ball* ball = Ball::On(point->Child(k));
        if (!ball || ball->ballType != colour) continue;
        ball->isHidden = false;
        for (auto* renderer : ball->object->GetAllInChildren<MeshRenderer>())
            FadeToMaterial(renderer, Ball::MaterialOf(colour));
    }
}

// ---- the tutorial that explains hidden balls

static const TutorialManager* RunningTutorial() {
    const TutorialManager* tutorial = TutorialManager::OfLevel();
    return tutorial && tutorial->IsToBePassed() ? tutorial : nullptr;
}

// The loops run over the live list and children, so a visitor must not add, remove or reparent
// points or balls.
template <class Visit> static void ForEachHiddenBall(const std::vector<Ref<Object>>& points, Visit visit) {
    for (const Object* point : points)
        for (int k = 0; point && k < std::min(Conveyor::HolderCount, point->ChildCount()); k++)
            if (Ball* ball = Ball::On(point->Child(k)); ball && ball->isHidden) visit(ball);
}

Routine ConveyorArms::OutlineHiddenBallsInTutorial() {
    co_await Seconds(0.5);
    const LevelData* level = LevelManager::instance ? LevelManager::instance->selectedLevel : nullptr;
    if (!level || !level->hasHiddenBallTutorial || !RunningTutorial()) co_return;
    ForEachHiddenBall(conveyorPoints, [this](Ball* ball) {
        auto* outline = ball->Get<Outline>();
        if (!outline) outline = ball->object->AddComponent<Outline>();
        outline->color = Color(1, 235.0f / 255, 4.0f / 255);
        outline->width = 3;
        outline->SetEnabled(true);
        PulseOutline(outline);
    });
}

// The outline comes by value as a Ref, because the routine lives on over many frames and has to
// notice when the component is gone.
Routine ConveyorArms::PulseOutline(Ref<Outline> outline) {
    float phase = 0;                            // rises to 1, falls to 2
    while (outline && outline->IsEnabled()) {
        if (!RunningTutorial()) {
            outline->SetEnabled(false);
            break;
        }
        // Phase 0.5 gives alpha 0.5 on the way up and 1.5 gives 0.5 on the way down, so one pulse
        // takes two seconds.
        outline->color.a = phase < 1 ? phase : 2 - phase;
        phase += Time::Delta();
        if (phase >= 2) phase = 0;
        co_await NextFrame();
    }
}

void ConveyorArms::DisableHiddenBallOutlines() {
    ForEachHiddenBall(conveyorPoints, [this](Ball* ball) {
        auto* outline = ball->Get<Outline>();
        if (!outline) return;
        // PulseOutline checks this flag each frame, so switching it off ends the ball's pulse too.
        outline->SetEnabled(false);
        const Vector3 at = ball->Position();
        LogInfo("ConveyorArms {0}: Disabled outline for hidden ball at ({1:F2}, {2:F2}, {3:F2})", object->name, at.x,
            at.y, at.z);
    });
}

// ---- the queue moves

void ConveyorArms::MoveAnimationConveyor(float speed) {
    // The old step must stop before the offset is read, or two tweens would write it. The new one
    // starts from wherever the pattern is; at speed 1 and direction 1 it moves by 0.25.
    if (conveyorTween) conveyorTween->Kill();
    if (!conveyorMaterial) return;
    const float now = conveyorMaterial->OwnMaterial().offset.x;
    conveyorTween = &Tweens::Value(now, now + speed * 0.25f * moveDirection, 0.2f,
        [surface = conveyorMaterial](float offset) {
            if (surface) surface->OwnMaterial().offset.x = offset;
        })
                         .SetEase(Ease::OutQuad)
                         .LinkTo(object);
}

// Asks about tweens on the points, not on the balls that lie on them. An empty queue counts as
// still.
bool ConveyorArms::IsAnyBallMoving() const {
    for (const Object* point : conveyorPoints)
        if (point && Tweens::IsTweening(point)) return true;
    return false;
}

void ConveyorArms::ShiftBallsForward() {
    LogInfo("ConveyorArms {0}: ShiftBallsForward çağrıldı", object->name);
    CloseGaps();
}

Routine ConveyorArms::CloseGaps() {
    if (IsAnyBallMoving()) LogInfo("ConveyorArms {0}: Toplar hareket halinde, bekleniyor...", object->name);
    co_await Until([this] { return !IsAnyBallMoving(); });
    // Nothing is awaited from here on, so no other routine finds the list and the container half
    // closed.
    std::vector<Ref<Object>> loaded;
    for (Object* point : conveyorPoints) {
        if (!point) continue;
        if (point->ChildCount() == 0 || point->Child(0)->ChildCount() == 0) {
            point->SetParent(nullptr);          // the queue is what its container holds
            point->Destroy();
            continue;
        }
        // The place counts loaded points only: if points 1 and 2 of five are empty, point 3 goes
        // to place 1 and point 4 to place 2. A point beyond the recorded places stays in the queue
        // but isn't moved.
        const size_t place = loaded.size();
        loaded.push_back(point);
        if (!armsChecker || place >= armsChecker->cashPosition.size()) continue;
        if (auto* follower = point->Get<ArmsFollower>())  // the queue may step forward meanwhile
            follower->MoveAndRotate(armsChecker->cashPosition[place], armsChecker->cashRotation[place], 0.3f);
    }
    conveyorPoints = loaded;
}
