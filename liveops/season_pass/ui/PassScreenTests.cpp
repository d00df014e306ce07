// The pass as a player meets it.
#include "engine/platform/Preferences.h"
#include "engine/ui/Image.h"
#include "engine/ui/ScrollView.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/ui/EventButton.h"
#include "liveops/season_pass/PassFinishedRewardDelivery.h"
#include "liveops/season_pass/PassSeasonUnclaimedLedger.h"
#include "liveops/season_pass/ui/PassCanvasController.h"
#include "liveops/season_pass/ui/PassEffects.h"
#include "liveops/season_pass/ui/PassLayerSpawner.h"
#include "liveops/season_pass/ui/PassShopPack.h"
#include "liveops/season_pass/ui/PassTokenGainFlyAnimation.h"
#include "tests/play/FullDisk.h"
#include "tests/play/PassGame.h"

namespace {

using namespace GlimraPass;
using Arbiter = MainMenuPopupCollision;

// The share of the current tier that is filled, from 0 to 1. It follows the total that is shown,
// which trails the real one while a gain is still on its way.
float Arc() { return UiTest::Find("PassButton")->Get<EventButton>()->Fill(); }
std::string Badge() { return UiTest::TextOf("PassButton/Badge"); }

// An offer that the player is looking at.
struct OpenOffer : Component, IMainMenuFeature {
    MenuFeature Feature() const override { return MenuFeature::Offers; }
    // Tied to the object's active state, so a test opens and closes the offer with SetActive.
    bool IsShowingOnMainMenu() const override { return object->IsActive(); }
};

// Both have to be false: a pass that is still waiting to open holds the menu as much as one that
// is on show.
bool IsMenuFree() {
    return !Arbiter::IsPassMainMenuCanvasInteractivelyVisible() && !Arbiter::DoesBattlePassWantToOpen();
}

}

TEST_CASE("pass: the locked button names its level, and the remote switch takes it away") {
    {
        // The block ends this game before the next one is set up with different remote settings.
        PassGame game(R"("unlockLevel": 130)", 20);
        game.Press("PassButton");
        CHECK(UiTest::TextOf("PassLocked") == "Glimra Pass will be activated at Level 130");
        CHECK(game.RunUntil("not visible \"PassLocked\"", 1.2f));
        // A number that is already right stays, and a different one in the text is replaced by the
        // level that is really asked for.
        CHECK(PassCanvasController::WithUnlockLevel("Level 130", 130) == "Level 130");
        CHECK(PassCanvasController::WithUnlockLevel("Level 30", 160) == "Level 160");
    }
    PassGame game(R"("groupB": false)");
    CHECK_FALSE(UiTest::IsVisible("PassButton"));
    CHECK_FALSE(game.Timer().IsFirstUnlockDone());
    game.Do("level Level_1");
    game.Do("solve within 120");
    CHECK_FALSE(Preferences::HasKey("GlimraPass_DeferredTokens"));  // years of them would come at once
}

TEST_CASE("pass: a won level brings tokens, which land on the button one by one") {
    // Equal gains for all difficulties make the sum independent of how hard Level_1 is: 6 + 9 =
    // 15.
    PassGame game(R"("tokenEasy": 9, "tokenMedium": 9, "tokenHard": 9, "tokenVeryHard": 9)");
    game.Tokens().AddTokens(6);
    game.Do("level Level_1");
    game.Do("solve within 120");
    REQUIRE(game.RunUntil("tickets 15", 5));
    game.Do("scene MainMenu");
    game.Arrive();
    // The button starts from the old total, 6 of the 10 tokens to tier 2, although 15 are already
    // owned. Passing 10 on the way raises the badge.
    CHECK(Arc() == doctest::Approx(0.6f));
    CHECK(Badge() == "1");
    CHECK(game.RunUntil([] { return Badge() == "2"; }, 3));
    game.Tokens().AddTokens(5);  // amid the flight
    // The new gain settles the running one at once: 15 tokens are 5 of the 20 between tiers 2 and
    // 3, hence 0.25. The added five then bring it to 10 of 20.
    CHECK(Arc() == doctest::Approx(0.25f));
    game.Wait(3);
    CHECK(Arc() == doctest::Approx(0.5f));
    CHECK(*PassProgression::PendingTokenGainToShow == 0);
}

