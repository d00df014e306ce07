// What of the player outlasts a restart, a kill and a lost file; and which level comes next.
#include "app/startup/InitializeManager.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/TestFolder.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Run.h"
#include "engine/scene/Time.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/PlayerChanges.h"
#include "game/flow/TimeFormatter.h"
#include "game/flow/lives/LifeSystem.h"
#include "game/level/LevelConfig.h"
#include "game/level/LevelData.h"
#include <climits>
#include <doctest/doctest.h>

namespace {
// A run without any scene, into which a test puts the services it looks at.
struct Services {
    // The clock starts at a fixed moment unless a test gives another. A folder that is passed in
    // lets a later run find what an earlier one has saved.
    explicit Services(const std::string& folder = "", DateTime now = DateTime(2026, 1, 5, 20, 0, 0))
        : run({.firstScene = "", .saveFolder = folder, .isHeadless = true, .startTicks = now.Ticks()}) {}
    // Each service gets an object of its own. It belongs to the run, so the reference is good only
    // as long as this Services lives.
    template <class T> T& Add() { return *Object::Create("Service")->AddComponent<T>(); }
    Run run;
};

void Store(PreferenceFile& file, const char* key, int value) {
    // A negative number stands for a key that was never written, which differs from a stored 0.
    if (value >= 0) file.SetInt(key, value);
}
}

TEST_CASE("after a loss of the preferences the second file gives progress and coins back") {
    struct Case {
        int level, backupLevel, money, backupMoney, expectedLevel, expectedMoney;
    };
    // The columns are level and backup level, coins and backup coins, then what is expected. If
    // the backup is further on, its level counts and the larger of the two sums: 300 and 900 give
    // 900, in either order. A level of INT_MAX is taken for damage, so the other file's 64 wins
    // although it is smaller.
    for (const Case& c : std::initializer_list<Case>{{55, 55, 0, 900, 55, 0},  // coins that are there count, even none
             {40, 55, 300, 900, 55, 900}, {40, 55, 900, 300, 55, 900},  // an older state has come back
             {55, 40, -1, 900, 55, 900}, {-1, 12, -1, 70, 12, 70},  // all lost
             {-1, -1, -1, -1, 1, 0},  // a new player
             {0, -1, 5, -1, 1, 5}, {INT_MAX, 64, 5, 5, 64, 5},  // damaged
             {64, INT_MAX, 5, 5, 64, 5}}) {
        Services services;
        Store(Preferences::File(), "level", c.level);
        Store(Preferences::File(), "money", c.money);
        Store(Preferences::Backup(), "level", c.backupLevel);
        Store(Preferences::Backup(), "money", c.backupMoney);
        const DataManager& data = services.Add<DataManager>();
        CHECK(data.level == c.expectedLevel);
        CHECK(data.money == c.expectedMoney);
        // Where the backup was ahead, its level must also have been written back to the
        // preferences, not just be held in memory.
        if (c.backupLevel > c.level && c.backupLevel < INT_MAX) CHECK(Preferences::GetInt("level") == c.expectedLevel);
    }
}

TEST_CASE("coins and progress survive a kill and the loss of either file") {
    TestFolder folder;
    {
        Services services(folder.path);
        services.Add<DataManager>().SaveLevelProgression(7);
        services.Add<GameManager>().AddMoney(325, false);
        DataManager::instance->SetVibration(false);
        // A kill gives no chance to save at the end, so everything must have reached the files
        // when it was changed.
        services.run.Kill();
    }
    {
        Services services(folder.path);
        CHECK_FALSE(services.Add<DataManager>().vibration);
        services.run.Kill();
    }
    int files = 0;
    // Each of the save files is lost in turn, and the one that is left has to bring back level 7
    // and 325 coins. The second round starts with what the run of the first has left in the
    // folder.
    for (const FileInfo& file : Files::List(folder.path)) {
        if (file.isFolder || !file.name.ends_with(".db")) continue;
        files++;
        const std::string path = folder.path + "/" + file.name, bytes = Files::Read(path);
        Files::Delete(path);
        Services services(folder.path);
        CHECK(services.Add<DataManager>().level == 7);
        CHECK(services.Add<GameManager>().money == 325);
        services.run.Kill();
    }
    // Makes sure that the loop has really met both files and didn't pass by finding none.
    CHECK(files == 2);
}

