/*
 * Flies icons of a reward from a starting place to the menu's targets and lets the coin and life
 * counters rise as they land. Play starts Fly, which runs one lane for each kind of reward side by
 * side; every icon passes through Launch, JumpToTarget and OnLanded. When the lanes are done, Land
 * settles the counters and Finish calls the completion, on which the grant may depend. LandNow and
 * OnDisable reach Finish early. The two counters, the running flag and the completion are shared
 * by one flight at a time.
 */
#include "liveops/offers/ui/OfferRewardFlyAnimation.h"
#include "app/menu/MainMenu.h"
#include "engine/base/Random.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Haptics.h"
#include "engine/render/Particles.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "game/flow/BusSystem.h"
#include "game/flow/DataManager.h"
#include "game/flow/SoundManager.h"
#include "game/flow/coins/CoinPanel.h"
#include "game/flow/lives/LifePanel.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/offers/OfferBoosterIconResolver.h"
#include "liveops/offers/OfferIapContext.h"
#include <climits>

TYPE_TABLE(OfferRewardFlyAnimation, Component, FIELD(playButtonArrivalParticle), FIELD(fallbackSpawnRect),
    OPTIONAL_FIELD(iconsParent), FIELD(pathTowardScreenCenter), FIELD(pathLateralScale), FIELD(pathVerticalScale),
    FIELD(coinTarget), FIELD(extraSlotTarget), FIELD(moveBlockedTarget), FIELD(fillABucketTarget), FIELD(lifeTarget),
    FIELD(noAdsTarget), OPTIONAL_FIELD(coinValueText), OPTIONAL_FIELD(lifeOrTimerValueText), FIELD(valueTweenDuration),
    FIELD(coinIconTemplate), FIELD(extraSlotIconTemplate), FIELD(moveBlockedIconTemplate),
    FIELD(fillABucketIconTemplate), FIELD(lifeIconTemplate), FIELD(noAdsIconTemplate), FIELD(maxCoinIcons),
    FIELD(maxBoosterIconsPerType), FIELD(maxLifeIcons), FIELD(startDelay), FIELD(jumpDuration), FIELD(arcHeight),
    FIELD(spawnStaggerDelay), FIELD(spawnCircleRadius), FIELD(iconScaleUpDuration), FIELD(iconMoveUpAmount),
    FIELD(iconMoveUpDuration), FIELD(hapticOnLand), FIELD(sameTargetPathSpread), FIELD(sameTargetLandingNudge),
    FIELD(landCollectSfx), FIELD(playLandCollectSfx), FIELD(targetArrivalBlendToRest),
    FIELD(targetArrivalScaleMultiplier), FIELD(targetArrivalScaleUpDuration), FIELD(targetArrivalScaleDownDuration));

using Flight = OfferRewardFlyAnimation;
PerRun<Ref<Flight>> Flight::Instance;

// The middle of two opposite corners: (0, 0) and (100, 40) give (50, 20).
static Vector2 CenterOf(const RectTransform* rect) {
    const Vector4 area = rect->LocalArea();
    return Vector2(area.x + area.z, area.y + area.w) / 2.0f;
}

// A quarter turn of the way, scaled to length 1: (3, 4) becomes (-0.8, 0.6). The lower bound keeps
// a way of no length from dividing by zero.
static Vector2 Across(Vector2 way) { return Vector2(-way.y, way.x) / std::max(glm::length(way), 0.001f); }

void Flight::OnWake() {
    if (!Instance) Instance = this;
}

// The menu is left under way: what was paid for must not wait for a flight that never ends.
void Flight::OnDisable() {
    playing.Stop();
    KillCountingSteps();
    // If no flight is under way the completion is empty and nothing is called.
    Finish();
}

RectTransform* Flight::IconsParent() const { return iconsParent ? iconsParent.Get() : RectTransform::Of(object); }

