// From the start of a level to what comes after it.
#include "app/startup/InitializeManager.h"
#include "engine/input/Input.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Need.h"
#include "engine/scene/Run.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Time.h"
#include "engine/ui/Button.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/UiTest.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/end_of_level/EndPanel.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "game/flow/Panel.h"
#include "game/flow/UIManager.h"
#include "game/flow/coins/CoinPanelPolishBinder.h"
#include "game/flow/lives/LifeSystem.h"
#include "game/in_no_scene/Widgets.h"
#include "game/level/LevelManager.h"
#include "sdk/standin/StandInAds.h"
#include "sdk/standin/StandIns.h"
#include "tests/play/BoardWords.h"
#include "tests/play/BoosterWords.h"
#include <algorithm>
#include <doctest/doctest.h>

// The smallest level that can be won: one red box at 0 0 and twenty red on the belt, so that a
// single tap leads to the win screen.
static constexpr const char* oneTap = "R\nbelt Oval R20";

// All that is in the scene: what is switched on, what its labels say, which buttons can be pressed.
static void Describe(const Object* object, std::string& text) {
    // Objects that are switched off are listed as well, with all that is below them, so a popup
    // left in another state shows up even while it is hidden.
    text += object->name + (object->IsActiveSelf() ? " on" : " off");
    if (const auto* label = object->Get<Label>()) text += " " + label->text;
    if (const auto* button = object->Get<Button>()) text += button->interactable ? " live\n" : " dead\n";
    // The line break is appended before the call, since the argument is evaluated first; so each
    // child starts a line of its own.
    for (const Object* child : object->Children()) Describe(child, text += '\n');
}

// Plays the same level twice under each remote setting, once in a fresh game and once after a
// level in which every booster was used, and compares the descriptions of the two scenes.
TEST_CASE("a level begins the same, whatever was used in the one before") {
    const char* jammed = "G Y P O\nR B R B\nbelt OvalRightArm R40 B40\nright G20 Y20 P20 O20";
    for (const char* remote : {"built_in", "other_boosters"}) {
        std::string texts[2];
        for (const bool isSecond : {false, true}) {
            TestGame game;
            game.Do(std::string("remote ") + remote);
            game.Do("boosters 3");
            if (isSecond) {
                StartLevel(game, jammed);
                game.Wait(0.5f);
                game.Do("tap 0 0");
                // Takes the boosters from the catalogue rather than from a list here, so that a
                // new one is covered without a change to this test.
                for (BoosterTypes type : BoosterManager::Catalogue().Boosters()) {
                    PressBooster(game, type);
                    game.Wait(1);
                }
                // The used ones are replaced, or the counts on the buttons would differ from those
                // of the first game for a good reason.
                game.Do("boosters 3");
            }
            StartLevel(game, jammed);
            game.Wait(2);
            for (const Object* root : Scenes::Active()->Roots()) Describe(root, texts[isSecond]);
        }
        // Finds the first character that differs and compares only the text around it, so that a
        // failure prints a readable piece instead of the whole scene. With a difference at 200 the
        // piece runs from 140 to 229. If both texts are equal, the place is their end and the last
        // 60 characters are compared; if one merely goes on longer, its surplus falls into the
        // piece.
        const auto where = std::mismatch(texts[0].begin(), texts[0].end(), texts[1].begin(), texts[1].end()).first;
        const size_t from = size_t(std::max<ptrdiff_t>(where - texts[0].begin() - 60, 0));
        CHECK(texts[0].substr(from, 90) == texts[1].substr(from, 90));
    }
}

TEST_CASE("of two fades the last one wins") {
    Run run({.firstScene = "", .isHeadless = true});
    Object* object = Object::Create("Panel");
    auto* group = object->AddComponent<CanvasGroup>();
    struct Card : Panel {};
    auto* panel = object->AddComponent<Card>();
    bool wasHidden = false;
    // Left alone, this fade would switch the object off after 0.3 seconds and then call back; the
    // checks below look for both effects.
    panel->ActiveSmooth(false, 0.3f, [&] { wasHidden = true; });
    run.Frame(0.1f);
    panel->Active(true);
    // Ten frames make a whole second, far more than the rest of the fade, so a fade that was still
    // alive would have ended by now.
    for (int i = 0; i < 10; i++) run.Frame(0.1f);
    CHECK(object->IsActive());
    CHECK(group->alpha == 1);
    CHECK_FALSE(wasHidden);
}

