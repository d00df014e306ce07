/*
 * Sends a key from the lid of its bucket to a waiting lock and releases what that lock held when
 * the flight is over. FindAndUnlock looks for a bucket with a lock of the key's colour first and
 * for a chain group second, and HandleKeyLogic picks the matching flight. The target is marked as
 * opening at take-off, so a key that starts meanwhile passes it by, while the lock itself falls
 * only in the callback at the end. Both flights finish in EndFlight. Initialize has to run first,
 * as it sets the bucket and the holder.
 */
#include "game/board/buckets/Key.h"
#include "engine/base/TypeTable.h"
#include "engine/render/TrailRenderer.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/ChainBase.h"
#include "game/flow/ScriptableManager.h"
#include "game/flow/SoundManager.h"
#include "game/level/LevelBase.h"
#include <algorithm>

RECORD_TABLE(Key, FIELD(keyRenderer), FIELD(trailRenderer));

static constexpr float DownPosition = -0.03f;   // of the holder on a closed lid
static const Vector3 aQuarterTurn(0, 0, 90);

void Key::Initialize(Bucket* newBucket) {
    bucket = newBucket;
    // Remembered here because TakeOff gives the key another parent; asked later, Parent() would
    // lead to the lock.
    holder = keyRenderer ? keyRenderer->Parent() : nullptr;
    if (trailRenderer) trailRenderer->SetEnabled(false);
}

// ---- the holder follows the lid

void Key::MoveParent(float height) {
    if (holder)
        ScriptableManager::EaseAsAvailable(
            Tweens::LocalMoveY(holder, height, ScriptableManager::AvailableDuration(0.3f)));
}
void Key::AnimateParentToZero() { MoveParent(upPosition); }
void Key::AnimateParentToHundred() { MoveParent(DownPosition); }
void Key::SetParentToZero() {
    if (holder) holder->SetLocalPosition({holder->LocalPosition().x, 0, holder->LocalPosition().z});
}

// ---- which lock

static Object* PadlockOf(const Object* chain) {
    // For a chain object named "A" this looks for "ChainLock_A". One that is switched off counts
    // as none, so a group whose padlock was hidden after a flight is not chosen again.
    Object* padlock = chain->Find("ChainLock_" + chain->name);
    return padlock && padlock->IsActiveSelf() ? padlock : nullptr;
}

// Closed, of that colour, and no key is flying to it yet.
static bool IsWaitingForKey(const ChainBase* chain, BallTypes color) {
    // The check for an empty group matters to FindLockBucketWithSameColor, which takes the front
    // bucket without asking.
    return chain->groupBallType == color && !chain->isOpening && !chain->chainBuckets.empty() &&
           PadlockOf(chain->object);
}

static ChainBase* FindChain(BallTypes color) {
    for (const Object* group : LevelBase::instance->chains)
        if (auto* chain = group ? group->Get<ChainBase>() : nullptr; chain && IsWaitingForKey(chain, color))
            return chain;
    return nullptr;
}

Bucket* Key::FindLockBucketWithSameColor(BallTypes color) const {
    const LevelBase* level = LevelBase::instance.Get();
    if (!level) return nullptr;
    // The first match in the order of the level's list wins, so that order decides which of
    // several equal locks opens first.
    for (Bucket* each : level->buckets)
        if (each && each->lockObj.isLock && each->lockObj.lockColor == color && !each->lockObj.isOpening) return each;
    const ChainBase* chain = FindChain(color);
    return chain ? chain->chainBuckets.front().Get() : nullptr;
}

// A bucket with a lock of the key's colour stands for itself, whatever else holds it.
bool Key::IsChainLock(const Bucket* lockBucket) const {
    // These are the conditions of the search above turned round; change both together, or a key
    // could take the wrong flight.
    return !lockBucket->lockObj.isLock || lockBucket->lockObj.lockColor != keyColor || lockBucket->lockObj.isOpening;
}

void Key::FindAndUnlock() {
    if (Bucket* lockBucket = FindLockBucketWithSameColor(keyColor)) HandleKeyLogic(bucket, lockBucket);
}

void Key::HandleKeyLogic(Bucket* keyBucket, Bucket* lockBucket) {
    if (IsChainLock(lockBucket)) HandleChainLockLogic(keyBucket, lockBucket);
    else HandleNormalLockLogic(keyBucket, lockBucket);
}

// ---- the flight

// On the way it turns to point into the lock.
void Key::TakeOff(Object* lockLook, const Object* insert) {
    // Comes before the tweens, because the local angles and places they aim at are measured within
    // the lock.
    keyRenderer->SetParent(lockLook);
    if (insert) Tweens::LocalRotate(keyRenderer, insert->LocalEuler(), 0.4f);
    if (trailRenderer) trailRenderer->SetEnabled(true);
    if (keyRenderer->ChildCount() > 1) Tweens::Scale(keyRenderer->Child(1), 0, 0.15f);  // the disc that it lay on
    Tweens::LocalRotate(keyRenderer->Child(0), Vector3(0), 0.5f);
}