std::vector<Flight::Lane> Flight::GroupIntoParallelLanes(const ProductReward& reward) const {
    // A limit of 0 or less means no limit, for boosters only. For coins and life a limit of 0
    // removes the lane.
    const int mostBoosters = maxBoosterIconsPerType > 0 ? maxBoosterIconsPerType : INT_MAX;
    std::vector<Lane> lanes{{FlyKind::Coin, coinIconTemplate, coinTarget, std::min(reward.coinAmount, maxCoinIcons)},
        {FlyKind::Extra, extraSlotIconTemplate, extraSlotTarget, std::min(reward.extraSlotAmount, mostBoosters)},
        {FlyKind::Move, moveBlockedIconTemplate, moveBlockedTarget,
            std::min(reward.moveBlockedBucketAmount, mostBoosters)},
        {FlyKind::Fill, fillABucketIconTemplate, fillABucketTarget, std::min(reward.fillABucketAmount, mostBoosters)},
        {FlyKind::Life, lifeIconTemplate, lifeTarget, std::min(reward.lifeMinute, maxLifeIcons)},
        {FlyKind::NoAds, noAdsIconTemplate, noAdsTarget, reward.grantsNoAds ? 1 : 0}};
    // The code below relies on this: a lane has at least one icon, so its count can divide, and
    // its template and target were set when it was made. A reward dropped here is merely not
    // shown.
    std::erase_if(lanes, [](const Lane& lane) { return lane.count < 1 || !lane.icon || !lane.target; });
    return lanes;
}

bool Flight::CanShowAny(const ProductReward& reward) {
    // Tests Instance too, so a caller that gets true may use it.
    return Instance && Instance->IsActiveAndEnabled() && !Instance->GroupIntoParallelLanes(reward).empty();
}

void Flight::Play(const ProductReward& reward, RectTransform* spawnRect, bool deferPhysicalGrantUntilAnimationEnd,
    Callback<void()> onComplete) {
    // A refused flight still calls its completion at once, since the caller may have put the grant
    // there. The flight already running keeps its own.
    if (_running || !IsActiveAndEnabled() || !IconsParent() || !CanShowAny(reward)) {
        if (onComplete) onComplete();
        return;
    }
    // All three are set before Fly starts, because BeginCounters reads the grant mode and Finish
    // takes the completion.
    _running = true;
    isGrantDeferred = deferPhysicalGrantUntilAnimationEnd;
    completion = std::move(onComplete);
    playing = Fly(reward, spawnRect);
}

// The reward is taken by value: the routine lives on across its waits, when the caller's object
// may be gone.
Routine Flight::Fly(ProductReward reward, Ref<RectTransform> spawnRect) {
    const std::vector<Lane> lanes = GroupIntoParallelLanes(reward);
    KillCountingSteps();
    for (const Lane& lane : lanes) {
        // Tweens on the target are ended before its scale is noted, or a pulse under way would be
        // taken for the rest scale.
        Tweens::Kill(lane.target, true);
        _arrivalTargetRestScale[lane.target.Get()] = lane.target->LocalScale();
    }
    if (startDelay > 0) co_await UnscaledSeconds(startDelay);

    BeginCounters(reward, lanes);
    const Vector2 spawnCenter = ComputeSpawnCenterInParent(spawnRect);
    flying.clear();
    // Every lane is started before the first is awaited, so they overlap and the longest sets the
    // duration.
    for (const Lane& lane : lanes) flying.push_back(CoFlyOneLane(lane, spawnCenter));
    for (size_t lane = 0; lane < flying.size(); lane++) co_await flying[lane];
    Land();
}

void Flight::LandNow() {
    // Only a flight whose grant waits for its end is cut short.
    if (!Instance || !Instance->_running || !Instance->isGrantDeferred) return;
    Instance->playing.Stop();
    // The lanes are routines of their own and would otherwise go on launching icons.
    for (const Routine& lane : Instance->flying) lane.Stop();
    Instance->Land();
}

void Flight::Land() {
    // Has to come before Finish, which clears the amounts that are needed here.
    EndCounters();
    OfferIapContext::ClearOpenSourceRect();
    Finish();
}

void Flight::Finish() {
    _running = false;
    coins = lifeSeconds = {};
    // The completion is emptied before it is called, so it can't run twice, and with the running
    // flag already down it may start another flight.
    if (const Callback<void()> call = std::exchange(completion, nullptr)) call();
}

