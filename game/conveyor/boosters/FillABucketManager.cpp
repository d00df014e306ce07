/*
 * Moves balls from the belts into a bucket, either by a plain jump or in a show at mid-screen.
 * Both entries go through BeginFill, which returns the units to move or nothing, and end in
 * FinishFill, which spends the booster, reports to the tutorial and schedules the closing of the
 * arms. The show runs on as a routine after its entry method has returned, so its timing and the
 * delay given to FinishFill must agree. The remaining methods mark the buckets that may be filled
 * and rank them.
 */
#include "game/conveyor/boosters/FillABucketManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Haptics.h"
#include "engine/render/Camera.h"
#include "engine/tween/Tween.h"
#include "engine/ui/SpriteRenderer.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/Ball.h"
#include "game/conveyor/ConveyorArms.h"
#include "game/conveyor/ConveyorArmsChecker.h"
#include "game/conveyor/boosters/BoosterHelpers.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/boosters/InputHold.h"
#include "game/conveyor/boosters/LooseUnit.h"
#include "game/flow/GameManager.h"
#include "game/flow/SoundManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/GamePanel.h"
#include "game/flow/hud/TosoPanel.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/level/LevelBase.h"
#include <algorithm>

TYPE_TABLE(FillABucketManager, Component);

PerRun<Ref<FillABucketManager>> FillABucketManager::instance;

static constexpr float JumpSeconds = 0.5f, JumpPower = 2;
static constexpr float ShowScale = 3.5f, ShowDepth = 5, FirstUnitAt = 0.6f, UnitGap = 0.02f;

void FillABucketManager::OnWake() {
    // A second manager stops here: it neither replaces the first nor registers with the
    // GameManager.
    if (instance) return;
    instance = this;
    object->KeepAcrossScenes();
    if (GameManager::instance) GameManager::instance->fillABucketManager = this;
}

// ---- what both fills share

// Closes the panel in any case. None: the fill is refused.
static std::vector<LooseUnit> BeginFill(Bucket* bucket) {
    if (GamePanel* hud = UIManager::Hud()) hud->CloseFillABucketPanel();
    if (bucket && bucket->isOnArea && bucket->CanCollectBalls())
        return TakeBallsFor(BucketToFill(bucket), "FillABucket");
    LogInfo("FillABucketManager: Bucket null veya area'da değil veya henüz top alamaz");
    return {};
}

// Nothing is spent; the player sees and hears it.
static void Refuse(Bucket* bucket) {
    bucket->PlayInvalidClickShakeFeedback();
    SoundManager::Play("FullArea");
    Haptics::Play(Haptic::Light);
    if (bucket->CanCollectBalls()) TosoPanel::Tell("No matching balls!");
}

// Called only once there are units to move, which is why a refused fill costs nothing. The delay
// has to outlast the flights, or the arms would close up while balls are still in the air.
void FillABucketManager::FinishFill(bool consumeInventory, float shiftDelay) {
    DeactivateFillBoosterParticles();
    if (consumeInventory && BoosterManager::instance) BoosterManager::instance->DecreaseFillABucketCount();
    CheckAndUpdateTutorial();
    ShiftConveyor(shiftDelay);
}

void FillABucketManager::CheckAndUpdateTutorial() {
    TutorialManager* tutorial = TutorialManager::OfLevel();
    if (!tutorial) return;
    tutorial->CompleteStageOnBoosterUse();
    LogInfo("FillABucketManager: Tutorial stage completion kontrolü yapıldı");
}

// ---- the plain fill

void FillABucketManager::FillABucket(Bucket* bucketToFill, bool consumeInventory) {
    LogInfo("FillABucketManager: FillABucket çağrıldı");
    const std::vector<LooseUnit> units = BeginFill(bucketToFill);
    // A fill that costs nothing fails silently; the shake and sound are for a player who tried to
    // spend a booster.
    if (units.empty() && bucketToFill && consumeInventory) Refuse(bucketToFill);
    if (units.empty()) return;
    for (const LooseUnit& unit : units) unit.FlyIn(JumpSeconds, LooseUnit::Arc(JumpPower));
    SoundManager::Play("Booster Use");
    // Slightly longer than the 0.5 s jump, so the balls have landed before the arms move.
    FinishFill(consumeInventory, 0.6f);
}

// ---- the fill in the middle of the screen

// The inner bucket of a multi box had a label and a shine of its own for the show.
static void TakeBackProps(Bucket* inner) {
    if (inner->percentText) inner->percentText->object->DestroyNow();
    if (inner->shine) inner->shine->object->DestroyNow();
    inner->SetText();
}

