// The board in plays: levels, taps, and what stands where.
#include "tests/play/BoardWords.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/EnumName.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/input/Input.h"
#include "engine/platform/Files.h"
#include "engine/render/Camera.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/CanvasGroup.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/Conveyor.h"
#include "game/flow/GameManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelConfig.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "tests/play/PlayWords.h"
#include <cstdio>

// A level that is just opening takes taps in a moment.
static bool HasBegun() {
    // This is polled frame by frame, also before the scene has made its objects, so each pointer
    // is tested before it is used. A belt that isn't ready yet still counts as begun when there is
    // no manager or no fader, or once the fader has started to clear: an alpha of 0.9 is enough, 1
    // is not.
    const LevelManager* manager = LevelManager::instance.Get();
    return LevelBase::instance && Conveyor::instance &&
           (Conveyor::instance->IsReady || !manager || !manager->fader || manager->fader->alpha < 1);
}
// Without a LevelManager this returns at once, and so it does in a level that is under way, so
// callers can ask before each access. Running out of the 5 seconds raises nothing here; the
// callers' own checks tell what is missing.
static void WaitForLevel(TestGame& game) {
    if (LevelManager::instance && !HasBegun() && game.RunUntil(&HasBegun, 5))
        game.Wait(0.2f);      // the board has looked who may be tapped
}

// A board with no rows counts as no level, so callers get one that has cells.
static LevelBase& Board(TestGame& game) {
    WaitForLevel(game);
    LevelBase* board = LevelBase::instance;
    if (!board || board->RowCount() == 0) throw PlayFailure("no level is played");
    return *board;
}

static Grid& CellAt(TestGame& game, PlayWords& words) {
    // The two declarators are evaluated from left to right, so the row is read first. Read as two
    // arguments of one call, the numbers could come in either order.
    const int row = words.Int(), column = words.Int();
    Grid* cell = Board(game).GridAt(row, column);
    if (!cell) throw PlayFailure("there is no such cell");
    return *cell;
}

// ---- a level

static LevelData& NewLevel(std::string name) {
    // The vector holds pointers, so a level stays at its address when a later one makes the vector
    // grow. Play hands that address to the game, which uses it after this function has returned.
    static PerRun<std::vector<std::unique_ptr<LevelData>>> levels;
    LevelData& level = *levels->emplace_back(std::make_unique<LevelData>());
    level.name = std::move(name);
    return level;
}

// A file of a test's own, or a level of the game by its name or its place in the campaign.
static const LevelData* ReadLevel(PlayWords& words) {
    // Places count from 1 while the vector counts from 0: 12 gives campaign[11]. With 40 levels, 0
    // and 41 are both refused before the index is formed.
    if (words.NextIsNumber()) {
        const std::vector<CatalogueLevel>& campaign = LoadAsset<LevelConfig>("MainLevels")->levels;
        const int place = words.Int();
        if (place < 1 || place > int(campaign.size())) throw PlayFailure("there is no such level");
        return campaign[size_t(place - 1)];
    }
    // Only the ending decides here, and the word itself is still to be read: as an asset's name
    // when neither ending fits, otherwise as a file.
    const bool isText = words.NextEndsWith(".txt"), isRecord = words.NextEndsWith(".json");
    if (!isText && !isRecord) {
        const auto* level = LoadAsset<LevelData>(words.Text());
        if (!level) throw PlayFailure("there is no such level");
        return level;
    }
    const std::string file = words.File();
    std::string text;
    if (!Files::Read(file, text)) throw PlayFailure("can't read " + file);
    LevelData& level = NewLevel(file);
    if (isText) LevelText::Read(text, level);
    else
        ReadJson(JsonValue::ParseContent(text), *FindType(typeid(LevelData)), &level,
            {.onProblem = [&](std::string_view where, std::string_view problem) {
                // A problem in the record is logged and reading goes on. An empty path means the
                // record as a whole, so the message says "the level" in its place.
                LogWarning("{0}: {1}: {2}", file, where.empty() ? "the level" : where, problem);
            }});
    return &level;
}

// Takes the game through its usual start and then into the level scene. The level is passed on as
// a pointer, so it has to outlive this call: an asset, or something that NewLevel keeps.
static void Play(TestGame& game, const LevelData* level) {
    game.TheRun();
    const bool hasStarted =
        game.RunUntil([] { return InitializeManager::instance && Scenes::ActiveName() != "Initializer"; }, 30);
    if (!hasStarted) throw PlayFailure("the game doesn't get as far as the menu");
    // This has to be set before the scene is loaded, because the level is chosen while that scene
    // starts.
    InitializeManager::instance->debugLevelData = level;
    Scenes::Load("SampleScene");
    game.Frame();
    // Besides HasBegun this asks for a selected level, as a manager may exist before it has picked
    // one.
    const auto isShown = [] { return LevelManager::instance && LevelManager::instance->selectedLevel && HasBegun(); };
    if (!game.RunUntil(isShown, 5)) throw PlayFailure("it doesn't begin");
    game.Wait(0.2f);                            // the board has looked who may be tapped
}

