/*
 * Pins down how a level record turns into text and back, how large a board it describes, and how a
 * list of levels is written and played. Most cases build records in place with named fields, so
 * whatever a case doesn't mention keeps its default, and compare the result with a literal. The
 * text cases pass their own plain record to the export instead of the default one from the
 * settings. Only the case with the missing level starts a game, for there the hub and the
 * GameManager have to choose the level together.
 */
#include "app/startup/InitializeManager.h"
#include "engine/base/Json.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Run.h"
#include "game/conveyor/boosters/BoosterTypes.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "game/level/DifficultyOrder.h"
#include "game/level/LevelConfig.h"
#include "game/level/LevelData.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

// What the level choice does with a level that comes as text.
static LevelData ReadOnto(LevelData record, const std::string& text) {
    // The text leaves out what equals the default, so a field that it doesn't mention must be
    // plain before the reading starts; otherwise the old value would show through. The record is a
    // copy, and the caller's own stays as it was.
    record.ResetData();
    FromJsonOverwrite(text, record);
    return record;
}

TEST_CASE("a level's text holds what differs from a plain level, and reads back whole") {
    const LevelData plain;
    CHECK(LevelData::ExportNonDefaultUsingJsonUtility(plain, &plain) == "{}");
    // An enum is written as its number: Hard is the third value, hence 2.
    CHECK(LevelData::ExportNonDefaultUsingJsonUtility({.difficulty = LevelData::Difficulty::Hard}, &plain) ==
          R"({"difficulty":2})");
    // This is the next float above 6.2f, about 0.0000005 away. The export takes the two as equal,
    // so a rounding difference adds no field to the text.
    CHECK(LevelData::ExportNonDefaultUsingJsonUtility({.orthographicSize = 6.2000003f}, &plain) == "{}");

    LevelData level;
    // Elements of a list are compared with a default element as well: the second bucket lies at
    // row 0, column 0, and its text names neither.
    level.buckets = {{.row = 1, .column = 2, .color = BallTypes::Blue, .isIce = true, .iceCount = 40},
        {.tunnelDirection = TunnelDirection::Forward, .nestedBallTypes = {BallTypes::Red, BallTypes::White}}};
    level.curtains = {{.positions = {{0, 1}, {4, 2}}}};
    level.cages = {{.row = 3, .path = {{3, 1}, {3, 2}}}};
    level.tutorialStages = {{.instruction = "Tap a \"box\"", .clickableBuckets = {{0, 3}}}};
    level.typeCreators = {{BallTypes::Blue, 20, true}};
    // A vector is written whole as soon as one part differs: x is 0 as in the default camera
    // position, yet it appears in the text.
    level.cameraPosition = {0, 12.5f, -8};
    const std::string text = LevelData::ExportNonDefaultUsingJsonUtility(level, &plain);
    CHECK(
        text ==
        R"({"buckets":[{"row":1,"column":2,"color":2,"isIce":true,"iceCount":40},{"tunnelDirection":1,"nestedBallTypes":[1,21]}],)"
        R"("curtains":[{"positions":[{"x":0,"y":1},{"x":4,"y":2}]}],"cages":[{"row":3,"path":[{"x":3,"y":1},{"x":3,"y":2}]}],)"
        R"("typeCreators":[{"BallTypes":2,"ballCount":20,"isHidden":true}],"cameraPosition":{"x":0,"y":12.5,"z":-8},)"
        R"("tutorialStages":[{"instruction":"Tap a \"box\"","clickableBuckets":[{"x":0,"y":3}]}]})");

    // The record starts with a difficulty and a pin that the text doesn't name. If either survived
    // the reading, the second export would contain it and differ from the first.
    const LevelData read =
        ReadOnto({.name = "kept", .difficulty = LevelData::Difficulty::VeryHard, .pins = {{}}}, text);
    CHECK(LevelData::ExportNonDefaultUsingJsonUtility(read, &plain) == text);
    CHECK(read.name == "kept");
    // The text doesn't mention isActive. The value comes from the default of the list element that
    // the reading creates.
    CHECK(read.curtains[0].isActive);
    CHECK(read.curtains[0].positions[1] == Vector2Int(4, 2));
}

TEST_CASE("a board is as large as its buckets and the elements that stand on cells of their own") {
    const auto size = [](const LevelData& level, bool forCreator = false) {
        return level.GetLevelDimensions(forCreator);
    };
    const LevelData bucket{.buckets = {{.row = 2, .column = 3, .color = BallTypes::Red}}};
    // Even a level without any element measures one cell, not zero.
    CHECK(size({}) == Vector2Int(1, 1));
    CHECK(size(bucket) == Vector2Int(3, 4));
    // None of these buckets counts: the first has no colour, the second belongs to a chain, and
    // the third is a crate without a colour.
    CHECK(size({.buckets = {{.row = 5, .column = 5}, {.row = 6, .column = 6, .color = BallTypes::Red, .isChain = true},
                    {.row = 7, .column = 7, .isCrate = true}}}) == Vector2Int(1, 1));
    // A tunnel and an obstacle count without a colour: row 4 gives five rows, column 3 gives four
    // columns.
    CHECK(size({.buckets = {{.row = 4, .tunnelDirection = TunnelDirection::Back},
                    {.column = 3, .isObstacle = true}}}) == Vector2Int(5, 4));
    // The colour box reaches one cell further each way, to row 5 and column 7, which gives 6 by 8.
    // A cage counts with its start cell only; its path to (9, 9) would give 10 by 10.
    CHECK(size({.barriers = {{.row = 2}},
              .cages = {{.column = 4, .path = {{9, 9}}}},
              .colorBoxes = {{.row = 4, .column = 6}}}) == Vector2Int(6, 8));
    CHECK(size({.curtains = {{.positions = {{5, 5}}}},
              .elevators = {{.positions = {{5, 5}}}},
              .carriers = {{.row = 5}}}) == Vector2Int(1, 1));
    // Chains and number boxes count only when asked for the creator: the box covers rows 3 and 4,
    // so five rows, and the chain reaches column 7, so eight columns.
    const LevelData wide{.chains = {{.positions = {{1, 7}}}}, .numberBoxes = {{.row = 3}}};
    CHECK(size(wide) == Vector2Int(1, 1));
    CHECK(size(wide, true) == Vector2Int(5, 8));
}