TEST_CASE("pass: where no tokens can fly the arc ticks on from the old total") {
    PassGame game;
    // Without this object the tokens have nothing to fly to, which forces the other way of showing
    // a gain.
    UiTest::Find("PassButton/Tickets")->SetActive(false);
    game.Tokens().AddTokens(28);
    // The first gain has to be shown completely, or the second would not start from 28.
    REQUIRE(game.RunUntil([] { return *PassProgression::PendingTokenGainToShow == 0; }, 6));
    game.Tokens().AddTokens(5);
    // 28 tokens are 18 of the 20 between tiers 2 and 3, so 0.9. With 33 the third tier is passed
    // and 3 of the next 30 are there, so 0.1.
    CHECK(Arc() == doctest::Approx(0.9f));
    CHECK(game.RunUntil([] { return *PassProgression::PendingTokenGainToShow == 0; }, 1.3f));
    CHECK(Arc() == doctest::Approx(0.1f));
    CHECK(Badge() == "3");
}

TEST_CASE("pass: tiles pay once, premium ones only when bought, and the extra lives end with the season") {
    PassGame game;
    // Ten tokens reach tier 2 exactly, so tier 3 stays closed for the direct call further down.
    game.Tokens().AddTokens(10);
    const int before = game.Coins();
    game.Press("PassButton");
    game.Press("Tier2/Free");
    // The second press lands on a claimed tile and must add nothing to the 20 coins.
    game.Press("Tier2/Free");
    game.Press("Tier2/Premium");
    CHECK(UiTest::IsVisible("Tier2/Premium/Hint/Bubble"));
    CHECK(game.RunUntil("not visible \"Tier2/Premium/Hint/Bubble\"", 4.5f));
    game.Press("Tier2/Premium");
    // The hint takes the key for itself: it goes early, and the screen's card stays open beneath
    // it.
    game.Do("key Escape");
    CHECK(game.RunUntil("not visible \"Tier2/Premium/Hint/Bubble\"", 1));
    CHECK(UiTest::IsVisible("Tiers/Card/Close"));
    CHECK(UiTest::Find("Tier2/Free/Claimed")->IsActive());
    CHECK_FALSE(UiTest::Find("Tier2/Free/Claimable")->IsActive());
    CHECK_FALSE(PassLayerSpawner::instance->TryClaimTier(3, false));
    CHECK(game.Coins() == before + 20);

    game.Press("GetPremium");
    game.Press("Buy/Card/Price");
    REQUIRE(game.RunUntil("premium", 5));
    CHECK(game.RunUntil("not visible \"Buy/Card/Price\"", 1));
    game.Wait(3);
    game.Press("Tier1/Premium");
    // The game is left right after this press, so the reward must have been paid and recorded
    // without waiting for its animation.
    game.Do("press \"Tier2/Premium\"");
    game.ComeBack();
    // 20 of these come from the free tile; the other 160 arrived with the purchase and the two
    // premium tiles.
    CHECK(game.Coins() == before + 180);
    CHECK(LifeSystem::Instance->GetMaxLives() == 8);
    // What is left is the free tile of tier 1, which wasn't pressed.
    CHECK(Badge() == "1");

    // An older build could be stopped between the payment and its record.
    PassClaimSave::ClearSeason(0);
    game.Press("PassButton");
    game.Press("Tier2/Free");
    // With its record gone the tile can be pressed again. The earlier payment is still known, so
    // no coins are added and the claim is merely written back.
    CHECK(game.Coins() == before + 180);
    CHECK(PassClaimSave::LoadFreeClaimed(0).Has(2));

    game.ComeBackOnDay(15);
    CHECK(LifeSystem::Instance->GetMaxLives() == 5);
}

TEST_CASE("pass: the first season explains itself once, and its first tap claims") {
    PassGame game("", 60, false);
    REQUIRE(game.Shows("Start"));
    game.Press("Pass/Start/Card/Start");
    for (int step = 0; step < 3; step++) {
        REQUIRE(game.RunUntil("visible \"Onboarding/Tap/Hint\"", 3));
        game.Wait(0.3f);
        // Before the first tap nothing is claimed; from the second step on, the free reward of
        // tier 1 is.
        CHECK(PassClaimSave::LoadFreeClaimed(0).Has(1) == (step > 0));
        game.Press("Onboarding/Tap");
    }
    game.Wait(1.6f);
    game.Press("Info/Card/Continue");
    game.Press("Tiers/Card/Close");
    CHECK(IsMenuFree());
    game.Press("PassButton");
    CHECK(game.Shows("Tiers"));
    // The screen was opened twice, but joining counts once per season.
    CHECK(game.Is("sent live_ops_eventjoined 1"));
    CHECK(game.Is("sent live_ops_impressions 2"));
}

