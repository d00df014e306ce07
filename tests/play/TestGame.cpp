/*
 * Drives headless runs of the game frame by frame and collects the errors they log. Start hands
 * the preparation and the server to static variables, because the startup hooks that use them take
 * no arguments, and then creates the Run. End destroys it and stores the clock it reached, from
 * which the next Start goes on. Wait and RunUntil pass their time through Frame, which starts or
 * restarts the game where that is due. The error lines, the log handler and the remote choice
 * belong to the whole process, so two TestGames alive at once would mix theirs.
 */
#include "tests/play/TestGame.h"

#include "backend/core/ScriptedCalls.h"
#include "backend/standin/StandInBackend.h"
#include "engine/async/Worker.h"
#include "engine/base/DateTime.h"
#include "engine/base/Text.h"
#include "engine/scene/Object.h"
#include "engine/scene/Scenes.h"
#include "sdk/standin/StandInRemote.h"
#include "tests/play/BoardCheck.h"
#include "tests/play/Ledger.h"
#include "tests/play/PlayWords.h"
#include <algorithm>
#include <bit>
#include <mutex>
#include <ostream>
#include <set>

static struct {
    std::mutex lock;                            // workers log too
    std::string lines;
} errors;

std::ostream& operator<<(std::ostream& out, const PlayAnswer& answer) { return out << answer.found; }

LogHandler EachWarningOnce(LogHandler next) {
    // Both statics are shared by all handlers made here, so a warning shown in one game stays
    // silent in the next.
    return [next = std::move(next)](const LogEntry& entry) {
        static std::mutex lock;                 // workers log too
        static std::set<std::string> shown;
        if (entry.level == LogLevel::Warning) {
            std::lock_guard guard(lock);
            if (!shown.insert(entry.Text()).second) return;
        }
        // The lock is released by now, so a handler that logs a warning itself doesn't wait for
        // itself.
        next(entry);
    };
}

// What a test wants done before the game begins. The device is ready then, for its hook has a lower order.
static Callback<void()> preparation;
// The work is taken out before it is called, so no later start finds it again.
static StartupHook prepare(StartupPhase::Earliest, -999, "preparation of a test", [] {
    if (const Callback<void()> work = std::exchange(preparation, nullptr)) work();
});

static std::string remoteBefore;                // the word "remote" counts for one game only

static Nakama::StandInBackend* server = nullptr;
// Only the pointer is cleared here: options.server still owns the server, and each Start sets the
// pointer anew.
static StartupHook serve(StartupPhase::Earliest, -845, "server of a test", [] {
    if (server) std::exchange(server, nullptr)->ServeThisRun();
});

TestGame::TestGame() : logHandler(CurrentLogHandler()) {
    errors.lines.clear();
    Ledger::Forget();
    remoteBefore = StandInRemote::Chosen();
    SetLogHandler([this, before = logHandler](const LogEntry& entry) {
        if (entry.level >= LogLevel::Error) {
            const std::string line = entry.Text() + "\n";
            std::lock_guard guard(errors.lock);
            errors.lines += line;
        }
        if (options.showsLog || entry.level >= LogLevel::Warning) before(entry);
    });
}
// The object counts as constructed once the delegated constructor is done, so the destructor puts
// the log handler back even if Start throws.
TestGame::TestGame(TestGameOptions newOptions) : TestGame() {
    options = std::move(newOptions);
    Start();
}
// The run ends first, so that errors logged on the way out are still collected. The handler holds
// this and must be replaced before the members go.
TestGame::~TestGame() {
    End();
    SetLogHandler(logHandler);
    StandInRemote::Choose(remoteBefore);
}
std::string TestGame::Errors() const {
    std::lock_guard guard(errors.lock);
    return errors.lines;
}

// If a single added line has none of these parts, all that was added is returned and kept.
// Otherwise it is cut off: with length 40 and 100 characters logged, 40 remain, and the same
// length is right for the next call. A length of npos finds nothing new.
std::string TestGame::NewErrors(size_t length, const std::vector<std::string_view>& caused) {
    std::lock_guard guard(errors.lock);
    if (errors.lines.size() <= length) return "";
    const std::string added = errors.lines.substr(length);
    for (const std::string& line : Split(added, "\n", true))
        if (std::ranges::none_of(caused, [&](std::string_view part) { return Contains(line, part); })) return added;
    errors.lines.resize(length);
    return "";
}

