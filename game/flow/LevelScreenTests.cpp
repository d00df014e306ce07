// What lies over a level: the hard level's bonus, restart, privacy, and the coins of its end.
#include "app/startup/InitializeManager.h"
#include "app/startup/language/LocalizationManager.h"
#include "engine/base/Format.h"
#include "engine/ui/Image.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/UiTest.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/level/FailType.h"
#include "game/level/LevelManager.h"
#include "liveops/race_journey/EventConfigs.h"
#include "sdk/standin/StandIns.h"
#include "tests/play/BoardWords.h"
#include <doctest/doctest.h>

// Two boxes, of which a single tap empties only one, so that the level is still being played while
// the tests look at what lies over it.
static constexpr const char* twoTaps = "R B\nbelt Oval R20 B20";

TEST_CASE("a hard level that pays several times as much says so, also to the rich") {
    TestGame game;
    StartLevel(game, "R\nbelt Oval R20\ndifficulty \"Hard\"");
    CHECK_FALSE(UiTest::IsVisible("Top/Level/Bonus"));
    // Set before the level starts. 110 is 4.4 times the 25 of a plain win, and the label gives the
    // whole number, x4.
    InitializeManager::instance->levelRewards.rewardVeryHard = 110;
    StartLevel(game, "R\nbelt Oval R20\ndifficulty \"VeryHard\"");
    CHECK(game.RunUntil("visible Top/Level/Bonus", 1));
    CHECK(UiTest::TextOf("Top/Level/Bonus").ends_with("x4"));

    GameManager::instance->AddMoney(1'234'567, true);       // the counter reaches far to the left
    game.Wait(0.1f);
    Vector3 bonus[4], coin[4];
    RectTransform::Of(UiTest::Find("Top/Level/Bonus"))->WorldCorners(bonus);
    RectTransform::Of(UiTest::Find("Top/Coins/Icon"))->WorldCorners(coin);
    // The bonus has to end to the left of where the coin icon begins, even with a seven-digit sum
    // beside the icon.
    CHECK(bonus[2].x < coin[0].x);
}

TEST_CASE("restart sets the board up anew, but doesn't get round a loss") {
    TestGame game;
    StartLevel(game, twoTaps);
    game.Do("tap 0 0");
    game.Do("press RestartButton");
    CHECK(game.RunUntil("cell 0 0 red", 2));
    game.Wait(1);
    // Set by hand, so that the level counts as lost without the panels that a real loss brings.
    LevelManager::instance->isFailed = true;
    // Refers to this very manager. A restart would load the scene again and destroy it, which
    // would leave the reference empty; that it still holds after a second proves that nothing was
    // restarted.
    const Ref<LevelManager> level = *LevelManager::instance;
    game.Do("press RestartButton");
    game.Wait(1);
    CHECK(level);
}

TEST_CASE("privacy takes the place of the settings, and the board stays out of reach") {
    TestGame game;
    StartLevel(game, twoTaps);
    StandIns::Privacy().asksPlayer = true;
    // The last tap aims at the red box below the open popup; the cell stays red only if the tap
    // doesn't get through.
    for (const char* step : {"press SettingsButton", "wait 0.5", "press More/Privacy", "wait 0.5", "tap 0 0"})
        game.Do(step);
    CHECK_FALSE(UiTest::Find("Popups/Settings")->IsActive());
    CHECK(game.Is("cell 0 0 red"));
}

TEST_CASE("a tap on the card for lives moves no box below it") {
    TestGame game;
    // With three of five lives there is something to refill, so the card for lives can open from
    // the shop's header.
    game.Do("set lives 3");
    StartLevel(game, "R G B Y\nP W R G\nB Y P W\nbelt Oval R20");
    for (const char* step : {"press Top/Coins/Plus", "wait 1", "press Shop/Header/Life", "wait 1"}) game.Do(step);
    REQUIRE(game.Is("visible EGPLifePanel/Card"));
    // Tries the whole front row, since the card might cover some columns and leave others open.
    for (int column = 0; column < 4; column++) game.Do(Format("tap 0 {0}", column));
    CHECK(game.Is("slot 0 empty"));
}