TEST_CASE("pass: a season that ends before the player's eyes is shown, and its rewards follow unasked") {
    PassGame game;
    game.ComeBackOnDay(15);
    // Marks the first season's one reachable free tile as claimed. The ledger is rebuilt from
    // that, so the popup further down holds the rewards of the second season alone.
    Preferences::SetText("GlimraPass_FreeClaimed_0", "1");
    PassSeasonUnclaimedLedger::RebuildForSeasonFromProgression(0);
    game.Press("Finished/Card/Continue");
    game.Press("Pass/Start/Card/Start");
    game.Tokens().AddTokens(110);
    const int before = game.Coins();

    // One second before the end, so that the season runs out while the menu is on show.
    game.SetClock(game.Timer().GetCurrentSeasonEndTimestamp() - 1);
    REQUIRE(game.Shows("Finished", 3));
    CHECK(PassSeasonUnclaimedLedger::PendingEndClaimSeason() == 1);
    game.Wait(1);
    game.Press("Finished/Card/Continue");
    CHECK(game.Timer().CurrentSeasonIndex() == 2);
    game.Press("Pass/Start/Card/Start");
    game.Press("Tiers/Card/Close");
    // The new season has run for some seconds of its 14 days, which takes the display below 14
    // full days.
    CHECK(UiTest::TextOf("PassButton/Timer") == "13d 23h");
    REQUIRE(game.Shows("LeftOver", 15));
    CHECK(UiTest::TextOf("Slots/Coin/Amount") == "55");
    CHECK(UiTest::TextOf("Slots/AddSlot/Amount") == "x1");
    CHECK_FALSE(UiTest::IsVisible("Slots/FillABox"));
    // Two presses on the same button; the check of the coins below shows that 55 are paid once.
    game.Do("press \"LeftOver/Card/Claim\"");
    game.Press("LeftOver/Card/Claim");
    CHECK(game.RunUntil(&IsMenuFree, 1));
    CHECK(game.Coins() == before + 55);
}

TEST_CASE("pass: nothing invites into a pass that the player can't open") {
    const std::string remote = R"("firstRunStartTimestamp": )" + std::to_string(PassGame::Begin + 1000);
    // Three ways of being shut out: a start that lies ahead, a level above the player's 70, and
    // the switch.
    for (const std::string& pass : {remote, std::string(R"("unlockLevel": 130)"), std::string(R"("groupB": false)")}) {
        CAPTURE(pass);
        PassGame game(pass, 70, false);
        // Makes the player someone who unlocked the pass a day ago. Otherwise the popup could stay
        // away merely because there was no unlock yet.
        game.Do("set GlimraPass_FirstUnlockTimestamp " + std::to_string(PassGame::Begin - PassGame::Day));
        Preferences::Save();
        game.ComeBack();
        REQUIRE(game.Timer().IsFirstUnlockDone());
        CHECK_FALSE(game.Shows("Start"));
        CHECK(IsMenuFree());
    }
}

TEST_CASE("pass: switched off it lets its seasons pass unseen, and pays what was earned until then") {
    PassGame game;
    game.Tokens().AddTokens(12);
    // The new settings take effect with the following ComeBack; the tokens from before are already
    // saved.
    Files::Write(game.SaveFolder() + "/remote.json", R"({ "RemotePassv225": { "groupB": false } })");
    game.ComeBack();
    game.Do("level Level_1");
    game.Do("solve within 120");
    // The won level adds nothing while the pass is off, but the 12 tokens from before are kept.
    CHECK(game.Tokens().TotalTokens() == 12);
    game.ComeBackOnDay(20);
    CHECK(game.Shows("LeftOver", 16));
    // The rewards are offered without the popup about the season's end, since the player saw
    // nothing of that season.
    CHECK_FALSE(game.Shows("Finished", 0));
    game.Press("LeftOver/Card/Claim");
    CHECK(game.RunUntil(&IsMenuFree, 2));
    game.ComeBackOnDay(40);
    game.SetClock(PassGame::Begin + 60 * PassGame::Day);
    game.Wait(20);
    CHECK(IsMenuFree());
    CHECK(game.Is("sent live_ops_eventcompleted 0"));
}

