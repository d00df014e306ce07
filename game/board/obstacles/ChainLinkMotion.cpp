/*
 * Keeps the pieces of a chain link swaying and makes them rattle while a bucket at either end
 * shakes. The idle motion stores each piece's rest pose and, late in each frame, poses it anew
 * from sine waves around that, so no error adds up. The shake boost listens to the buckets, gives
 * the motion a decaying impulse when a shake begins and eases its intensity up and down in
 * between. The two meet only in TriggerSwingImpulse and SetMotionIntensityMultiplier.
 */
#include "game/board/obstacles/ChainLinkMotion.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Time.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/ChainRing.h"
#include "game/level/LevelManager.h"
#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

TYPE_TABLE(ChainLinkIdleMotion, Component, OPTIONAL_FIELD(modelHolderOverride), FIELD(phaseSpreadPerLink),
    FIELD(waveFrequency), FIELD(swingEulerScale), FIELD(secondaryFrequencyMul), FIELD(secondarySwingScale),
    FIELD(breatheScaleAmplitude), FIELD(breatheFrequency), FIELD(breathePhaseSpreadPerLink), FIELD(impulseSwingEuler),
    FIELD(impulseSwingFrequency), FIELD(impulsePhaseSpreadPerLink), FIELD(impulseDecayPerSecond),
    FIELD(breatheSuppressionDuringImpulse));
TYPE_TABLE(ChainLinkIdleShakeBoost, Component, FIELD(boostedMultiplier), FIELD(rampUpSpeed), FIELD(rampDownSpeed),
    FIELD(swingImpulseStrength), FIELD(swingImpulseCooldown), FIELD(debugLogging));

// ---- which pieces

void ChainLinkIdleMotion::OnWake() {
    // Random starting points keep several links from swaying in step.
    _wavePhase = Random::Range(0.0f, 2 * Pi);
    _breathePhase = Random::Range(0.0f, 2 * Pi);
}

void ChainLinkIdleMotion::OnEnable() {
    _retryRefreshFrames = 0;
    RefreshSegmentsAndSnapshot();
}

void ChainLinkIdleMotion::OnDisable() {
    _impulseEnvelope = 0;
    PutBack();
}

Object* ChainLinkIdleMotion::ResolveHolder() const {
    if (modelHolderOverride) return modelHolderOverride;
    Object* holder = object->Find("ModelHolder");
    return holder ? holder : object;
}

static void Collect(Object* from, std::vector<Object*>& pieces) {
    // A piece that is passed over by name still has its children searched.
    if (!from->name.starts_with("ChainLink-x") &&
        (Contains(from->name, "ChainBox_Small") || Contains(from->name, "ChainLink_")))
        pieces.push_back(from);
    for (Object* child : from->Children()) Collect(child, pieces);
}

void ChainLinkIdleMotion::RefreshSegmentsAndSnapshot() {
    // The pieces must be back at rest before they are recorded, or a swung pose would become the
    // new rest pose and they would wander off with each refresh.
    PutBack();
    _segments.clear();
    std::vector<Object*> pieces;
    for (Object* model : ResolveHolder()->Children())
        if (model->IsActive()) Collect(model, pieces);
    const auto isSmall = [](const Object* piece) { return Contains(piece->name, "ChainBox_Small"); };
    // As soon as there is one small box, the pieces of the other kind are dropped.
    if (std::any_of(pieces.begin(), pieces.end(), isSmall))
        std::erase_if(pieces, [&](const Object* piece) { return !isSmall(piece); });
    const auto along = [this](const Object* piece) {
        return glm::dot(piece->Position() - object->Position(), object->Forward());
    };
    // The place in this order sets a piece's phase, so sorting along the forward axis makes the
    // wave run down the chain, whatever the order of the children. Pieces equally far along keep
    // the order they were found in.
    std::stable_sort(
        pieces.begin(), pieces.end(), [&](const Object* a, const Object* b) { return along(a) < along(b); });
    for (Object* piece : pieces)
        _segments.push_back({piece, piece->LocalPosition(), piece->LocalScale(), piece->LocalRotation()});
}

void ChainLinkIdleMotion::PutBack() {
    for (const Segment& segment : _segments) {
        if (!segment.object) continue;
        segment.object->SetLocalPosition(segment.position);
        segment.object->SetLocalRotation(segment.rotation);
        segment.object->SetLocalScale(segment.scale);
    }
}

// ---- how they move

void ChainLinkIdleMotion::SetMotionIntensityMultiplier(float multiplier) {
    // Even 0 leaves a quarter of the motion, and 10 is cut to 6.
    _motionIntensityMultiplier = Clamp(multiplier, 0.25f, 6.0f);
}

void ChainLinkIdleMotion::TriggerSwingImpulse(float strength) {
    // Impulses add up to a limit: 2 and then 1 give 2.35.
    if (strength > 0) _impulseEnvelope = std::min(_impulseEnvelope + strength, 2.35f);
}

void ChainLinkIdleMotion::OnLateFrame() {
    constexpr int mostRetries = 180;            // frames in which the pieces may still come
    if (_segments.empty() && _retryRefreshFrames < mostRetries) {
        _retryRefreshFrames++;
        RefreshSegmentsAndSnapshot();
    }
    for (size_t i = 0; i < _segments.size(); i++)
        if (_segments[i].object) Swing(_segments[i], float(i));
    // The exponential makes the decay independent of the frame rate: two frames of 0.01 seconds
    // weaken it as much as one of 0.02.
    _impulseEnvelope *= std::exp(-impulseDecayPerSecond * Time::Delta());
}