TEST_CASE("the level never goes down, and the place in the main list follows it to the list's end") {
    Services services;
    auto& hub = services.Add<InitializeManager>();
    hub.remoteLevelsList.levels.resize(500);
    hub.remoteFeatureBooster.featureLevels = {5, 120};
    Preferences::SetInt("level", 700);  // from a version that knew no such place
    auto& data = services.Add<DataManager>();
    // No place in the main list is stored, and level 700 lies behind its 500 levels, so the last
    // feature level, 120, is taken.
    CHECK(data.nonLoopLevel == 120);
    data.SaveLevelProgression(12);
    // The lower level 12 was ignored.
    CHECK(data.level == 700);
    // One behind the last of 500 is the furthest place there is: 502 is refused and leaves 120,
    // while 501 is taken and means that the list is finished.
    data.SaveLevelProgression(700, 502);
    CHECK(data.nonLoopLevel == 120);
    data.SaveLevelProgression(700, 501);
    CHECK(data.nonLoopLevel == 501);

    // Level 300 is still within the 500, so the place moves up to it; 600 lies behind them and
    // leaves the place at 250.
    CHECK(DataManager::NormalizeNonLoopLevelForMainProgression(300, 250, 500) == 300);
    CHECK(DataManager::NormalizeNonLoopLevelForMainProgression(600, 250, 500) == 250);
    // Starts with a mark, so that the check below shows that success empties the text.
    std::string error = "?";
    // Unlike ordinary saving, this call may take the level down, here from 700 to 3.
    CHECK(data.SetProgressionToLevelForQa(3, 0, error));
    CHECK(error == "");
    CHECK(data.level == 3);
    CHECK(data.nonLoopLevel == 1);
}

TEST_CASE("coins never fall below none, and whoever keeps a copy hears of each change") {
    struct Copy : Living {
        Copy() { PlayerChanges::onChanged->Add(this, &Copy::OnChanged); }
        void OnChanged(PlayerValue value, int before, int after) {
            // Notes each change of coins as before>after, so that a change told twice, or with
            // wrong numbers, shows in the text.
            if (value == PlayerValue::Coins) text += std::to_string(before) + ">" + std::to_string(after) + " ";
            if (value == PlayerValue::Vibration) text += "vibration ";
        }
        std::string text;
    };
    Services services;
    auto& data = services.Add<DataManager>();
    auto& game = services.Add<GameManager>();
    Copy copy;
    game.AddMoney(30, false);
    CHECK(game.HasMoney(-30));
    game.AddMoney(-50, false);
    CHECK(data.money == 0);
    CHECK_FALSE(game.HasMoney(1));
    data.SetVibration(false);
    // Taking 50 from 30 is told as 30>0, the change that took place, and not as the 50 that were
    // asked for.
    CHECK(copy.text == "0>30 30>0 vibration ");
}

// ---- which level comes next

namespace {
struct Catalogue {
    explicit Catalogue(int count, int extras = 0) {
        // Sized once, before any address is taken: the config keeps pointers into this vector, and
        // growing it later would leave them dangling.
        records.resize(size_t(count + extras));
        for (int i = 0; i < count + extras; i++) {
            LevelData& data = records[size_t(i)];
            // With 12 levels and 3 extras, index 11 becomes L12, index 12 becomes X1 and index 14
            // becomes X3.
            data.name = i < count ? "L" + std::to_string(i + 1) : "X" + std::to_string(i - count + 1);
            (i < count ? config.levels : config.extraLoopLevels).push_back(&data);
        }
    }
    std::vector<LevelData> records;
    LevelConfig config;
};
}