// Runs past the end of the call that starts it, so it owns a copy of the units and holds the
// buckets by Ref, testing them again after the waits. The list must not be empty, since the first
// unit tells which bucket is shown. That can be an inner bucket, different from the tapped box.
static Routine ShowFill(LevelBase* level, Ref<Bucket> tapped, std::vector<LooseUnit> units) {
    // Lives as long as the routine, so input returns when the flight back starts, not when it
    // ends. Until then isMoving still keeps this box from being put on show again.
    const InputHold hold;
    const Ref<Bucket> shown = units[0].bucket;
    tapped->SetShake(false);
    tapped->isMoving = true;                    // so that nothing shakes it back into its slot
    tapped->PrepareMultibucketForFill();
    // Running tweens are finished before place and scale are read; otherwise the bucket would
    // later return to some halfway position or size.
    Tweens::Complete(shown->object);
    const Vector3 prevPlace = shown->object->LocalPosition(), prevScale = shown->object->LocalScale();
    const Vector3 showPoint = level->levelCamera->ViewportToWorld({0.5f, 0.5f, ShowDepth});
    Tweens::Move(shown->object, showPoint, 0.5f).SetEase(Ease::OutQuart);
    Tweens::Scale(shown->object, ShowScale, 0.5f).SetEase(Ease::OutQuart);
    // Repeats without end, so it has to be killed by hand once the last unit is in.
    const Ref<Tween> boxScaleTween =
        &Tweens::PunchScale(shown->squash, {0, 0.06f, 0}, 0.3f, 10, 0).SetDelay(1).SetLoops(-1);
    shown->SetShine(true);
    if (!shown->mainBoxRenderers.empty())
        WorldText::cover = shown->mainBoxRenderers[0];          // no label of the board shines through it

    for (size_t j = 0; j < units.size(); j++) {
        // The first unit leaves at 0.6 s, just after the bucket's 0.5 s move to the middle. The
        // tenth (j = 9) leaves at 0.6 + 0.02 * 9 = 0.78 s and lands at 1.28 s.
        const float wait = FirstUnitAt + UnitGap * float(j);
        units[j].Ride(wait);
        units[j]
            .FlyIn(JumpSeconds, LooseUnit::Arc(JumpPower), [] { Haptics::Play(Haptic::Light); })
            .SetDelay(wait)
            .OnStart([pitch = RisingPitch(j, units.size())] { SoundManager::Play("Collect", pitch); });
    }
    // Covers the last landing: for ten units it waits 0.6 + 0.2 + 0.5 = 1.3 s.
    co_await Seconds(FirstUnitAt + UnitGap * float(units.size()) + JumpSeconds);
    if (boxScaleTween) boxScaleTween->Kill(true);
    co_await Seconds(0.6f);
    // The bucket may be gone or breaking up by now; then there is nothing to fly back, and just
    // the tapped box is released.
    if (shown && !shown->isInDestruction()) {
        Tweens::LocalMove(shown->object, prevPlace, 0.5f).SetEase(Ease::OutQuart);
        // The clean-up hangs on the end of this tween, so the box counts as moving until it is
        // back. Either bucket can vanish during that half second, hence the tests. The fail check
        // comes last, when isMoving is already cleared.
        Tweens::Scale(shown->object, prevScale, 0.5f).SetEase(Ease::OutQuart).OnKill([shown, tapped] {
            WorldText::cover = nullptr;
            if (tapped) tapped->isMoving = false;
            if (shown && shown != tapped) TakeBackProps(shown);
            BoosterManager::CheckFailSoon();
        });
        shown->SetShine(false);
    } else if (tapped) tapped->isMoving = false;
}

void FillABucketManager::FillABucketAnimation(Bucket* bucketToFill, bool consumeInventory) {
    LogInfo("FillABucketManager: FillABucketAnimation çağrıldı");
    // Leaves before BeginFill, so a repeated tap neither takes more balls nor shows a refusal.
    if (bucketToFill && bucketToFill->isOnArea && bucketToFill->isMoving) return;       // it is on show already
    const std::vector<LooseUnit> units = BeginFill(bucketToFill);
    if (units.empty() && bucketToFill && consumeInventory) Refuse(bucketToFill);
    if (units.empty()) return;
    ShowFill(LevelBase::instance, bucketToFill, units);
    // Equals the time until the bucket starts back: for ten units 0.2 + 1.7 = 1.9 s, the same as
    // the show's 1.3 s plus its pause of 0.6 s. A change to the show's waits needs one here.
    FinishFill(consumeInventory, UnitGap * float(units.size()) + 1.7f);
}

