/*
 * Gives testers a page of buttons that put the game into states where old defects showed, with
 * labels to read the result. A hidden panel object, made on demand and kept across scenes, does
 * the work. Its static methods set lives, level and flags directly on the game's services, while
 * the stress test needs the instance, because it runs over several frames. The functions between
 * the two classes turn the present state into label text, with a fallback when a service or screen
 * is absent.
 */
#include "app/services/ads/AdsManager.h"
#include "app/startup/StartupDiagnostics.h"
#include "engine/async/Routine.h"
#include "engine/base/Log.h"
#include "engine/platform/Device.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/UiMoves.h"
#include "game/end_of_level/EGPController.h"
#include "game/end_of_level/EndPanel.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/offers/ui/OfferPopupsCanvasController.h"
#include "qa/pages/GamePage.h"

namespace {
// Sets the stage for defects that were once found. Made when its page is first shown, for the rest of the run.
class QABugTesterPanel : public Component {
public:
    static QABugTesterPanel* Instance() {
        // Relies on OnWake having set _instance by the time AddComponent returns; otherwise the
        // caller would get an empty reference.
        if (!_instance) Object::Create("[QA] BugTesterPanel")->AddComponent<QABugTesterPanel>();
        return _instance;
    }

    static void SetupOneLifeFailState() {
        // One life is left, so the next loss is the last one and should lead to the zero-health
        // popup.
        ApplyExactLives(1);
        ResetEgpFailFlow();
        LogInfo("[QA-TEST] Setup 1-Life Fail State | lives=1 | Lose level to expect EGPLevelFailedZeroHealthPopup.");
    }

    static void SetupTwoLivesFailState() {
        // Two lives, so that a loss still leaves one and takes the other popup route.
        ApplyExactLives(2);
        ResetEgpFailFlow();
        LogInfo(
            "[QA-TEST] Setup 2-Lives Fail State | lives=2 | Lose level to expect EGPLevelFailedPopup with 1 life remaining.");
    }

    static void WarpToLevel3271ForceRemoteOff() {
        constexpr int WarpLevel = 3271;
        GameManager* game = GameManager::instance;
        // Both are checked before anything is written, so a failed warp does not leave the saved
        // progress and the running game at different levels.
        if (!DataManager::instance || !game)
            return LogWarning("[QA-TEST] Warp failed: DataManager or GameManager missing.");
        // The first number past the main levels: with 100 of them, 101 is saved. If the count is
        // zero, the warp level itself is used.
        const int nonLoopLevel = MainLevelCount() > 0 ? MainLevelCount() + 1 : WarpLevel;
        DataManager::instance->SaveLevelProgression(WarpLevel, nonLoopLevel);
        // The running game holds its own level number, so it is set along with the saved one.
        game->level = WarpLevel;
        game->debugDisableRemoteLoop = true;
        LogInfo(
            "[QA-TEST] Warp to Level {0} | debugDisableRemoteLoop=true | nonLoop={1} | ActiveConfig={2} | Restart gameplay to load loop fallback layout ([LoopFix] logs).",
            WarpLevel, nonLoopLevel, game->GetActiveConfigName());
    }

    void StressToggleOfferPanels() {
        // Ends a run still in progress, so that two runs do not switch the same panels on and off
        // against each other.
        stress.Stop();
        stress = Stress();
    }

protected:
    void OnWake() override {
        // A second panel removes itself and leaves the first in place.
        if (_instance) return object->Destroy();
        _instance = this;
        // Without this, loading a scene would destroy the panel together with any stress run it
        // holds.
        object->KeepAcrossScenes();
    }

private:
    static PerRun<Ref<QABugTesterPanel>> _instance;

    static void ApplyExactLives(int count) {
        if (!LifeSystem::Instance) return LogWarning("[QA-TEST] LifeSystem.Instance is null.");
        LifeSystem::Instance->QaSetExactLives(count);
        // Logs the count read back from the life system, not the requested one, so a difference
        // between them would show.
        LogInfo("[QA-TEST] Lives set to {0} (endless cleared).", LifeSystem::Instance->GetCurrentLives());
    }

    static void ResetEgpFailFlow() {
        // Without a controller there is no fail flow to reset, and the setup goes on with the
        // lives alone.
        if (EGPController::Instance) EGPController::Instance->QaResetFailFlowForTesting();
    }

