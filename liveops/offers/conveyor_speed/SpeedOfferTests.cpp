/*
 * Plays levels under various remote settings and purchases, and checks which buttons and hands are
 * shown, whether the board is blocked and how fast the belt runs. SpeedTest sets the remote values
 * before it loads the level, as the controller reads them there, and sums up the visible parts in
 * one string that the cases compare. Saved flags are set before Enter for the same reason.
 */
#include "app/startup/InitializeManager.h"
#include "engine/platform/Preferences.h"
#include "engine/ui/UiTest.h"
#include "game/end_of_level/EndPanel.h"
#include "game/flow/BusSystem.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/GamePanel.h"
#include "game/level/LevelBase.h"
#include "liveops/offers/conveyor_speed/ConveyorSpeedIngameOfferController.h"
#include "liveops/offers/conveyor_speed/ConveyorSpeedOfferProduct.h"
#include "tests/play/PurchaseTest.h"

using Product = ConveyorSpeedOfferProduct;

namespace {
struct SpeedTest : PurchaseTest {
    void Enter(RemoteConveyorOffer offer, bool isUnlocked = true) {
        InitializeManager::instance->remoteConveyorOffer = offer;
        // A locked level gets a threshold one above the player's: at level 5 that is 6, and 5 when
        // unlocked.
        InitializeManager::instance->remoteConveyor.useLevel = GameManager::instance->level + !isUnlocked;
        Do("level Level_3");
        // The controller refreshes after a frame at the earliest, so the parts can't be checked at
        // once.
        Wait(0.4f);
    }
    static std::string Shown() {
        // Each active part adds its name and a blank in this fixed order, which is why the
        // expected strings end in a blank.
        std::string shown;
        for (const char* part : {"Buttons/Offer", "Toggle/Off", "Toggle/On", "Hands/SwitchOn", "Hands/SwitchOff"})
            if (FindObject("SpeedUp")->Find(part[0] == 'T' ? std::string("Buttons/") + part : part)->IsActive())
                shown += std::string(part) + " ";
        return shown;
    }
    static bool IsBoardBlocked() {
        return UIManager::Hud()->isConveyorSpeedUpTutorialOpen || UIManager::Hud()->isConveyorSpeedOfferPopupOpen;
    }
};
constexpr RemoteConveyorOffer forFree{true, false}, forSale{true, true};
}

TEST_CASE("faster belt: who gets the button, who the offer and who nothing") {
    SpeedTest game;
    // With the older flag set no hand appears, so the expected strings hold buttons alone; the
    // check at the end sees that the flag was carried over.
    Preferences::SetInt(Product::SpeedUpTutorialDoneKey, 1);  // learnt in an older game
    // Having bought it helps neither in a locked level nor where both remote values are off, while
    // the last player keeps the button with the second value alone.
    const struct {
        RemoteConveyorOffer offer;
        bool isUnlocked, isBought;
        const char* shown;
    } cases[] = {{forSale, false, true, ""}, {{false, false}, true, true, ""}, {forFree, true, false, "Toggle/Off "},
        {forSale, true, false, "Buttons/Offer "}, {{false, true}, true, true, "Toggle/Off "}};
    for (const auto& player : cases) {
        Preferences::SetInt(Product::PlayerPrefsKey, player.isBought);
        game.Enter(player.offer, player.isUnlocked);
        CHECK(game.Shown() == player.shown);
        CHECK_FALSE(game.IsBoardBlocked());
    }
    CHECK(Product::SpeedUpTutorialOffPhaseDone());
}

TEST_CASE("faster belt: the hand has it switched on and off once, also over two levels") {
    SpeedTest game;
    game.Enter(forFree);
    const float slow = LevelBase::instance->followerSpeed;
    CHECK(game.Shown() == "Toggle/Off Hands/SwitchOn ");
    CHECK(game.IsBoardBlocked());
    game.Do("press Buttons/Toggle");
    CHECK(LevelBase::instance->followerSpeed > slow);

    // A new level keeps the boost, so the hand goes straight on to switching it off.
    game.Enter(forFree);
    CHECK(game.Shown() == "Toggle/On Hands/SwitchOff ");
    CHECK(LevelBase::instance->followerSpeed > slow);
    BusSystem::OnTutorialStart->Raise();  // the level's own comes first
    CHECK_FALSE(game.IsBoardBlocked());
    BusSystem::OnTutorialDone->Raise();
    // The pause lasts 1 second by default: after 0.9 the hand is still away, and after 1.1 in all
    // the button can be pressed again.
    game.Wait(0.9f);
    CHECK(game.Shown() == "Toggle/On ");
    game.Wait(0.2f);
    game.Do("press Buttons/Toggle");
    CHECK(LevelBase::instance->followerSpeed == slow);
    // On for a second time, with both steps learnt: no hand comes back.
    game.Do("press Buttons/Toggle");
    CHECK(game.Shown() == "Toggle/On ");
    CHECK_FALSE(game.IsBoardBlocked());
}

