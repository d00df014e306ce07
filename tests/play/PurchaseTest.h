#pragma once
#include "app/services/purchases/IAPManager.h"
#include "app/services/purchases/StandInValidator.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/GameManager.h"
#include "sdk/standin/StandInStore.h"
#include "sdk/standin/StandIns.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

// The game on its menu, with the stand-in store ready to sell. Notes what the purchase service tells its screens.
class PurchaseTest : public TestGame {
public:
    explicit PurchaseTest(TestGameOptions options = {}) : TestGame(std::move(options)) {
        Arrive();
        coinsAtFirst = GameManager::instance->money;
    }
    void Arrive() {                             // after each start
        REQUIRE(RunUntil("scene MainMenu", 5));
        Frame();
        Store().OnProductPurchaseResult.Add(this, &PurchaseTest::OnResult);
        Store().OnOfferStoreResult.Add(this, &PurchaseTest::OnOfferResult);
    }
    void KillAndReturn() {
        Kill();
        Arrive();
    }
    bool Settle() {                             // until all that was paid is delivered and confirmed
        return RunUntil([] { return !Store().IsPurchaseBusy() && StandIns::Store().Unconfirmed().empty(); }, 15);
    }
    bool Buy(const std::string& productId) { return Store().BuyProduct(productId) && Settle(); }

    static IAPManager& Store() { return **IAPManager::Instance; }
    int CoinsGained() const { return GameManager::instance->money - coinsAtFirst; }
    static int BoostersAt(int place) { return BoosterManager::instance->GetStoredBoosterCount(place); }
    std::string Told() { return std::exchange(told, ""); }      // "yes ", "no ", "offer:yes "… since the last call

private:
    void OnResult(const std::string&, bool isSuccess) { told += isSuccess ? "yes " : "no "; }
    void OnOfferResult(const std::string&, bool isSuccess) { told += isSuccess ? "offer:yes " : "offer:no "; }
    int coinsAtFirst = 0;
    std::string told;
};