// ReadLevel is evaluated before Play is entered, so a wrong name or number fails before any scene
// is changed.
PLAY_WORD(level, "NAME | NUMBER | FILE # plays a level: 12, Chain_1, mine.json") { Play(game, ReadLevel(words)); }

// The assignment replaces the whole record, so the level's own name takes the place of the one
// given to NewLevel.
const LevelData* KeepLevel(LevelData level) { return &(NewLevel("") = std::move(level)); }

void StartLevel(TestGame& game, LevelData level) {
    // The run has to be there before KeepLevel stores the level, since what NewLevel keeps belongs
    // to a single run.
    game.TheRun();
    Play(game, KeepLevel(std::move(level)));
}
void StartLevel(TestGame& game, std::string_view text) {
    // The name is set first, and Read then fills in the same record.
    LevelData level{.name = "test"};
    LevelText::Read(text, level);
    StartLevel(game, std::move(level));
}

// ---- the player

// A finger comes down on the middle of a thing and goes up again.
static void TapAt(TestGame& game, Vector3 place) {
    const Camera* camera = Camera::Main();
    if (!camera) throw PlayFailure("no camera shows the board");
    // The point is raised by 0.3 in the world before it is projected, so a thing at (2, 0, 5) is
    // touched at (2, 0.3, 5), above its base.
    const Vector2 position(camera->WorldToScreen(place + Vector3(0, 0.3f, 0)));
    // Down and up are followed by a frame each, so the game sees them apart. One tap therefore
    // takes two frames.
    InputSource::PointerDown(0, position);
    game.Frame();
    InputSource::PointerUp(0, position);
    game.Frame();
}

static Object& SlotAt(TestGame& game, PlayWords& words) {
    WaitForLevel(game);
    const int index = words.Int();
    // The sign is tested before the cast to size_t, which would turn -1 into a huge index. With
    // four slots, 0 to 3 are valid.
    if (!BucketAreas::instance || index < 0 || index >= int(BucketAreas::instance->waitingAreas.size()))
        throw PlayFailure("there is no such slot");
    return *BucketAreas::instance->waitingAreas[size_t(index)];
}

PLAY_WORD(tap, "ROW COLUMN | slot N # taps the box in that place; both count from 0") {
    // The word "slot" is looked for first; without it the next two numbers are a row and a column.
    TapAt(game, words.Accept("slot") ? SlotAt(game, words).Position() : CellAt(game, words).Position());
}

PLAY_WORD(board, "# prints the board") { std::fputs(LevelText::Write(Board(game)).c_str(), stdout); }

// ---- what can be asked

PLAY_CONDITION(won, "# whether the level is won") {
    return LevelManager::instance && LevelManager::instance->isSuccess;
}
PLAY_CONDITION(lost, "# whether the level is lost") {
    return LevelManager::instance && LevelManager::instance->isFailed;
}
// Counts the entries of the level's list as they stand, without looking at whether a box can be
// tapped.
PLAY_CONDITION(buckets, "# boxes on the board") { return int(Board(game).buckets.size()); }
PLAY_CONDITION(coins, "# what the player has") { return GameManager::instance ? GameManager::instance->money : 0; }
PLAY_CONDITION(level, "# the one to play next") { return GameManager::PlayerLevel(); }

// The bucket is asked about before the wall, so a wall cell that holds one gives the colour.
// Colours are the enum's names in small letters: BallTypes::Hidden reads "hidden".
PLAY_CONDITION(cell, "ROW COLUMN # the colour of the box there, or empty") {
    const Grid& cell = CellAt(game, words);
    return cell.bucket() ? ToLower(EnumName(cell.bucket()->ballType)) : cell.isWall ? "wall" : "empty";
}

// An empty slot answers "empty", while a slot number out of range ends the play in SlotAt.
PLAY_CONDITION(slot, "N # the colour of the box there, or empty") {
    const Bucket* bucket = SlotAt(game, words).Get<Area>()->currentBucket;
    return bucket ? ToLower(EnumName(bucket->ballType)) : "empty";
}

// An empty cell gives false, but a cell outside the board is a failure from CellAt. The bucket's
// object has to be active as well as clickable.
PLAY_CONDITION(free, "ROW COLUMN # whether the box there can be tapped") {
    const Bucket* bucket = CellAt(game, words).bucket();
    return bucket && bucket->object->IsActive() && bucket->isClickabe();
}
