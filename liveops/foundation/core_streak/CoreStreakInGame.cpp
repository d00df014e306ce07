/*
 * Fills buckets by rocket at the start of a level, as many as the streak has earned and the board
 * has targets for. CheckRockets reads the number and starts Fire, which waits for tutorials and
 * then has Launch pick the targets, show the banner and send a rocket to each. rocketCount ties
 * them together: Launch sets it, each arrival lowers it through the rocket's callback, and Fire
 * holds the input until it is 0. Only then does Fire refresh what stands round the filled places.
 */
#include "liveops/foundation/core_streak/CoreStreakInGame.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "engine/async/Routine.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/Random.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Camera.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/UiMoves.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/Compass.h"
#include "game/board/obstacles/LightBlocker.h"
#include "game/board/obstacles/ObstacleBlocker.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/boosters/InputHold.h"
#include "game/conveyor/input/RaycastController.h"
#include "game/flow/SoundManager.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/level/FXPoolManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "liveops/foundation/core_streak/CoreStreakConfig.h"
#include "liveops/offers/conveyor_speed/ConveyorSpeedIngameOfferController.h"
#include "liveops/offers/conveyor_speed/ConveyorSpeedOfferProduct.h"
#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

TYPE_TABLE(CoreStreakRocket, Component, FIELD(visuals), FIELD(impactParticle));
TYPE_TABLE(CoreStreakInGame, Component, FIELD(rocketPrefab), FIELD(group), FIELD(textRectT), FIELD(rocketParent),
    FIELD(rocketCountText), FIELD(conveyorSpeedOffer));

// The cell has to point back: a bucket whose cell holds another one, or none, doesn't count.
static bool StandsOnItsCell(const Bucket* bucket) { return bucket->grid && bucket->grid->bucket() == bucket; }

static bool IsBesideCompass(const LevelBase& level, const Bucket* bucket) {
    return std::ranges::any_of(
        level.compasses, [=](const Compass* compass) { return compass && compass->IsBeside(bucket->grid); });
}

// Plain buckets that the player couldn't take yet, in any order.
static std::vector<Bucket*> Targets(const LevelBase& level) {
    std::vector<Bucket*> found;
    for (Bucket* bucket : level.buckets)
        if (bucket && bucket->row != 0 && bucket->object->IsActive() && StandsOnItsCell(bucket) &&
            !bucket->isClickabe() && bucket->canMovedByBooster() && !bucket->HasAnyFeature() &&
            !IsBesideCompass(level, bucket))
            found.push_back(bucket);
    // An obstacle can track a bucket that passed all the tests above, so those are struck out
    // afterwards.
    for (const ObstacleBlocker* obstacle : level.obstacles)
        if (obstacle) std::erase(found, obstacle->TrackedBucket());
    // Launch takes its targets from the front, so the shuffle is what makes the choice random.
    Random::Shuffle(found);
    return found;
}

// Beyond the display's edge, and not too close to the target.
static Vector3 SpawnPoint(const Camera& camera, Vector3 target) {
    // The display runs from 0 to 1 on both axes, so each of these points lies outside it on at
    // least one.
    std::vector<Vector2> points{{-0.2f, 1.2f}, {1.2f, 1.2f}, {1.2f, 0.8f}, {0.5f, 1.2f}, {-0.2f, 0.8f}};
    const Vector2 goal(camera.WorldToViewport(target));
    // For a target at (0.5, 0.8), the point (0.5, 1.2) is 0.4 away and goes, while (-0.2, 0.8) is
    // 0.7 away and stays. The list can't run empty: the two points at height 0.8 are 1.4 apart, so
    // no target is within 0.5 of both.
    std::erase_if(points, [&](Vector2 point) { return glm::distance(point, goal) <= 0.5f; });
    return camera.ViewportToWorld({points[size_t(Random::Range(0, int(points.size())))], 2});
}

