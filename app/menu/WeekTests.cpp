// A week of play with the daily bonus, the missions and the win streak.
#include "app/startup/InitializeManager.h"
#include "engine/base/Format.h"
#include "engine/scene/Assets.h"
#include "game/level/LevelData.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "tests/play/DailyGame.h"
#include <doctest/doctest.h>

static void WinALevel(DailyGame& game) {
    InitializeManager::instance->debugLevelData = LoadAsset<LevelData>("Level_3");
    game.Do("press PlayButton");
    game.Do("until scene SampleScene within 3");
    game.Wait(5);                               // rockets
    game.Do("solve within 100");
    game.Do("until visible Continue within 6");
    game.Do("press Continue");
    if (game.RunUntil("visible NoAds/Card", 3))  // after some of the interstitials
        for (const char* step : {"wait 0.6", "press NoAds/Card/Close"}) game.Do(step);
    game.Do("until scene MainMenu within 6");
}

// What has opened by itself, once it has had the time.
static std::string Greeting(DailyGame& game) {
    game.Wait(2);
    return std::string(MainMenuPopupCollision::IsShowing(MenuFeature::DailyBonus) ? "bonus" : "") +
           (MainMenuPopupCollision::IsShowing(MenuFeature::Missions) ? "missions" : "");
}

TEST_CASE("all week each popup of the menu comes once, in its turn, and can be left, in both looks") {
    for (const char* look : {"{}", R"({ "RemotePolishUI": { "isGroupB": true } })"}) {
        DailyGame game(look);
        for (int day = 5; day < 12; day++) {
            CAPTURE(day);
            if (day % 2 == 0) {
                game.Restart();
                game.OpenMenu();
            }
            game.Do(Format("servertime 2026-01-{0:D2}T09:00:00Z", day));
            game.Wait(1.1f);
            game.Do("scene MainMenu");
            REQUIRE(Greeting(game) == "bonus");
            game.Do("press DailyBonus/Card/Close");         // not now
            REQUIRE(Greeting(game) == "");

            WinALevel(game);
            REQUIRE(Greeting(game) == "bonus");
            game.Do(Format("press Box{0}", day - 4));
            game.Wait(3);
            game.Do("press Prize");
            REQUIRE(Greeting(game) == "missions");
            game.Do("press Mission1/Claim");
            game.Do("press Missions/Card/Close");
            REQUIRE(Greeting(game) == "");
            game.Do("scene MainMenu");
            REQUIRE(Greeting(game) == "");
        }
        CHECK(game.Is("streak 7"));
        CHECK(game.Is("sent live_ops_itemtransaction >= 1"));
        CHECK(game.Is("pref DailyBonusParticipateCount 7"));
        CHECK(game.Errors() == "");
    }
}
