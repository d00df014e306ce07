// How fast the belts run. SpeedOfBelts decides it, and the first of these that holds wins:
// 1. its end: no box is left on the board. Then it is the fast speed, and a fifth more with the bought boost.
// 2. bought (isUiSpeedBoostActive), or doubled (x2SpeedActive): the fast speed. Doubled is a belt on which a box beside
//    it finds its colour.
// 3. else the usual speed.
// Both speeds are remote settings. conveyorSpeed and followerSpeed go there, and the belts get theirs from these two.
// One that is held (Conveyor::SetSpeedBoostActive) runs twice as fast as they say.
#include "game/level/LevelBase.h"
#include "app/startup/InitializeManager.h"
#include "engine/tween/Tween.h"
#include "game/conveyor/Conveyor.h"
#include "game/flow/GameManager.h"
#include "liveops/offers/conveyor_speed/ConveyorSpeedOfferProduct.h"
#include <algorithm>

// ---- what is decided

LevelBase::BeltSpeed LevelBase::SpeedOfBelts(bool isAtItsEnd) const {
    const float boost = isAtItsEnd && isUiSpeedBoostActive ? 1.2f : 1;
    const InitializeManager* hub = InitializeManager::instance.Get();
    if (!hub) return {boost * conveyorSpeed, boost * followerSpeed};
    const float fast = boost * hub->remoteConveyor.conveyorSpeedOnTap;
    if (isAtItsEnd || isUiSpeedBoostActive || x2SpeedActive) return {fast, fast};
    return {hub->remoteInGameSetting.conveyorSpeed, hub->remoteInGameSetting.followerSpeed};
}

// ---- how it reaches the belts

void LevelBase::ApplySpeedsToConveyor(Conveyor* belt) {
    if (!belt) return;
    belt->_conveyorSpeed = conveyorSpeed;
    belt->ApplyFollowerSpeedToSplinePoints(followerSpeed);
}

void LevelBase::ApplySpeedsToKnownConveyors() {
    const auto isListed = [this](const Conveyor* belt) {
        return std::any_of(conveyors.begin(), conveyors.end(), [belt](Conveyor* each) { return each == belt; });
    };
    for (Conveyor* belt : conveyors) ApplySpeedsToConveyor(belt);
    if (!isListed(conveyor)) ApplySpeedsToConveyor(conveyor);
    Conveyor* main = Conveyor::instance;
    if (main != conveyor && !isListed(main)) ApplySpeedsToConveyor(main);
}

void LevelBase::KillConveyorSpeedTweens() {
    for (Ref<Tween>* tween : {&conveyorSpeedTween, &followerSpeedTween}) {
        if (*tween) (*tween)->Kill();
        *tween = nullptr;
    }
}

void LevelBase::TweenSpeeds(BeltSpeed speed) {
    KillConveyorSpeedTweens();
    followerSpeedTween =
        &Tweens::To([this] { return followerSpeed; }, [this](float now) { followerSpeed = now; }, speed.ofPoints, 0.3f)
             .LinkTo(object);
    conveyorSpeedTween =
        &Tweens::To([this] { return conveyorSpeed; }, [this](float now) { conveyorSpeed = now; }, speed.ofPattern, 0.3f)
             .LinkTo(object)
             .OnUpdate([this] { ApplySpeedsToKnownConveyors(); });
}

// ---- what changes it

void LevelBase::SetDoubleConveyorSpeed(bool isDouble) {
    if (IsEndConveyorSpeedLocked()) return;
    if (isUiSpeedBoostActive) {  // which is as fast
        x2SpeedActive = isDouble;
        return KillConveyorSpeedTweens();
    }
    if (isDouble == x2SpeedActive || !InitializeManager::instance) return;
    x2SpeedActive = isDouble;
    TweenSpeeds(SpeedOfBelts(false));
}

void LevelBase::ApplyConveyorSpeedBoostFromUi(bool boosted) {
    if (IsEndConveyorSpeedLocked()) {
        if (boosted == isUiSpeedBoostActive) return;
        isUiSpeedBoostActive = boosted;
        return ApplyFinishSpeedBoost();
    }
    if (!InitializeManager::instance) return;
    KillConveyorSpeedTweens();
    isUiSpeedBoostActive = boosted;
    const BeltSpeed speed = SpeedOfBelts(false);
    conveyorSpeed = speed.ofPattern;
    followerSpeed = speed.ofPoints;
    std::vector<Conveyor*> known{conveyor, Conveyor::instance};
    for (Conveyor* belt : conveyors) known.push_back(belt);
    if (conveyors.empty())  // the level hasn't begun
        for (Conveyor* belt : FindAll<Conveyor>()) known.push_back(belt);
    for (auto belt = known.begin(); belt != known.end(); ++belt) {
        if (!*belt || std::find(known.begin(), belt, *belt) != belt) continue;
        (*belt)->PrepareConveyorPointsForSpeedApply();
        ApplySpeedsToConveyor(*belt);
    }
}

void LevelBase::ApplySavedConveyorUiBoostIfNeeded() {
    const InitializeManager* hub = InitializeManager::instance.Get();
    const GameManager* game = GameManager::instance.Get();
    if (IsEndConveyorSpeedLocked() || !hub || !game ||
        !hub->remoteConveyor.IsConveyorSpeedOfferFeatureUnlocked(&hub->remoteConveyorOffer, game->level))
        return;
    if (!hub->remoteConveyorOffer.isOfferActive || ConveyorSpeedOfferProduct::IsPurchased())
        ApplyConveyorSpeedBoostFromUi(ConveyorSpeedOfferProduct::SpeedBoostOn());
}

void LevelBase::ApplyFinishSpeedBoost() {
    x2SpeedActive = true;
    const BeltSpeed speed = SpeedOfBelts(true);
    _finishConveyorSpeed = speed.ofPattern;
    _finishFollowerSpeed = speed.ofPoints;
    TweenSpeeds(speed);
}
