#pragma once
#include "app/services/purchases/ProductCatalogue.h"
#include "engine/async/Routine.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include <map>
#include <memory>

class Particles;

// Flies the icons of a reward into the main menu's counters, one lane for each kind. It only shows: whoever plays it
// grants, before or in the completion. One in the menu's scene.
class OfferRewardFlyAnimation : public Component {
public:
    enum class FlyKind : int32_t { Coin, Extra, Move, Fill, Life, NoAds };
    static PerRun<Ref<OfferRewardFlyAnimation>> Instance;

    static bool CanShowAny(const ProductReward& reward);
    // The completion comes exactly once: at the end, at once when nothing can fly now, or when the flight is cut off.
    void Play(const ProductReward& reward, RectTransform* spawnRect, bool deferPhysicalGrantUntilAnimationEnd,
        Callback<void()> onComplete = nullptr);
    bool IsRunning() const { return _running; }
    // For who buys on meanwhile: what was claimed is theirs at once. Icons in the air still fly.
    static void LandNow();
    static int TryGetBoosterSlot(FlyKind kind) {
        return kind >= FlyKind::Extra && kind <= FlyKind::Fill ? int(kind) - 1 : -1;
    }

    // Set in the scene file. Times are unscaled seconds.
    Ref<Particles> playButtonArrivalParticle;
    Ref<RectTransform> fallbackSpawnRect, iconsParent;
    float pathTowardScreenCenter = 0.58f, pathLateralScale = 0.28f, pathVerticalScale = 1.1f;
    Ref<Object> coinTarget, extraSlotTarget, moveBlockedTarget, fillABucketTarget, lifeTarget, noAdsTarget;
    Ref<Label> coinValueText, lifeOrTimerValueText;  // else the menu's
    float valueTweenDuration = 0.25f;
    const Template *coinIconTemplate = nullptr, *extraSlotIconTemplate = nullptr, *moveBlockedIconTemplate = nullptr,
                   *fillABucketIconTemplate = nullptr, *lifeIconTemplate = nullptr, *noAdsIconTemplate = nullptr;
    int maxCoinIcons = 10, maxLifeIcons = 3;
    int maxBoosterIconsPerType = 0;  // 0: as many as there are
    float startDelay = 0.12f, jumpDuration = 0.45f, arcHeight = 80, spawnStaggerDelay = 0.07f, spawnCircleRadius = 30;
    float iconScaleUpDuration = 0.2f, iconMoveUpAmount = 25, iconMoveUpDuration = 0.15f;
    bool hapticOnLand = true;
    float sameTargetPathSpread = 14, sameTargetLandingNudge = 5;
    std::string landCollectSfx = "Collect";
    bool playLandCollectSfx = true;
    float targetArrivalBlendToRest = 0.2f, targetArrivalScaleMultiplier = 1.08f;
    float targetArrivalScaleUpDuration = 0.16f, targetArrivalScaleDownDuration = 0.28f;

protected:
    void OnWake() override;
    void OnLateFrame() override;
    void OnDisable() override;

private:
    struct Lane {
        FlyKind kind;
        const Template* icon;
        Ref<Object> target;
        int count;
    };
    // A number on the menu that goes up by one step with each landing.
    struct Counter {
        int64_t from = 0, amount = 0, displayed = 0;
        int steps = 0, landed = 0;
        Ref<Tween> step;
    };

    std::vector<Lane> GroupIntoParallelLanes(const ProductReward& reward) const;
    Routine Fly(ProductReward reward, Ref<RectTransform> spawnRect);
    Routine CoFlyOneLane(Lane lane, Vector2 spawnCenter);
    void Launch(const Lane& lane, Vector2 spawnCenter, int index);
    void JumpToTarget(Object* icon, const Lane& lane, int index);
    void OnLanded(const Lane& lane, int index);
    void PlayTargetArrivalScaleOnce(const Lane& lane);
    void Land();
    void Finish();

    void BeginCounters(const ProductReward& reward, const std::vector<Lane>& lanes);
    void StepCounter(Counter& counter);
    void ShowCounter(const Counter& counter, int64_t value) const;
    void EndCounters();
    void KillCountingSteps();

    RectTransform* IconsParent() const;
    Vector2 ComputeSpawnCenterInParent(const RectTransform* spawnRect) const;

    bool _running = false;
    bool isGrantDeferred = false;  // until the end of the flight
    Routine playing;
    std::vector<Routine> flying;  // one for each lane
    Callback<void()> completion;
    Counter coins, lifeSeconds;
    Ref<Label> lifeCount;
    std::map<const Object*, Vector3> _arrivalTargetRestScale;
};
