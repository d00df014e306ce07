// The menu's second look, and what hangs over its tabs.
#include "app/menu/MainMenu.h"
#include "app/menu/RemotePolishUIVariantSwitcher.h"
#include "app/menu/ScrollSnapRect.h"
#include "app/services/ads/AdsManager.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Run.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Label.h"
#include "engine/ui/RectTransform.h"
#include "game/flow/lives/LifeSystem.h"
#include "tests/play/DailyGame.h"
#include <doctest/doctest.h>

TEST_CASE("in the second look the tabs lead to their pages, and lives are sold on a card of its own") {
    DailyGame game(R"({ "RemotePolishUI": { "isGroupB": true } })");
    CHECK(!FindObject("/Canvas/Tabs"));
    const std::pair<std::string, int> tabs[] = {{"SettingsButton", 2}, {"ShopButton", 0}, {"HomeButton", 1}};
    for (const auto& [tab, page] : tabs) {
        game.Do("press " + tab);
        game.Wait(0.5f);
        CHECK(ScrollSnapRect::instance->CurrentPage() == page);
        for (const auto& [other, _] : tabs) CHECK((FindObject(other + "/selected") != nullptr) == (other == tab));
    }
    game.Do("press ShopButton");
    game.Wait(0.5f);
    game.Do("key Escape");                      // the phone's way back
    game.Wait(0.5f);
    CHECK(game.Is("visible PlayButton"));

    MainMenu::instance->AddMoney(400);
    LifeSystem::Instance->UseLife();
    game.Do("press TopBar/Lives");
    game.Do("press \"Lives [Polish]/Card/Offers/Refill/Buy\"");
    CHECK(game.Is("coins 0"));
    CHECK(game.Is("lives 5"));
    CHECK(game.RunUntil("visible PlayButton", 3));
}

TEST_CASE("the balloon against ads is there from the first ad until they are bought off") {
    DailyGame game;
    CHECK(!game.Is("visible NoAdsBalloon/Body"));
    AdsManager::Instance->totalShownInterstitial = 1;
    game.Do("scene MainMenu");
    CHECK(game.RunUntil("visible NoAdsBalloon/Body", 1));
    Preferences::SetInt(AdsManager::NO_ADS_KEY, 1);
    MainMenu::instance->RefreshNoAdsOffer();
    CHECK(!game.Is("visible NoAdsBalloon/Body"));
}

TEST_CASE("counters and timers don't tremble while their digits change") {
    TestGame game({.scene = ""});
    game.Frame();
    Object* canvas = Object::Create("Canvas")->AddComponent<Canvas>()->object;
    for (const std::string name : {"LivesCounter", "CoinCounter", "Timer", "TimePill"}) {
        CAPTURE(name);
        const Object* counter = LoadAsset<Template>("UI/" + name)->Create(canvas);
        const auto width = [&](const char* text) {
            const Object* part = counter->Find("Text");
            (part ? part : counter)->Get<Label>()->SetText(text);
            game.Frame();
            return RectTransform::Of(counter)->Size().x;
        };
        CHECK(width("21h 11m 11s") == width("20h 58m 48s"));
    }
}

TEST_CASE("without remote settings a list of looks shows its own choice") {
    for (const bool isSecond : {false, true}) {
        Run run({.firstScene = "", .isHeadless = true});
        auto* list = Object::Create()->AddComponent<RemotePolishUIVariantSwitcherList>();
        Object *first = Object::Create(), *second = Object::Create();
        list->activeWhenControl = {first};
        list->activeWhenGroupB = {second};
        list->fallbackIsGroupB = isSecond;
        run.Frame(0.1f);
        CHECK(second->IsActive() == isSecond);
        CHECK(first->IsActive() != isSecond);
    }
}
