#include "app/services/purchases/PurchasePopups.h"
#include "app/startup/remote/BoosterRecords.h"
#include "engine/base/LogWatch.h"
#include "engine/platform/Files.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Time.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/offers/OfferIapContext.h"
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "sdk/Dravik.h"
#include "sdk/PlatformUtils.h"
#include "sdk/standin/StandInRemote.h"
#include "tests/play/FullDisk.h"
#include "tests/play/PurchaseTest.h"

static bool ShowsLoading() { return FindFirst<IAPLoadingPopup>(); }
static bool ShowsError() { return FindFirst<IAPErrorPopup>(); }
// Puts the third argument an hour ahead of the present, so the campaign can't run out while a case
// plays.
static void StartCampaign(OfferCampaignTrack track) {
    OfferPopupStateStore::SetCampaign(track, "test", OfferPopupStateStore::UnixNow() + 3600);
}

TEST_CASE("purchase: each product of the catalogue brings what its row says, once") {
    PurchaseTest game;
    for (const ProductCatalogue::Entry& product : ProductCatalogue::All()) {
        const std::string id = product.id;
        if (id == ProductCatalogue::SeasonPass) continue;  // needs a season
        CAPTURE(id);
        // Read before buying, as it is the measure for the checks below. A product without a
        // snapshot counts as an empty reward, so it must change nothing.
        const ProductReward reward = game.Store().GetOfferVisualSnapshot(id).value_or(ProductReward());
        // One game buys the whole catalogue, so gains pile up from product to product. Each pass
        // therefore compares with what was there just before it.
        const int coins = game.CoinsGained(), seconds = LifeSystem::Instance->RestOfTime();
        const int boosters[] = {game.BoostersAt(0), game.BoostersAt(1), game.BoostersAt(2)};
        REQUIRE(game.Store().BuyProduct(id));
        CHECK_FALSE(game.Store().BuyProduct(id));  // pressed twice
        CHECK(ShowsLoading());
        REQUIRE(game.RunUntil([] { return !ShowsLoading(); }, 2));
        // A managed offer holds its reward back until it is claimed. The call is made for other
        // products too, where it must not add anything.
        game.Store().GrantPendingOfferProductIfAny();
        REQUIRE(game.Settle());
        // A managed offer answers through its own callback, and the ordinary one hears "no", so
        // that the reward isn't shown as delivered before the claim.
        CHECK(game.Told() == (OfferIapIds::IsManagedOfferProduct(id) ? "offer:yes no " : "yes "));
        CHECK(game.CoinsGained() == coins + reward.coinAmount);
        for (int place = 0; place < 3; place++)
            CHECK(game.BoostersAt(place) == boosters[place] + reward.BoosterAmount(place));
        // RestOfTime counts seconds and the reward minutes: 30 minutes must add 1800. The clock
        // runs on during the purchase, hence the 3 seconds of tolerance.
        CHECK(std::abs(LifeSystem::Instance->RestOfTime() - seconds - reward.lifeMinute * 60) <= 3);
    }
    // The restart makes the checks below read what was saved, not what was still in memory.
    game.KillAndReturn();
    for (const char* key :
        {"NoAdsPurchased", "FirstPurchaseDone", "Noads_Retro_Fixed", "ConveyorSpeedOfferPurchased_v1"})
        CHECK(Preferences::GetInt(key) == 1);
    CHECK(Dravik::IsPremiumOrHasOngoingSubscriptions());
    CHECK(game.Errors() == "");
}

TEST_CASE("purchase: killed at any moment, the player gets what was paid for once, and nothing else") {
    PurchaseTest game;
    int paid = 0;
    // Each pass lets one frame more go by before the kill, from 0 to 8, so that the kill falls
    // into a different step of the purchase.
    for (int frames = 0; frames < 9; frames++) {
        CAPTURE(frames);
        // Short delays spread payment and receipt check over several frames, so the kill can land
        // between them. They are set again in each pass because the pass before ended with a
        // restart.
        StandIns::Store().answerSeconds = StandInValidator::Get().answerSeconds = 0.04;
        const int boosters = game.BoostersAt(2), coins = game.CoinsGained();
        REQUIRE(game.Store().BuyProduct("new_smallbundle_zubrik"));
        for (int i = 0; i < frames; i++) game.Frame();
        // Both signs are needed. Before the grant only the store knows of the payment, as an
        // unconfirmed purchase; after the confirmation only the coins show it.
        const bool hasPaid = game.CoinsGained() > coins || game.Is("unconfirmed 1");
        paid += hasPaid;
        game.KillAndReturn();
        REQUIRE(game.Settle());
        // CoinsGained counts from the start of the case, so it is compared with all paid passes:
        // after three of them it must be 24000. The boosters are compared with this pass alone,
        // plus 4 or plus 0.
        CHECK(game.CoinsGained() == paid * 8000);
        CHECK(game.BoostersAt(2) == boosters + hasPaid * 4);
    }
    // Guards the test itself: some kills must come before the payment and some after it, or the
    // loop would have tried one side only.
    CHECK(paid > 3);
    CHECK(paid < 9);
}

