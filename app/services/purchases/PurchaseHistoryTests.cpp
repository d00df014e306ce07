// Random histories of buying. ZUBRIK_HISTORIES=FIRST-LAST tries other seeds.
#include "app/startup/InitializeManager.h"
#include "engine/base/Random.h"
#include "engine/scene/Scenes.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "liveops/offers/endless/EndlessOfferStateStore.h"
#include "sdk/Dravik.h"
#include "tests/HistorySeeds.h"
#include "tests/play/DiskFaults.h"
#include "tests/play/PurchaseTest.h"
#include <cstdio>
#include <cstdlib>

namespace {
// A player, a store and a network of moods; the store's cashier counts what is owed for each payment.
class PurchaseHistory : public PurchaseTest {
public:
    // The seed fixes the whole run of choices drawn from chance, so a failing history can be
    // played again from its seed. Both campaigns end 864000 seconds, which is ten days, after the
    // present Unix time.
    explicit PurchaseHistory(uint64_t seed) : chance(seed) {
        for (OfferCampaignTrack track : {OfferCampaignTrack::PoLow, OfferCampaignTrack::BuyAll})
            OfferPopupStateStore::SetCampaign(track, "test", OfferPopupStateStore::UnixNow() + 864000);
        Watch();
    }
    void Step() {
        // Range leaves out its upper end, as the product index in Buy relies on too, so this draws
        // 0 to 27. Buying takes 19 to 27, nine draws of 28, and the endless offer takes four.
        switch (chance.Range(0, 28)) {
            case 0: return Wait(chance.Range(0.f, 30.f));
            case 1: return Return(true);
            case 2: return Return(false);
            case 3: return Do("offline");
            case 4: return Do("online");
            case 5: return Do("level Level_1");
            case 6: return Scenes::Load("MainMenu");
            case 7: return Store().GrantPendingOfferProductIfAny();
            case 8:
                // Three draws in four pay the deferred purchase. The fourth calls it off, with 0
                // or 1 as the argument.
                return chance.Range(0, 3) ? StandIns::Store().PayDeferred()
                                          : StandIns::Store().CallOffDeferred(chance.Range(0, 2));
            case 9: return Dravik::SendPendingPurchases(Store());
            case 10: StandInValidator::Get().answer = StandInValidator::Answer(chance.Range(0, 4)); return;
            case 11: StandInValidator::Get().answer = StandInValidator::Answer::Check; return;
            case 12:
                // An earlier fault ends first, so faults don't pile up. Half of the draws then
                // leave the disk working, and the others begin a new fault with a number from 1 to
                // 8.
                DiskFaults::End();
                if (chance.Range(0, 2)) DiskFaults::Begin(SaveFolder(), DiskFaults::Kind::Full, chance.Range(1, 9));
                return;
            case 13:
            case 14:
            case 15:
            case 16: return TakeEndlessStep();
            case 17: return Store().RestorePurchases();
            case 18: return ChangeTable();
            default: return Buy();
        }
    }
    // A kill ends the disk fault beforehand, while a restart runs with the fault still in force
    // and ends it afterwards. Both then arrive in the game anew and call Watch, so that later
    // payments are still counted.
    void Return(bool killed) {
        note += killed ? "kill " : "restart ";
        if (killed) DiskFaults::End();
        killed ? Kill() : Restart();
        DiskFaults::End();
        Arrive();
        Watch();
    }
    // For the steps that the endless offer has passed; each paid one must have been paid for once.
    int OwedForSteps() const {
        // The coins come from the steps below nextStepIndex: at 3, steps 0, 1 and 2 count, free
        // ones included.
        int coins = 0, paid = 0;
        const EndlessOfferEventState& chain = *EndlessOfferStateStore::Peek();
        for (int i = 0; i < chain.nextStepIndex; i++) {
            coins += chain.definition.steps[size_t(i)].reward.coins;
            paid += chain.definition.steps[size_t(i)].IsPaid();
        }
        // Fails both when a paid step was passed without a payment and when a payment didn't move
        // the chain on.
        CHECK(paid == paidSteps);
        return coins;
    }
    int owed = 0, paidSteps = 0;
    std::string note;

private:
    void Watch() {
        StandIns::Store().onPaid.Add(this, &PurchaseHistory::OnPaid);
        const int64_t now = DateTime::Parse("2026-01-05T08:00:00Z").UnixSeconds();  // the endless offer is on
        OfferPopupTime::ApplyAuthoritativeServerUnixSeconds(now, "test");
        EndlessOfferEventState chain;
        // The other methods use the result of Peek without a check, so the history must stop here
        // if there is no endless offer.
        REQUIRE(EndlessOfferStateStore::TryGetCurrent(&*InitializeManager::instance->offerPopupConfig, now, 25, chain));
    }
    void OnPaid(const StorePurchase& purchase) {
        note += "paid " + purchase.productId + " ";
        // Payments for endless steps are only counted. Their coins are added up from the chain in
        // OwedForSteps, and adding them here too would count them twice.
        if (OfferIapIds::IsEndlessProduct(purchase.productId)) return void(paidSteps++);
        owed += promised[purchase.productId];
    }
    void ChangeTable() {                        // as the publisher's next one does
        const int factor = chance.Range(2, 5);
        note += Format("table x{0} ", factor);
        // Every row gets the same amount, 2000, 3000 or 4000 coins. The entries in promised stay
        // as they are: a product sent to the store at 2000 still owes 2000 if it is paid after the
        // table went to 3000.
        for (ProductReward& row : Store().productRewards) row.coinAmount = 1000 * factor;
    }
    void ChooseAnswer() {
        using enum StandInStore::Answer;
        // Five draws in six pay. The sixth takes one of the answers numbered 0 to 4.
        StandIns::Store().nextAnswer = chance.Range(0, 6) ? Pay : StandInStore::Answer(chance.Range(0, 5));
    }
    void TakeEndlessStep() {
        // A copy, so that both calls below name the same event and step even if the first changes
        // the stored state.
        const EndlessOfferEventState chain = *EndlessOfferStateStore::Peek();
        ChooseAnswer();
        // The free claim comes first, and only when it is refused is the same step bought.
        if (!Store().TryClaimEndlessFreeStep(chain.eventId, chain.nextStepIndex))
            Store().TryBuyEndlessStep(chain.eventId, chain.nextStepIndex);
        Wait(chance.Range(0.f, 1.2f));
    }
    void Buy() {
        static constexpr const char* products[] = {"coin1_zubrik", "new_coin2_zubrik", "new_smallbundle_zubrik",
            "noadspopup_zubrik", OfferIapIds::PoLow, OfferIapIds::BuyAll1, "new_oncestarterpack_zubrik"};
        ChooseAnswer();
        const std::string id = products[chance.Range(0, int(std::size(products)))];
        // Read before the purchase is sent, and kept only if BuyProduct takes it, so a refused
        // attempt leaves the earlier promise alone. There is one entry for each product, that of
        // the last purchase sent.
        const int coins = Store().GetOfferVisualSnapshot(id)->coinAmount;
        if (Store().BuyProduct(id)) promised[id] = coins;
        // The validator takes 0.2 seconds by default, so a short wait lets the next action come
        // before its answer.
        Wait(chance.Range(0.f, 1.2f));
    }
    std::map<std::string, int> promised;        // coins, by product, when it was sent to the store
    RandomStream chance;
};
}

// After 60 random actions the obstacles go: the disk works, the network is back and the validator
// checks honestly. The kill and return then force the game to finish from what it has saved. Only
// after Settle are the coins compared, since a payment still open would look like a missing one.
TEST_CASE("purchase: whatever happens, each payment brings what it was for, once") {
    int paid = 0;
    for (const int seed : HistorySeeds(1, 2)) {
        CAPTURE(seed);
        PurchaseHistory game(static_cast<uint64_t>(seed));
        for (int step = 0; step < 60; step++) game.Step();
        DiskFaults::End();
        game.Do("online");
        StandInValidator::Get().answer = StandInValidator::Answer::Check;
        game.Return(true);
        game.Do("online");
        CAPTURE(game.note);
        CHECK(game.Settle());
        // An equality, so coins given twice fail as surely as coins never given.
        CHECK(game.CoinsGained() == game.owed + game.OwedForSteps());
        paid += game.owed;
    }
    if (!HasChosenSeeds()) CHECK(paid > 0);     // a single history may have none
}
