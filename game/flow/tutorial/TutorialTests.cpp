/*
 * Plays the tutorials in a running game and checks what the player may do, what is saved and how
 * the texts fit. Most cases start a TestGame, go to a level with Reach, and then send it command
 * lines or call the managers directly. The saved "Passed" keys decide whether a lesson comes
 * again, so cases that replay lessons in one game delete them. The last case tests the hands and
 * the focus ring by themselves, without a lesson.
 */
#include "app/startup/InitializeManager.h"
#include "engine/base/Content.h"
#include "engine/base/Format.h"
#include "engine/platform/Files.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Assets.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/BoosterButton.h"
#include "game/flow/hud/BoosterPanel.h"
#include "game/flow/tutorial/FTUEFocus.h"
#include "game/flow/tutorial/HandController.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/flow/tutorial/TutorialPanel.h"
#include "game/level/LevelManager.h"
#include "tests/play/BoardWords.h"
#include "tests/play/BoosterWords.h"
#include <array>
#include <doctest/doctest.h>
#include <glm/geometric.hpp>

// The main menu has to be there first, for GameManager's own level is set beside the level that is
// opened. The wait at the end gives the panel time to bring in its parts.
static void Reach(TestGame& game, int level) {
    game.Start();
    REQUIRE(game.RunUntil("scene MainMenu", 10));
    GameManager::instance->level = level;
    game.Do(Format("level {0}", level));
    game.Wait(0.6f);
}

TEST_CASE("who taps where the hand shows has used the level's booster, whatever the bar holds, and can win") {
    // Three remote settings times three places make nine games, each a fresh one, so no booster or
    // passed lesson carries over.
    for (const char* remote : {"built_in", "new_boosters", "other_boosters"})
        for (int place = 0; place < 3; place++) {
            // The place in the bar picks the level: place 0 is taught in level 6, place 1 in level
            // 8 and place 2 in level 11.
            const int level = std::array{6, 8, 11}[size_t(place)];
            CAPTURE(remote);
            CAPTURE(level);
            TestGame game;
            game.Do(std::string("remote ") + remote);
            Reach(game, level);
            REQUIRE(game.Is("tutorial"));
            // The texts are checked while the lesson is still on the screen, before it is
            // followed. The frame lets the labels take up the new language.
            for (const std::string& language : Texts::Languages()) {
                Texts::Select(language);
                Texts::FinishLoading();
                game.Frame();
                CHECK(game.Print("texts") == "fine");
            }
            game.Do("follow");
            // The lesson has to leave one booster in stock, and the level must be winnable from
            // the board it leaves behind.
            CHECK(BoosterManager::instance->GetStoredBoosterCount(place) == 1);
            CHECK(Preferences::HasKey(Format("Passed{0}", level)));
            game.Do("solve within 200");
        }
}

// Moves the first unlock to level 5 and expects the lesson for ExtraSlot there.
TEST_CASE("a booster is taught in the level that unlocks it, also where another lesson would stand") {
    TestGame game;
    for (const char* line : {"set \"level\" 5", "restart", "until scene MainMenu within 10", "wait 1"}) game.Do(line);
    // Set after the main menu has come and before the level opens, so that the level is built with
    // these numbers.
    InitializeManager::instance->remoteBoosterConfig->unlockLevels = {5, 8, 11};
    game.Do("press PlayButton");
    REQUIRE(game.RunUntil("tutorial", 10));
    game.Wait(1);
    game.Do("follow");
    CHECK(game.Is("not tutorial"));
    CHECK(game.Is("booster ExtraSlot 1"));
}

// Measures the text that stands on the card now, in every language. A scale of 1 means that it was
// not shrunk to fit. The last language of the list stays selected afterwards.
static void CheckInstruction(TestGame& game, int roomForLines) {
    const Label& instruction = *UIManager::instance->tutorialPanel->instruction;
    for (const std::string& language : Texts::Languages()) {
        Texts::Select(language);
        Texts::FinishLoading();
        game.Frame();
        const TextLayout& layout = instruction.LayoutIn(instruction.Rect()->Size());
        CAPTURE(instruction.text);
        CHECK(layout.scale == 1);
        CHECK(layout.lines <= roomForLines);
    }
}

