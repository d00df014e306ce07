// Random histories of buying. ZUBRIK_HISTORIES=FIRST-LAST tries other seeds.
#include "engine/base/Random.h"
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "sdk/Dravik.h"
#include "tests/play/DiskFaults.h"
#include "tests/play/PurchaseTest.h"
#include <cstdio>
#include <cstdlib>

namespace {
// A player, a store and a network of moods; the store's cashier counts what is owed for each payment.
class PurchaseHistory : public PurchaseTest {
public:
    explicit PurchaseHistory(uint64_t seed) : chance(seed) {
        for (OfferCampaignTrack track : {OfferCampaignTrack::PoLow, OfferCampaignTrack::BuyAll})
            OfferPopupStateStore::SetCampaign(track, "test", OfferPopupStateStore::UnixNow() + 864000);
        Watch();
    }
    void Step() {
        switch (chance.Range(0, 14)) {
            default: return Buy();
            case 5: return Wait(chance.Range(0.f, 30.f));
            case 6: return Return(true);
            case 7: return Return(false);
            case 8: StandInValidator::Get().answer = StandInValidator::Answer(chance.Range(0, 4)); return;
            case 9: return Do(chance.Range(0, 2) ? "online" : "offline");
            case 10: return Store().GrantPendingOfferProductIfAny();
            case 11: return StandIns::Store().PayDeferred();
            case 12: return Dravik::SendPendingPurchases(Store());
            case 13:
                DiskFaults::End();
                if (chance.Range(0, 2)) DiskFaults::Begin(SaveFolder(), DiskFaults::Kind::Full, chance.Range(1, 9));
        }
    }
    void Return(bool killed) {
        note += killed ? "kill " : "restart ";
        if (killed) DiskFaults::End();
        killed ? Kill() : Restart();
        DiskFaults::End();
        Arrive();
        Watch();
    }
    int owed = 0;
    std::string note;

private:
    void Watch() { StandIns::Store().onPaid.Add(this, &PurchaseHistory::OnPaid); }
    void OnPaid(const StorePurchase& purchase) {
        note += "paid " + purchase.productId + " ";
        owed += Store().GetOfferVisualSnapshot(purchase.productId)->coinAmount;
    }
    void Buy() {
        static constexpr const char* products[] = {"coin1_zubrik", "new_coin2_zubrik", "new_smallbundle_zubrik",
            "noadspopup_zubrik", OfferIapIds::PoLow, OfferIapIds::BuyAll1, "new_oncestarterpack_zubrik"};
        StandIns::Store().nextAnswer =
            chance.Range(0, 2) ? StandInStore::Answer::Pay : StandInStore::Answer(chance.Range(0, 5));
        Store().BuyProduct(products[chance.Range(0, int(std::size(products)))]);
        Wait(chance.Range(0.f, 1.2f));
    }
    RandomStream chance;
};
}

TEST_CASE("purchase: whatever happens, each payment brings what it was for, once") {
    int first = 1, last = 2;
    if (const char* seeds = std::getenv("ZUBRIK_HISTORIES")) std::sscanf(seeds, "%d-%d", &first, &last);
    for (int seed = first; seed <= last; seed++) {
        PurchaseHistory game(static_cast<uint64_t>(seed));
        for (int step = 0; step < 60; step++) game.Step();
        DiskFaults::End();
        game.Do("online");
        StandInValidator::Get().answer = StandInValidator::Answer::Check;
        game.Return(true);
        game.Do("online");
        CAPTURE(seed);
        CAPTURE(game.note);
        CHECK(game.Settle());
        CHECK(game.owed > 0);
        CHECK(game.CoinsGained() == game.owed);
    }
}