TEST_CASE("the level to play comes from the main list, then from the loop") {
    struct Case {
        const char* what;
        // The first is the player's level, the second the place reached in the main list. They
        // differ when the list has grown: level 9 with place 5 plays L5.
        int level, reached;
        bool hasTable;
        std::string name;
        int rank;
        bool isInLoop;
        int count = 12;
    };
    // The loop takes one entry per level behind the main list and starts over after five: with 12
    // levels, 13 takes the first, 17 the fifth and 18 the first again. An "a" marks an extra level
    // counted from 0, so a2 is X3 with rank 3, while 6 is L6, counted from 1. The last entry would
    // overflow if 1 were added to it; it gives the last extra level and the highest rank.
    const std::vector<std::string> table{"a2", "6", "x", "999", "a2147483647"};
    const std::vector<std::string>& builtIn = LoadAsset<RandomLevel>("LoopLevels")->levels;
    for (const Case& c : std::initializer_list<Case>{{"main list", 3, 3, false, "L3", 3, false},
             {"the last of the main list", 12, 12, false, "L12", 12, false},
             {"the list has grown since", 9, 5, false, "L5", 5, false},
             {"remote loop, extra level", 13, 13, true, "X3", 3, true},
             {"remote loop, main level", 14, 13, true, "L6", 6, true},
             {"an entry that says nothing: the built-in loop", 603, 601, true, "L" + builtIn[2], std::stoi(builtIn[2]),
                 true, 600},
             {"a level that isn't there: the built-in loop's", 604, 601, true, "L" + builtIn[3], std::stoi(builtIn[3]),
                 true, 600},
             {"an extra level far behind the last", 17, 13, true, "X3", INT32_MAX, true},
             {"the table repeats", 18, 13, true, "X3", 3, true},
             {"built-in loop", 601, 601, false, "L" + builtIn[0], std::stoi(builtIn[0]), true, 600},
             {"its level isn't there: arithmetic", 14, 13, false, "L12", 12, true}}) {
        CAPTURE(c.what);
        Services services;
        Catalogue catalogue(c.count, 3);
        auto& hub = services.Add<InitializeManager>();
        hub.levelConfigs = {&catalogue.config};
        hub.levelConfigA = &catalogue.config;
        hub.EnsureRemoteLevelsListReady();
        hub.remoteFeatureBooster.featureLevels = {};
        hub.remoteRandomLevel.enableRandomLevels = c.hasTable;
        hub.randomLevel.levels = table;
        // Both are written before the DataManager is added, because it reads them when it starts.
        Preferences::SetInt("nonlooplevel", c.reached);
        Preferences::SetInt("level", c.level);
        services.Add<DataManager>();
        auto& game = services.Add<GameManager>();
        game.autoLevel = true;
        int rank = 0;
        bool isInLoop = false;
        const LevelData* data = game.PlayLevelData(rank, isInLoop);
        REQUIRE(data);
        CHECK(data->name == c.name);
        CHECK(rank == c.rank);
        CHECK(isInLoop == c.isInLoop);
    }
    // The arithmetic repeats: in a list of 500, levels 501 and 991 both give 21. A list of only
    // eight starts over at 1.
    CHECK(GameManager::ComputeDeterministicLoopMainlineLevel(501, 500) == 21);
    CHECK(GameManager::ComputeDeterministicLoopMainlineLevel(991, 500) == 21);
    CHECK(GameManager::ComputeDeterministicLoopMainlineLevel(9, 8) == 1);
}

TEST_CASE("a level's remote text replaces the built-in one; a broken one, or none at all, does no harm") {
    Services services;
    Catalogue catalogue(2);
    auto& hub = services.Add<InitializeManager>();
    hub.levelConfigs = {&catalogue.config};
    hub.levelConfigA = &catalogue.config;
    hub.EnsureRemoteLevelsListReady();
    auto& game = services.Add<GameManager>();
    game.autoLevel = true;
    game.level = 1;
    int rank;
    bool isInLoop;
    // A reference into the hub's own list, so each assignment below changes what the next call
    // finds.
    std::string& text = hub.remoteLevelsList.levels[0].data;
    text = R"({"conveyorName": "Oval", "buckets": [{"color": 1}], "conveyorPointsCount": 20,
        "typeCreators": [{"BallTypes": 1, "ballCount": 20}]})";
    CHECK(game.PlayLevelData(rank, isInLoop)->conveyorName == "Oval");
    // Readable, but without anything that makes a level, so the built-in one is played, just as
    // with text that can't be read.
    text = "{}";
    CHECK(game.PlayLevelData(rank, isInLoop) == &catalogue.records[0]);
    text = "{ broken";
    CHECK(game.PlayLevelData(rank, isInLoop) == &catalogue.records[0]);
    // Now there is neither a usable text nor a built-in level, and the answer is a null pointer
    // that callers must expect.
    catalogue.config.levels.clear();
    CHECK(game.PlayLevelData(rank, isInLoop) == nullptr);
}

// ---- lives

TEST_CASE("lives come back over a night offline") {
    struct Case {
        int lives;
        double lateSeconds;
        int expected;
        double nextIn;
    };
    // A life takes 1800 seconds. With none left and 5500 seconds past the due time, lives came at
    // 0, 1800, 3600 and 5400, which makes four, and the next is due at 7200, so in 1700. At five
    // the timer ends. A due time three hours ahead is cut to one full wait.
    for (const Case& c : std::initializer_list<Case>{{2, 100, 3, 1700}, {0, 5500, 4, 1700}, {4, 7200, 5, 0},
             {3, -600, 3, 600}, {3, -3 * 3600, 3, 1800},  // a clock that was set ahead and back
             {0, 0, 1, 1800}}) {
        CAPTURE(c.lateSeconds);
        Services services;
        Preferences::SetInt("lives", c.lives);
        // The text is written three hours ahead of UTC and read five hours behind it. Taken as
        // plain local time, it would be eight hours off and no life would have come.
        SetDeviceZone([](int64_t) { return 3 * 3600; });  // and the player has flown meanwhile
        Preferences::SetText("nextLifeTime", DateTime::Now().AddSeconds(-c.lateSeconds).ToText());
        SetDeviceZone([](int64_t) { return -5 * 3600; });
        auto& lives = services.Add<LifeSystem>();
        CHECK(lives.GetCurrentLives() == c.expected);
        CHECK(lives.GetTimeToNextLife() == (c.nextIn > 0 ? LifeSystem::FormatTimer(int(c.nextIn)) : "Full"));
        // A full set of lives needs no timer, so its key must be gone as well.
        CHECK(Preferences::HasKey("nextLifeTime") == (c.nextIn > 0));
    }
}

