/*
 * Starts and plays the game on damaged input and checks that the player loses nothing and is never
 * stuck. The bad input comes from three sides: save files that are blocked, broken or hold
 * impossible values; remote levels that can't be read or played; and remote amounts and speeds out
 * of range. Most of the save cases begin with Veteran, which plays a start, stores known amounts
 * and ends, so that the next start has something to lose.
 */
#include "app/startup/InitializeManager.h"
#include "engine/base/Format.h"
#include "engine/base/LogWatch.h"
#include "engine/platform/Files.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Scenes.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "game/level/LevelData.h"
#include "sdk/standin/StandInRemote.h"
#include "tests/play/BoardWords.h"
#include "tests/play/Ledger.h"
#include <climits>
#include <doctest/doctest.h>

namespace {
// A player of level 80 with 9,000 coins who has closed the game.
struct Veteran : TestGame {
    Veteran() {
        REQUIRE(ReachesMenu());
        DataManager::instance->SetMoney(9000);
        DataManager::instance->SetLevel(80);
        // Comes after the amounts are set directly, so the ledger starts from them and can be
        // compared after a later start. End is last, as the tests want a save that no running game
        // holds.
        Ledger::StartAnew();
        End();
    }
    bool ReachesMenu() {
        // Starts the game itself, so callers need no Start of their own. False means that the menu
        // didn't come within three seconds, which the test with a blocked save expects.
        Start();
        return RunUntil([] { return Scenes::ActiveName() == "MainMenu"; }, 3);
    }
    std::string File(const char* name) const { return SaveFolder() + "/" + name; }
};
}

TEST_CASE("a start that can't open the save says so, waits, and goes on with all of it") {
    Veteran game;
    // SQLite keeps its write-ahead log under this name. A folder in its place keeps the database
    // from opening, while the database file itself stays whole.
    std::string blocked = game.File("preferences.db-wal");
    SUBCASE("the preferences") {}
    SUBCASE("the backup, when the preferences are gone") {
        // With the preferences deleted the backup is the only copy left, so blocking it must stop
        // the start as well.
        Files::Delete(game.File("preferences.db"));
        blocked = game.File("backup.db-wal");
    }
    Files::MakeFolder(blocked);
    CHECK_FALSE(game.ReachesMenu());
    CHECK(game.Is("visible \"Boot/Error\""));
    game.Restart();                             // closing it saves nothing, either
    game.Wait(0.5f);
    Files::DeleteFolder(blocked);
    REQUIRE(game.ReachesMenu());
    CHECK(game.Is("level 80"));
    CHECK(game.Is("coins 9000"));
    // Checked only where the preferences themselves came through; in the other subcase they were
    // deleted and the backup filled in.
    if (blocked == game.File("preferences.db-wal")) CHECK(game.Is("ledger balanced"));
}

TEST_CASE("while nothing can be saved a tutorial ends, and levels are won, lost and tried again") {
    // /dev/null is no folder, so nothing can be created below it and each save fails.
    TestGame game({.saveFolder = "/dev/null/saves"});
    REQUIRE(game.RunUntil("scene MainMenu", 5));
    const LogWatch log(LogLevel::Error);
    // Makes sure that saving really fails here; otherwise the rest of the test would pass without
    // showing anything.
    REQUIRE_THROWS(Preferences::Save());
    // Level 8 brings a tutorial that gives a booster. Winning it leads to level 9, and losing
    // level 3 takes one life, all of it kept in memory only.
    GameManager::instance->level = 8;
    for (const char* line :
        {"level 8", "wait 0.6", "expect tutorial", "follow", "expect booster MoveBlockedBucket 1", "solve within 200",
            "expect level 9", "level 3", "outcome loss", "expect lives 4", "press TryAgain", "until playing within 5"})
        game.Do(line);
    CHECK_MESSAGE(!log.Has("IOException"), log.lines);  // none has left a callback
}

TEST_CASE("whatever becomes of the saved files, one of the two databases is enough") {
    // Three kinds of damage: a file cut in half, bytes that are neither a database nor JSON, and a
    // folder where the file was.
    void (*const damages[])(const std::string&) = {
        [](const std::string& path) { Files::Write(path, Files::Read(path).substr(0, Files::Read(path).size() / 2)); },
        [](const std::string& path) { Files::Write(path, "\xff\xfe" + std::string(5000, '[')); },
        [](const std::string& path) {
            Files::Delete(path);
            // The folder gets a child, since an empty one could be removed as easily as a file.
            Files::MakeFolder(path + "/folder");
        }};
    for (int kind = 0; kind < 3; kind++)
        for (const char* spared : {"preferences.db", "backup.db"}) {
            CAPTURE(kind);
            CAPTURE(spared);
            // Built anew for each of the six combinations, three damages by two spared files, so
            // that no damage carries over.
            Veteran game;
            for (const std::string folder : {"", "MavrinAnalyticsSDK/", "backup/"})
                for (const FileInfo& file : Files::List(game.SaveFolder() + "/" + folder))
                    if (!file.isFolder && file.name != spared)
                        damages[kind](game.SaveFolder() + "/" + folder + file.name);
            CHECK(game.ReachesMenu());
            CHECK(game.Is("level 80"));
            CHECK(game.Is("coins 9000"));
        }
}