static Vector3 Across(Vector3 a, Vector3 b) {
    const Vector3 cross = glm::cross(a, b);
    // Parallel vectors have no direction across; zero then just leaves out the bend, where
    // normalizing would divide by zero.
    return glm::length(cross) > 0.00001f ? glm::normalize(cross) : Vector3(0);
}

// A bow or a corkscrew.
static std::vector<Vector3> Course(Vector3 start, Vector3 end, Vector3 forward) {
    const Vector3 way = end - start, side = Across(way, forward);
    // About half of the rockets take the bow, with one point halfway that lies a unit to either
    // side of the straight line.
    if (Random::Range(0, 100) < 50) return {start + 0.5f * way + (Random::Range(-1.0f, 1.0f) >= 0 ? side : -side), end};
    // The corkscrew passes one side nearer to the camera, then a point square to both side and
    // view, then the other side farther away.
    return {start + 0.3f * way + side - forward, start + 0.5f * way + Across(side, forward),
        start + 0.7f * way - side + forward, end};
}

// ---- one rocket

void CoreStreakRocket::Initialize(
    Bucket* newTarget, float delay, const Object* camera, Callback<void()> newOnComplete) {
    constexpr float seconds = 1;
    target = newTarget;
    onComplete = std::move(newOnComplete);
    prevPos = Position();
    const float pitch = Random::Range(0.9f, 1.1f);
    // The path is fixed here with the target's present place: a bucket that moves later isn't
    // followed.
    Tween& flight = Tweens::Path(object, Course(Position(), target->Position(), camera->Forward()), seconds);
    flight.SetDelay(delay).SetEase(Ease::InQuad).OnStart([this, pitch] {
        visuals->SetActive(true);
        // The shrinking starts 0.85 s into the flight and ends 0.15 s after the impact, well
        // before OnReached destroys the object at 0.5 s.
        Tweens::Scale(visuals, 0, 0.3f).SetDelay(seconds - 0.15f).SetEase(Ease::OutCubic);
        SoundManager::Play("ShuffleSound", pitch);
    });
    flight.OnUpdate([this, view = camera->Rotation()] { FaceTheWay(view); }).OnComplete([this] { OnReached(); });
}

void CoreStreakRocket::FaceTheWay(Quaternion view) {
    // The new place is stored even when the move is then skipped as too short, so each move is
    // measured from the last update.
    const Vector3 moved = Position() - std::exchange(prevPos, Position());
    const Vector2 seen{glm::dot(moved, view * Vector3(1, 0, 0)), glm::dot(moved, view * Vector3(0, 1, 0))};
    if (glm::dot(seen, seen) <= 0.000001f) return;
    object->SetRotation(view);
    // The nose is up at angle 0. A move to the right, (1, 0), gives atan2(-1, 0) = -90 degrees, a
    // quarter turn clockwise.
    visuals->SetLocalEuler({0, 0, std::atan2(-seen.x, seen.y) * 180 / Pi});
}

// A filling by rocket is booked as a move: one more used, one fewer left. The level's flag is set
// even without analytics.
static void CountMove() {
    LevelBase::instance->missesMoves = true;
    PuzzleAnalytics* analytics = PuzzleAnalytics::Instance;
    if (!analytics) return;
    analytics->AddMovesUsed(1);
    analytics->AddMovesLeft(-1);
}

void CoreStreakRocket::OnReached() {
    onComplete();                               // whatever fails below: no taps count until all have come
    CallLater(0.5f, [this] { object->Destroy(); });
    if (target && BoosterManager::instance) {
        FXPoolManager::PlayFX(impactParticle, target->Position() + Vector3(0, 0.7f, -0.3f));
        SoundManager::Play("BombExplode", 1.2f);
        // Set before the filling and taken back only if the bucket still stands on its cell
        // afterwards. The filling may also end the bucket's life, so target is tested again below.
        target->isOnArea = true;
        if (target->fillABucketBoosterParticle) target->fillABucketBoosterParticle->SetActive(false);
        BoosterManager::instance->FillBucketByRocket(target);
        if (target && StandsOnItsCell(target)) target->isOnArea = false;  // refused: it stays a bucket like any other
        else CountMove();
    }
}