TEST_CASE("pass: a season that is being played stays open when the settings ask for a higher level or a later start") {
    // nextSeason is what the button says once the running season is over, when the changed setting
    // finally applies.
    std::string setting, nextSeason;
    SUBCASE("level") {
        setting = R"("unlockLevel": 130)";
        nextSeason = "Lv. 130";
    }
    SUBCASE("start") {
        setting = "\"firstRunStartTimestamp\": " + std::to_string(PassGame::Begin + 5 * PassGame::Day);
        // Seasons counted from day 5 change on day 19 and then on day 33, so on day 20 there are
        // 13 days left.
        nextSeason = "13d 0h";
    }
    PassGame game("", 70);
    game.Do("purchase glimrapass_zubrik");
    REQUIRE(game.RunUntil("premium", 5));
    Files::Write(game.SaveFolder() + "/remote.json",
        R"({ "GrivletConfig": { "Boolean": false }, "RemotePassv225": { )" + setting + " } }");
    game.ComeBack();
    game.Press("PassButton");
    // The purchase and the running season outweigh the new setting, so the button still opens the
    // screen.
    CHECK(game.Shows("Tiers"));
    game.Do("level Level_1");
    game.Do("solve within 120");
    CHECK(game.Tokens().TotalTokens() > 0);
    game.ComeBackOnDay(20);
    CHECK(game.Shows("Finished", 3));
    game.Press("Finished/Card/Continue");
    CHECK(UiTest::TextOf("PassButton/Timer") == nextSeason);
}

TEST_CASE("pass: whoever leaves a season's end at once is in the next one") {
    PassGame game;
    game.SetClock(game.Timer().GetCurrentSeasonEndTimestamp() - 1);
    REQUIRE(game.RunUntil("visible \"Finished/Card/Continue\"", 3));
    // Pressed as soon as the button can be seen, which leaves the timer little time to move to the
    // next season by itself.
    game.Press("Finished/Card/Continue");
    CHECK(game.Timer().CurrentSeasonIndex() == 1);
    CHECK(game.Shows("Start"));
}

TEST_CASE("pass: whoever comes to the menu in a season's last second hears of its end, too") {
    PassGame game;
    // The end is reached just as the menu is loaded anew, so the popup has to come from the
    // arrival and not from a menu that watched the time run out.
    game.SetClock(game.Timer().GetCurrentSeasonEndTimestamp());
    game.Do("scene MainMenu");
    game.Arrive();
    CHECK(game.Shows("Finished", 3));
}

TEST_CASE("pass: the premium track that can't be saved stays with the store, also while a season closes") {
    PassGame game;
    game.ComeBackOnDay(15);
    REQUIRE(game.Shows("Finished"));
    game.Do("purchase glimrapass_zubrik");
    // Stands until the end of the test, so the purchase that is still under way can't be written
    // when it arrives.
    const FullDisk disk;
    game.Wait(3);
    game.Press("Finished/Card/Continue");
    game.Wait(1);
    // The store keeps an unconfirmed purchase and can deliver it again, so confirming before the
    // save would lose the premium track.
    CHECK(game.Is("unconfirmed 1"));
}

TEST_CASE("pass: neither a blocked receipt nor a second absence costs the other rewards") {
    PassGame game;
    game.Tokens().AddTokens(110);
    // The exception breaks off the payment for tier 2 midway and leaves its receipt blocked.
    PassFinishedRewardDelivery::TryGrantLive(
        0, 2, false, {{PassRewardType::Coin, 20}}, [] { throw IOException("broke off"); });
    const int before = game.Coins();
    game.ComeBackOnDay(15);
    game.Tokens().AddTokens(10);
    game.ComeBackOnDay(50);
    game.Press("Finished/Card/Continue");
    // Running totals: first the 20 coins of the season with ten tokens, then 35 more. Those are
    // the 55 of a season with 110 tokens without the 20 of the blocked tier.
    for (int paid : {20, 55}) {
        game.ComeBack();
        REQUIRE(game.Shows("LeftOver"));
        game.Press("LeftOver/Card/Claim");
        CHECK(game.Shows("Start"));
        CHECK(game.Coins() == before + paid);
    }
    CHECK_FALSE(PassSeasonUnclaimedLedger::HasUnclaimedForClaimPopup());
}

