// The menu as a player uses it.
#include "app/menu/MainMenu.h"
#include "app/menu/ScrollSnapRect.h"
#include "engine/platform/Display.h"
#include "engine/scene/Scenes.h"
#include "game/flow/GameManager.h"
#include "game/flow/LifeSystem.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

static void OpenMenu(TestGame& game) {
    REQUIRE(game.RunUntil([] { return Scenes::ActiveName() == "MainMenu" && MainMenu::instance; }, 5));
    game.Wait(0.5f);
}

TEST_CASE("a short quick swipe turns the page, a slow one only when it leads further than half-way") {
    struct Case { float from, to, seconds; int page; };
    for (const Case& c : std::initializer_list<Case>{{700, 500, 0.1f, 2}, {400, 600, 0.1f, 0}, {700, 500, 0.6f, 1}, {900, 200, 0.6f, 2}, {500, 460, 0.1f, 1}}) {
        CAPTURE(c.to);
        TestGame game;
        OpenMenu(game);
        Display::SetSize(1080, 1920);
        game.Frame();
        game.Do("drag " + std::to_string(c.from) + " 1500 to " + std::to_string(c.to) + " 1500 " + std::to_string(c.seconds));
        game.Wait(1);
        CHECK(ScrollSnapRect::instance->CurrentPage() == c.page);
        CHECK(game.Is("visible \"PlayButton\"") == (c.page == 1));
    }
}

TEST_CASE("without a life Play offers some, and the coins for them are taken once") {
    TestGame game;
    OpenMenu(game);
    GameManager::instance->AddMoney(500, true);
    for (int i = 0; i < 5; i++) LifeSystem::Instance->UseLife();
    game.Do("press PlayButton");
    CHECK(game.RunUntil("visible \"Popups/Lives/Card\"", 1));
    game.Wait(1);
    CHECK(game.Is("scene MainMenu"));
    CHECK(GameManager::instance->money == 1000);
    game.Do("press \"Refill/Buy\"");
    game.Wait(0.1f);
    CHECK(game.Is("not visible \"Refill/Buy\""));           // nothing left to sell
    CHECK(GameManager::instance->money == 100);
    CHECK(LifeSystem::Instance->IsMaxLives());
    REQUIRE(game.RunUntil("not visible \"Popups/Lives/Card\"", 3));
    game.Do("press PlayButton");
    CHECK(game.RunUntil("scene SampleScene", 3));
}

TEST_CASE("lives that run out while the balls hop leave the menu as it was") {
    TestGame game;
    OpenMenu(game);
    game.Do("press PlayButton");
    for (int i = 0; i < 5; i++) LifeSystem::Instance->UseLife();
    CHECK(game.RunUntil("visible \"Popups/Lives/Card\"", 2));
    game.Do("press \"Popups/Lives/Card/Close\"");
    game.Wait(0.5f);
    CHECK(game.Is("visible PlayButton"));
    game.Do("press \"Tabs/Settings\"");
    CHECK(game.RunUntil("visible \"Settings/Card\"", 1));
}