// ---- all of them

// A ring closes round what a rocket is going to fill.
static void Mark(const Bucket* bucket, float pitch) {
    Object* ring = bucket->fillABucketBoosterParticle;
    if (!ring || ring->IsActiveSelf()) return;
    ring->SetActive(true);
    Object* marks = ring->Parent();
    marks->SetLocalScale(1.8f);
    Tweens::Scale(marks, 1, 0.35f).SetEase(Ease::OutBack);
    SoundManager::Play("Collect", pitch);
}

void CoreStreakInGame::CheckRockets(LevelBase* levelBase) {
    const CoreStreakConfig* config = CoreStreakConfig::InUse();
    if (!config) throw InvalidOperationException("Core streak won't work without InitializeManager!");
    // With 0 rockets Fire never starts, so the input isn't held either.
    if (const int rockets = config->GetRocketCount(CoreStreakConfig::Progress())) Fire(levelBase, rockets);
}

static bool IsLessonDue() {
    const TutorialManager* lesson = TutorialManager::OfLevel();
    return lesson && lesson->IsToBePassed();
}

Routine CoreStreakInGame::Fire(Ref<LevelBase> level, int rockets) {
    {
        // This hold ends with its block, before the waits below: a lesson needs the player's taps.
        const InputHold hold;
        co_await EndOfFrame();
        co_await EndOfFrame();
    }
    if (IsLessonDue()) {  // it shows its element as it is: rockets could use that up
        co_await Until([] { return !IsLessonDue(); });
        co_await Seconds(1);  // for what the first box sets going
        if (conveyorSpeedOffer)
            co_await Until([offer = conveyorSpeedOffer] { return !offer->IsFeatureTutorialBlockActive(); });
        co_await Until([] {  // nor do they come into a booster's work, or below an open card
            return !LevelBase::HasBlockingBucketMovementInProgress() && !BoosterManager::IsAtWork() &&
                   !RaycastController::IsBoardCovered();
        });
        // The level can end during these waits, and then no rocket comes.
        if (!LevelManager::instance || LevelManager::instance->IsGameEnded()) co_return;
    }
    // Outside the branch above, since this tutorial can be active when no lesson of the level is
    // due.
    if (conveyorSpeedOffer && conveyorSpeedOffer->IsAnyTutorialActive())
        co_await Until([] { return ConveyorSpeedOfferProduct::SpeedUpTutorialFullyComplete(); });
    {
        // Held from before the launch until the last rocket is in, so that the player can't use up
        // a target in between.
        const InputHold hold;
        if (level) Launch(level, rockets);
        // Without targets or a camera nothing was launched, and the checks below have nothing to
        // follow up.
        if (!IsFiring()) co_return;
        while (IsFiring()) co_await NextFrame();
    }
    if (!level) co_return;
    level->UpdateAllBucketsAroundCheck();
    // These places were noted at launch, because a filled bucket may have left its cell or be gone
    // by now.
    for (const Vector3& place : bucketPoses) Bucket::CheckAndTriggerNearbyBoxingBoxes(place);
    for (LightBlocker* light : level->lightBlockers)
        if (light) light->OnMoveDoneRefresh();
}