// Goes through all level files and plays those that hold a lesson, in one and the same game.
TEST_CASE("a new element's line stands in full size in every language, and the hand taps a box that can leave") {
    TestGame game;
    Reach(game, 30);
    int lessons = 0;
    for (const std::string& path : Content::List("levels", ".json")) {
        std::string text;
        if (!Content::Read(path, text) || text.find("\"lesson\"") == text.npos) continue;
        CAPTURE(path);
        // For a path such as levels/12.json the name starts after the slash and is two characters
        // long, so the command is "level 12".
        const size_t name = path.rfind('/') + 1;
        game.Do("level " + path.substr(name, path.rfind('.') - name));
        REQUIRE(game.RunUntil("visible TutorialCard", 3));
        CheckInstruction(game, 2);
        CHECK(game.Is("not visible Boosters/Move"));        // its place is taken
        // Read before the lesson is followed, while its manager is sure to be on the level.
        const std::string passed = Format("Passed{0}", TutorialManager::OfLevel()->saveCount);
        game.Do("follow");
        // A filled slot proves that the box under the hand really left the board.
        CHECK(game.RunUntil("not slot 0 empty", 2));
        CHECK(game.RunUntil("visible Boosters/Move", 1));
        // Otherwise a later level with the same saveCount would count as passed and show no card.
        Preferences::DeleteKey(passed);
        lessons++;
    }
    // If the list came back empty or the search word changed, the loop would check nothing and
    // still pass; this count prevents that.
    CHECK(lessons > 30);
}

// Puts the texts on the card of level 6 one after another, without playing their levels. The place
// given doesn't matter, as only the layout is measured.
TEST_CASE("the other tutorials have room for one line") {
    TestGame game;
    Reach(game, 6);
    for (const char* key : {"Tap the red box!", "Tap a box!", "Hold to speed up!",
             "Hidden balls show their color later!", "Tap the blocked box!", "Tap the box to fill it!",
             "Use Add Slot Booster", "Use Move Box Booster", "Use Picker Box Booster", "Use Fill a Box Booster",
             "Use Shuffle Booster", "Use Stash Booster", "Use Mania Booster"}) {
        UIManager::instance->tutorialPanel->Say(key, Vector2(0));
        CheckInstruction(game, 1);
    }
}

// Goes through level 8 three times: once breaking off in the middle, once to the end, and once
// more to see that the lesson stays away.
TEST_CASE("a stage allows only its cells and its button, gives what it needs, and comes again until it is passed") {
    TestGame game;
    Reach(game, 8);
    CHECK(game.Print("text TutorialCard") == "Free a blocked box!");
    // Neither this box nor the other booster belongs to the stage, so the slot stays empty and the
    // slots stay at 4.
    game.Do("tap 0 0");
    PressBooster(game, BoosterTypes::ExtraSlot);
    CHECK(game.Is("slot 0 empty"));
    CHECK(game.Is("slots 4"));
    // The first press completes the stage and brings the next text. The second press must change
    // nothing.
    PressBooster(game, BoosterTypes::MoveBlockedBucket);
    PressBooster(game, BoosterTypes::MoveBlockedBucket);  // doesn't call it off
    CHECK(game.Print("text TutorialCard") == "Tap the blocked box!");
    // Not the box that the stage asks for, so nothing may move.
    game.Do("tap 1 2");
    CHECK(game.Is("slot 0 empty"));
    game.Wait(1);
    CHECK(game.Is("not visible MoveBanner/Title"));  // it would lie under the instruction, and over the way out
    // Opening and closing the settings, a press that doesn't move and a gift of another booster
    // must all leave the booster waiting for its target.
    for (const char* line :
        {"press SettingsButton", "wait 0.5", "press Settings/Card/Close", "wait 0.5", "drag 60 500 to 60 500"})
        game.Do(line);
    BoosterManager::instance->AddBooster(BoosterTypes::ExtraSlot, 1);
    CHECK(BoosterManager::IsAtWork());  // the target is still wanted

    // Lowers the stock before the game is killed in mid-lesson, so that the count after the next
    // start depends on what the level gives.
    BoosterManager::instance->AddBooster(BoosterTypes::MoveBlockedBucket, -2);
    game.Kill();
    Reach(game, 8);
    CHECK(game.Is("booster MoveBlockedBucket 2"));
    CHECK(game.Is("reported item_transaction placement give_starting_move_blocked_bucket"));
    game.Do("follow");
    CHECK(game.Is("slot 0 red"));
    // Once the lesson is over, its limits on the buttons must be gone too.
    for (BoosterTypes type : {BoosterTypes::ExtraSlot, BoosterTypes::MoveBlockedBucket})
        CHECK(UIManager::BoosterBar()->GetButton(type)->IsInteractable());
    game.Kill();
    // Passed by now: no lesson, and the box that was refused at first may be tapped.
    Reach(game, 8);
    CHECK(game.Is("not tutorial"));
    CHECK(game.Is("free 0 0"));
}

