#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

// Lets the pieces of a chain link sway and breathe, and swing after a jolt. Only looks depend on it. Stands on the
// template of the links.
class ChainLinkIdleMotion : public Component {
public:
    void SetMotionIntensityMultiplier(float multiplier);    // 0.25 to 6
    void TriggerSwingImpulse(float strength);
    float SwingImpulse() const { return _impulseEnvelope; }

    // ---- Set by the template. Sways are in degrees about each axis, frequencies in cycles a second, spreads
    // in radians from one piece to the next.
    Ref<Object> modelHolderOverride;            // else the child "ModelHolder", else the link itself
    float phaseSpreadPerLink = 0.42f, waveFrequency = 0.44f;
    Vector3 swingEulerScale{1.4f, 0.9f, 1.1f};
    float secondaryFrequencyMul = 1.37f;
    Vector3 secondarySwingScale{0.45f, 0.35f, 0.4f};
    float breatheScaleAmplitude = 0.004f, breatheFrequency = 0.33f, breathePhaseSpreadPerLink = 0.28f;
    Vector3 impulseSwingEuler{19, 13.5f, 16.5f};
    float impulseSwingFrequency = 5.6f, impulsePhaseSpreadPerLink = 0.72f, impulseDecayPerSecond = 2.85f;
    float breatheSuppressionDuringImpulse = 0.9f;

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnLateFrame() override;
    void OnDisable() override;

private:
    struct Segment {                            // a piece, and how it lies at rest
        Ref<Object> object;
        Vector3 position{0}, scale{1};
        Quaternion rotation{1, 0, 0, 0};
    };
    Object* ResolveHolder() const;
    void RefreshSegmentsAndSnapshot();
    void PutBack();
    void Swing(const Segment& segment, float index) const;

    std::vector<Segment> _segments;             // along the link
    float _wavePhase = 0, _breathePhase = 0;
    int _retryRefreshFrames = 0;
    float _motionIntensityMultiplier = 1, _impulseEnvelope = 0;
};

// Rattles a link while one of the two buckets that it joins shakes, as after a tap that was refused.
class ChainLinkIdleShakeBoost : public Component {
public:
    void BindBuckets();

    float boostedMultiplier = 2.85f, rampUpSpeed = 32, rampDownSpeed = 8;       // a second
    float swingImpulseStrength = 1.85f, swingImpulseCooldown = 0.055f;
    bool debugLogging = false;

protected:
    void OnWake() override;
    void OnStart() override;
    void OnFrame() override;
    void OnDestroy() override;

private:
    void OnBucketShake(Bucket* bucket, bool shaking);

    Ref<ChainLink> _link;
    Ref<ChainLinkIdleMotion> _idle;
    std::vector<Ref<Bucket>> _shakingBuckets;
    bool _subscribed = false;
    float _displayMultiplier = 1;
    double _nextSwingImpulseTime = 0;
};