void TestGame::Start() {
    if (run) return;
    // Preparation and level are moved out of the options, so a restart has neither; server and
    // display stay and apply to each run.
    preparation = std::exchange(options.prepare, nullptr);
    server = options.server.get();
    run = std::make_unique<Run>(RunOptions{.firstScene = options.scene,
        .saveFolder = SaveFolder(),
        .isHeadless = true,
        .seed = options.seed,
        .startTicks = DateTime::Parse(options.now).ToUtc().Ticks()});
    if (!options.display.empty()) Do("display " + options.display);
    if (const std::string level = std::exchange(options.level, ""); !level.empty()) Do("level \"" + level + "\"");
}

void TestGame::End(bool killed) {
    if (!run) return;
    options.now = DateTime::UtcNow().ToText();  // the next run follows at once
    Nakama::ScriptedCalls::Wait();              // what was sent arrives, each time
    if (killed) run->Kill();
    run = nullptr;
    // Jobs that the ended run left to the workers should not reach into the next one.
    Worker::WaitUntilIdle(10);
}
void TestGame::SwitchTo(int device) {
    End();
    // Must come before saveFolder changes. From device 0 to 2 this keeps the first folder; from 2
    // to 1 the current folder lies under otherDevices, and the one kept before stays.
    if (!SaveFolder().starts_with(otherDevices.path)) firstDevice = SaveFolder();
    options.saveFolder = device == 0 ? firstDevice : otherDevices.path + "/" + std::to_string(device);
    Files::MakeFolder(SaveFolder());
}
void TestGame::ForgetOtherDevices() {
    for (const FileInfo& device : Files::List(otherDevices.path))
        if (const std::string saves = otherDevices.path + "/" + device.name; saves != SaveFolder())
            Files::DeleteFolder(saves);
}
void TestGame::Restart() {
    End();
    Start();
}
void TestGame::Kill() {
    End(true);
    Start();
}

// The reference holds until End, which Restart, Kill and SwitchTo call too, destroys the Run.
Run& TestGame::TheRun() {
    Start();
    return *run;
}

void TestGame::Frame() {
    Worker::WaitUntilIdle(10);                  // so that what workers deliver comes in the same frame each time
    // Frames 1 to 49 take frameSeconds and the 50th takes 0.3 s; the count stands still while
    // hangs are off.
    const bool hangs = hangsNowAndThen && ++framesSinceHang == 50;
    if (hangs) framesSinceHang = 0;
    TheRun().Frame(hangs ? 0.3f : frameSeconds);
    ExpectSoundBoard();
    if (run->WantsToQuit()) Restart();
}

// Counts frames, not time: 0.25 s at 60 frames per second is 15 frames, and hangs make it last
// longer. The condition is asked before the first frame and again after the last, so 0 s asks
// once.
PlayAnswer TestGame::RunUntil(const Callback<bool()>& condition, float seconds) {
    for (auto frames = int64_t(seconds / frameSeconds + 0.5f); !condition(); frames--) {
        if (frames <= 0) return {false, Format("not within {0} s", seconds)};
        Frame();
    }
    return {true, "yes"};
}
void TestGame::Wait(float seconds) {
    RunUntil([] { return false; }, seconds);
}

uint64_t TestGame::Hash() const {
    struct Sum {
        uint64_t value = 0xcbf29ce484222325;
        void Add(uint64_t part) { value = (value ^ part) * 0x100000001b3; }
        void Add(Vector3 v) {
            // The exact bits count, so even the smallest drift in a pose gives another number.
            for (int axis = 0; axis < 3; axis++) Add(std::bit_cast<uint32_t>(v[axis]));
        }
        void Add(const Object* object) {
            for (char letter : object->name) Add(uint64_t(letter));
            Add(uint64_t(object->IsActiveSelf()));
            Add(object->LocalPosition());
            // A quaternion and its negative are the same rotation and turn the vector alike,
            // whereas their own components would differ.
            Add(object->LocalRotation() * Vector3(1, 2, 3));
            Add(object->LocalScale());
            // Tells a child from a sibling, which would otherwise add the same parts in the same
            // order.
            Add(uint64_t(object->ChildCount()));
            for (const Object* child : object->Children()) Add(child);
        }
    } sum;
    for (const Object* root : Scenes::Active()->Roots()) sum.Add(root);
    return sum.value;
}
