/*
 * Plays the shop from the outside: the tests press buttons by path, let a simulated store answer,
 * and then read cards, labels, preferences and the log. ShopTest adds the steps that the cases
 * share to the purchase fixture, and each case builds its own game. Between them they cover both
 * layouts, the offer without ads, late or absent answers from the store, remote product tables,
 * and the price retries on iOS.
 */
#include "app/menu/MainMenu.h"
#include "app/services/ads/AdsManager.h"
#include "app/services/purchases/IAPPriceDisplay.h"
#include "app/services/shop_ui/NoAdsPanel.h"
#include "app/services/shop_ui/ProductItemUI.h"
#include "app/services/shop_ui/ShopPanel.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/LogWatch.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Font.h"
#include "engine/ui/Label.h"
#include "engine/ui/UiTest.h"
#include "sdk/PlatformUtils.h"
#include "tests/play/PurchaseTest.h"

namespace {
struct ShopTest : PurchaseTest {
    using PurchaseTest::PurchaseTest;
    void OpenShop() {
        Do("press Tabs/Shop");
        Wait(0.5f);
    }
    void ReloadMenu() {
        Scenes::Load("MainMenu");
        Wait(0.1f);
    }
    static bool Has(const char* card) { return UiTest::Find(card)->IsActive(); }
    // Reads the blocker's own flag, so the answer doesn't hang on whether the panel around it is
    // shown.
    static bool IsBlocked() { return FindFirst<ShopPanel>()->IAPBlocker->IsActiveSelf(); }
};
}

TEST_CASE("shop: each layout sells its own products, and the new starter bundle only once") {
    ShopTest game;
    game.OpenShop();
    game.Do("press LayoutB/Starter/Buy");
    REQUIRE(game.Settle());
    CHECK(IAPManager::QaLastRequestedProductId() == "new_oncestarterpack_zubrik");
    CHECK(game.CoinsGained() == 5000);
    CHECK(Preferences::GetInt("is_payer_user") == 1);
    CHECK_FALSE(game.Has("LayoutB/Starter"));

    Preferences::DeleteKey(IAPManager::FirstPurchaseDoneKey);  // as the record of another account does
    // The deleted key alone redraws nothing. This call tells the shop that the record has changed,
    // and the starter card comes back.
    game.Store().OnEntitlementsChanged();
    CHECK(game.Has("LayoutB/Starter"));
    InitializeManager::instance->remoteShop.enableNewShop = false;
    // The flag is set before the scene is loaded, since a panel chooses its layout when it starts.
    game.ReloadMenu();
    game.OpenShop();
    game.Do("press LayoutA/Starter/Buy");
    REQUIRE(game.Settle());
    CHECK(IAPManager::QaLastRequestedProductId() == "starterpack_zubrik");
    // Unlike the starter bundle of layout B, the old one stays on sale after it has been bought.
    CHECK(game.Has("LayoutA/Starter"));
    CHECK_FALSE(game.Has("LayoutB"));

    // Its coin packs lie far down.
    CHECK_FALSE(UiTest::IsVisible("LayoutA/Coins/Coin5/Buy"));
    FindFirst<ShopPanel>()->Scroller(0);
    game.Wait(0.5f);
    CHECK(UiTest::IsVisible("LayoutA/Coins/Coin2/Buy"));
    CHECK(UiTest::IsVisible("LayoutA/Coins/Coin5/Buy"));
}

TEST_CASE("shop: no ads is offered to who has seen an ad and can see more") {
    ShopTest game;
    const struct {
        bool areAdsOn;
        int seen, owned;
        // Only the second row offers the card. Each other row breaks one condition: no ad seen
        // yet, ads switched off, or the product already owned.
        bool isOffered;
    } cases[] = {{true, 0, 0, false}, {true, 1, 0, true}, {false, 1, 0, false}, {true, 1, 1, false}};
    for (const auto& player : cases) {
        InitializeManager::instance->config.Boolean = player.areAdsOn;
        AdsManager::Instance->totalShownInterstitial = player.seen;
        Preferences::SetInt(IAPManager::NO_ADS_KEY, player.owned);
        MainMenu::instance->ShowShopPanel();
        CHECK(game.Has("LayoutB/NoAds") == player.isOffered);
    }
    // Each of the four turns opens the shop anew and counts once, although the panel is never
    // closed by hand in between.
    CHECK(Preferences::GetInt("nb_shop_open") == 4);
}

TEST_CASE("shop: the card that offers no ads stays until they are paid for, however late") {
    ShopTest game;
    const char* buy = "Popups/NoAds/Card/Buy";
    MainMenu::instance->noAdsPanel->OpenPanel();
    game.Wait(0.6f);
    // Set before the press, so that this purchase is put off: it neither succeeds nor fails until
    // PayDeferred.
    game.Do("payment defer");
    game.Do(std::string("press ") + buy);
    game.Wait(30);
    CHECK(UiTest::IsVisible(buy));
    StandIns::Store().PayDeferred();
    REQUIRE(game.Settle());
    // Leaves the card time to go after the payment has settled.
    game.Wait(0.4f);
    CHECK_FALSE(UiTest::IsVisible(buy));
}

TEST_CASE("shop: it is never left locked") {
    ShopTest game;
    for (int press = 0; press < 2; press++) game.OpenShop();
    // The second press on the tab finds the shop open already, so it is no new visit.
    CHECK(Preferences::GetInt("nb_shop_open") == 1);
    // The order matters: "defer" comes last and leaves a payment pending, which the press on Coin2
    // below needs.
    for (const char* answer : {"cancel", "silent", "defer"}) {
        CAPTURE(std::string(answer));
        game.Do(std::string("payment ") + answer);
        game.Do("press LayoutB/Coins/Coin1/Buy");
        CHECK(game.IsBlocked());
        // Even a store that never answers must give the screen back, here within 26 seconds of the
        // press.
        CHECK(game.RunUntil([&] { return !game.IsBlocked(); }, 26));
    }
    game.Do("press LayoutB/Coins/Coin2/Buy");  // while the last one is put off nothing is sent
    CHECK_FALSE(game.IsBlocked());
    game.Do("press Tabs/Home");
}

