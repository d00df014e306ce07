#pragma once
#include "engine/base/Event.h"
#include "engine/base/Log.h"
#include "engine/base/PerRun.h"
#include "engine/fwd.h"

// How a run of the game begins; the defaults are those of the game in a window.
struct RunOptions {
    std::string firstScene = "Initializer";     // none: no scene is loaded
    std::string saveFolder;  // preferences and files; none: the user's own folder, or no folder when headless
    bool isHeadless = false;  // nothing is drawn or heard, all clocks stand until Frame moves them
    uint64_t seed = 0;  // of chance; 0 takes one from the system
    int64_t startTicks = 0;  // device time at the start, in ticks since year 1; 0: the real one
};

// One run of the game from start-up to quit. Only one exists at a time; another may follow it.
// A frame: input, main-thread queue, fixed steps with triggers, frames, tweens, routines, late frames,
// destroyed objects go, layout, drawing, end-of-frame routines, scene loads, destroyed objects go.
class Run {
public:
    explicit Run(const RunOptions& options);  // runs the start-up phases and loads the first scene
    ~Run();  // quit, unless Kill was called
    Run(const Run&) = delete;
    void Frame(float seconds);  // real seconds since the last one; while paused only the clocks move
    void Pause(bool paused);  // as when the phone minimises the game
    void Focus(bool focused);
    void Kill();  // ends at once: nothing is told, nothing is saved
    bool WasKilled() const { return wasKilled; }
    bool IsPaused() const { return isPaused; }
    bool WantsToQuit() const { return wantsToQuit; }
    bool WantsToStartOver() const { return wantsToStartOver; }
    const RunOptions& Options() const { return options; }

    static Run* Current();  // none between two runs
    static void RequestQuit();
    static void RequestStartOver();  // quits, and a new run follows

    // For what isn't a component; raised after all components were told.
    static PerRun<Event<bool>> pauseChanged, focusChanged;
    static PerRun<Event<>> quitting;

private:
    RunOptions options;
    LogHandler logHandler;  // from before the run; the game may set its own
    bool isPaused = false, wantsToQuit = false, wantsToStartOver = false, wasKilled = false;
};

// Start-up phases, in this order. Hooks of one phase run by their order, then by name.
enum class StartupPhase : uint8_t { Earliest, BeforeSplash, PackagesStart, BeforeFirstScene, AfterFirstScene };

// Adds a hook to the one ordered list; a static object in the .cpp that owns the hook.
// Use: static StartupHook resetJournal(StartupPhase::Earliest, 10, "receipt journal", &ResetJournal);
struct StartupHook {
    StartupHook(StartupPhase phase, int order, const char* name, void (*run)())
        : phase(phase), order(order), name(name), run(run), next(first) {
        first = this;
    }
    StartupPhase phase;
    int order;
    const char* name;
    void (*run)();
    StartupHook* next;
    static StartupHook* first;
};