// Those on the card for lives: "+++--" for three of five.
static std::string ShownHearts() {
    std::string hearts;
    // Hearts that are switched off are left out, so the length of the text is the number of places
    // shown; the sprite's name tells a full one from an empty one.
    for (const Object* heart : UiTest::Find("Hearts")->Children())
        if (heart->IsActive()) hearts += heart->Get<Image>()->sprite->name == "heart" ? '+' : '-';
    return hearts;
}

TEST_CASE(
    "the card for lives shows them as hearts; added ones are heard; the one that a pause takes and gives back isn't") {
    TestGame game;
    for (const char* step : {"set lives 3", "set money 5000"}) game.Do(step);
    StartLevel(game, twoTaps);
    // The pause and the return come while the card is open, so a life taken and given back would
    // be seen and heard there.
    for (const char* step : {"press Top/Coins/Plus", "wait 1", "press Shop/Header/Life", "wait 1", "pause", "resume"})
        game.Do(step);
    CHECK(ShownHearts() == "+++--");
    CHECK(game.Is("heard Collect 0"));
    game.Do("press Refill/Buy");
    // Two lives are added at once, from three to five, but the sound comes a single time.
    CHECK(game.RunUntil("heard Collect 1", 1));
    CHECK(ShownHearts() == "+++++");
}

TEST_CASE("the phone's way back closes the card on top, and nothing below it; without any it leads to the settings") {
    TestGame game;
    StartLevel(game, twoTaps);
    for (const char* step : {"press Top/Coins/Plus", "wait 1"}) game.Do(step);
    CHECK(UIManager::IsShopShown());
    for (const char* step : {"key Escape", "wait 0.5"}) game.Do(step);
    CHECK_FALSE(UIManager::IsShopShown());
    for (const char* step : {"press SettingsButton", "wait 0.5", "press Rows/Language", "wait 0.5"}) game.Do(step);
    // The first press closes the language card and leaves nothing open. The second finds no card
    // and opens the settings, and the third closes them again.
    for (const bool isOpen : {false, true, false}) {
        for (const char* step : {"key Escape", "wait 0.5"}) game.Do(step);
        CHECK(UiTest::IsVisible("Card/Close") == isOpen);
    }
    CHECK(game.Is("playing"));
    // On the win screen the same key does what Continue does.
    for (const char* step : {"outcome win", "wait 1", "key Escape"}) game.Do(step);
    CHECK(game.RunUntil("playing", 5));
}

TEST_CASE("coins fly after a win and after a loss that pays, in both variants of the interface") {
    for (const bool isGroupB : {false, true}) {
        CAPTURE(isGroupB);
        TestGame game;
        StartLevel(game, "R\nbelt Oval R20");
        // Set once the level has started but before its end, which is where the variant matters
        // here.
        InitializeManager::instance->remotePolishUI.isGroupB = isGroupB;
        InitializeManager::instance->baseEconomy.levelLoseCoin = 5;
        for (const char* step : {"tap 0 0", "until visible Continue within 30", "wait 1"}) game.Do(step);
        // Level 2 of the 10 up to the first lesson.
        CHECK(UiTest::Find("NewFeature/Filled")->Get<Image>()->fillAmount == doctest::Approx(0.2));
        game.Do("press Continue");
        game.Wait(3);
        CHECK(game.Is("heard \"Collect Coin\" 4"));

        StartLevel(game, twoTaps);
        // Both are switched off, so that the loss goes straight through GiveUp and TryAgain.
        InitializeManager::instance->newEGPFlow228.groupB = InitializeManager::instance->glimraRace->isActive = false;
        LevelManager::instance->FailWithoutSecondCheck(FailType::NoClickable);
        for (const char* step :
            {"wait 1", "press GiveUp", "until visible TryAgain within 3", "wait 1", "press TryAgain", "wait 3"})
            game.Do(step);
        CHECK(game.Is("heard \"Collect Coin\" 5"));
        // After TryAgain the level has begun anew, so the loss must be gone.
        CHECK_FALSE(game.Is("lost"));
    }
}

TEST_CASE("the services outlive a second visit of the first scene") {
    TestGame game;
    StartLevel(game, twoTaps);
    // Goes back to the scene that the game starts with, which sets up its services a second time;
    // the one that is there must not be lost over it.
    GameManager::instance->OpenScene(0);
    game.Wait(0.5f);
    CHECK(game.Is("scene Initializer"));
    CHECK(LocalizationManager::Instance);
}