// Each board gets stages that can't be followed, at the start or after a tap, and must still be
// free to play and winnable.
TEST_CASE("a stage that nobody can follow as it begins is left out, and the level goes on") {
    // Seven boxes and 140 balls, 20 for each box: blue has two boxes and therefore 40 balls.
    // Without this balance the board could not be solved.
    const std::string board = R"(
        R B P O
        G Y B .
        belt Oval R20 B40 G20 Y20 P20 O20
        hasTutorial true
    )";
    const auto stage = [](const std::string& fields) {
        return R"(tutorialStages { "instruction": "Tap a box!", )" + fields + " }\n";
    };
    // The first three lessons ask for the box at 0 0 but keep it from leaving: by its own switch,
    // by the send box behind it, or by a tie to a locked neighbour. Then come a box behind
    // another, a cell outside the board, and a booster stage without a button.
    const std::string closedZip = R"(bucket 0 0 { "isToggle": true, "switchState": true })",
                      ofHand = R"(bucket 0 0 { "isSendBoxTarget": true, "sendBoxTargetId": 1 }
                                  bucket 1 0 { "isSendBox": true, "sendBoxId": 1 })",
                      tiedToLock = R"(bucket 0 1 { "isLock": true, "lockColor": "Red" }
                                      bucket 0 2 { "isKey": true, "keyColor": "Red" }
                                      bucketConnections { "fromRow": 0, "fromColumn": 0, "toRow": 0, "toColumn": 1 })",
                      corner = stage(R"("clickableBuckets": [[0, 0]])"),
                      behind = stage(R"("clickableBuckets": [[1, 1]])"),
                      nobody = stage(R"("clickableBuckets": [[3, 0]])"),
                      noButton = stage(R"("completeOnBoosterUse": true)");
    TestGame game;
    game.Do("boosters 1");
    for (const std::string& lesson : {closedZip + "\n" + corner, ofHand + "\n" + corner, tiedToLock + "\n" + corner,
             behind, nobody, noButton, corner + corner, corner + behind + noButton}) {
        CAPTURE(lesson);
        StartLevel(game, board + lesson);
        // Lessons that begin with a stage that can be followed need this tap first. It takes the
        // box at 0 0 away, so that a second stage for the same cell has nothing left to point at.
        if (lesson.starts_with(corner)) game.Do("tap 0 0");
        CHECK(game.RunUntil("not tutorial", 1));
        CHECK_NOTHROW(game.Do("solve within 150"));
        // The boards share a level number, and a pass remembered for it would keep the next lesson
        // from showing.
        Preferences::DeleteKey(Format("Passed{0}", LevelManager::calculatedLevel()));
    }
    // Of the five stages two remain: the first is skipped, 0 0 is tapped, the third and fourth are
    // skipped because 1 1 is still behind another box and 0 0 has gone, and 1 0 comes last. Box 0
    // 1 stays barred until then.
    StartLevel(game, board + nobody + corner + behind + corner + stage(R"("clickableBuckets": [[1, 0]])"));
    REQUIRE(game.RunUntil("free 0 0", 1));
    CHECK(game.Is("not free 0 1"));
    game.Do("tap 0 0");
    REQUIRE(game.RunUntil("free 1 0", 1));
    CHECK(game.Is("not free 0 1"));
    game.Do("tap 1 0");
    CHECK(game.RunUntil("free 0 1", 1));
    CHECK(game.Is("not tutorial"));
}

// A player at level 20 gets layout 11 first; after that win the layouts go on with 21 and 22.
TEST_CASE("who missed the last lesson is sent back to it, but only until it is won, whatever it can teach them") {
    TestGame game;
    // The two lists end in different levels, 11 and 14, and the lesson at 11 is still the one to
    // go back to.
    Files::Write(game.SaveFolder() + "/remote.json", R"({ "RemoteFeatureBooster220": { "featureLevels": [6, 8, 11] },
        "RemoteBoosterConfig": { "activeBoosters": ["shuffle", "stash", "mania"], "unlockLevels": [6, 8, 14] } })");
    game.Do("remote " + game.SaveFolder() + "/remote.json");
    game.Do("set level 20");
    game.Do("set nonlooplevel 20");
    REQUIRE(game.RunUntil("scene MainMenu", 10));
    for (const int layout : {11, 21, 22}) {
        game.Do("press PlayButton");
        REQUIRE(game.RunUntil("playing", 10));
        CHECK(LevelManager::calculatedLevel() == layout);
        LevelManager::instance->Success();
        GameManager::instance->OpenScene("MainMenu");
        REQUIRE(game.RunUntil("scene MainMenu", 10));
        game.Wait(0.5f);
    }
}

