// The daily bonus as a player meets it.
#include "engine/base/DateTime.h"
#include "engine/base/Text.h"
#include "engine/ui/UiTest.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/daily_bonus/DailyBonusButton.h"
#include "liveops/foundation/daily_bonus/DailyBonusConfig.h"
#include "liveops/foundation/daily_bonus/DailyBonusMainPanel.h"
#include "tests/play/DailyGame.h"
#include <doctest/doctest.h>

static void WaitForTheBoxes(DailyGame& game) {
    game.Do("servertime");
    game.Do("until visible DailyBonus/Card/Title within 3");
    game.Wait(0.5f);
}

TEST_CASE("without a new layout each time, every device deals the same boxes") {
    CHECK(Join(DailyBonusConfig{.isReroll = false}.Deal(), " ") == "c_50 b2_1 l_30 l_10 b3_1 b1_1 b1_1 c_50 l_10");
}

TEST_CASE("one box a day pays, at once, and only by a clock that a server has set") {
    DailyGame game;
    game.Wait(2);
    CHECK(!game.Is("visible DailyBonusButton/Icon"));
    CHECK(!MainMenuPopupCollision::IsAutoOfferMainMenuSequentialGateActive());

    game.Do("now 2026-01-05T23:59:00Z");
    WaitForTheBoxes(game);
    game.Do("press Box1");
    FindObject("Box8")->Get<DailyBonusRewardCell>()->OnClick();
    CHECK(game.Is("coins 550"));
    game.Wait(1);
    CHECK(game.Is("text TopBar/Coins/Text 500"));
    CHECK(game.Is("reported live_ops_itemtransaction nb_units 50"));
    SUBCASE("closed") {
        game.Do("press DailyBonus/Card/Close");
        game.Wait(1);
        CHECK(!game.Is("visible DailyBonus/Card/Title"));
        CHECK(MainMenuPopupCollision::HasDailyBonusMainMenuPriority());  // no popup under the flying coins
        CHECK(game.RunUntil("text TopBar/Coins/Text 550", 3));
        game.Wait(0.5f);
        CHECK(!MainMenuPopupCollision::HasDailyBonusMainMenuPriority());
        game.Do("now 2026-01-07T12:00:00Z");    // the player's own clock brings no second one
    }
    SUBCASE("killed") {
        game.Kill();
        game.OpenMenu();
        game.Do("servertime 2026-01-05T23:59:10Z");
    }
    SetDeviceZone([](int64_t) { return 5 * 3600; });        // where it is tomorrow already
    game.Wait(2);
    CHECK(game.Is("coins 550"));
    CHECK(!game.Is("visible DailyBonusButton/Icon"));

    game.Do("until visible DailyBonusButton/Icon within 60");
    game.Do("press DailyBonusButton");
    game.Wait(0.6f);
    CHECK(!game.Is("visible Prize"));
    game.Do("press Box8");
    CHECK(game.Is("coins 600"));
}

TEST_CASE("a double tap on a box doesn't close its prize unseen") {
    DailyGame game(R"({ "DailyBonusConfig": { "isEnabled": true, "isRevealAll": false } })");
    WaitForTheBoxes(game);
    Vector2 place;
    REQUIRE(UiTest::PointOf("Box5", place));
    for (int taps = 0; taps < 2; taps++) {
        UiTest::Tap(place);
        game.Wait(0.2f);
    }
    game.Wait(1);
    CHECK(game.Is("visible Prize/Amount"));
}

TEST_CASE("each kind of box gives what it says, and a code that names nothing is left out") {
    DailyGame game(R"({ "DailyBonusConfig": { "isEnabled": true, "gridSize": 40,
        "rewards": ["il_30", "b2_2", "l_1", "c", "gem_5", "c_-7", ""] } })");
    WaitForTheBoxes(game);
    const std::vector<DailyBonusRewardCell*> boxes = FindAll<DailyBonusRewardCell>();
    CHECK(boxes.size() == 4);
    const int pickers = BoosterManager::instance->GetBoosterCount(BoosterTypes::MoveBlockedBucket);
    for (DailyBonusRewardCell* box : boxes) {
        DailyBonusConfig::DEBUG_ClearPrizeTaken();
        box->OnClick();
    }
    CHECK(LifeSystem::Instance->RestOfTime() == 1860);
    CHECK(BoosterManager::instance->GetBoosterCount(BoosterTypes::MoveBlockedBucket) == pickers + 2);
    CHECK(game.Is("coins 500"));
}

TEST_CASE("a bonus without boxes isn't offered") {
    DailyGame game(R"({ "DailyBonusConfig": { "isEnabled": true, "gridSize": 0 } })");
    game.Do("servertime");
    game.Wait(2);
    CHECK(!game.Is("visible DailyBonusButton/Icon"));
    CHECK(!game.Is("visible DailyBonus/Card/Title"));
}

TEST_CASE("the bonus holds the start sequence only while it can be seen or is about to be") {
    DailyGame game;
    game.Do("servertime");
    game.Do("scene MainMenu");
    CHECK(MainMenuPopupCollision::IsAutoOfferMainMenuSequentialGateActive());
    SUBCASE("left without a pick, it stays within reach") {
        game.Wait(0.5f);
        CHECK(!UiTest::Press("PlayButton"));
        WaitForTheBoxes(game);
        game.Do("press DailyBonus/Card/Close");
        CHECK(game.RunUntil("visible DailyBonusButton/Icon", 1));
    }
    SUBCASE("its button is switched off") {
        FindFirst<DailyBonusButton>()->object->SetActive(false);
        FindFirst<DailyBonusMainPanel>(true)->object->SetActive(false);
    }
    game.Wait(1.5f);
    CHECK(!MainMenuPopupCollision::IsAutoOfferMainMenuSequentialGateActive());
    CHECK(!game.Is("visible DailyBonus/Card/Title"));
}

TEST_CASE("the bonus doesn't open over what the player looks at, but after it") {
    const char* cards[][3] = {{"press Rows/Language", "press Language/Card/Close", "press Tabs/Home"},
        {"press Streak", "press StreakInfo/Card/Close", ""}, {"press TopBar/Lives", "press Lives/Card/Close", ""},
        {"purchase coin1_zubrik", "until not purchasing within 30", ""}};
    for (const auto& [open, close, home] : cards) {
        INFO(open);
        DailyGame game;
        if (*home) game.Do("press Tabs/Settings");
        game.Do("payment silent");
        game.Do(open);
        game.Wait(0.5f);
        game.Do("servertime");
        game.Wait(4);
        CHECK(!game.Is("visible DailyBonus/Card/Title"));
        game.Do(close);
        game.Do(home);
        CHECK(game.RunUntil("visible DailyBonus/Card/Title", 4));
    }
}
