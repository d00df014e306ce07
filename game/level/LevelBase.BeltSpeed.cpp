// How fast the belts run.
#include "game/level/LevelBase.h"
#include "app/startup/InitializeManager.h"
#include "engine/tween/Tween.h"
#include "game/conveyor/Conveyor.h"
#include "game/flow/GameManager.h"
#include "liveops/offers/conveyor_speed/ConveyorSpeedOfferProduct.h"
#include <algorithm>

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

void LevelBase::TweenSpeeds(float newConveyorSpeed, float newFollowerSpeed) {
    KillConveyorSpeedTweens();
    followerSpeedTween = &Tweens::To(
        [this] { return followerSpeed; }, [this](float speed) { followerSpeed = speed; }, newFollowerSpeed, 0.3f)
                              .LinkTo(object);
    conveyorSpeedTween = &Tweens::To(
        [this] { return conveyorSpeed; }, [this](float speed) { conveyorSpeed = speed; }, newConveyorSpeed, 0.3f)
                              .LinkTo(object)
                              .OnUpdate([this] { ApplySpeedsToKnownConveyors(); });
}

void LevelBase::SetDoubleConveyorSpeed(bool isDouble) {
    if (IsEndConveyorSpeedLocked()) return;
    if (isUiSpeedBoostActive) {  // which is as fast
        x2SpeedActive = isDouble;
        return KillConveyorSpeedTweens();
    }
    const InitializeManager* hub = InitializeManager::instance.Get();
    if (isDouble == x2SpeedActive || !hub) return;
    x2SpeedActive = isDouble;
    const float fast = hub->remoteConveyor.conveyorSpeedOnTap;
    if (isDouble) TweenSpeeds(fast, fast);
    else TweenSpeeds(hub->remoteInGameSetting.conveyorSpeed, hub->remoteInGameSetting.followerSpeed);
}

void LevelBase::ApplyConveyorSpeedBoostFromUi(bool boosted) {
    if (IsEndConveyorSpeedLocked()) {
        if (boosted == isUiSpeedBoostActive) return;
        isUiSpeedBoostActive = boosted;
        return ApplyFinishSpeedBoost();
    }
    const InitializeManager* hub = InitializeManager::instance.Get();
    if (!hub) return;
    KillConveyorSpeedTweens();
    isUiSpeedBoostActive = boosted;
    const bool isFast = boosted || x2SpeedActive;
    conveyorSpeed = isFast ? hub->remoteConveyor.conveyorSpeedOnTap : hub->remoteInGameSetting.conveyorSpeed;
    followerSpeed = isFast ? hub->remoteConveyor.conveyorSpeedOnTap : hub->remoteInGameSetting.followerSpeed;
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
    const InitializeManager* hub = InitializeManager::instance.Get();
    const float boost = isUiSpeedBoostActive ? 1.2f : 1;
    x2SpeedActive = true;
    _finishConveyorSpeed = boost * (hub ? hub->remoteConveyor.conveyorSpeedOnTap : conveyorSpeed);
    _finishFollowerSpeed = boost * (hub ? hub->remoteConveyor.conveyorSpeedOnTap : followerSpeed);
    TweenSpeeds(_finishConveyorSpeed, _finishFollowerSpeed);
}