TEST_CASE("faster belt: whoever wins a level in a play does what this hand shows, too") {
    SpeedTest game;
    game.Enter(forFree);
    // Makes sure the hand really is in the way before the play begins, or solving the level would
    // prove nothing.
    REQUIRE(game.IsBoardBlocked());
    game.Do("solve within 300");
}

TEST_CASE("faster belt: paid late or restored in the middle of a level, its button comes at once") {
    SpeedTest game;
    game.Enter(forSale);
    SUBCASE("paid late") {
        game.Do("payment defer");
        game.Do("press Buttons/Offer");
        game.Do("press ConveyorSpeedup_OfferPanel/MainPanel/Card/PurchaseButton");
        game.Wait(1);
        // A deferred payment hasn't bought anything yet, so the offer has to stay.
        CHECK(game.Shown() == "Buttons/Offer ");
        StandIns::Store().PayDeferred();
    }
    // No purchase is started here, so the button has to come from the change of entitlements.
    SUBCASE("restored") { game.Store().GrantRestoredEntitlementsOnly(Product::ProductId); }
    // The hand comes along, as this player has not learnt the button yet.
    CHECK(game.RunUntil([&] { return game.Shown() == "Toggle/Off Hands/SwitchOn "; }, 2));
}

TEST_CASE("faster belt: the end of a level closes the offer, which blocks nothing when the player goes on") {
    SpeedTest game;
    game.Enter(forSale);
    game.Do("press Buttons/Offer");
    CHECK(game.IsBoardBlocked());
    Object* endOfLevel = UIManager::instance->endPanel->object;
    // First the end panel covers the offer, then it goes away; the board must be free both times,
    // so the offer may not open again by itself.
    for (const bool isOver : {true, false}) {
        endOfLevel->SetActive(isOver);
        game.Wait(0.1f);
        CHECK_FALSE(game.IsBoardBlocked());
    }
    CHECK(game.Shown() == "Buttons/Offer ");
}

TEST_CASE("faster belt: where its button is gone, a belt that is held fast slows down again, though it was left on") {
    SpeedTest game;
    // Left on from before, while the settings below offer no button to switch it off.
    Product::SetSpeedBoostOn(true);
    game.Enter({false, false});
    const float slow = LevelBase::instance->followerSpeed;
    for (const bool isHeld : {true, false}) {
        LevelBase::instance->SetDoubleConveyorSpeed(isHeld);
        game.Wait(0.5f);
        // Faster while held, and back to no more than the speed at the start once released.
        CHECK((LevelBase::instance->followerSpeed > slow) == isHeld);
    }
}

TEST_CASE("faster belt: its button doesn't lie over a booster's banner") {
    SpeedTest game;
    game.Do("boosters 2");
    game.Enter(forSale);
    // Shows that the button was visible at first; without this the last check could pass for the
    // wrong reason.
    CHECK(game.Is("visible SpeedUp/Buttons/Offer"));
    game.Do("press Boosters/Move/Disc");
    CHECK(game.RunUntil("visible MoveBanner/Title", 1));
    CHECK_FALSE(game.Is("visible SpeedUp/Buttons/Offer"));
}

TEST_CASE("faster belt: its price comes with the store") {
    SpeedTest game;
    game.Do("remote empty_offline");
    game.Arrive();
    game.Enter(forSale);
    game.Do("press Buttons/Offer");
    const auto price = [] { return UiTest::TextOf("ConveyorSpeedup_OfferPanel/MainPanel/Card/PurchaseButton"); };
    // The panel stays open from here on, so the price has to fill in without another press.
    CHECK(price() == "…");
    game.Do("online");
    CHECK(game.RunUntil([&] { return price() == "€9.99"; }, 3));
}

TEST_CASE("faster belt: bought in either look, the button takes the offer's place") {
    SpeedTest game;
    std::string panel = "ConveyorSpeedup_OfferPanel";
    SUBCASE("first look") {}
    SUBCASE("second look") {
        InitializeManager::instance->remotePolishUI.isGroupB = true;
        panel += "-[Polish]";
    }
    game.Enter(forSale);
    const auto press = [&](const char* button) { game.Do("press " + panel + "/MainPanel/Card/" + button); };
    game.Do("press Buttons/Offer");
    CHECK(game.IsBoardBlocked());
    CHECK(UiTest::TextOf(panel + "/MainPanel/Card/PurchaseButton") == "€9.99");
    press("Exit");
    CHECK_FALSE(game.IsBoardBlocked());

    game.Do("press Buttons/Offer");
    // Opened twice, tracked twice.
    CHECK(game.Is("sent offer_shown 2"));
    game.Do("payment cancel");
    // The first payment is cancelled, which leaves offer and panel in place for the second press;
    // that one goes through and brings the button with its hand.
    for (const char* shown : {"Buttons/Offer ", "Toggle/Off Hands/SwitchOn "}) {
        press("PurchaseButton");
        REQUIRE(game.Settle());
        CHECK(game.Shown() == shown);
    }
    // Asks for the popup's flag alone, because the hand that has just appeared blocks the board
    // itself.
    CHECK_FALSE(UIManager::Hud()->isConveyorSpeedOfferPopupOpen);
    CHECK(game.Errors() == "");
}
