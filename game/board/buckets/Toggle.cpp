#include "game/board/buckets/Toggle.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "engine/tween/Animator.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketPathfinder.h"
#include "game/flow/SoundManager.h"

RECORD_TABLE(Toggle, FIELD(toggleRenderer), FIELD(zipAnimator));

void Toggle::Initialize(Bucket* newBucket) {
    if (!newBucket) return LogError("Toggle: Initialize'da bucket null olamaz");
    bucket = newBucket;
}

void Toggle::SetAsSwitchBucket() {
    if (!bucket) return LogError("Toggle: SetAsSwitchBucket'da bucket null olamaz");
    isToggle = true;
    isToggleActive = switchState;
    ShowLids(false);
    if (toggleRenderer) toggleRenderer->SetActive(true);
    ShowZip(!isToggleActive);
    if (zipAnimator) zipAnimator->Play(isToggleActive ? "ToggleClose" : "ToggleOpen", 1);
    bucket->SetClickabe(false);                 // until the board has been looked at
}

// ---- it opens and closes

void Toggle::ToggleState() {
    if (!bucket) return LogError("Toggle: Bucket null - ToggleState çağrılamıyor");
    if (bucket->isMoving) return;
    SoundManager::Play(isToggleActive ? "ToggleOn" : "ToggleOff");
    SetClosed(!isToggleActive);
}

void Toggle::SetSwitchState(bool closed) {
    if (!bucket) return LogError("Toggle: SetSwitchState'de bucket null olamaz");
    LogInfo("Toggle state değiştiriliyor: {0}, newState = {1}", bucket->object->name, closed);
    SetClosed(closed);
}

// An open zip alone frees nothing: the board decides whether the bucket may be tapped.
void Toggle::SetClosed(bool closed) {
    if (closed) {                               // the bucket sinks as long as its zip still counts as open
        bucket->SetClickabe(false);
        bucket->SetOutline(false, false);
    }
    isToggleActive = switchState = closed;
    ShowZip(!closed);
    bucket->SetAroundBuckets();
    if (BucketPathfinder::instance) BucketPathfinder::instance->UpdateAllBucketsPathfinding();
}

void Toggle::Remove() {
    if (!bucket) return;
    if (toggleRenderer) toggleRenderer->SetActive(false);
    ShowLids(true);
    isToggle = isToggleActive = false;
}

// ---- looks

void Toggle::ShowZip(bool open) {
    if (zipAnimator) zipAnimator->SetSwitch("Open", open);
}

void Toggle::ShowLids(bool shown) {
    for (MeshRenderer* lid : bucket->bucketAvailabilityRenderers)
        if (lid) lid->SetEnabled(shown);
}

void Toggle::SetStateTemp(bool open) {
    if (!bucket) return LogError("Toggle: Bucket null - ToggleState çağrılamıyor");
    if (bucket->isMoving) return;
    SoundManager::Play(open ? "ToggleOn" : "ToggleOff");
    ShowZip(open);
}

void Toggle::ResetStateTemp() {
    if (!bucket) return LogError("Toggle: Bucket null - ToggleState çağrılamıyor");
    if (bucket->isMoving) return;
    SoundManager::Play(isToggleActive ? "ToggleOn" : "ToggleOff");
    SetClosed(isToggleActive);
}