TEST_CASE("purchase: a disk that fills up during the payment keeps the purchase with the store until there is room") {
    PurchaseTest game;
    bool isKilled = false;
    SUBCASE("and the game goes on") {}
    SUBCASE("and the game is killed") { isKilled = true; }
    // A second between payment and accepted receipt leaves time to fill the disk in between.
    StandInValidator::Get().answerSeconds = 1;
    REQUIRE(game.Store().BuyProduct("coin1_zubrik"));
    REQUIRE(game.RunUntil("unconfirmed 1", 2));
    {
        // The disk is full until the end of this block, so the receipt is accepted and the coins
        // are given while nothing can be saved.
        const FullDisk disk;
        game.Wait(3);
        CHECK(game.Told() == "yes ");
        CHECK(game.CoinsGained() == 1000);
        // The coins are there, but only in memory. Confirming now would make the store forget a
        // purchase that no save knows of.
        CHECK(game.Is("unconfirmed 1"));
        // Killed while the disk is still full, so the unsaved coins are lost and only the store
        // can bring them back.
        if (isKilled) game.End(true);
    }
    if (isKilled) game.Arrive();
    else game.Do("home");
    CHECK(game.Settle());
    // The same sum by two ways: the killed game gets the coins anew from the store, while the one
    // that went on must only save and confirm, without a second 1000.
    CHECK(game.CoinsGained() == 1000);
}

TEST_CASE("purchase: one that was granted but never confirmed is only confirmed") {
    PurchaseTest game;
    game.Do("purchase coin1_zubrik");
    REQUIRE(game.RunUntil("unconfirmed 1", 1));
    // A copy of the store's book from the moment when the purchase was paid for but not confirmed.
    const std::string books = game.SaveFolder() + "/store.json", whilePaid = Files::Read(books);
    REQUIRE(game.Settle());
    game.End(true);
    // With the old book back, the store offers a purchase whose coins are already in the save, as
    // if the confirmation had never reached it.
    Files::Write(books, whilePaid);
    game.Arrive();
    CHECK(game.Settle());
    CHECK(game.CoinsGained() == 1000);
    // The transaction is recognised as rewarded before its receipt would be sent, so the validator
    // isn't asked at all.
    CHECK(StandInValidator::Get().requests == 0);
}

TEST_CASE("purchase: what is left from the last run brings what it promised, else what the remote table says") {
    PurchaseTest game;
    game.Do("purchase coin1_zubrik");
    REQUIRE(game.RunUntil("unconfirmed 1", 1));
    int promised = 1000;
    SUBCASE("promised") {}
    SUBCASE("by an earlier version, which noted no promise") {
        Preferences::DeleteKey("IAPManager_Promised_coin1_zubrik");
        // Saved at once, as the kill below would otherwise undo the deletion.
        Preferences::Save();
        promised = 7;
    }
    game.End(true);
    const std::string before = StandInRemote::Chosen(), file = game.SaveFolder() + "/remote.json";
    // The table now gives 7 coins for a product that was sold with 1000. With the promise noted,
    // 1000 must come; without it, 7.
    Files::Write(
        file, R"({"RemoteShop": {"jsonShop": {"productRewards": [{"productId": "coin1_zubrik", "coinAmount": 7}]}}})");
    StandInRemote::Choose(file);
    game.Start();
    // The chosen file is shared by all games, so the earlier choice is put back as soon as Start
    // has run.
    StandInRemote::Choose(before);
    StandInValidator::Get().answerSeconds = 0;
    game.Arrive();
    CHECK(game.Settle());
    CHECK(game.CoinsGained() == promised);
}