void CoreStreakInGame::Launch(LevelBase* level, int rockets) {
    level->UpdateAllBucketsAroundCheck();
    const std::vector<Bucket*> targets = Targets(*level);
    const Camera* camera = Camera::Main();
    if (targets.empty() || !camera) return;
    // Set only after the returns above, so that Fire doesn't wait for rockets that were never
    // made. Five rockets and two targets give 2.
    rocketCount = std::min(rockets, int(targets.size()));
    const float bannerSeconds = ShowBanner(rocketCount);
    bucketPoses.clear();
    for (int i = 0; i < rocketCount; i++) {
        Bucket* target = targets[size_t(i)];
        bucketPoses.push_back(target->Position());
        // The ring closes well before its rocket lands. For i = 2 it comes at bannerSeconds +
        // 0.34, while the rocket starts at bannerSeconds + 0.6 and lands a second later. The
        // bucket may be gone by then, hence the Ref.
        Tweens::DelayedCall(bannerSeconds - 0.1f + 0.22f * float(i), [aim = Ref(target), i] {
            if (aim) Mark(aim, 1 + 0.1f * float(i));
        }).SetTarget(this);
        Object* rocket =
            Need(rocketPrefab).Create(SpawnPoint(*camera, target->Position()), camera->object->Rotation(), object);
        Need<CoreStreakRocket>(rocket).Initialize(
            target, bannerSeconds + 0.3f * float(i), camera->object, [this] { OnRocketCompleted(); });
    }
}

// Tells how long it takes.
float CoreStreakInGame::ShowBanner(int rockets) {
    group->object->SetActive(true);
    group->alpha = 0;
    group->blocksTouches = true;
    rocketCountText->SetText(Format("x{0}", rockets));
    textRectT->SetLocalScale(0);
    rocketCountText->object->SetLocalScale(0);

    Sequence& show = Tweens::NewSequence();
    show.Append(UiMoves::Fade(group, 1, 0.3f).SetEase(Ease::OutCubic));
    show.Join(Tweens::Scale(textRectT, 1, 0.5f).SetEase(Ease::OutBack)).AppendInterval(0.2f);
    show.Append(Tweens::LocalMoveY(textRectT, 250, 0.5f).SetRelative().SetEase(Ease::InOutQuad));
    show.Join(Tweens::Scale(rocketCountText->object, 1, 0.5f).SetDelay(0.2f).SetEase(Ease::OutBack));
    for (int i = 0; i < rocketParent->ChildCount(); i++) {
        Object* icon = rocketParent->Child(i);
        // With more rockets than icons, all icons show and the text still gives the full number.
        icon->SetActive(i < rockets);
        icon->SetLocalScale(0);
        show.Join(Tweens::Scale(icon, 1, 0.5f).SetDelay(0.2f).SetEase(Ease::OutBack));
    }
    show.AppendCallback([this] { group->blocksTouches = false; });  // nobody has tapped it away: the next tap counts
    show.Append(UiMoves::Fade(group, 0, 0.5f).SetEase(Ease::OutCubic));
    // The fade was appended last and takes 0.5 s, so this is the moment when it begins.
    const float start = show.Duration() - 0.5f;  // they take off, to come back as those that fill the boxes
    show.InsertCallback(start, [] { SoundManager::Play("ShuffleSound", 1.3f); });
    for (int i = 0; i < std::min(rockets, rocketParent->ChildCount()); i++)
        show.Insert(start + 0.01f * float(i),
            Tweens::LocalMove(rocketParent->Child(i), {900, 1300, 0}, 0.46f).SetRelative().SetEase(Ease::InBack));
    show.SetTarget(this).OnComplete([this] { group->object->SetActive(false); });
    // Read after the inserts, as they can lengthen the banner: icon i is away 0.46 + 0.01 * i s
    // after start, so five icons just fit into the fade's 0.5 s.
    return show.Duration();
}

void CoreStreakInGame::OnRocketCompleted() {
    rocketCount--;
    // The earlier shake is finished at once, which puts the camera back. A new one begun halfway
    // would take the shifted place for the resting one.
    if (camShake) camShake->Kill(true);
    if (const Camera* camera = Camera::Main()) camShake = &Tweens::ShakePosition(camera->object, 0.5f, Vector3(0.3f));
}