TEST_CASE("pass: a season that ends while the rewards of the one before are on offer keeps its own") {
    PassGame game;
    // The first round earns ten tokens in season 0 and lets it end; the second earns ten in season
    // 1 and moves on by a day. That gives both seasons rewards of their own.
    for (const int day : {15, 16}) {
        game.Tokens().AddTokens(10);
        game.ComeBackOnDay(day);
        if (game.Shows("Finished")) game.Press("Finished/Card/Continue");
    }
    REQUIRE(game.Shows("LeftOver"));
    MainMenuPopupCollision::PushTransientModal("the new day's box");
    // Day 29 lies past the end of season 1 on day 28, while the popup still offers what season 0
    // left.
    game.SetClock(PassGame::Begin + 29 * PassGame::Day);
    game.Do("servertime");
    game.Press("LeftOver/Card/Claim");
    game.Wait(2);
    // The claim may settle season 0 alone; if it cleared the whole ledger, the rewards of season 1
    // would be lost.
    CHECK(PassSeasonUnclaimedLedger::HasUnclaimedForClaimPopup());
}

// What the tiers that were reached still owe, in coins and boosters.
static std::pair<int, int> OwedAtEnd() {
    std::pair<int, int> owed;
    // Counts the premium track whether it was bought or not, so a caller has to buy it first for
    // the sum to be what is really owed.
    for (const bool isPremium : {false, true}) {
        const PassNumberSet claimed =
            isPremium ? PassClaimSave::LoadPremiumClaimed(0) : PassClaimSave::LoadFreeClaimed(0);
        for (const TierRow& row :
            UnclaimedTiers(PassGame::Tokens().Table(), PassGame::Tokens().CurrentTier(), isPremium, claimed))
            for (const PassRewardEntry& reward : row.rewards) {
                // Endless lives are minutes and not pieces, so they are left out; Owned doesn't
                // count them either.
                if (reward.type == PassRewardType::Coin) owed.first += reward.amount;
                else if (reward.type != PassRewardType::EndlessLives) owed.second += reward.amount;
            }
    }
    return owed;
}

// The same order as in OwedAtEnd, coins first and then the boosters of six kinds in one sum, so
// the two can be compared directly.
static std::pair<int, int> Owned() {
    std::pair<int, int> owned(PassGame::Coins(), 0);
    for (int type = 0; type < 6; type++) owned.second += BoosterManager::instance->GetBoosterCount(BoosterTypes(type));
    return owned;
}

TEST_CASE("pass: whichever way a season's end is met, all that was earned and bought is paid once") {
    for (const std::string way : {"menu", "level", "killed", "killed in level", "away", "offline", "clock ahead",
             "clock ahead and back", "two seasons away"}) {
        CAPTURE(way);
        PassGame game;
        game.Tokens().AddTokens(400);
        game.Premium().DebugPurchase();
        game.Press("PassButton");
        // One tile is claimed beforehand, so paying it a second time at the end would show in the
        // sums.
        game.Press("Tier2/Free");
        game.Press("Tiers/Card/Close");
        game.Wait(3);
        const auto before = Owned(), owed = OwedAtEnd();
        // Guards the final comparison, which would also hold if nothing were owed and nothing
        // paid.
        REQUIRE(owed.first > 100);
        REQUIRE(owed.second > 0);

        // Read before the clock moves, because afterwards the timer may already speak of the next
        // season.
        const int64_t end = game.Timer().GetCurrentSeasonEndTimestamp();
        // Fits both "level" and "killed in level", which are inside a level when the time runs
        // out.
        if (way.ends_with("level")) {
            game.Do("scene SampleScene");
            REQUIRE(game.RunUntil("playing", 10));
        }
        if (way == "offline" || way.starts_with("clock")) game.Do("offline");
        // The absent ways wake up days after the end. The others start one second before it, and
        // the wait below lets the season end while the game runs.
        if (way == "away" || way == "offline") game.SetClock(end + 2 * PassGame::Day);
        else if (way == "two seasons away") game.SetClock(end + 20 * PassGame::Day);
        else if (way.starts_with("clock")) game.SetClock(end + 5 * PassGame::Day);
        else game.SetClock(end - 1);
        game.Wait(2.5f);
        // "menu" just stays where it is and "level" walks back to the menu; the remaining ways
        // start the game again.
        if (way == "level") game.Do("scene MainMenu");
        else if (way != "menu") game.ComeBack();
        game.Arrive();
        for (int visit = 0; visit < 3; visit++) {
            // The popups come in a different order for each way, so whatever is visible gets
            // pressed, for long enough that late ones are met too.
            for (int pause = 0; pause < 20; pause++) {
                for (const char* button :
                    {"Finished/Card/Continue", "LeftOver/Card/Claim", "Pass/Start/Card/Start", "Tiers/Card/Close"})
                    if (UiTest::IsVisible(button)) game.Press(button);
                game.Wait(1);
            }
            // After the second visit the clock that ran ahead returns to a day before the end,
            // which brings back a season that was already paid. For the other ways forty days
            // pass, and further seasons end.
            if (visit == 1 && way.ends_with("back")) {
                game.Do("online");
                game.SetClock(end - PassGame::Day);
            } else if (visit == 1) game.SetClock(end + 40 * PassGame::Day);
            game.ComeBack();
        }
        // Equality catches both faults: a reward that was lost and one that was paid twice.
        CHECK(Owned().first - before.first == owed.first);
        CHECK(Owned().second - before.second == owed.second);
    }
}