TEST_CASE("purchase: a payment that fails, is put off or gets no answer") {
    PurchaseTest game;
    SUBCASE("cancelled") {
        game.Do("payment cancel");
        CHECK(game.Buy("coin1_zubrik"));
        CHECK(game.Told() == "no ");
        CHECK(ShowsError());
        CHECK_FALSE(ShowsLoading());
        CHECK(game.RunUntil([] { return !ShowsError(); }, 2.1f));
        CHECK(IAPManager::QaLastCallbackResult() == "Failure callback - UserCancelled");
        CHECK(game.CoinsGained() == 0);
    }
    SUBCASE("put off") {
        game.Do("payment defer");
        game.Do("purchase coin1_zubrik");
        // Longer than the time-out. A payment that was put off must outlast it: the loading popup
        // goes, but the purchase stays open and nobody is told "no".
        game.Wait(26);
        CHECK(game.Is("purchasing"));
        CHECK_FALSE(ShowsLoading());
        StandIns::Store().PayDeferred();
        CHECK(game.Settle());
        CHECK(game.Told() == "yes ");
        CHECK(game.CoinsGained() == 1000);
    }
    SUBCASE("paid after a long look at the card that asks for it") {
        StandIns::Store().asksPlayer = true;
        CHECK(game.Store().BuyProduct("coin1_zubrik"));
        // Also longer than the time-out, so the time spent looking at the card must not count
        // towards it.
        game.Wait(40);
        game.Do("press Payment/Card/Pay");
        CHECK(game.Settle());
        CHECK(game.Told() == "yes ");
        CHECK(Time::Scale() == 1);
    }
    SUBCASE("paid, but the store's word is lost: after the time-out, in silence") {
        // With no listener left, the payment goes through in the store but the game isn't told.
        // Only the time-out can end the wait.
        StandIns::Store().onPaid.Clear();
        CHECK(game.Store().BuyProduct("coin1_zubrik"));
        game.Wait(26);
        CHECK(game.Settle());
        // The buyer has already heard "no" when the coins turn up, and gets no second answer.
        CHECK(game.Told() == "no ");
        CHECK(game.CoinsGained() == 1000);
    }
    SUBCASE("paid, but nobody can say yet whether the receipt is good") {
        game.Do("validator pending");
        CHECK(game.Store().BuyProduct("coin1_zubrik"));
        // The time-out ends the wait with "no" and a notice that the payment is pending. The
        // purchase is kept, and the coins come when the validator is asked again.
        game.Wait(26);
        CHECK(game.Told() == "no ");
        CHECK(game.Is("visible \"A payment is still pending.\""));
        game.Do("validator check");
        CHECK(game.Settle());
        CHECK(game.CoinsGained() == 1000);
    }
    SUBCASE("paid after the time-out: in silence") {
        // The answer comes at 26 seconds. After 25.5 the buyer has been told "no"; at 27 the
        // payment is in, the coins are granted and the purchase is confirmed, with nothing more
        // told.
        StandIns::Store().answerSeconds = 26;
        CHECK(game.Store().BuyProduct("coin1_zubrik"));
        game.Wait(25.5f);
        CHECK(game.Told() == "no ");
        CHECK(ShowsError());
        CHECK_FALSE(game.Is("purchasing"));
        game.Wait(1.5f);
        CHECK(game.Told() == "");
        CHECK(game.CoinsGained() == 1000);
        CHECK(game.Is("unconfirmed 0"));
    }
}