    Routine Stress() {
        LogInfo("[QA-TEST] Starting OfferPanel stress toggle (5 frames)...");
        OfferPopupsCanvasController* canvas = OfferPopupsCanvasController::Instance;
        std::vector<Ref<Object>> toggled;       // the first is the root
        // Goes in before the panels, so index 0 is the canvas if there is one and the first panel
        // found if not.
        if (canvas) toggled.push_back(canvas->object);
        for (const OfferPanel* panel : FindAll<OfferPanel>(true)) toggled.push_back(panel->object);
        // Also guards the use of toggled[0] further down.
        if (toggled.empty()) {
            LogWarning("[QA-TEST] No OfferPopupsCanvasController or OfferPanel found in scene.");
            co_return;
        }
        if (canvas) canvas->OpenBronzeGlimraKit();
        Ref<CanvasGroup> group = toggled[0]->Get<CanvasGroup>();
        // A root without a group of its own falls back to the first panel; the size check keeps
        // index 1 in range.
        if (!group && canvas && toggled.size() > 1) group = toggled[1]->Get<CanvasGroup>();
        // The fade goes on while the objects are being toggled, so both work on the same panels at
        // once.
        if (group) UiMoves::Fade(group, 0.35f, 0.25f).SetLoops(6, Loop::Yoyo);

        // Frames 0 to 4 give on, off, on, off, on. The odd number of frames matters: with an even
        // one the panels would end switched off.
        for (int frame = 0; frame < 5; frame++) {
            // An object may be destroyed while the routine waits for the next frame, so its
            // reference is tested before use.
            for (const Ref<Object>& each : toggled)
                if (each) each->SetActive(frame % 2 == 0);
            LogInfo("[QA-TEST] Offer stress frame {0}/5 | active={1}", frame + 1, frame % 2 == 0);
            // Lets the game run a frame in each state; without the wait the five changes would
            // happen within one frame.
            co_await NextFrame();
        }
        if (group) {
            // The fade is stopped before alpha is set, or its next step would overwrite the value.
            Tweens::Kill(group);
            group->alpha = 1;                   // or the panels would stay open and unseen, and take every touch
        }
        LogInfo("[QA-TEST] OfferPanel stress toggle finished without exception.");
    }

    // Holds the running routine, so that a new press can stop it.
    Routine stress;
};

PerRun<Ref<QABugTesterPanel>> QABugTesterPanel::_instance;

std::string DescribeWinScreen() {
    // Checked first, so that a tester in the wrong scene is told so instead of being asked to
    // complete a level.
    if (Scenes::ActiveName() != "SampleScene") return "wrong scene (need SampleScene)";
    const auto* panel = FindFirst<EndPanel>(true);
    return panel && panel->IsSuccessResultScreenActive() ? "ready (EndPanel success screen active)"
                                                         : "no win screen — complete a level first";
}

std::string DescribeAvailabilityOverride() {
    // While the override is off the mocked result is left out of the text.
    if (!*AdsManager::debugOverrideAvailabilityCheck) return "off";
    return Format("mock={0} (native Show bypassed)", *AdsManager::debugMockedAvailabilityResult);
}

std::string DescribeActiveConfigName() {
    return GameManager::instance ? "Active Config: " + GameManager::instance->GetActiveConfigName() : "n/a";
}

// The page with that panel's buttons.
class QABugTesterDebugger : public GamePage {
public:
    QABugTesterDebugger() : GamePage("QA Bug Tests", 5, "qa_bug_tests") {}

private:
    void Build() override {
        QABugTesterPanel::Instance();
        screen->OpenFoldout("Startup Diagnostics", true);
        // The report is fetched at the press, so it includes what was recorded after the page was
        // built.
        screen->Button("Copy QA Startup Report", [] { Device::SetClipboard(StartupDiagnostics::GetReport()); });

        screen->OpenFoldout("EGP Fail Popup Routing", true);
        Action("Setup 1-Life Fail State", &QABugTesterPanel::SetupOneLifeFailState);
        Action("Setup 2-Lives Fail State", &QABugTesterPanel::SetupTwoLivesFailState);
        screen->Label("Current lives",
            [] { return LifeSystem::Instance ? std::to_string(LifeSystem::Instance->GetCurrentLives()) : "n/a"; });

        screen->OpenFoldout("Loop Level Fallback (3271+)", true);
        Action("Warp to Level 3271 (Force Remote Off)", &QABugTesterPanel::WarpToLevel3271ForceRemoteOff);
        screen->Label("Progression level",
            [] { return GameManager::instance ? std::to_string(GameManager::instance->level) : "n/a"; });
        screen->Label("Active Config", &DescribeActiveConfigName);
        // Shows "false" without a game manager as well, unlike the labels above, which show "n/a".
        screen->Label("Remote loop disabled", []() -> std::string {
            return GameManager::instance && GameManager::instance->debugDisableRemoteLoop ? "true" : "false";
        });

        screen->OpenFoldout("Ads / Offer Safety", true);
        screen->Button("Simulate Off-Thread Ad Success Callback",
            [] { LogWarning("[QA-TEST] Off-thread ad simulation is only available in Editor / Development builds."); });

        screen->OpenFoldout("Ad Loading Poll (EndPanel X2)", true);
        screen->Label("Win screen", &DescribeWinScreen);
        for (const char* label : {"Simulate Ad Found at 5s (Success Path)", "Simulate Ad Found at 14s (Timeout Path)"})
            screen->Button(label, [] {
                LogInfo("[QA-TEST] Ad loading-poll simulation is only available in Editor / Development builds.");
            });
        screen->Label("Availability override", &DescribeAvailabilityOverride);
        screen->CloseFoldout();

        // Asks for the instance at the press and keeps no pointer from Build, so a lost panel
        // would be made anew.
        screen->Button(
            "Stress Toggle Offer Panels (Test NRE)", [] { QABugTesterPanel::Instance()->StressToggleOfferPanels(); });
    }
};

DebuggerPage<QABugTesterDebugger> page;
}