TEST_CASE("a won level pays once, however often Continue is pressed, and the counter ends at what is stored") {
    TestGame game;
    StartLevel(game, oneTap);
    // Read before the tap, because the reward of 25 may be stored well before the counter shows
    // it.
    int coins = GameManager::instance->money;
    game.Do("tap 0 0");
    REQUIRE(game.RunUntil("visible Continue", 30));
    game.Wait(0.6f);
    CHECK(game.Is("text \"WinScreen/Coins/Text\" " + std::to_string(coins)));           // they fly first
    // Coins from elsewhere have to appear on the counter at once, while the reward that is still
    // to fly stays out of it.
    GameManager::instance->AddMoney(70, true);  // bought meanwhile
    coins += 70;
    CHECK(game.Is("text \"WinScreen/Coins/Text\" " + std::to_string(coins)));
    game.Do("press Continue");
    // The second press comes while the first is being carried out; it must neither pay another 25
    // nor lead on twice.
    game.Do("press Continue");
    game.Wait(1.2f);                            // they have landed, and the cover is closing
    CHECK(game.Is("text \"WinScreen/Coins/Text\" " + std::to_string(coins + 25)));
    REQUIRE(game.RunUntil("playing", 5));
    // The counter was checked above; this is the stored sum, and the next line asks the new
    // level's own counter for the same number.
    CHECK(GameManager::instance->money == coins + 25);
    CHECK(game.Is("text \"Top/Coins/Text\" " + std::to_string(coins + 25)));
    CHECK_FALSE(CoinPanelPolishBinder::IsFlyCoinHudAnimating());
    CHECK(game.Errors() == "");
}

TEST_CASE("a level that pays no coins shows none, and leads on") {
    TestGame game;
    StartLevel(game, oneTap);
    // Set after the start and before the winning tap, so that only the end of this level meets the
    // empty rewards.
    InitializeManager::instance->levelRewards = {0, 0, 0, 0};
    game.Do("tap 0 0");
    REQUIRE(game.RunUntil("visible Continue", 30));
    game.Wait(1);
    CHECK(game.Is("not visible \"Gains/Reward\""));
    game.Do("press Continue");
    CHECK(game.RunUntil("playing", 5));
    // The number is how often the sound was heard: no coin has landed, not even unseen.
    CHECK(game.Is("heard \"Collect Coin\" 0"));
}

TEST_CASE("a video doubles the reward; one that isn't seen to the end leaves the choice") {
    TestGame game;
    StartLevel(game, oneTap);
    // Both tests of the video button raise the level before the winning tap, so that the win
    // screen already opens for level 11.
    GameManager::instance->level = 11;
    const int coins = GameManager::instance->money;
    game.Do("tap 0 0");
    REQUIRE(game.RunUntil("visible DoubleIt", 30));
    game.Do("press DoubleIt");                  // a finger that was still busy with the board starts no video
    game.Wait(0.3f);
    // The video is closed before its end: the plain 25 stay, nothing is added, and the button can
    // be pressed again.
    StandIns::Ads().nextAnswer = StandInAds::Answer::Closed;
    game.Do("press DoubleIt");
    game.Wait(2);
    CHECK(GameManager::instance->money == coins + 25);
    CHECK(game.Is("visible DoubleIt"));
    game.Do("press DoubleIt");
    // No answer is set for this press, and the video now pays: another 25 on top of the 25, which
    // the label shows as +50.
    CHECK(game.RunUntil("text \"Reward/Text\" +50", 2));
    CHECK(GameManager::instance->money == coins + 50);
    // Nobody presses Continue here; after a doubled reward the game leads on by itself. The sum is
    // checked again afterwards, as the change of level must not pay once more.
    CHECK(game.RunUntil("playing", 5));
    CHECK(GameManager::instance->money == coins + 50);
}

TEST_CASE("a video that never reports back doesn't hold the player for ever") {
    TestGame game;
    StartLevel(game, oneTap);
    GameManager::instance->level = 11;
    game.Do("tap 0 0");
    REQUIRE(game.RunUntil("visible DoubleIt", 30));
    game.Wait(0.3f);
    StandIns::Ads().nextAnswer = StandInAds::Answer::Silent;
    game.Do("press DoubleIt");
    game.Wait(10);
    game.Do("press Continue");
    game.Wait(5);
    // Fifteen seconds after the video was asked for, the press made at ten seconds has led
    // nowhere. Six seconds later, at 21, the same press has to work.
    CHECK(game.Is("visible Continue"));
    game.Wait(6);                               // it may have been seen to its end, and the reward be on its way
    game.Do("press Continue");
    CHECK(game.RunUntil("playing", 5));
}