TEST_CASE("purchase: nothing is granted or confirmed before the receipt is accepted") {
    PurchaseTest game;
    const LogWatch log;
    SUBCASE("refused, each time that the store offers it") {
        game.Do("validator refuse");
        game.Do("purchase coin1_zubrik");
        REQUIRE(game.RunUntil("not purchasing", 2));
        CHECK(game.Told() == "no ");
        // The store offers the refused purchase three times more, but the count of requests stays
        // at 1: a refusal is remembered and not asked about again.
        for (int offers = 0; offers < 3; offers++) {
            Dravik::SendPendingPurchases(game.Store());
            game.Wait(0.3f);
        }
        CHECK_FALSE(game.Is("purchasing"));
        CHECK(StandInValidator::Get().requests == 1);
        // The table changes while the purchase is still open. The 1000 coins expected at the end
        // show that the amount noted at the first purchase counts, not these 7.
        game.Store().SetNewProducts(R"({"productRewards": [{"productId": "coin1_zubrik", "coinAmount": 7}]})");
        game.Do("purchase coin1_zubrik");       // the store knows that it is paid for, and for what
        game.Wait(1);
    }
    SUBCASE("garbled") {
        game.Do("validator garbled");
        game.Do("purchase coin1_zubrik");
        game.Wait(2);
        CHECK(log.Has("can't be used"));
    }
    CHECK(game.CoinsGained() == 0);
    // Neither a refusal nor a garbled answer may confirm the purchase, or the buyer could no
    // longer get what was paid for.
    CHECK(game.Is("unconfirmed 1"));

    game.KillAndReturn();  // the service has come to its senses
    // Presented once before the real purchase is settled and once after. It must be turned down
    // both times, and the final 1000 shows that it neither brings coins nor spoils the real grant.
    const ProductReceivedInfo forged{.productId = "coin6_zubrik", .token = "made up", .transactionID = "TEST.1"};
    CHECK_FALSE(game.Store().OnPurchaseComplete(forged));
    CHECK(game.Settle());
    CHECK_FALSE(game.Store().OnPurchaseComplete(forged));
    CHECK(game.CoinsGained() == 1000);
}

TEST_CASE("purchase: a grant is all or nothing, and what could never be made isn't sold") {
    PurchaseTest game;
    const LogWatch log;
    SUBCASE("a service is missing") {
        // Takes the LifeSystem out of its Instance while the reference here keeps it alive, to be
        // put back below.
        const Ref<LifeSystem> lives = std::exchange(*LifeSystem::Instance, nullptr);
        game.Do("purchase smallbundle_zubrik");
        game.Wait(1);
        CHECK(game.Told() == "no ");
        // The coins could have been given without the LifeSystem, but a part of the bundle must
        // not come alone. The purchase stays open until a retry can grant the whole.
        CHECK(game.CoinsGained() == 0);
        CHECK(game.Is("purchasing"));
        LifeSystem::Instance = lives;
        game.Store().RetryPendingPurchasesAfterEconomyHydration();
        CHECK(game.Settle());
        CHECK(game.CoinsGained() == 8000);
    }
    SUBCASE("bad tables") {
        // Broken text, a table without rewards and rewards that aren't a list: each logs one error
        // and leaves the table in force untouched.
        for (const char* bad : {"{{", "{}", R"({"productRewards": 5})"}) game.Store().SetNewProducts(bad);
        CHECK(log.lines == "Error Json\nError Json\nError Json\n");
        CHECK(game.Store().GetProductByID("coin1_zubrik"));

        // A good table replaces the old one as a whole, so coin1_zubrik has no row any more. Of
        // two rows for the same product the first counts, which gives the 5 coins below.
        game.Store().SetNewProducts(R"({"productRewards": [{"productId": "coin2_zubrik", "coinAmount": 5},
            {"productId": "coin2_zubrik", "coinAmount": 6}, {"productId": "happyhour_zubrik", "grantsNoAds": true}]})");
        CHECK_FALSE(game.Store().BuyProduct("coin1_zubrik"));       // it brings nothing
        CHECK(game.Is("unconfirmed 0"));
        // An id with "new_" and no row of its own takes the row of the id without it, here
        // coin2_zubrik.
        CHECK(game.Buy("new_coin2_zubrik"));
        CHECK(game.Buy("happyhour_zubrik"));
        CHECK(game.Told() == "no yes yes ");
        CHECK(game.CoinsGained() == 5);
        CHECK(IAPManager::NoAds());
        CHECK(game.Buy(ProductCatalogue::NoAdsPopup));              // without its bundle it is still no ads
        CHECK(game.Told() == "yes ");
    }
    SUBCASE("a bar without a third place keeps what belongs there until it has one") {
        // Leaves the bar two boosters while the bundle still brings 4 for each of three places.
        // The count of the third must grow all the same.
        BoosterManager::Catalogue().activeBoosters = {"stash", "addslot"};
        BoosterManager::Catalogue().InitBoosters();
        const int before[] = {game.BoostersAt(0), game.BoostersAt(1), game.BoostersAt(2)};
        CHECK(game.Buy("smallbundle_zubrik"));
        CHECK(game.Told() == "yes ");
        for (int place = 0; place < 3; place++) CHECK(game.BoostersAt(place) == before[place] + 4);
    }
}