TEST_CASE(
    "a life taken while another comes back doesn't put it off; a clock set ahead and back costs half an hour at most") {
    Services services;
    auto& lives = services.Add<LifeSystem>();
    lives.UseLife();
    services.run.Frame(600);
    lives.UseLife();
    CHECK(lives.GetCurrentLives() == 3);
    // The timer began with the first life taken and goes on: 1800 - 600 leaves 1200 seconds, not a
    // new half hour.
    CHECK(lives.GetTimeToNextLife() == "20m 0s");
    services.run.Frame(1200);
    CHECK(lives.GetCurrentLives() == 4);

    const DateTime now = Time::DeviceUtc();
    Time::SetDeviceUtc(now.AddDays(3));
    services.run.Frame(1);
    CHECK(lives.IsMaxLives());
    // The life is taken while the clock is three days ahead, so its due time lies three days away
    // once the clock is right again. It must shrink to the usual half hour.
    lives.UseLife();
    Time::SetDeviceUtc(now);
    services.run.Frame(1);
    CHECK(lives.GetTimeToNextLife() == "30m 0s");
    services.run.Frame(1800);
    CHECK(lives.IsMaxLives());
}

TEST_CASE("a gift of lives fills them up, however large it is") {
    Services services;
    auto& lives = services.Add<LifeSystem>();
    // The first round goes from 5 to 2 and with the gift to 4. The second starts from there, falls
    // to 1 and adds INT_MAX, which has to end at 5 without overflowing.
    for (int amount : {2, INT_MAX}) {
        for (int lost = 0; lost < 3; lost++) lives.UseLife();
        lives.AddLives(amount);
        CHECK(lives.GetCurrentLives() == (amount == 2 ? 4 : 5));
    }
}

TEST_CASE("endless lives are full, add up, and end") {
    TestFolder folder;
    DateTime now;
    {
        Services services(folder.path);
        auto& lives = services.Add<LifeSystem>();
        lives.UseLife();
        lives.AddEndlessMinute(10);
        lives.AddEndlessMinute(30);
        // While they are endless, taking one costs nothing, so five are still shown.
        lives.UseLife();
        CHECK(lives.GetCurrentLives() == 5);
        // The second gift is added to the first, 10 + 30, instead of replacing it.
        CHECK(lives.GetTimeToNextLife() == "40m 0s");
        now = Time::DeviceUtc();
        services.run.Kill();
    }
    // A new run on the same folder, 39 minutes later: one minute of the forty is left, and the 61
    // seconds below go past it.
    Services services(folder.path, now.AddMinutes(39));
    auto& lives = services.Add<LifeSystem>();
    CHECK(lives.IsEndlessLives());
    services.run.Frame(61);
    lives.UseLife();
    // Four, because the endless time left a full five behind, though one had been taken before it
    // began.
    CHECK(lives.GetCurrentLives() == 4);
    CHECK(lives.GetTimeToNextLife() == "30m 0s");

    while (lives.HasLives()) lives.UseLife();
    Time::SetDeviceUtc(now);  // they are back with the clock, and full again
    services.run.Frame(1);
    CHECK(lives.IsEndlessLives());
    CHECK(lives.IsMaxLives());
}

// ---- texts

TEST_CASE("countdowns show their two largest units") {
    Services services;
    // Whatever is smaller than the second unit is cut off, not rounded: 86399 seconds stay 23h
    // 59m, and 200000 are two days and 7 hours, with half an hour dropped. Zero still counts as a
    // time; only a negative number gives the text for the end.
    const std::pair<int, const char*> cases[] = {{0, "0m 0s"}, {59, "0m 59s"}, {60, "1m 0s"}, {3661, "1h 1m"},
        {86399, "23h 59m"}, {200000, "2d 7h"}, {-1, "over"}};
    for (const auto& [seconds, text] : cases) {
        CHECK(FormatterUtility::ToTimer(seconds, "over") == text);
        if (seconds >= 0) CHECK(TimeFormatter::FormatDynamicTime(seconds) == text);
    }
    // Rounded to whole seconds before it is split into units, or it would read as 0m 59s or 0m
    // 60s.
    CHECK(TimeFormatter::FormatDynamicTime(59.9996) == "1m 0s");
    // 55 hours are 2 * 24 + 7. The unit texts are appended as given, so a space before the word
    // must be part of it.
    CHECK(TimeFormatter::FormatDynamicTime(TimeSpan::FromHours(55), " dias", "hs") == "2 dias 7hs");
}