// The presses must reach the settings through the lesson, and leaving halfway must not count as
// passing it.
TEST_CASE("settings and the way out lie above a tutorial") {
    TestGame game;
    Reach(game, 6);
    for (const char* press : {"press SettingsButton", "press Settings/Card/LeaveLevel", "press Leave"}) game.Do(press);
    CHECK(game.RunUntil("scene MainMenu", 5));
    CHECK_FALSE(Preferences::HasKey("Passed6"));
    CHECK(game.Errors() == "");
}

TEST_CASE("holding the screen is taught in level 2 and recalled later, where it does something") {
    // Run with holding switched on and off. When it is off there must be no lesson, no saved pass
    // and no reminder.
    for (bool canHold : {false, true}) {
        TestGame game;
        REQUIRE(game.RunUntil("scene MainMenu", 10));
        InitializeManager::instance->remoteConveyor.changeConveyorSpeedOnTap = canHold;
        InitializeManager::instance->remoteConveyorOffer.isMechanicActive = false;
        Reach(game, 2);
        CHECK(game.Is("tutorial") == canHold);
        game.Do("follow");
        CHECK(Preferences::HasKey("Passed2") == canHold);

        GameManager::instance->level = 3;
        game.Do("level 3");
        const auto reminds = [] { return FindObject("Reminder/Hint") != nullptr; };
        CHECK(game.RunUntil(reminds, 31) == canHold);
        // A press without movement counts as holding: the hint goes at once and stays away for
        // another 31 seconds.
        game.Do("drag 60 500 to 60 500");  // beside the board
        CHECK_FALSE(reminds());
        CHECK_FALSE(game.RunUntil(reminds, 31));
    }
}

TEST_CASE("the hands tap and pinch at what they are asked to, and the focus rings it") {
    using namespace FtueKit;
    TestGame game;
    Reach(game, 3);
    Object *canvas = FindObject("Canvas"), *target = FindObject("SettingsButton");
    const auto* hands = LoadAsset<Template>("UI/Hands")->CreateAs<HandManager>(canvas);
    const auto* focus = LoadAsset<Template>("UI/Focus")->CreateAs<FTUEFocus>(canvas);
    const HandController &left = *hands->leftHandController, &right = *hands->rightHandController;
    game.Frame();
    // Places are compared on the display, because the hands, the ring and the button have
    // different parents. Less than 2 units apart counts as the same place.
    const Vector2 point = RectTransform::Of(target)->OnDisplay();
    const auto isThere = [&](const Object* thing) {
        return glm::distance(RectTransform::Of(thing)->OnDisplay(), point) < 2;
    };

    HandManager::OnPlayTapAnim->Raise(target, false, true);
    CHECK(game.RunUntil([&] { return right.handImage->sprite == right.handPressedSprite; }, 0.4f));
    CHECK(isThere(right.handParent));
    CHECK_FALSE(left.handParent->IsActive());
    HandManager::OnStopAnim->Raise();
    CHECK_FALSE(right.handParent->IsActive());

    HandManager::OnPlayPinchOutAnim->Raise(target, false);
    // The gap between the hands must grow by more than 300 and then come back to exactly its first
    // value, which shows that the movement starts over.
    const auto span = [&] { return right.handParent->LocalPosition().x - left.handParent->LocalPosition().x; };
    game.Frame();
    const float atFirst = span();
    CHECK(game.RunUntil([&] { return span() > atFirst + 300; }, 2));
    CHECK(game.RunUntil([&] { return span() == atFirst; }, 2));

    // The pointer above is to a const object, so the call that changes the focus goes through the
    // object that holds it.
    focus->object->Get<FTUEFocus>()->Focus(point.x, point.y, 0);
    game.Frame();
    CHECK(isThere(focus->focusImage));
    CHECK(focus->focusImage->LocalScale().x == 0.01f);
}
