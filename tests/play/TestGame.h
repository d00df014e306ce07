#pragma once
#include "engine/base/Callback.h"
#include "engine/base/Exceptions.h"
#include "engine/platform/TestFolder.h"
#include "engine/scene/Run.h"
#include <iosfwd>
#include <memory>

namespace Nakama {
class StandInBackend;
}

// How a game under test begins. The same options and the same steps give the same game.
struct TestGameOptions {
    std::string scene = "Initializer";          // the first one; none: an empty scene
    std::string level;                          // starts at once: a name, or the path of a JSON file
    uint64_t seed = 1;
    std::string now = "2026-01-05T08:00:00Z";   // device time, UTC
    std::string saveFolder;                     // none: one of its own, which goes with the game
    std::string display;                        // such as "540x960 notched"; none: the usual one
    bool showsLog = false;                      // all of it, not only warnings and errors
    Callback<void()> prepare;  // at the first start, when preferences can be set and the game hasn't begun
    std::shared_ptr<Nakama::StandInBackend> server;  // to sign in to; none: the game plays offline
};

// Whether a condition holds, and what was found. A CHECK that fails shows the latter: "CHECK( 4499 )".
struct PlayAnswer {
    bool isTrue = false;
    std::string found;
    operator bool() const { return isTrue; }
    PlayAnswer operator!() const { return {!isTrue, found}; }
};
std::ostream& operator<<(std::ostream& out, const PlayAnswer& answer);

// A log handler that hands each different warning on once, and all other lines as they come.
LogHandler EachWarningOnce(LogHandler next);

// The whole game without a display, as tests and plays use it: it starts, time passes as told, and a player
// taps, looks, leaves and comes back. Its saved data lie in a folder of its own that goes with it.
//     TestGame game({.level = "two_buckets"});
//     game.Do("tap 0 1");
//     CHECK(game.RunUntil("slot 0 empty", 20));
class TestGame {
public:
    explicit TestGame(TestGameOptions options);
    TestGame();  // not started yet
    ~TestGame();

    void Start();  // with the options; does nothing while it runs
    void Restart();  // the player closes the game and opens it again
    void Kill();  // the same, but the system ends it with no time to save
    void End(bool killed = false);  // until the next Start
    // Ends the game; the next start is on that device, with saved data of its own. The first one is 0.
    void SwitchTo(int device);
    void ForgetOtherDevices();  // all but the first and this one: their player is another now
    bool IsRunning() const { return run != nullptr; }
    Run& TheRun();  // starts it where that is due

    // Time passes in frames.
    float frameSeconds = 1.0f / 60;
    bool hangsNowAndThen = false;               // as a phone does that has other things to do
    void Frame();
    void Wait(float seconds);
    PlayAnswer RunUntil(const Callback<bool()>& condition, float seconds);  // false when the time is over before
    PlayAnswer RunUntil(std::string_view condition, float seconds);

    // Any word and condition of plays, see PlayWords.h. They throw PlayFailure when the word can't do its work.
    void Do(std::string_view line);  // which the failure names
    PlayAnswer Is(std::string_view condition);
    std::string Print(std::string_view subject);

    // A number for all that is in the scenes: names, poses, what is switched on. Equal games have equal ones.
    uint64_t Hash() const;
    const std::string& SaveFolder() const { return options.saveFolder.empty() ? folder.path : options.saveFolder; }
    std::string Errors() const;  // lines that the game logged as errors, over all its runs
    // Those beyond that length of Errors(). Lines with one of these parts are the test's own doing, and forgotten.
    std::string NewErrors(size_t length, const std::vector<std::string_view>& caused);

    size_t errorsAskedAbout = 0;                // the length of Errors() when a play asked last

    TestGameOptions options;

private:
    TestFolder folder, otherDevices;
    std::string firstDevice;                    // its saved data, while the game is on another one
    std::unique_ptr<Run> run;
    int framesSinceHang = 0;
    LogHandler logHandler;  // from before this game
};