TEST_CASE("purchase: a paid offer waits for its claim, and comes once whatever happens then") {
    PurchaseTest game;
    StartCampaign(OfferCampaignTrack::PoLow);
    game.Store().BuyProduct(OfferIapIds::PoLow);
    game.Wait(1);
    // The store offers the unclaimed purchase once more. That must neither grant it nor tell the
    // buyer again.
    Dravik::SendPendingPurchases(game.Store());
    CHECK(game.Told() == "offer:yes no ");
    SUBCASE("claimed, twice") {
        CHECK(game.CoinsGained() == 0);
        CHECK(game.Is("purchasing"));
        CHECK(game.Is("unconfirmed 1"));
        // The second claim must find nothing left to grant.
        game.Store().GrantPendingOfferProductIfAny();
        game.Store().GrantPendingOfferProductIfAny();
    }
    SUBCASE("killed") { game.KillAndReturn(); }
    // Leaving the menu, like a kill, takes away the chance to claim, so the offer is granted
    // without one.
    SUBCASE("the menu is left") { game.Do("level Level_1"); }
    CHECK(game.Settle());
    CHECK(game.CoinsGained() == 2000);
    CHECK_FALSE(OfferIapContext::HasUnclaimedPendingOffer());
    // The campaign is still the same, so the offer is stopped before any request goes to the
    // store.
    CHECK_FALSE(game.Store().BuyProduct(OfferIapIds::PoLow));
    CHECK(IAPManager::QaLastRequestStatus() == "Not sent - offer already purchased in this campaign");
}

TEST_CASE("purchase: an offer that was paid back or refused before its claim doesn't keep others from being sold") {
    PurchaseTest game;
    game.Store().BuyProduct(OfferIapIds::PoLow);
    // The kill has to come after the offer was noted as waiting, since it is this note that could
    // block later offers.
    REQUIRE(game.RunUntil([] { return OfferIapContext::HasPendingGrant(); }, 2));
    game.End(true);
    // An empty book: the store no longer knows of the purchase, so the waiting grant can't ever be
    // fulfilled.
    SUBCASE("paid back by the store") { Files::Write(game.SaveFolder() + "/store.json", "[]"); }
    SUBCASE("refused by the service that checks receipts") { game.Do("validator refuse"); }
    game.Arrive();
    game.Wait(0.5f);
    CHECK(game.Store().BuyProduct(OfferIapIds::PoMid));
}

TEST_CASE("purchase: only what was restored is called so") {
    PurchaseTest game;
    std::string told = "No purchases to restore";
    SUBCASE("nothing was ever bought") {}
    SUBCASE("the receipts are refused") {
        REQUIRE(game.Buy(ProductCatalogue::NoAds));
        // The ids of rewarded transactions are deleted from the backup too. Left in either file,
        // they would let the purchase pass as fulfilled without its receipt being checked.
        for (PreferenceFile* file : {&Preferences::File(), &Preferences::Backup()})
            file->DeleteKey(IAPManager::RewardedTransactionIdsKey);
        Preferences::Save();
        Preferences::Backup().Save();
        game.End(true);
        game.Do("validator refuse");
        game.Arrive();
        told = "Purchases couldn't be restored";
    }
    game.Do("press Tabs/Settings");
    game.Do("press \"Restore purchases\"");
    CHECK(game.RunUntil("visible \"" + told + "\"", 1));
}

