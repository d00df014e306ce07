#include "game/flow/BusSystem.h"
#include "liveops/offers/OfferPopupScheduler.h"

PerRun<Event<Callback<void()>>> BusSystem::OnCoinAnimation;
PerRun<Event<>> BusSystem::OnCoinAdded;
PerRun<Event<int>> BusSystem::OnCoinSimulated;
PerRun<Event<>> BusSystem::OnMainConveyorReady;
PerRun<Event<>> BusSystem::OnTutorialDone;
PerRun<Event<>> BusSystem::OnTutorialStart;
PerRun<Event<bool>> BusSystem::OnInterstitialDone;
PerRun<Event<bool>> BusSystem::OnEmptyAreaClicked;
PerRun<Event<bool>> BusSystem::OnHold;
PerRun<Event<std::string>> BusSystem::OnLocalizationChange;
PerRun<Event<bool>> BusSystem::OnClicked;
PerRun<Event<Area*>> BusSystem::onAreaCleared;
PerRun<Event<>> BusSystem::OnDestroyBucket;
PerRun<Event<Bucket*>> BusSystem::OnBucketDestroyStarted;
PerRun<Event<>> BusSystem::OnBucketJump;
PerRun<Event<Bucket*>> BusSystem::OnBucketStartedMoving;
PerRun<Event<>> BusSystem::OnBallsJump;
PerRun<Event<>> BusSystem::OnBallsMoveToMain;
PerRun<Event<>> BusSystem::OnUIShown;
PerRun<Event<bool>> BusSystem::OnLevelComplete;
PerRun<Event<BoosterTypes>> BusSystem::OnBoosterStarted;
PerRun<Event<BoosterTypes>> BusSystem::OnBoosterEnded;

void BusSystem::CallCoinAnimation(Callback<void()> callback) { OnCoinAnimation->Raise(callback); }
void BusSystem::CallCoinAdded() { OnCoinAdded->Raise(); }
void BusSystem::OnCoinSimulate(int amount) { OnCoinSimulated->Raise(amount); }
void BusSystem::CallMainConveyorReady() { OnMainConveyorReady->Raise(); }
void BusSystem::CallTutorialDone() { OnTutorialDone->Raise(); }
void BusSystem::CallTutorialStart() { OnTutorialStart->Raise(); }
void BusSystem::CallInterstitialDone(bool result) { OnInterstitialDone->Raise(result); }
void BusSystem::CallEmptyAreaClicked(bool isClicked) { OnEmptyAreaClicked->Raise(isClicked); }
void BusSystem::CallHold(bool isHolding) { OnHold->Raise(isHolding); }
void BusSystem::CallLocalizationChange(const std::string& code) { OnLocalizationChange->Raise(code); }
void BusSystem::CallClicked(bool isClicked) { OnClicked->Raise(isClicked); }
void BusSystem::CallAreaCleared(Area* area) { onAreaCleared->Raise(area); }
void BusSystem::CallOnDestroyBucket() { OnDestroyBucket->Raise(); }
void BusSystem::CallOnBucketDestroyStarted(Bucket* bucket) { OnBucketDestroyStarted->Raise(bucket); }
void BusSystem::CallOnBucketJump() { OnBucketJump->Raise(); }
void BusSystem::CallOnBucketStartedMoving(Bucket* bucket) { OnBucketStartedMoving->Raise(bucket); }
void BusSystem::CallOnBallsJump() { OnBallsJump->Raise(); }
void BusSystem::CallOnBallsMoveToMain() { OnBallsMoveToMain->Raise(); }
void BusSystem::CallOnUIShown() { OnUIShown->Raise(); }
void BusSystem::CallOnBoosterStarted(BoosterTypes type) { OnBoosterStarted->Raise(type); }
void BusSystem::CallOnBoosterEnded(BoosterTypes type) { OnBoosterEnded->Raise(type); }

void BusSystem::CallOnLevelComplete(bool isSuccess) {
    OfferPopupScheduler::RegisterLevelResult(isSuccess);
    OnLevelComplete->Raise(isSuccess);
}