Vector2 Flight::ComputeSpawnCenterInParent(const RectTransform* spawnRect) const {
    // The caller's rectangle comes first, then the remembered one, then the fallback; with none of
    // them the icons start at the parent's origin.
    if (!spawnRect) spawnRect = OfferIapContext::OpenSourceRect();
    if (!spawnRect) spawnRect = fallbackSpawnRect;
    if (!spawnRect) return Vector2(0);
    // Goes by way of world space, as the rectangle may hang under a different parent than the
    // icons.
    return Vector2(
        IconsParent()->object->PointToLocal(spawnRect->object->PointToWorld(Vector3(CenterOf(spawnRect), 0))));
}

// ---- the icons

Routine Flight::CoFlyOneLane(Lane lane, Vector2 spawnCenter) {
    for (int index = 0; index < lane.count; index++) {
        if (index > 0) co_await UnscaledSeconds(spawnStaggerDelay);
        Launch(lane, spawnCenter, index);
    }
    // Counted from the last launch, with the stagger of the lane added once more: 3 icons 0.1 s
    // apart wait 0.2 s longer here than a single one.
    co_await UnscaledSeconds(
        jumpDuration + spawnStaggerDelay * float(lane.count - 1) + iconScaleUpDuration + iconMoveUpDuration + 0.05f);
}

void Flight::Launch(const Lane& lane, Vector2 spawnCenter, int index) {
    Object* icon = Need(lane.icon).Create(IconsParent()->object);
    // Coins, life and NoAds have no booster slot and keep the sprite of their template.
    if (auto* image = icon->Get<Image>(); image && TryGetBoosterSlot(lane.kind) >= 0)
        image->sprite = OfferBoosterIconResolver::Resolve(TryGetBoosterSlot(lane.kind), image->sprite);
    // The root spreads the starts evenly over the disc; without it they would crowd in the middle.
    // A random 0.25 gives half the radius, which encloses a quarter of the area.
    const float angle = Random::Range(0.0f, 2 * Pi), reach = spawnCircleRadius * std::sqrt(Random::Value());
    const Vector2 start = spawnCenter + reach * Vector2(std::cos(angle), std::sin(angle));
    // Read before the icon is shrunk to 0, as this is the size it grows back to.
    const Vector3 fullScale = icon->LocalScale();
    icon->SetLocalPosition(Vector3(start, 0));
    icon->SetLocalScale(0);
    Tweens::NewSequence()
        .Append(Tweens::Scale(icon, fullScale, iconScaleUpDuration).SetEase(Ease::OutBack))
        .Append(Tweens::LocalMoveY(icon, start.y + iconMoveUpAmount, iconMoveUpDuration))
        .SetUnscaled()
        .SetTarget(icon)
        .LinkTo(object)
        .OnComplete([this, icon, lane, index] { JumpToTarget(icon, lane, index); });
}