TEST_CASE("purchase: after a new installation what was bought for good comes back, without its coins") {
    PurchaseTest game;
    REQUIRE(game.Buy("noadspopup_zubrik"));
    REQUIRE(game.Buy(ProductCatalogue::ConveyorSpeed));
    game.End();
    // The side files of the SQLite database go as well, as they can hold rows that aren't in the
    // main file yet.
    for (const char* part : {"", "-wal", "-shm"}) Files::Delete(game.SaveFolder() + "/preferences.db" + part);
    game.Start();
    game.Arrive();
    CHECK(IAPManager::NoAds());                 // only the preferences were lost
    Preferences::SetText("NoAdsPurchased", "?");
    Preferences::Save();
    game.KillAndReturn();
    CHECK(IAPManager::NoAds());                 // or this one was damaged

    // Deleted from both files, as after a new installation. Now only the store remembers the
    // purchases.
    for (const char* key : {"NoAdsPurchased", "ConveyorSpeedOfferPurchased_v1", IAPManager::RewardedTransactionIdsKey})
        for (PreferenceFile* file : {&Preferences::File(), &Preferences::Backup()}) file->DeleteKey(key);
    Preferences::Save();
    Preferences::Backup().Save();
    game.KillAndReturn();
    // A start alone doesn't bring them back; the player has to ask for it.
    CHECK_FALSE(IAPManager::NoAds());
    game.Do("press Tabs/Settings");
    game.Do("press \"Restore purchases\"");
    game.Wait(1);
    CHECK(game.Is("visible \"Purchases restored\""));
    CHECK(IAPManager::NoAds());
    CHECK(Preferences::GetInt("ConveyorSpeedOfferPurchased_v1") == 1);
    // The 2000 coins are those of the first purchase. Restoring brings back the lasting part and
    // no coins.
    CHECK(game.CoinsGained() == 2000);

    using enum IAPManager::NoAdsPopupPurchaseDisposition;
    const auto of = [](const char* id, std::optional<bool> isRestoration, bool isEditor = false,
                        bool isFulfilled = false) {
        return IAPManager::ResolveNoAdsPopupPurchaseDisposition(
            id, PurchaseProductType::NonConsumable, isRestoration, isEditor, isFulfilled);
    };
    CHECK(of("noadspopup_zubrik", false) == GrantProduct);
    // When the store doesn't say whether it is a restoration, noadspopup_zubrik gives back only
    // the lasting part, so its coins can't come twice. The editor and noads_zubrik get the full
    // grant, and what is already fulfilled stays so even as a restoration.
    CHECK(of("noadspopup_zubrik", std::nullopt) == RestoreEntitlementOnly);
    CHECK(of("noadspopup_zubrik", std::nullopt, true) == GrantProduct);
    CHECK(of("noads_zubrik", std::nullopt) == GrantProduct);
    CHECK(of("noads_zubrik", true, false, true) == AlreadyFulfilled);
}

TEST_CASE("purchase: who changes to an account without the starter bundle can buy it there") {
    PurchaseTest game;
    REQUIRE(game.Buy(ProductCatalogue::OnceStarterPack));
    Preferences::DeleteKey(IAPManager::FirstPurchaseDoneKey);  // as the other account's record does
    Preferences::Save();
    game.KillAndReturn();
    // Unlike no ads, this key must not be brought back from the backup or the store's records, or
    // the bundle would stay closed to the other account.
    CHECK_FALSE(Preferences::HasKey(IAPManager::FirstPurchaseDoneKey));
}

TEST_CASE("purchase: the no-ads bundle is made up for once, from a certain day on") {
    // The last minute before the day begins, in UTC, and its first moment: the day itself already
    // counts.
    for (const auto& [bought, owed] : {std::pair("2026-05-17T23:59:00Z", 0), std::pair("2026-05-18T00:00:00Z", 2000)}) {
        PurchaseTest game({.now = bought});
        REQUIRE(game.Buy("noadspopup_zubrik"));
        // The key marks the purchase as dealt with, so it has to go before the routine will look
        // at it. The second call finds it set again and pays nothing: 2000 + 2000 makes 4000, not
        // 6000.
        Preferences::DeleteKey(IAPManager::NoAdsRetroFixedKey);
        game.Store().RetroactiveCompensationRoutine();
        game.Store().RetroactiveCompensationRoutine();
        CHECK(game.CoinsGained() == 2000 + owed);
        // Set even when nothing was owed, so the question is settled for good.
        CHECK(Preferences::GetInt(IAPManager::NoAdsRetroFixedKey) == 1);
    }
}

TEST_CASE("purchase: a price is the store's, else the table's") {
    PurchaseTest game;
    game.Store().SetNewProducts(R"({"productRewards": [{"productId": "coin1_zubrik", "defaultPriceString": "2"},
        {"productId": "unlisted", "defaultPriceString": "3"}]})");
    CHECK(game.Store().GetProductPriceString("coin1_zubrik") == "€1.99");
    // The store doesn't know this product, so the table's price is used, found without the "new_".
    CHECK(game.Store().GetProductPriceString("new_unlisted") == "3");
    CHECK(game.Store().GetProductPriceString("unknown") == "Fiyat Yok");
    PlatformUtils::PretendPlatform(RuntimePlatform::IPhonePlayer);
    // On an iPhone the table's price is never shown in place of the store's; the text stays empty
    // until the store has one.
    CHECK(game.Store().GetProductPriceString("unlisted") == "");
}
