#pragma once
#include "engine/base/Callback.h"
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "game/fwd.h"

// What happens in the game, for whoever wants to hear it. Handlers run at once, in order of subscription.
// Use: BusSystem::OnDestroyBucket->Add(this, &Area::OnDestroyBucket);     BusSystem::CallOnDestroyBucket();
class BusSystem {
public:
    static PerRun<Event<Callback<void()>>> OnCoinAnimation;
    static PerRun<Event<>> OnCoinAdded;
    static PerRun<Event<int>> OnCoinSimulated;                  // the amount that counters show while coins fly
    static PerRun<Event<>> OnMainConveyorReady;                 // all balls of the level lie on the main belt
    static PerRun<Event<>> OnTutorialDone;
    static PerRun<Event<>> OnTutorialStart;
    static PerRun<Event<bool>> OnInterstitialDone;              // it was shown
    static PerRun<Event<bool>> OnEmptyAreaClicked;              // pressed or released
    static PerRun<Event<bool>> OnHold;  // the belts run faster while the player holds the screen
    static PerRun<Event<std::string>> OnLocalizationChange;  // code of the language
    static PerRun<Event<bool>> OnClicked;  // pressed or released
    static PerRun<Event<Area*>> onAreaCleared;  // a slot is free
    static PerRun<Event<>> OnDestroyBucket;  // a full bucket has gone
    static PerRun<Event<Bucket*>> OnBucketDestroyStarted;  // it is full
    static PerRun<Event<>> OnBucketJump;  // one has landed in a slot
    static PerRun<Event<Bucket*>> OnBucketStartedMoving;  // one has started; it still bears the row and column it left
    static PerRun<Event<>> OnBallsJump;  // a unit has landed in a bucket
    static PerRun<Event<>> OnBallsMoveToMain;  // a ball has left a side arm
    static PerRun<Event<>> OnUIShown;
    static PerRun<Event<bool>> OnLevelComplete;  // won; false once the player has given up
    static PerRun<Event<BoosterTypes>> OnBoosterStarted;
    static PerRun<Event<BoosterTypes>> OnBoosterEnded;

    static void CallCoinAnimation(Callback<void()> callback);
    static void CallCoinAdded();
    static void OnCoinSimulate(int amount);
    static void CallMainConveyorReady();
    static void CallTutorialDone();
    static void CallTutorialStart();
    static void CallInterstitialDone(bool result);
    static void CallEmptyAreaClicked(bool isClicked);
    static void CallHold(bool isHolding);
    static void CallLocalizationChange(const std::string& code);
    static void CallClicked(bool isClicked);
    static void CallAreaCleared(Area* area);
    static void CallOnDestroyBucket();
    static void CallOnBucketDestroyStarted(Bucket* bucket);
    static void CallOnBucketJump();
    static void CallOnBucketStartedMoving(Bucket* bucket);
    static void CallOnBallsJump();
    static void CallOnBallsMoveToMain();
    static void CallOnUIShown();
    static void CallOnLevelComplete(bool isSuccess);  // the offer scheduler hears it before all others
    static void CallOnBoosterStarted(BoosterTypes type);
    static void CallOnBoosterEnded(BoosterTypes type);
};
