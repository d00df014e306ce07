/*
 * Drives the game from start-up to quit by running registered hooks, phase after phase.
 * StartupHook and FrameStep objects form two global lists; HooksOf picks and sorts those of one
 * phase, and RunAll calls them, logging what they throw so that the rest still run. The
 * constructor goes through the start-up phases, Frame through those of a frame, and the steps
 * registered here lead from there into SceneRuntime. Unless the run was killed, the destructor
 * tells the components, raises quitting and ends all objects, in that order.
 */
#include "engine/scene/Run.h"

#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/base/PerRun.h"
#include "engine/base/Random.h"
#include "engine/scene/FrameSteps.h"
#include "engine/scene/SceneRuntime.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Time.h"
#include <algorithm>

// Must be set before any constructor runs: hooks are static objects in several .cpp files, and one
// of them may register before the other statics of this file exist.
constinit StartupHook* StartupHook::first = nullptr;
constinit FrameStep* FrameStep::first = nullptr;
static constinit Run* current = nullptr;

// What registered itself for one phase, in its order.
template <class Hook, class Phase> static std::vector<const Hook*> HooksOf(Phase phase) {
    std::vector<const Hook*> hooks;
    for (const Hook* hook = Hook::first; hook; hook = hook->next)
        if (hook->phase == phase) hooks.push_back(hook);
    // The list's own order hangs on which static object was built first, so it can't be relied on.
    // Orders 10 "b", -5 "c" and 10 "a" run as c, a, b.
    std::sort(hooks.begin(), hooks.end(), [](const Hook* a, const Hook* b) {
        return a->order != b->order ? a->order < b->order : std::string_view(a->name) < b->name;
    });
    return hooks;
}

template <class Hook> static void RunAll(const std::vector<const Hook*>& hooks) {
    for (const Hook* hook : hooks) {
        try {
            hook->run();
        } catch (...) {
            LogCaughtException(nullptr, hook->name);
        }
    }
}
static void RunPhase(FramePhase phase) {
    // Gathered once, at the first phase run in the process; a step registered later than that
    // would not run.
    static const auto steps = [] {
        std::vector<std::vector<const FrameStep*>> all;
        for (int i = 0; i < int(FramePhase::Count); i++) all.push_back(HooksOf<FrameStep>(FramePhase(i)));
        return all;
    }();
    RunAll(steps[size_t(phase)]);
}

static FrameStep fixedStep(FramePhase::FixedStep, 0, "fixed step", [] {
    SceneRuntime::RunStarts();
    SceneRuntime::FixedStep();
});
static FrameStep frame(FramePhase::Frame, 0, "frame", [] {
    SceneRuntime::RunStarts();
    SceneRuntime::Frame();
});
static FrameStep delayedCalls(FramePhase::Routines, -10, "delayed calls", &SceneRuntime::RunDelayedCalls);
static FrameStep lateFrame(FramePhase::LateFrame, 0, "late frame", &SceneRuntime::LateFrame);
static FrameStep removal(FramePhase::Removal, 0, "removal", &SceneRuntime::RemoveDestroyed);
static FrameStep lastRemoval(FramePhase::LastRemoval, 0, "removal", &SceneRuntime::RemoveDestroyed);

Run::Run(const RunOptions& newOptions) : options(newOptions) {
    // Thrown before anything shared is changed, so the run under way goes on undisturbed.
    if (current) throw InvalidOperationException("Another run of the game hasn't ended");
    current = this;
    BeginNewRun();
    logHandler = CurrentLogHandler();
    Time::Begin(options.isHeadless, options.startTicks);
    Random::Seed(options.seed);
    for (StartupPhase phase : {StartupPhase::Earliest, StartupPhase::BeforeSplash, StartupPhase::PackagesStart,
             StartupPhase::BeforeFirstScene})
        RunAll(HooksOf<StartupHook>(phase));
    if (!options.firstScene.empty()) {
        Scenes::Load(options.firstScene);
        RunPhase(FramePhase::SceneLoad);
    }
    RunAll(HooksOf<StartupHook>(StartupPhase::AfterFirstScene));
}

Run::~Run() {
    if (!wasKilled) {
        SceneRuntime::SendQuit();
        quitting->Raise();
        SceneRuntime::EndAll();
    }
    BeginNewRun();
    Time::End();
    SetLogHandler(logHandler);
    current = nullptr;
}

void Run::Kill() {
    wasKilled = true;
    SceneRuntime::Forget();
}

void Run::Frame(float seconds) {
    if (options.isHeadless) Time::Pass(double(seconds));
    if (isPaused || wasKilled) return;
    Time::BeginFrame(seconds);
    RunPhase(FramePhase::Input);
    RunPhase(FramePhase::MainThreadQueue);
    // May go round several times in a frame or not at all; triggers follow each single step.
    while (Time::NextFixedStep()) {
        RunPhase(FramePhase::FixedStep);
        RunPhase(FramePhase::Triggers);
    }
    Time::EndFixedSteps();
    for (auto phase = FramePhase::Frame; phase < FramePhase::Count; phase = FramePhase(int(phase) + 1))
        if (phase != FramePhase::Drawing || !options.isHeadless) RunPhase(phase);
}

void Run::Pause(bool paused) {
    // A repeated call tells nobody; Focus has no such check and passes on each call.
    if (isPaused == paused) return;
    isPaused = paused;
    SceneRuntime::SendPause(paused);
    pauseChanged->Raise(paused);
}

void Run::Focus(bool focused) {
    SceneRuntime::SendFocus(focused);
    focusChanged->Raise(focused);
}

Run* Run::Current() { return current; }
void Run::RequestQuit() {
    if (current) current->wantsToQuit = true;
}
void Run::RequestStartOver() {
    if (current) current->wantsToQuit = current->wantsToStartOver = true;
}

constinit PerRun<Event<bool>> Run::pauseChanged, Run::focusChanged;
constinit PerRun<Event<>> Run::quitting;