void Flight::JumpToTarget(Object* icon, const Lane& lane, int index) {
    const auto arrive = [this, icon, lane, index] {
        OnLanded(lane, index);
        icon->Destroy();
    };
    const RectTransform* parent = IconsParent();
    // An icon with nowhere to go still counts as landed, so its counter takes the step.
    if (!lane.target || !parent) return arrive();

    // Places the icons evenly about the middle of the lane: 3 get -1, 0 and 1; 4 get -1.5, -0.5,
    // 0.5 and 1.5.
    const float side = float(index) - float(lane.count - 1) / 2;
    const Vector2 from(icon->LocalPosition()), aim(parent->object->PointToLocal(lane.target->Position()));
    const Vector2 to = aim + Across(aim - from) * (sameTargetLandingNudge * side);
    // The bend starts at the midpoint of the way and is drawn towards the parent's centre: 0
    // leaves it there, 1 puts it on the centre.
    Vector2 control = glm::mix((from + to) / 2.0f, CenterOf(parent), Clamp01(pathTowardScreenCenter));
    // The arc grows with the parent: a height of 2000 multiplies arcHeight by 10.
    control.y += arcHeight * parent->Size().y / 200 * pathVerticalScale;
    // The first part bends the whole lane in proportion to the distance, the second fans its icons
    // apart.
    control += Across(to - from) * (glm::length(to - from) * pathLateralScale + 0.7f * sameTargetPathSpread * side);
    // A quadratic Bézier curve made of nested mixes: t = 0 gives the start, t = 1 the landing
    // spot, and t = 0.5 a quarter of each end plus half the control point. The target's own shift
    // is weighted by t, so the icon leaves without a jump and still meets the moved target.
    const auto place = [=, target = lane.target, layer = Ref<Object>(parent->object)](float t) {
        // A counter's icon moves aside as its number grows.
        const Vector2 moved = target && layer ? Vector2(layer->PointToLocal(target->Position())) - aim : Vector2(0);
        icon->SetLocalPosition(
            Vector3(glm::mix(glm::mix(from, control, t), glm::mix(control, to, t), t) + moved * t, 0));
    };

    const Vector3 fullScale = icon->LocalScale();
    // The shrinking begins only when the move is over, so the sequence lasts 1.15 times
    // jumpDuration: with 1 s, arrive runs after 1.15 s.
    Tweens::NewSequence()
        .Insert(0, Tweens::Value(0, 1, jumpDuration, place).SetEase(Ease::InOutCubic))
        .Insert(0, Tweens::Scale(icon, fullScale * 1.15f, 0.35f * jumpDuration))
        .Insert(jumpDuration, Tweens::Scale(icon, fullScale, 0.15f * jumpDuration))
        .SetUnscaled()
        .SetTarget(icon)
        .LinkTo(object)
        .OnComplete(arrive);
}

void Flight::OnLanded(const Lane& lane, int index) {
    if (hapticOnLand) Haptics::Play(Haptic::Light);
    if (playLandCollectSfx && !landCollectSfx.empty()) SoundManager::Play(landCollectSfx);
    if (lane.kind == FlyKind::Coin) StepCounter(coins);
    if (lane.kind == FlyKind::Life) StepCounter(lifeSeconds);
    // The target pulses once for a lane, with the icon that was launched last.
    if (lane.target && index == lane.count - 1) PlayTargetArrivalScaleOnce(lane);
}

void Flight::PlayTargetArrivalScaleOnce(const Lane& lane) {
    Object* target = lane.target;
    Tweens::Kill(target);
    // The scale noted in Fly wins; the present one serves only for a target that has none on
    // record.
    const Vector3 now = target->LocalScale(), rest = _arrivalTargetRestScale.try_emplace(target, now).first->second;
    // A scale that is NaN or nearly 0 is no basis for a blend, so the target is put straight to
    // rest. Adding x and y finds a NaN in either.
    const bool isSound = !std::isnan(now.x + now.y) && std::max(now.x, now.y) >= 0.0001f;
    target->SetLocalScale(isSound ? Lerp(now, rest, Clamp01(targetArrivalBlendToRest)) : rest);
    Tweens::NewSequence()
        .Append(Tweens::Scale(target, rest * targetArrivalScaleMultiplier, targetArrivalScaleUpDuration)
                .SetEase(Ease::OutSine))
        .Append(Tweens::Scale(target, rest, targetArrivalScaleDownDuration).SetEase(Ease::InOutCubic))
        .SetUnscaled()
        .SetTarget(target);
    if (lane.kind != FlyKind::Life || !playButtonArrivalParticle) return;
    playButtonArrivalParticle->object->SetActive(true);
    Particles::RestartAll(playButtonArrivalParticle->object);
}

// ---- the counters