TEST_CASE("pass: without a service the claim popup lets go and keeps what is owed") {
    PassGame game;
    game.ComeBackOnDay(15);
    game.Press("Finished/Card/Continue");
    game.ComeBack();
    REQUIRE(game.Shows("LeftOver"));
    // Takes the life system away for the length of the press, so the claim can't be carried out,
    // and puts it back before the next popup is checked.
    const Ref<LifeSystem> lives = std::exchange(*LifeSystem::Instance, nullptr);
    game.Do("press \"LeftOver/Card/Claim\"");
    LifeSystem::Instance = lives;
    CHECK(game.Shows("Start"));
    game.ComeBack();
    // The popup had closed without paying, so the ledger must still hold the rewards and offer
    // them again.
    CHECK(game.Shows("LeftOver"));
}

TEST_CASE("pass: on a full disk its popups can be left all the same, and what is owed comes once") {
    PassGame game;
    game.Tokens().AddTokens(110);
    game.ComeBackOnDay(15);
    game.Press("Finished/Card/Continue");
    game.ComeBack();
    const int before = game.Coins();
    REQUIRE(game.Shows("LeftOver"));
    {
        // Saving fails inside this block; the popups must still close one after the other.
        const FullDisk disk;
        game.Press("LeftOver/Card/Claim");
        REQUIRE(game.Shows("Start", 3));
        game.Press("Pass/Start/Card/Start");
        game.Press("Tiers/Card/Close");
        CHECK(game.RunUntil(&IsMenuFree, 2));
    }
    const int paid = game.Coins();
    // The coins were paid in the running game although they couldn't be written at that moment.
    CHECK(paid > before);
    game.Restart();
    game.Arrive();
    CHECK_FALSE(game.Shows("LeftOver"));
    // The payment and its record must have reached the disk together once there was room. With one
    // of them missing, the coins would be gone or the popup would be back.
    CHECK(game.Coins() == paid);
}

TEST_CASE("pass: its popups wait for the offers, and the canvas stays until its last panel closes") {
    PassGame game;
    PassCanvasController& screens = **PassCanvasController::instance;
    screens.OpenNewSeasonOffer();
    game.Press("Offer/Card/Activate");
    // Opens and closes the screen above the purchase panel; closing it must not take down the
    // canvas that the panel still needs.
    screens.OpenShop("");
    screens.CloseShop();
    CHECK(game.Shows("Buy"));
    CHECK(game.Is("texts fine"));
    game.Press("Buy/Card/Close");
    CHECK(IsMenuFree());

    // While the offers take their turns the end of the season is held back, not dropped: the popup
    // follows once the gate opens.
    Arbiter::SetAutoOfferMainMenuSequentialGateActive(true);
    game.Timer().DebugSkipDays(15);
    CHECK_FALSE(game.Shows("Finished"));
    Arbiter::SetAutoOfferMainMenuSequentialGateActive(false);
    CHECK(game.Shows("Finished"));
}

