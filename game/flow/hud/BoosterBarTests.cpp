/*
 * Plays whole levels to check the booster bar, the popups behind it and the booster shop. Each
 * case makes its own TestGame, drives it with commands in words, lets time pass with Wait or
 * RunUntil, and then compares coins, counts and what is visible. Settings that the bar reads as it
 * starts, such as the list of boosters, have to be changed before StartLevel. Prices in the popup
 * can still change later, since they are looked up at each opening.
 */
#include "app/services/ads/AdsManager.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Format.h"
#include "engine/scene/Assets.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/Texts.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/BoosterButton.h"
#include "game/flow/hud/BoosterPanel.h"
#include "tests/play/BoardWords.h"
#include "tests/play/BoosterWords.h"
#include <doctest/doctest.h>

using enum BoosterTypes;

// Shared by all cases. Cell 0 0 is the G at the start, which is why the first case expects it to
// be green still.
static constexpr const char* Board = "G Y P O\nR B R B\nbelt OvalRightArm R40 B40\nright G20 Y20 P20 O20";

// GetButton can return none, so ask only for types that have a button in the bar.
static BoosterButton& ButtonOf(BoosterTypes type) { return *UIManager::instance->boosterPanel->GetButton(type); }

TEST_CASE("the bar shows the listed boosters in their order, locked until their level") {
    TestGame game;
    game.Do("remote other_boosters");
    StartLevel(game, Board);
    game.Wait(0.6f);
    CHECK_FALSE(ButtonOf(ExtraSlot).object->IsActive());
    // Three buttons stand 180 + 70 = 250 apart around the middle, so the first is at -250 and the
    // third at 250.
    CHECK(RectTransform::Of(ButtonOf(Shuffle).object)->AnchoredPosition().x == -250);
    CHECK(RectTransform::Of(ButtonOf(Mania).object)->AnchoredPosition().x == 250);
    CHECK(game.Print("text Stash/Disc/Locked/Level") == "Lv. 8");
    PressBooster(game, Shuffle);
    // Having 2 of a locked booster doesn't help: the press changes neither the count nor the
    // board.
    CHECK(game.Is("booster Shuffle 2"));
    CHECK(game.Is("cell 0 0 green"));
}

TEST_CASE("a booster that has run out is sold in a popup, once for a double press, and the board rests meanwhile") {
    TestGame game;
    game.Do("remote everything_on");
    game.Do("boosters 0");
    StartLevel(game, Board);
    game.Wait(0.6f);
    GameManager::instance->AddMoney(4000, true);
    // Changed after the start on purpose: the popup reads the economy only when it opens.
    InitializeManager::instance->baseEconomy.addFillABackPriceInGame = 1;
    PressBooster(game, MoveBlockedBucket);
    game.Do("tap 0 0");
    // The tap went to a cell while the popup was open, so no bucket may have reached the slot.
    CHECK(game.Is("slot 0 empty"));
    game.Wait(0.5f);
    game.Do("expect texts fine");
    const Vector2 buy = RectTransform::Of(FindObject("Pack/Buy"))->OnDisplay();
    // A drag from a point to itself is a press at that place, so the second one doesn't need to
    // find a button that is closing by then.
    for (int press = 0; press < 2; press++) game.Do(Format("drag {0} {1} to {0} {1} 0", buy.x, buy.y));
    CHECK(game.Is("coins 2700"));
    // One pack holds 3, so a double purchase would show 6.
    CHECK(game.Is("booster MoveBlockedBucket 3"));

    game.Wait(3);
    game.Do("press Fill/Plus");                 // also while no bucket waits for a fill
    game.Do("press Video/Free");
    // The reward arrives in a callback after the video, hence a wait for the count and not a fixed
    // pause.
    CHECK(game.RunUntil("booster FillABucket 1", 60));
    CHECK(AdsManager::Instance->shownBoosterRVCount == 1);
    game.Wait(2);
    game.Do("press AddSlot/Disc");
    game.Do("press Pack/Buy");
    game.Wait(1);
    // 2700 less 2600 for the pack; the video in between has cost no coins.
    CHECK(game.Is("coins 100"));
    CHECK(game.Is("booster ExtraSlot 3"));
    CHECK(game.Is("text AddSlot/Count 3"));
    CHECK(game.Errors() == "");
}