void Flight::BeginCounters(const ProductReward& reward, const std::vector<Lane>& lanes) {
    if (const MainMenu* menu = MainMenu::instance) {
        // Labels set in the scene take precedence; the menu's own fill the gaps.
        if (!coinValueText && menu->coinPanel) coinValueText = menu->coinPanel->coinText;
        if (!lifeOrTimerValueText && menu->lifePanel) lifeOrTimerValueText = menu->lifePanel->timerText;
        if (menu->lifePanel) lifeCount = menu->lifePanel->lifeCountText;
    }
    const auto begin = [&](Counter& counter, int64_t owned, int64_t amount, int steps) {
        // A deferred grant isn't in the balance yet: 500 owned and 200 won count from 500 to 700.
        // Otherwise the balance is taken to include it, and the count goes from 300 to 500. With
        // only 100 owned it goes from 0 to 100.
        const int64_t from = isGrantDeferred ? owned : std::max<int64_t>(0, owned - amount);
        counter = {.from = from, .amount = isGrantDeferred ? amount : owned - from, .displayed = from, .steps = steps};
        if (from > 0 || !isGrantDeferred) ShowCounter(counter, from);  // full lives say so until the first one lands
    };
    // A counter without a lane keeps 0 steps, by which EndCounters knows to leave it alone.
    coins = lifeSeconds = {};
    for (const Lane& lane : lanes) {
        if (lane.kind == FlyKind::Coin)
            begin(coins, DataManager::instance ? DataManager::instance->money : 0, reward.coinAmount, lane.count);
        if (lane.kind == FlyKind::Life)
            begin(lifeSeconds, LifeSystem::Instance ? LifeSystem::Instance->RestOfTime() : 0,
                int64_t(reward.lifeMinute) * 60, lane.count);
    }
}

void Flight::ShowCounter(const Counter& counter, int64_t value) const {
    // Tells the counters apart by address, so it must be given the members themselves; a copy
    // would show nothing.
    if (&counter == &coins && coinValueText) coinValueText->SetText(ThousandsApart(value));
    if (&counter != &lifeSeconds) return;
    if (lifeOrTimerValueText)
        lifeOrTimerValueText->SetText(LifeSystem::FormatTimer(int(Clamp<int64_t>(value, 0, INT_MAX))));
    if (value > 0 && LifeSystem::Instance) LifeSystem::Instance->ShowEndless(lifeCount);
}

// The menu's own timer ticks on meanwhile.
void Flight::OnLateFrame() {
    // Finish resets the displayed time to 0, which ends this rewriting.
    if (lifeSeconds.displayed > 0) ShowCounter(lifeSeconds, lifeSeconds.displayed);
}

// A step that replaces an unfinished one goes on from the number that is shown: the counter never runs backwards.
void Flight::StepCounter(Counter& counter) {
    // Also stops an icon that lands after Finish has cleared the counters: both numbers are 0
    // then, and the division below is never reached.
    if (counter.landed >= counter.steps) return;
    // Multiplies before dividing, so nothing is lost to rounding by the end: 100 over 3 icons
    // gives 33, 66 and 100.
    const int64_t from = counter.displayed, next = counter.from + counter.amount * ++counter.landed / counter.steps;
    const auto show = [this, &counter, from, next](float share) {
        counter.displayed = from + int64_t(std::nearbyint(double(next - from) * share));
        ShowCounter(counter, counter.displayed);
    };
    if (counter.step) counter.step->Kill();
    counter.step = &Tweens::Value(0, 1, valueTweenDuration, show).SetUnscaled().SetTarget(this);
}

// The steps of both counters carry this object as their target and end together. This must happen
// before the counters are cleared, or a live step would write its old number back.
void Flight::KillCountingSteps() { Tweens::Kill(this); }

void Flight::EndCounters() {
    KillCountingSteps();
    if (coins.steps > 0) {
        ShowCounter(coins, coins.from + coins.amount);
        // Or the grant would count again.
        BusSystem::OnCoinSimulate(int(std::min<int64_t>(coins.from + coins.amount, INT_MAX)));
    }
    // After a deferred flight the expected total is shown, as the time is not granted yet;
    // otherwise the label returns to LifeSystem's own text.
    if (lifeSeconds.steps > 0 && isGrantDeferred) ShowCounter(lifeSeconds, lifeSeconds.from + lifeSeconds.amount);
    else if (lifeSeconds.steps > 0 && lifeOrTimerValueText && LifeSystem::Instance)
        lifeOrTimerValueText->SetText(LifeSystem::Instance->GetTimeToNextLife());
}