TEST_CASE("what is no number of coins counts as missing, and coins stop at the limit") {
    Veteran game;
    for (const bool isText : {true, false}) {
        // Runs as part of the restart, when the game that would overwrite these values has ended.
        game.options.prepare = [isText] {
            isText ? Preferences::SetText("money", "much") : Preferences::SetInt("money", -5);
            Preferences::SetInt("FillABucketCount", -5);
        };
        game.Restart();
        // The 9000 saved earlier come back, because text and a negative number both count as
        // missing. A booster count below zero has no such way back and reads as 0.
        CHECK(game.Is("coins 9000"));
        CHECK(game.Is("booster FillABucket 0"));
    }
    // 9000 and INT_MAX together don't fit an int; the sum has to stop at INT_MAX instead of
    // turning negative.
    GameManager::instance->AddMoney(INT_MAX, false);
    CHECK(GameManager::instance->money == INT_MAX);
}

TEST_CASE("a remote level that is no JSON or out of bounds gives way to the built-in one") {
    TestGame game;
    game.Start();
    REQUIRE(game.RunUntil([] { return Scenes::ActiveName() == "MainMenu"; }, 3));
    // Puts the text into the first remote level and returns the level that would be played. The
    // checks compare pointers: the built-in asset means that the text was refused, another object
    // that it was accepted.
    const auto choose = [](const char* text) {
        InitializeManager::instance->remoteLevelsList.levels[0].data = text;
        int rank = 0;
        bool isInLoop = false;
        return GameManager::instance->PlayLevelData(rank, isInLoop);
    };
    const LevelData* builtIn = LoadAsset<LevelData>("Level_1");
    const std::string balls = R"("conveyorPointsCount":40,"typeCreators":[{"BallTypes":1,"ballCount":40}])";
    // A sound level far from the corner must be accepted; if all texts were refused, the checks
    // below would prove nothing.
    CHECK(choose((R"({"buckets":[{"row":9,"column":9,"color":1}],)" + balls + "}").c_str()) != builtIn);
    const LogWatch log;
    // Each text fails in its own way: JSON cut short, buckets or balls missing, or an index, count
    // or size far outside the board. Some numbers are near the limits of int, where adding to them
    // would overflow before a comparison.
    for (const char* text : {R"({"buckets":[{)", R"({"typeCreators":[{"BallTypes":1,"ballCount":20}]})",
             R"({"buckets":[{"color":1}]})", R"({"buckets":[{"row":65535,"color":1}]})",
             R"({"buckets":[{"color":1},{"color":2}]})", R"({"buckets":[{"column":-1,"color":1}]})",
             R"({"lines":[{"column":2147483647}]})", R"({"conveyorPointsCount":99999999})",
             R"({"leftConveyorPointsCount":-1})", R"({"rightTypeCreators":[{"ballCount":2147483647}]})",
             R"({"typeCreators":[{"BallTypes":999}]})", R"({"elevators":[{"width":50000}]})",
             R"({"pins":[{"pinNumber":1000000}]})", R"({"candyBoxes":[{"candyNumber":1000000}]})",
             R"({"orthographicSize":1e30})", R"({"chains":[{"positions":[{"x":0,"y":0},{"x":-2147483648,"y":1}]}]})"}) {
        INFO(text);
        CHECK(choose(text) == builtIn);
    }
    // Left open on purpose: it ends in a comma, and each piece below adds the last key and the
    // closing brace. These texts are readable and their numbers small, but the added part leaves a
    // level that can't be played.
    const std::string playable = R"({"buckets":[{"row":1,"color":1}],)" + balls + ",";
    for (const char* stuck :
        {R"("chainBoxes":[{"ringRow":1,"linkedPositions":[{"x":0,"y":0}]}]})",
            R"("curtains":[{"positions":[{"x":1,"y":0}],"count":0}]})",
            R"("chainBoxes":[{"ringRow":1,"linkedPositions":[{"x":3,"y":0}]}]})",
            R"("arrowBoxes":[{"row":1,"direction":2}]})", R"("arrowBoxes":[{"row":1,"direction":0}]})",
            R"("lights":[{"row":1,"watchMask":2}]})", R"("lights":[{"row":1,"watchMask":1}]})",
            R"("elevators":[{"positions":[{"x":0,"y":0}],"width":1}]})",
            R"("elevators":[{"positions":[{"x":1,"y":0}]}]})",
            R"("elevators":[{"positions":[{"x":1,"y":0},{"x":1,"y":1}]}]})",
            R"("conveyorPointsCount":45,"leftConveyorPointsCount":9,"leftTypeCreators":[{"BallTypes":1,"ballCount":9}]})"}) {
        INFO(stuck);
        CHECK(choose((playable + stuck).c_str()) == builtIn);
    }
    // The caller's text closes the array itself, so it can add further keys behind the buckets, as
    // the last use does with arrowBoxes.
    const auto chooseBuckets = [&](const std::string& buckets) {
        return choose(("{" + balls + R"(,"buckets":[)" + buckets + "}").c_str());
    };
    CHECK(chooseBuckets(R"({"row":1,"color":1,"isPinBucket":true,"pinBucketDirection":1}])") == builtIn);
    CHECK(chooseBuckets(R"({"row":2,"color":1,"isPinBucket":true,"pinBucketDirection":1}])") == builtIn);

    // From here on the levels are unusual but playable, and must not be refused: the check has to
    // stop broken levels without shutting out odd ones.
    CHECK(choose((playable + R"("pins":[{"row":3,"direction":1,"pinNumber":1}]})").c_str()) != builtIn);
    CHECK(chooseBuckets(R"({},{"color":1},null])") != builtIn);             // two of them place nothing
    CHECK(chooseBuckets(R"({"color":1,"isSendBoxTarget":true,"sendBoxTargetId":3},)"
                        R"({"column":1,"color":1,"isSendBox":true,"sendBoxId":3}],"arrowBoxes":[{}])") != builtIn);

    StartLevel(game, "R\nbelt Oval R20\nbucket 65535 65535 { \"color\": \"Red\" }");  // forced: played without it
    game.Do("tap 0 0");
    CHECK(game.RunUntil("won", 30));
}