TEST_CASE("pass: a season that ends behind an open offer says so once that is closed") {
    PassGame game;
    auto* offer = Object::Create("offer")->AddComponent<OpenOffer>();
    Arbiter::Register(offer);
    // Leaves a gain of three tokens that can't be shown behind the offer. It belongs to the old
    // season and must not fly in the new one.
    game.Tokens().AddTokens(3);
    game.SetClock(game.Timer().GetCurrentSeasonEndTimestamp() - 1);
    CHECK_FALSE(game.Shows("Finished", 3));
    offer->object->SetActive(false);
    CHECK(game.Shows("Finished"));
    for (const char* button : {"Finished/Card/Continue", "Pass/Start/Card/Start", "Tiers/Card/Close"})
        game.Press(button);
    CHECK(game.RunUntil(&IsMenuFree, 2));
    game.Wait(0.5f);
    CHECK_FALSE(PassTokenGainFlyAnimation::Instance->IsHandling());  // the new season has none of them
}

TEST_CASE("pass: its button gives way to a popup that opened while it was pressed") {
    PassGame game;
    auto* offer = Object::Create("offer")->AddComponent<OpenOffer>();
    Arbiter::Register(offer);
    game.Press("PassButton");
    // The press leads nowhere while the offer counts as showing. The same press works below, so it
    // was the offer that held it back.
    CHECK_FALSE(game.Shows("Tiers", 1));
    offer->object->SetActive(false);
    game.Press("PassButton");
    CHECK(game.Shows("Tiers", 1));
}

TEST_CASE("pass: a remote table, other boosters and the second look are shown as they are") {
    // The table has a single tier, with 7 coins and 3 AddSlot on its free track, and it asks for
    // five tokens where the player has none.
    PassGame game(
        R"("passDataJson": { "tiers": [{ "tokensRequired": 5, "freeRewards": [{ "type": 1, "amount": 7 }, { "type": 2, "amount": 3 }],
        "premiumRewards": [{ "type": 1, "amount": 1 }] }] })",
        60, false,
        R"("RemotePolishUI": { "isGroupB": true }, "RemoteBoosterConfig": { "activeBoosters": ["shuffle", "stash", "mania"] })");
    REQUIRE(game.Shows("Start-[Polish]"));
    const Object* shine = UiTest::Find("Start-[Polish]/Card/Start/Shine/Strip");
    CHECK(game.RunUntil([shine] { return shine->LocalPosition().x > 0; }, 3));
    game.Press("Start-[Polish]/Card/Start");
    const PassLayerItem* row = PassLayerSpawner::instance->GetLayer(1);
    CHECK_FALSE(PassLayerSpawner::instance->GetLayer(2));
    CHECK_FALSE(row->freeItem->CanClaim());
    // The first text gives the smallest amount that isn't coins, so 3 and not 7.
    CHECK(UiTest::TextOf("Tier1/Free/Rewards").starts_with("x3"));
    const Object* icons = row->freeItem->rewardContentContainer->Child(0)->Find("Icons");
    // The first of the remote boosters takes the place of AddSlot, while the child object keeps
    // its old name.
    CHECK(icons->Find("AddSlot")->Get<Image>()->sprite->name == "shuffle");
    CHECK_FALSE(icons->Find("FillABox")->IsActiveSelf());
}

TEST_CASE("pass: who joined late in a season gets its first tier with the first token") {
    PassGame game("\"firstRunStartTimestamp\": " + std::to_string(PassGame::Begin - 2 * PassGame::Day));
    // Without this key the first tier isn't open at zero tokens, as it is in a fresh game, and one
    // token has to open it.
    Preferences::DeleteKey("GlimraPass_FirstUnlockSeasonIndex");
    game.Press("PassButton");
    CHECK(PassLayerSpawner::instance->GetUnclaimedCount() == 0);
    CHECK_FALSE(PassLayerSpawner::instance->TryClaimFirstClaimable());
    game.Tokens().AddTokens(1);
    CHECK(PassLayerSpawner::instance->TryClaimFirstClaimable());
}