TEST_CASE("who leaves a level pays one life and reports one loss, however often they press") {
    struct Losses : Living {
        Losses() { BusSystem::OnLevelComplete->Add(this, &Losses::OnLevelComplete); }
        // Adds one for a loss and nothing for a win.
        void OnLevelComplete(bool won) { count += !won; }
        int count = 0;
    };
    TestGame game;
    StartLevel(game, oneTap);
    // Made after the start of the level, so that it counts only what is reported from here on;
    // declared after the game, so that it is gone before the game ends.
    Losses losses;
    game.Do("press SettingsButton");
    game.Wait(0.5f);
    game.Do("tap 0 0");                         // the board waits
    CHECK(game.Is("cell 0 0 red"));
    game.Do("press LeaveLevel");
    game.Wait(0.5f);
    game.Do("press Leave");
    // Raises the click directly, because a press by name would be stopped by the cover. It stands
    // for a second press that still gets through.
    Need<Button>(FindObject("Buttons/Leave")).onClick.Raise();  // the cover lies over it by now
    CHECK(game.RunUntil("scene MainMenu", 2));
    CHECK(losses.count == 1);
    CHECK(game.Is("lives 4"));
}

TEST_CASE("the win screen shows how far the next new thing is") {
    const std::vector<int> levels{5, 10, 20};
    // The way is measured from the last level passed to the next one: 12 lies two of ten steps
    // between 10 and 20, which is 0.2. Before the first entry it starts at 0, so 4 of 5 is 0.8.
    // Behind the last entry it is full, and an empty list gives 0.
    CHECK(EndPanel::FeatureProgress(levels, 12) == doctest::Approx(0.2f));
    CHECK(EndPanel::FeatureProgress(levels, 4) == doctest::Approx(0.8f));
    CHECK(EndPanel::FeatureProgress(levels, 30) == 1);
    CHECK(EndPanel::FeatureProgress({}, 3) == 0);
}

TEST_CASE("who has lost the preferences file keeps level and coins, and isn't taken for a new player") {
    TestGame game;
    const auto openMenu = [&] {
        REQUIRE(game.RunUntil("scene MainMenu", 5));
        game.Wait(0.5f);
    };
    openMenu();
    GameManager::instance->AddMoney(77, false);
    GameManager::instance->LevelUp();
    game.End(true);
    // Lost between two runs, while the rest of the save folder stays; level and coins have to come
    // from there.
    Files::Delete(game.SaveFolder() + "/preferences.db");
    openMenu();
    // 577 are the 500 of the start and the 77 added above. Starting coins given a second time, or
    // a fall back to 500, would both show here.
    CHECK(game.Is("coins 577"));
    CHECK(game.Is("level 2"));
    CHECK(Preferences::GetInt("DefualtGiven") == 1);  // the account's record is told so, too
}

TEST_CASE("a row of up to five shares its length, and fewer are larger") {
    const std::pair<int, float> scales[] = {{1, 1.5f}, {2, 1.15f}, {3, 1.1f}, {4, 1.05f}, {5, 1}, {6, 1}};
    for (const auto& [count, scale] : scales) {
        Run run({.firstScene = "", .isHeadless = true});
        Object* canvas = Object::Create("Canvas");
        canvas->AddComponent<Canvas>();
        Object* row = Object::Create("Row", canvas);
        row->AddComponent<RectTransform>()->SetSize({1040, 200});
        row->AddComponent<CenteredScalableLayoutGroup>();
        for (int i = 0; i < count; i++) Object::Create("Item", row)->AddComponent<RectTransform>();
        RectTransform::LayOutAll();
        // A sixth item gets no place of its own in the sum: sizes are those of a row of five.
        const int placed = std::min(count, 5);
        CHECK(row->Child(0)->LocalScale().x == doctest::Approx(scale));
        // The row is 1040 wide with gaps of 10, so n items share 1040 - 10 * (n - 1), which is
        // 1050 - 10 * n. Five get 200 each: 5 * 200 + 4 * 10 = 1040. A single one gets all 1040.
        CHECK(row->Child(0)->Get<RectTransform>()->Size().x ==
              doctest::Approx(float(1050 - 10 * placed) / float(placed)));
        // Around the middle.
        CHECK(row->Child(placed - 1)->LocalPosition().x + row->Child(0)->LocalPosition().x == doctest::Approx(0));
    }
}