TEST_CASE("a level that can't be played through ends by itself") {
    TestGame game;
    // A board without a bucket counts as won, although 20 balls are still on the belt.
    StartLevel(game, ". .\nbelt Oval R20");
    CHECK(game.RunUntil("won", 5));             // nothing is left to do
    StartLevel(game, "R G\nbelt Oval R20");
    game.Do("tap 0 0");
    game.Do("tap 0 1");
    CHECK(game.RunUntil("lost", 30));           // no ball is left for the green one,
    game.Wait(3);
    CHECK_FALSE(game.Is("visible \"Pay\""));    // and nothing that coins buy would bring one
}

TEST_CASE("a save with impossible times doesn't keep the player from the menu") {
    Veteran game;
    // The first time is the lowest 64-bit number: taking it from any present time overflows.
    for (const std::string time : {"-9223372036854775808", "1767600000000"}) {
        game.options.prepare = [&time] {
            Preferences::SetText("Dravik.Session", R"({"installedAt":)" + time + R"(,"lastActiveAt":)" + time + "}");
        };
        game.End();
        CHECK(game.ReachesMenu());
    }
}

TEST_CASE("remote amounts below none leave the built-in ones: no price pays the player, no gift takes from them") {
    const TestFolder folder;
    // refillLife is the one good amount, and has to be kept: a bad neighbour costs only its own
    // field, not the whole object. Zero is refused for addFillABackInGame, which stays at 3.
    Files::Write(folder.path + "/remote.json",
        R"({"BaseEconomy218": {"refillLife": 700, "defaultBooster": -5, "addExtraSlotPriceInGame": -100,
            "addFillABackInGame": 0, "playOn": -1}})");
    StandInRemote::Choose(folder.path + "/remote.json");
    TestGame game;
    CHECK(game.RunUntil("scene MainMenu", 3));
    const BaseEconomy218& economy = InitializeManager::instance->baseEconomy;
    CHECK(economy.refillLife == 700);
    // Compared with a fresh object instead of a number, so the check still holds when the built-in
    // price is changed.
    CHECK(economy.addExtraSlotPriceInGame == BaseEconomy218().addExtraSlotPriceInGame);
    CHECK(economy.addFillABackInGame == 3);
    CHECK(economy.playOn == 900);
    CHECK(game.Is("booster ExtraSlot 2"));
    // The choice outlasts this game, so without this line later tests would start with these
    // amounts.
    StandInRemote::Choose("everything_on");
}

TEST_CASE("remote belt speeds that can't be played leave the built-in ones") {
    const TestFolder folder;
    // Zero, a negative speed and one that is positive but far too large. The conveyorSpeed of 3
    // beside them is valid and must survive each time.
    for (const std::string speed : {"0", "-1", "1e30"}) {
        Files::Write(folder.path + "/remote.json", R"({"RemoteInGameSetting": {"conveyorSpeed": 3, "followerSpeed": )" +
                                                       speed + R"(}, "RemoteConveyor": {"conveyorSpeedOnTap": )" +
                                                       speed + "}}");
        StandInRemote::Choose(folder.path + "/remote.json");
        TestGame game;
        game.Start();
        CHECK(game.RunUntil([] { return Scenes::ActiveName() == "MainMenu"; }, 3));
        const InitializeManager& hub = *InitializeManager::instance.Get();
        CHECK(hub.remoteInGameSetting.conveyorSpeed == 3);
        CHECK(hub.remoteInGameSetting.followerSpeed == RemoteInGameSetting().followerSpeed);
        CHECK(hub.remoteConveyor.conveyorSpeedOnTap == RemoteConveyor().conveyorSpeedOnTap);
    }
    StandInRemote::Choose("everything_on");
}