TEST_CASE("without the popup a press buys one booster and the next uses it") {
    TestGame game;
    game.Do("boosters 0");
    // OfferBooster then buys at once, and the button shows a price in place of the plus.
    InitializeManager::instance->baseEconomy.enableBoosterAddInGame = false;
    StartLevel(game, Board);
    game.Wait(0.6f);
    CHECK(game.Is("visible AddSlot/Price"));
    PressBooster(game, ExtraSlot);
    CHECK(game.Is("coins 400"));
    // The purchase alone adds no slot; the fifth comes with the second press.
    CHECK(game.Is("slots 4"));
    PressBooster(game, ExtraSlot);
    CHECK(game.Is("slots 5"));
}

TEST_CASE("the booster shop sells by place in the bar, and nothing for a place without a booster") {
    TestGame game;
    game.Do("boosters 0");
    // Only two places are filled, so the third has nothing to sell.
    BoosterManager::Catalogue().boosters = {Stash, Shuffle};
    StartLevel(game, Board);
    LoadAsset<Template>("UI/BoosterShop")->Create(FindObject("Canvas/Popups"));
    game.Wait(0.6f);
    game.Do("press Second/Buy");
    // No money has been added yet, so this press must lead to the coin popup.
    CHECK(game.Is("visible NoCoins"));
    GameManager::instance->AddMoney(4500, true);
    for (const char* press : {"press Third/Buy", "press First/Buy", "press All/Buy"}) game.Do(press);
    CHECK(game.Is("coins 2000"));
    // Stash is sold twice, by First and by All, but Shuffle only by All; Third adds nothing.
    CHECK(game.Is("booster Stash 6"));
    CHECK(game.Is("booster Shuffle 3"));
}

TEST_CASE("an arrow hints at a booster when the player hesitates with one slot left") {
    TestGame game;
    game.Do("boosters 1");
    // A short time, so that the waits below can stay short.
    InitializeManager::instance->remoteInGameHighlight.highlightDuration = 1;
    StartLevel(game, Board);
    const auto hints = [] { return FindObject("AddSlot/Hint/Arrow") != nullptr; };
    game.Do("tap 0 0");
    game.Do("tap 0 1");
    // Two taps leave more than one slot free, so five seconds of waiting must bring no arrow.
    CHECK_FALSE(game.RunUntil(hints, 5));
    game.Do("tap 0 2");
    CHECK_MESSAGE(!game.RunUntil(hints, 2), "the hint comes before the player hesitates");
    CHECK(game.RunUntil(hints, 5));
    game.Do("press SettingsButton");
    // With the settings open, waiting is no hesitation.
    CHECK_FALSE(game.RunUntil(hints, 5));
}

TEST_CASE("what boosters say fits in every language") {
    TestGame game;
    game.Do("boosters 1");
    StartLevel(game, Board);
    const auto read = [&game] {
        game.Wait(0.6f);
        CHECK(game.Print("texts") == "fine");
    };
    for (const std::string& language : Texts::Languages()) {
        Texts::Select(language);
        // The texts of the new language have to be there before any of them is measured.
        Texts::FinishLoading();
        // These two are used, not offered, to bring up what they say on the board.
        for (BoosterTypes type : {MoveBlockedBucket, FillABucket}) {
            BoosterManager::instance->UseBooster(type);
            read();
        }
        // Opened directly, past the checks of a press, so neither locks nor counts matter. The
        // card stays open from type to type and is closed once for each language.
        for (int type = 0; type < BoosterTypesCount; type++) {
            UIManager::instance->boosterPanel->OpenAddBoosterPopup(BoosterTypes(type));
            read();
        }
        game.Do("press AddBooster/Card/Close");
    }
}