void ChainLinkIdleMotion::Swing(const Segment& segment, float index) const {
    const float phase = phaseSpreadPerLink * index;
    // Only the fraction of a cycle is turned into a float, so the motion stays smooth however long
    // the game runs: 1000.25 seconds at frequency 2 are 2000.5 cycles, which leaves 0.5 and so Pi.
    const auto cycles = [time = Time::Now()](
                            float frequency) { return float(std::fmod(time * double(frequency), 1.0)) * 2 * Pi; };
    const float first = std::sin(phase + _wavePhase + cycles(waveFrequency));
    const float second = std::cos(0.71f * phase + _wavePhase + cycles(waveFrequency * secondaryFrequencyMul));
    Vector3 swing = (swingEulerScale * first + secondarySwingScale * second) * _motionIntensityMultiplier;
    if (_impulseEnvelope > 0.0001f)
        swing += impulseSwingEuler * (_impulseEnvelope * std::sin(impulsePhaseSpreadPerLink * index +
                                                                  0.7f * _wavePhase + cycles(impulseSwingFrequency)));

    // With a suppression of 0.8, an impulse of 1 leaves a fifth of the breathing. A stronger one
    // takes away no more, as it is clamped to 1.
    const float breath = (1 - breatheSuppressionDuringImpulse * Clamp01(_impulseEnvelope)) *
                         _motionIntensityMultiplier * breatheScaleAmplitude;
    const float drift = breath * 0.25f * std::sin(0.55f * phase + _breathePhase + cycles(0.88f * breatheFrequency));
    // Multiplied from the right, the swing turns the piece about its own axes at rest.
    segment.object->SetLocalRotation(segment.rotation * Euler(swing));
    segment.object->SetLocalScale(segment.scale * (1 + breath * std::sin(_breathePhase + cycles(breatheFrequency) +
                                                                         breathePhaseSpreadPerLink * index)));
    segment.object->SetLocalPosition(segment.position + Vector3(0.7f, 0.45f, 0.55f) * drift);
}

// ---- the rattle

void ChainLinkIdleShakeBoost::OnWake() {
    _link = Get<ChainLink>();
    _idle = Get<ChainLinkIdleMotion>();
    if (!_idle)
        LogWarning("[ChainLinkIdleShakeBoost] '{0}' üzerinde ChainLinkIdleMotion yok; boost çalışmaz.", object->name);
}

void ChainLinkIdleShakeBoost::OnStart() { BindBuckets(); }

void ChainLinkIdleShakeBoost::BindBuckets() {
    // Without a ring it returns before _subscribed is set, so a later call can still bind.
    if (_subscribed || !_link || !_link->Ring()) return;
    _subscribed = true;
    Bucket *ringBucket = _link->Ring()->RingBucket(), *linkedBucket = _link->LinkedBucket();
    if (ringBucket) ringBucket->OnShakeStateChanged.Add(this, &ChainLinkIdleShakeBoost::OnBucketShake);
    // Both ends can be the same bucket, and a second subscription would report each of its shakes
    // twice.
    if (linkedBucket && linkedBucket != ringBucket)
        linkedBucket->OnShakeStateChanged.Add(this, &ChainLinkIdleShakeBoost::OnBucketShake);
    if (!debugLogging) return;
    const auto nameOf = [](const Bucket* bucket) { return bucket ? bucket->object->name : ""; };
    LogInfo("[ChainLinkIdleShakeBoost] '{0}' abonelik: ring bucket={1}", object->name, nameOf(ringBucket));
    LogInfo("[ChainLinkIdleShakeBoost] '{0}' abonelik: linked bucket={1}", object->name, nameOf(linkedBucket));
}

void ChainLinkIdleShakeBoost::OnBucketShake(Bucket* bucket, bool shaking) {
    if (!bucket) return;
    // Removing before adding keeps a bucket in the list once at most. Nothing removed means it was
    // not shaking yet, and only then may it set off an impulse.
    const bool isNew = std::erase_if(_shakingBuckets, [bucket](Bucket* each) { return each == bucket; }) == 0;
    if (shaking) _shakingBuckets.push_back(bucket);
    if (debugLogging)
        LogInfo(shaking ? "[ChainLinkIdleShakeBoost] '{0}' shake BAŞLADI → {1} (aktif uç sayısı={2})"
                        : "[ChainLinkIdleShakeBoost] '{0}' shake BİTTİ → {1} (aktif uç sayısı={2})",
            object->name, bucket->object->name, _shakingBuckets.size());
    if (!shaking || !isNew || !_idle || Time::Now() < _nextSwingImpulseTime) return;
    _idle->TriggerSwingImpulse(swingImpulseStrength);
    // With a cooldown of 0.5, an impulse at second 10 bars the next until 10.5, whichever bucket
    // starts to shake.
    _nextSwingImpulseTime = Time::Now() + double(swingImpulseCooldown);
}

void ChainLinkIdleShakeBoost::OnFrame() {
    if (!_idle) return;
    std::erase_if(_shakingBuckets, [](const Bucket* each) { return !each; });   // destroyed as they shook
    // Once the game has ended the motion calms down even if buckets are still listed as shaking.
    const bool isCalm = _shakingBuckets.empty() || (LevelManager::instance && LevelManager::instance->IsGameEnded());
    const float target = isCalm ? 1 : boostedMultiplier;
    const float step = (_displayMultiplier < target ? rampUpSpeed : rampDownSpeed) * Time::Delta();
    // Moves by one step at most and never past the target: from 1.9 towards 2 a step of 0.3 adds
    // just 0.1.
    _displayMultiplier += Clamp(target - _displayMultiplier, -step, step);
    _idle->SetMotionIntensityMultiplier(_displayMultiplier);
}

void ChainLinkIdleShakeBoost::OnDestroy() {
    // The idle motion may live on without this component and would otherwise keep the last
    // intensity.
    if (_idle) _idle->SetMotionIntensityMultiplier(1);
}