TEST_CASE("boxes and arrows know their neighbours") {
    // The first box keeps the default area of -1, in which every bit is set.
    const BoxAreaData all{.row = 4, .column = 4}, top{.row = 4, .column = 4, .checkArea = BoxAreaData::Area::Top};
    CHECK(all.IsChecked(5, 5));
    // Two rows away is outside the square of 3 x 3, so even a full mask doesn't include it.
    CHECK_FALSE(all.IsChecked(6, 4));
    CHECK(top.IsChecked(3, 4));
    CHECK_FALSE(top.IsChecked(5, 4));
    // Up leads to the smaller row, towards the front row 0, just as Top does for a box area.
    CHECK(ArrowBoxData::GetDelta(ArrowBoxData::Direction::Up) == Vector2Int(-1, 0));
    CHECK(ArrowBoxData::GetDelta(ArrowBoxData::Direction(7)) == Vector2Int(0, 0));
}

TEST_CASE("a level list travels as text") {
    const LevelData first{.name = "Garden"},
        fixed{.name = "Lake", .difficulty = LevelData::Difficulty::Hard, .IsFixedForceToJson = true};
    // The gap in the middle and the two entries for one booster are deliberate: the gap must
    // vanish from the list, and the first entry for the booster must win.
    const LevelConfig config{.levels = {&first, nullptr, &fixed},
        .boosterLevels = {{BoosterTypes::Stash, &fixed}, {BoosterTypes::Stash, &first}}};
    const JsonValue list = JsonValue::Parse(config.ReturnJson());
    CHECK(config.ReturnJson().starts_with("{\n    \"levels\": [\n        {\n            \"levelName\": \"Garden\",\n"));
    CHECK(list["levels"].Count() == 2);
    CHECK(list["levels"][0]["data"].AsText() == "");
    // The index counts the levels that are written, so the one after the gap gets 1, not 2.
    CHECK(list["levels"][1]["levelIndex"].AsInt() == 1);
    CHECK(list["levels"][1]["data"].AsText() == R"({"difficulty":2,"IsFixedForceToJson":true})");
    CHECK(config.GetBoosterLevel(BoosterTypes::Stash) == &fixed);
    CHECK(config.GetBoosterLevel(BoosterTypes::Mania) == nullptr);
}

TEST_CASE("a level whose file is missing is left out of the list, and the next one is played in its place") {
    const LevelConfig config{.levels = {CatalogueLevel("Level_1", true), CatalogueLevel("Lost", true),
                                 CatalogueLevel("Lost", false), CatalogueLevel("Level_2", false)}};
    const RemoteLevelsList list = config.List();
    REQUIRE(list.levels.size() == 2);
    CHECK(list.levels[1].levelName == "Level_2");
    CHECK(list.levels[1].levelIndex == 1);

    TestGame game;
    REQUIRE(game.RunUntil("scene MainMenu", 10));
    InitializeManager& hub = **InitializeManager::instance;
    hub.levelConfigA = &config;
    hub.FillLevelLocallyA();
    // The second entry names the lost file and brings no text of its own, so level 2 finds nothing
    // to play there. Level_2 isn't in this list, yet it must be what comes out.
    hub.remoteLevelsList.levels = {{"Level_1", 0, ""}, {"Lost", 1, ""}};
    GameManager::instance->level = DataManager::instance->nonLoopLevel = 2;
    int rank = 0;
    bool isInLoop = false;
    CHECK(GameManager::instance->PlayLevelData(rank, isInLoop) == LoadAsset<LevelData>("Level_2"));
}

TEST_CASE("a lesson's button stands for its booster") {
    using enum BoosterTypes;
    // The position is the number of the button, so the order must follow targetButton. None shares
    // ExtraSlot with AddSpace, and Picker shares MoveBlockedBucket with MoveBucket.
    const BoosterTypes boosters[] = {
        ExtraSlot, ExtraSlot, MoveBlockedBucket, FillABucket, MoveBlockedBucket, Shuffle, Stash, Mania};
    for (int button = 0; button < 8; button++)
        CHECK(TargetButtonExtension::ToBooster(targetButton(button)) == boosters[button]);
}

TEST_CASE("difficulties travel as digits") {
    using enum LevelData::Difficulty;
    // One digit for each level, in order: Easy 0, Hard 2, Medium 1 make "021".
    const DifficultyOrder order{.difficulties = {Easy, Hard, Medium}, .loopDifficulties = {VeryHard}};
    CHECK(order.GetOrder().diffs == "021");
    std::vector<LevelData::Difficulty> difficulties, loop;
    order.GetOrder().ToDifficulty(difficulties, loop);
    CHECK(difficulties == order.difficulties);
    CHECK(loop == order.loopDifficulties);
}