TEST_CASE("pass: the new shop's pages snap, let the list scroll, and lose the pass when it is bought") {
    PassGame game("", 60, true, R"("RemoteShop": { "enableNewShop": true })");
    game.Press("Tabs/Shop");
    auto* pages = FindFirst<PassPackSnapController>();
    REQUIRE(pages);
    auto* list = pages->object->GetInParents<ScrollView>();
    list->Show(RectTransform::Of(pages->object));
    game.Frame();
    // A page turns once it is dragged more than a fifth of the way from where it began: 0.21 from
    // page 0 moves on, 0.81 from page 1 is just 0.19 away and springs back.
    const float cases[][3] = {{0, 0.19f, 0}, {0, 0.21f, 1}, {1, 0.81f, 1}, {1, 0.79f, 0}};  // from, let go at, ends at
    for (const auto& [from, to, end] : cases) {
        // The drag is judged from the page it started on, so that page has to be set before it
        // begins.
        pages->SetNormalizedPosition(from, true);
        pages->OnScrollBeginDrag();
        pages->SetNormalizedPosition(to, true);
        pages->OnScrollEndDrag();
        game.Wait(0.4f);
        CHECK(pages->HorizontalNormalizedPosition() == doctest::Approx(end));
    }
    // The last case ended at 0; this sideways drag brings the pages to 1, where the pass is.
    game.Do("drag \"Small/Title\" to \"Small/Icon\"");
    game.Wait(0.4f);
    const float before = list->VerticalPosition();
    game.Do("drag \"Pass/Text\" to \"Pass/Buy\"");
    game.Wait(0.4f);
    // A drag upwards that begins on the pages is handed on to the list around them, and the page
    // itself stays put.
    CHECK(list->VerticalPosition() > before);
    CHECK(pages->HorizontalNormalizedPosition() == doctest::Approx(1));

    game.Premium().DebugPurchase();
    game.Wait(0.4f);
    CHECK_FALSE(pages->IsGlimraPassPackVisible());
    CHECK(UiTest::IsVisible("Small/Title"));
}

TEST_CASE("pass: what has to stand over another part goes there once the layouts have settled") {
    PassGame game;
    Object* parts = FindObject("PassButton");
    auto* pairs = Object::Create("Pairs", parts)->AddComponent<UIPositionFollowPairs>();
    // Three sources for two followers: pairs go by index, and the source left over is ignored.
    for (const char* source : {"PassButton/Icon", "PassButton/Timer", "PassButton/Badge"})
        pairs->sources.push_back(UiTest::Find(source));
    for (const char* follower : {"First", "Second"}) pairs->followers.push_back(Object::Create(follower, parts));
    game.Wait(0.2f);
    for (size_t i = 0; i < pairs->followers.size(); i++)
        CHECK(glm::distance(pairs->followers[i]->Position(), pairs->sources[i]->Position()) < 0.1f);
}

TEST_CASE("pass: a clock that is set back brings back the season with its badge and its lives") {
    PassGame game;
    game.Tokens().AddTokens(30);
    game.Premium().DebugPurchase();
    game.Press("PassButton");
    game.Press("Tier1/Premium");
    game.Press("Tiers/Card/Close");
    game.Timer().DebugSkipDays(15);
    // The new season offers its first free tile and nothing else, since the premium track was
    // bought for the old one.
    CHECK(Badge() == "1");
    CHECK(LifeSystem::Instance->GetMaxLives() == 5);
    game.Timer().DebugResetOffset();
    // 30 tokens reach three tiers, which makes six tiles on two tracks; one was claimed, so five
    // remain.
    CHECK(Badge() == "5");
    CHECK(LifeSystem::Instance->GetMaxLives() == 8);
}

TEST_CASE("pass: a clock that is set back without a network brings back the season, and claims stay with theirs") {
    PassGame game;
    game.Premium().DebugPurchase();
    game.Press("PassButton");
    game.Press("Tier1/Free");
    game.ComeBackOnDay(15);
    game.Press("Finished/Card/Continue");
    game.Press("Pass/Start/Card/Start");
    REQUIRE(game.Shows("Tiers"));
    const auto isPaidTierOffered = [] {
        return PassLayerSpawner::instance->GetLayer(1)->premiumItem->claimableState->IsActiveSelf();
    };
    // The premium track belongs to season 0 and doesn't carry over into season 1.
    CHECK_FALSE(isPaidTierOffered());
    game.SetClock(PassGame::Begin + 3 * PassGame::Day);
    // Long enough for the timer to notice the changed clock and for the open screen to be filled
    // anew.
    game.Wait(1.2f);
    CHECK(game.Timer().CurrentSeasonIndex() == 0);
    CHECK(isPaidTierOffered());
    game.Press("Tier1/Free");
    // The screen was opened in season 1, so a claim could be booked there by mistake. The tile
    // pressed is that of season 0, which was claimed before.
    CHECK_FALSE(PassClaimSave::LoadFreeClaimed(1).Has(1));
    game.Press("Tiers/Card/Close");
    // Three days and a few seconds into 14 days leave just under 11.
    CHECK(UiTest::TextOf("PassButton/Timer") == "10d 23h");
}
