#include "tests/backend/AccountTest.h"

#include "backend/core/ScriptedCalls.h"
#include "backend/liveops/battle_pass/BattlePassSettings.h"
#include "backend/liveops/daily_rewards/DailyRewardsSettings.h"
#include "backend/liveops/lava_quest/LavaQuestFeature.h"
#include "backend/liveops/streak_tournament/StreakTournamentFeature.h"
#include "engine/async/DelayClock.h"
#include "engine/async/MainThread.h"
#include "engine/async/Worker.h"
#include <filesystem>

namespace Nakama {

static constexpr float frameSeconds = 0.05f;

bool RunUntil(Callback<bool()> condition, double seconds) {
    if (!Run::Current() || !DelayClock::IsHeld()) return MainThread::PumpUntil(condition);
    for (int frames = int(seconds / frameSeconds + 0.5);; frames--) {
        MainThread::Pump();
        ScriptedCalls::Settle();
        if (condition()) return true;
        if (frames <= 0) return false;
        Run::Current()->Frame(frameSeconds);
    }
}

static AccountTest* starting = nullptr;
static StartupHook prepare(StartupPhase::Earliest, -845, "preparation of a test of the account", [] {
    AccountTest* test = std::exchange(starting, nullptr);
    if (!test) return;
    if (test->options.hasServer) test->backend.ServeThisRun();
    else test->backend.FollowNetworkOfThisRun();
    // The live-ops modules start, but make calls and files only in the tests that switch them on again.
    BattlePass::BattlePassSettingsAsset::Load()->autoInitializeOnAuth = false;
    DailyRewards::DailyRewardsSettingsAsset::Load()->autoInitializeOnAuth = false;
    LavaQuest::LavaQuestSettingsAsset::Load()->autoInitializeOnAuth = false;
    StreakTournament::StreakTournamentSettingsAsset::Load()->autoInitializeOnAuth = false;
    if (test->options.prepare) test->options.prepare();
});

AccountTest::AccountTest(AccountTestOptions newOptions) : options(std::move(newOptions)) {
    logHandler = SetLogHandler([this](const LogEntry& entry) {
        std::lock_guard guard(problemsLock);
        if (entry.level >= LogLevel::Warning) problems += entry.Text() + "\n";
    });
    if (options.starts) Start();
}

AccountTest::~AccountTest() {
    End();
    SetLogHandler(logHandler);
}

// In memory, where the machine has such a place: these tests save thousands of times, and each save waits for the disk.
const std::string& AccountTest::SaveFolder(int ofDevice) {
    const bool isNew = !devices.contains(ofDevice);
    std::string& path = devices[ofDevice].path;
    if (char inMemory[] = "/dev/shm/zubrik-test-XXXXXX"; isNew && mkdtemp(inMemory))
        Files::DeleteFolder(std::exchange(path, inMemory));
    return path;
}

void AccountTest::Start() {
    if (run) return;
    starting = this;
    run.emplace(RunOptions{.firstScene = options.scene,
        .saveFolder = SaveFolder(),
        .isHeadless = true,
        .seed = 1,
        .startTicks = now.Ticks()});
    OnStarted();
}

void AccountTest::End(bool killed) {
    if (!run) return;
    ScriptedCalls::Wait();
    now = DateTime::UtcNow();
    if (killed) run->Kill();
    OnEnding();
    run.reset();
    // What was in hand reaches the disk before the next run looks at it.
    ScriptedCalls::Wait();
    Worker::WaitUntilIdle(20);
}

void AccountTest::Restart() {
    End();
    Start();
}
void AccountTest::Kill() {
    End(true);
    Start();
}
void AccountTest::SwitchTo(int newDevice) {
    End();
    device = newDevice;
    Start();
}

void AccountTest::CopyPhone(int from, int to) {
    const bool wasRunning = run.has_value();
    End();
    Files::DeleteFolder(SaveFolder(to));
    std::filesystem::copy(SaveFolder(from), SaveFolder(to), std::filesystem::copy_options::recursive);
    if (wasRunning) Start();
}

void AccountTest::Pass(double seconds) {
    RunUntil([] { return false; }, seconds);
}

std::string AccountTest::Problems() {
    std::lock_guard guard(problemsLock);
    return std::exchange(problems, "");
}

}
