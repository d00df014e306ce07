#pragma once
#include "engine/platform/TestFolder.h"
#include "engine/scene/Run.h"
#include "sdk/standin/StandInAds.h"
#include "sdk/standin/StandInRemote.h"
#include "sdk/standin/StandInStore.h"
#include "sdk/standin/StandIns.h"
#include <optional>

// For tests: a game without scenes, in which the SDK runs as in any other. Its saved data stay for the
// next start, unless the test makes a new one of these.
class SdkTest {
public:
    using Preparation = void (*)();  // runs in each start, when the services stand and no package has started

    explicit SdkTest(std::string remote = "everything_on", Preparation newPreparation = nullptr) {
        preparation = newPreparation;
        StandInRemote::Choose(std::move(remote));
        Start();
    }
    ~SdkTest() {
        run.reset();
        preparation = nullptr;
        StandInRemote::Choose("everything_on");
    }
    void Start() {
        run.emplace(RunOptions{.firstScene = "", .saveFolder = folder.path, .isHeadless = true, .seed = 1});
    }
    void Restart() {
        run.reset();
        Start();
    }
    void KillAndRestart() {  // nothing is saved on the way out
        run->Kill();
        Restart();
    }
    void Pass(double seconds) {
        for (int i = 0; i < int(seconds / 0.05 + 0.5); i++) run->Frame(0.05f);
    }

    TestFolder folder;
    std::optional<Run> run;

private:
    static inline Preparation preparation = nullptr;
    static inline StartupHook prepare{StartupPhase::BeforeSplash, 0, "preparation of a test", [] {
                                          if (preparation) preparation();
                                      }};
};