TEST_CASE("coins that land while the next level is already on its way don't hold it up") {
    // Each scale lets the coins land at another moment of the change to the next level, since a
    // single value could miss the unlucky one.
    for (const float timeScale : {0.3f, 0.35f, 0.4f, 0.45f, 0.5f, 0.55f}) {
        CAPTURE(timeScale);
        TestGame game;
        StartLevel(game, oneTap);
        game.Do("tap 0 0");
        REQUIRE(game.RunUntil("visible Continue", 30));
        game.Wait(0.6f);
        game.Do("press Continue");
        Time::SetScale(timeScale);              // as after a frame that took long
        CHECK(game.RunUntil("playing", 12));
    }
}

TEST_CASE("a cover that leads nowhere opens again, and one that is closed once more still leads on") {
    TestGame game;
    StartLevel(game, oneTap);
    game.Do("tap 0 0");
    REQUIRE(game.RunUntil("visible Continue", 30));
    game.Wait(0.6f);
    // Closes the cover without any scene to go to. It hides the win screen for a while and then
    // has to open by itself, or the player would be stuck behind it.
    GameManager::instance->CloseCover();
    game.Wait(1);
    CHECK_FALSE(game.Is("visible Continue"));
    REQUIRE(game.RunUntil("visible Continue", 5));
    GameManager::instance->RestartScene(false);
    game.Wait(0.2f);
    // This time a restart is already on its way; closing the cover again must not make it forget
    // where it leads.
    GameManager::instance->CloseCover();
    CHECK(game.RunUntil("playing", 2));
}

TEST_CASE("a win leads on without a life, too: to the menu, where there are some") {
    TestGame game;
    StartLevel(game, oneTap);
    // Taken away after the start, so that the level can still be won but no life is left for the
    // next one.
    LifeSystem::Instance->QaSetExactLives(0);
    game.Do("tap 0 0");
    REQUIRE(game.RunUntil("visible Continue", 30));
    game.Wait(0.6f);
    InputSource::Key(KeyCode::Back, true);      // the phone's own key does what the button does
    CHECK(game.RunUntil("scene MainMenu", 5));
}

TEST_CASE("coins from an offer let the player go on once, also while game time stands still") {
    for (const float timeScale : {1.0f, 0.0f}) {
        CAPTURE(timeScale);
        TestGame game;
        StartLevel(game, oneTap);
        EndPanel* end = UIManager::instance->endPanel;
        end->Active(true);
        int calls = 0;
        // The level hasn't been won, so there is nothing to fly and the callback comes within the
        // call itself.
        end->SpawnCoinAndAnimate([&] { calls++; });
        CHECK(calls == 1);                      // a loss pays nothing
        Time::SetScale(timeScale);
        end->SpawnMultipleCoinsAndAnimate(FindObject("SettingsButton"), FindObject("Top/Coins"), 4, [&] { calls++; });
        // After one second the coins are still under way, after four they have landed. The
        // callback must come once for all four coins, not once for each, and with a scale of 0
        // too.
        game.Wait(1);
        CHECK(calls == 1);
        game.Wait(3);
        CHECK(calls == 2);
    }
}

TEST_CASE("a level that is won while the player thinks about leaving stays won") {
    TestGame game;
    StartLevel(game, oneTap);
    game.Do("tap 0 0");
    // The tap above has already decided the level, but its end is still to come when the settings
    // and the question about leaving open over it.
    game.Do("press SettingsButton");
    game.Wait(0.5f);
    game.Do("press LeaveLevel");
    REQUIRE(game.RunUntil("visible \"WinScreen/Continue\"", 30));
    // The win screen has taken over, so the button that would cost a life can't be pressed any
    // more.
    CHECK_FALSE(UiTest::Press("Leave"));
    CHECK(game.Is("lives 5"));
    game.Wait(1);
    CHECK(!FindObject("LeaveLevel"));
    game.Do("press Continue");
    CHECK(game.RunUntil("playing", 5));
    CHECK(game.Is("lives 5"));
}