TEST_CASE("shop: opened without a network, it gets its prices when the store comes") {
    ShopTest game;
    game.Do("remote empty_offline");
    // The network is taken away before the game arrives in the menu, so the shop starts without a
    // single price.
    game.Arrive();
    game.OpenShop();
    game.Do("press LayoutB/Coins/Coin1/Buy");
    CHECK(game.Told() == "no ");
    CHECK(game.Has("LayoutB/Coins/Coin1/Buy/Loading"));
    // A press that can't reach the store must not lock the screen, as no answer would come to
    // unlock it.
    CHECK_FALSE(game.IsBlocked());
    game.Do("online");
    game.Wait(2.1f);
    CHECK_FALSE(game.Has("LayoutB/Coins/Coin1/Buy/Loading"));
    game.Do("press LayoutB/Coins/Coin1/Buy");
    CHECK(game.Settle());
    CHECK(game.CoinsGained() == 1000);
}

TEST_CASE("shop: cards tell what their product brings") {
    ShopTest game;
    game.Store().SetNewProducts(R"({"productRewards": [{"productId": "new_smallbundle_zubrik", "coinAmount": 12500,
        "moveBlockedBucketAmount": 3, "lifeMinute": 119}, {"productId": "new_coin1_zubrik", "coinAmount": 999},
        {"productId": "coin2_zubrik", "coinAmount": 888}]})");
    // Cards read their rewards when the menu is built, so the new table needs a reload to show. In
    // it 12500 coins become "12 500", 119 minutes become "1h" because only whole hours count, and
    // the booster without an amount hides its icon.
    game.ReloadMenu();
    CHECK(UiTest::TextOf("LayoutB/Packs/Pages/Content/Small/Things/Coins/Text") == "12 500");
    CHECK(UiTest::TextOf("LayoutB/Packs/Pages/Content/Small/Things/Lives/Text") == "1h");
    CHECK(UiTest::TextOf("LayoutB/Packs/Pages/Content/Small/Things/Second/Text") == "3x");
    CHECK_FALSE(game.Has("LayoutB/Packs/Pages/Content/Small/Things/First"));
    CHECK(UiTest::TextOf("LayoutB/Coins/Coin1/Amount") == "999");
    CHECK(UiTest::TextOf("LayoutB/Coins/Coin2/Amount") == "888");  // without a row of its own it brings the old one's
    CHECK_FALSE(game.Has("LayoutB/Coins/Coin3"));  // the table has nothing for it
    CHECK_FALSE(game.Has("LayoutB/Large"));
    CHECK_FALSE(game.Has("LayoutB/Starter"));
    // Below an hour the minutes are shown as they are, and zero gives an empty text instead of
    // "0m".
    CHECK(ProductItemUI::ReturnMinuteLife(45) == "45m");
    CHECK(ProductItemUI::ReturnMinuteLife(0) == "");
}

TEST_CASE("shop: a price can be read in any currency") {
    // The test for zero skips the terminator that ends the literal; without it the loop would ask
    // the font for a character that doesn't exist.
    for (const char32_t sign : U"$€£¥₩₺₽₹₫₪₴₱zł Kč лв\u202f")
        if (sign) CHECK_MESSAGE(Font::Standard().FaceFor(sign, 800), "U+" << uint32_t(sign));
}

TEST_CASE("shop: on iOS it looks whether all prices have come") {
    ShopTest game;
    const LogWatch log(LogLevel::Info);
    // Comes before the reload, so that the new panel finds itself on iOS when it starts and begins
    // its check of the prices.
    PlatformUtils::PretendPlatform(RuntimePlatform::IPhonePlayer);
    game.ReloadMenu();
    game.Wait(2.5f);
    CHECK(log.Has("All iOS prices loaded successfully"));
}

TEST_CASE("shop: on iOS a missing price is asked for five times, or until it comes") {
    ShopTest game;
    const LogWatch log(LogLevel::Info);
    PlatformUtils::PretendPlatform(RuntimePlatform::IPhonePlayer);
    auto* display = Object::Create()->AddComponent<IAPPriceDisplay>();
    display->priceText = display->object->AddComponent<Label>();
    display->productId = "unlisted";
    // The waits add up to three moments: at 2.9 seconds no retry has been made, at 12.7 the fifth
    // has been but isn't given up yet, and at 14.5 the display has reported its failure.
    game.Wait(2.9f);
    CHECK(display->priceText->text == "Yükleniyor...");
    CHECK_FALSE(log.Has("Retrying price load"));
    game.Wait(9.8f);
    CHECK(log.Has("unlisted (Attempt 5/5)"));
    CHECK_FALSE(log.Has("Failed to load price"));
    game.Wait(1.8f);
    CHECK(log.Has("Failed to load price for unlisted after 5 attempts"));
    CHECK(log.Has("Updating prices"));

    display->SetProductId("late");
    // A price for another product must not end the wait for "late", so its second attempt still
    // comes. Once its own price arrives, the third one doesn't.
    game.Store().OnPriceUpdated("other", {});
    game.Wait(2.1f);
    game.Store().OnPriceUpdated("late", {});
    game.Wait(2.1f);
    CHECK(log.Has("late (Attempt 2/5)"));
    CHECK_FALSE(log.Has("late (Attempt 3/5)"));
    CHECK(display->IsPriceLoaded());
}