// ---- the arms close up

static Routine ShiftConveyorAfterFill(LevelBase* level, float delay) {
    co_await Seconds(delay);
    LogInfo("FillABucketManager: Follower hareket timer'ı kontrol ediliyor...");
    co_await Until([] { return !ConveyorArmsChecker::isMovingFollowers(); });
    LogInfo("FillABucketManager: Follower hareket timer'ı bitti, ekstra güvenlik süresi bekleniyor...");
    co_await Seconds(0.2f);
    ConveyorArms* const arms[] = {level->conveyorarmsLeft, level->conveyorarmsRight};
    // Both arms shift before either reveals a hidden follower, and the fail check waits for both,
    // so that it judges the closed-up belts.
    for (ConveyorArms* arm : arms)
        if (arm) arm->ShiftBallsForward();
    for (ConveyorArms* arm : arms)
        if (arm) arm->CheckAndRevealFirstHiddenArmsFollower(true);
    level->CheckFail();
}

void FillABucketManager::ShiftConveyor(float delay) {
    // Drops a shift that is still waiting, so two quick fills lead to one shift, timed by the
    // later.
    shiftConveyorRoutine.Stop();
    if (LevelBase* level = LevelBase::InPlay()) shiftConveyorRoutine = ShiftConveyorAfterFill(level, delay);
}

// ---- which buckets can be filled

void FillABucketManager::ActivateFillBoosterParticles() {
    for (Bucket* bucket : SlotBuckets())
        if (bucket->fillABucketBoosterParticle) bucket->fillABucketBoosterParticle->SetActive(IsFillable(bucket));
}

void FillABucketManager::DeactivateFillBoosterParticles() {
    if (!LevelBase::instance) return;
    // Goes through the level's whole list, not just the slots, so a bucket that has left its slot
    // since loses its mark too.
    for (Bucket* bucket : LevelBase::instance->buckets)
        if (bucket && bucket->fillABucketBoosterParticle) bucket->fillABucketBoosterParticle->SetActive(false);
}

// Says nothing about balls on the belts; HasAvailableBallsForFill answers that.
bool FillABucketManager::IsFillable(const Bucket* bucket) {
    return bucket && bucket->isOnArea && bucket->CanCollectBalls() && !bucket->ice.isIce && !bucket->hidden.isHidden &&
           !bucket->lockObj.isLock && !bucket->crate.isCrate;
}

bool FillABucketManager::HasAvailableBallsForFill(Bucket* bucket) { return bucket && !BallsToTakeFor(bucket).empty(); }

// Best is a full bucket that leaves a slot which any other can take. A multi box goes on in its slot with another
// colour, and a little box would only wait there for its other half.
static int WorthToFill(Bucket* bucket) {
    Bucket* filled = BucketToFill(bucket);
    const int units = LooseUnit::OfBall * int(BallsToTakeFor(filled).size());
    if (units == 0) return 0;
    // A bucket at 40 percent needs 60 units to count as full here.
    const bool getsFull = RoundToInt(filled->fakePercent) + units >= 100;  // a few units may be left to wait for
    if (!getsFull || filled != bucket) return 1;
    const bool staysPainted = bucket->area && bucket->area->PaintCount() > 1;  // this one takes off one
    return staysPainted ? 2 : 3;
}

bool FillABucketManager::TryGetBestFillableBucket(Bucket*& bucket) {
    bucket = nullptr;
    if (!LevelBase::instance) return false;
    // Starts below the lowest worth, 0, so a bucket without balls to take is still chosen when
    // there is no better one.
    int most = -1;
    for (Bucket* each : LevelBase::instance->buckets) {
        if (!IsFillable(each) || each->little.isLittle) continue;
        const int worth = WorthToFill(each);
        // On a tie the earlier bucket stays: of the worths 1, 3, 3 the second is taken.
        if (worth <= most) continue;
        bucket = each;
        most = worth;
    }
    return bucket;
}

std::vector<Ball*> FillABucketManager::GetBallsInBucket(const Bucket* bucket) {
    return bucket ? bucket->GetBalls() : std::vector<Ball*>();
}

bool FillABucketManager::IsBallInAnyBucket(const Ball* ball) {
    const Object* above = ball ? ball->object->Parent() : nullptr;
    // Looks at most three parents up; a bucket any higher is not found.
    for (int step = 1; above && step <= 3; step++, above = above->Parent()) {
        if (!above->Get<Bucket>()) continue;
        LogInfo("Top {0} parent'ının {1}. seviyesinde bucket bulundu: {2}", ball->object->name, step, above->name);
        return true;
    }
    return false;
}