static void Hide(Object* look) {
    if (look) look->SetActive(false);
}

// The key is used up. Whatever waited for it may go on now.
static void EndFlight(const Ref<Bucket>& keyBucket, const Ref<Object>& keyLook, const Ref<Bucket>& lockBucket) {
    Hide(keyLook);
    if (keyBucket) {
        // The bucket counts as carrying a key until this point, so a key that finds no lock keeps
        // its flag.
        keyBucket->key.isKey = false;
        keyBucket->SetAroundBuckets();
    }
    if (lockBucket) {
        lockBucket->SetAroundBuckets();
        if (Bucket* partner = lockBucket->rope.connectedBucket) partner->SetAroundBuckets();    // it was held, too
    }
    // Asked last, when the key is used up and the buckets it concerned have been refreshed.
    if (LevelBase::instance) LevelBase::instance->CheckFail();
}

void Key::HandleNormalLockLogic(Bucket* keyBucket, Bucket* lockBucket) {
    Lock& lock = lockBucket->lockObj;
    // A multiple lock with count 2 goes to 1 with the first key and stays shut; the second gives 0
    // and opens it. For a single lock the count isn't touched. Counting at take-off rather than on
    // arrival lets keys in the air at the same time add up correctly.
    const bool opens = !lock.isMultipleLock || --lock.count < 1;
    lock.isOpening = opens;
    const Ref<Object> look = keyRenderer, lockLook = lock.lockRenderer;
    // The callbacks run long after this call has returned, so they hold Refs and test them instead
    // of using the plain pointers.
    const Ref<Bucket> from = keyBucket, to = lockBucket;
    const auto end = [=] {
        if (opens && to) {
            to->lockObj.isLock = to->lockObj.isOpening = false;
            Hide(lockLook);
        }
        EndFlight(from, look, opens ? to : nullptr);
    };
    // Without the parts to animate, the lock still opens, only at once.
    if (!look || look->ChildCount() < 1 || !lockLook || lockLook->ChildCount() < 3) return end();  // nothing to show
    const Object *insert = lockLook->Child(1), *approach = lockLook->Child(2);
    TakeOff(lockLook, insert);
    Sequence& flight = Tweens::NewSequence();
    // An opening flight lasts 0.2 + 0.3 + 0.2 + 0.5 = 1.2 seconds; one that only lowers the count
    // ends after 0.9.
    flight.Append(Tweens::LocalMove(look, approach->LocalPosition(), 0.2f))
        .Append(Tweens::LocalMove(look, insert->LocalPosition(), 0.3f));
    flight.Append(Tweens::LocalRotate(look->Child(0), aQuarterTurn, 0.2f));
    flight.AppendCallback([to] {
        SoundManager::Play("Unlock");
        // The count fell at take-off; the label follows only now, as the key turns.
        if (to && to->lockObj.isMultipleLock) to->lockObj.UpdateCounterText(true);
    });
    if (opens)
        flight.Append(Tweens::Scale(lockLook, 0, 0.5f).SetEase(Ease::InBack)).AppendCallback([] {
            SoundManager::Play("LockDisapear");
        });
    else flight.Append(Tweens::Scale(look, 0, 0.2f).SetEase(Ease::InBack));
    flight.LinkTo(lockLook).OnComplete(end);
}

void Key::HandleChainLockLogic(Bucket* keyBucket, Bucket* lockBucket) {
    // Nothing has changed since the search, so this finds the same group whose front bucket came
    // in as lockBucket.
    const Ref<ChainBase> chain = FindChain(keyColor);
    if (!chain) return;
    chain->isOpening = true;
    const Ref<Object> look = keyRenderer, padlock = PadlockOf(chain->object);
    const Ref<Bucket> from = keyBucket, to = lockBucket;
    const auto end = [=] {
        SoundManager::Play("LockDisapear");
        Hide(padlock);
        // The group is released before EndFlight refreshes the bucket, so the refresh already sees
        // it without its chain.
        if (chain) chain->EnableChainBuckets();
        EndFlight(from, look, to);
    };
    if (!look || look->ChildCount() < 1) return end();
    TakeOff(padlock, chain->keyPos);
    const Object* over = chain->backPos ? chain->backPos.Get() : padlock.Get();
    const Object* into = chain->keyPos ? chain->keyPos.Get() : padlock.Get();
    Tweens::NewSequence()
        .Append(Tweens::Path(look, {over->Position(), into->Position()}, 0.5f))
        .Append(Tweens::LocalRotate(look->Child(0), aQuarterTurn, 0.2f))
        .AppendCallback([] { SoundManager::Play("Unlock"); })
        .Append(Tweens::Scale(padlock, 0, 0.5f).SetEase(Ease::InBack))
        .LinkTo(padlock)
        .OnComplete(end);
}
