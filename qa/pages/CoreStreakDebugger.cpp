/*
 * Shows the core streak's settings and progress and lets testers raise or reset the progress, with
 * each change passing through Set.
 */
#include "engine/base/Format.h"
#include "liveops/foundation/core_streak/CoreStreakConfig.h"
#include "liveops/foundation/core_streak/CoreStreakMainMenu.h"
#include "sdk/debugger/CustomDebugger.h"

namespace {

class CoreStreakDebugger : public CustomDebugger {
    std::string GetTitle() const override { return "Core Streak"; }
    int GetOrderIndex() const override { return 105; }
    // SetupScreen dereferences the config in use without asking, so the page must not be offered
    // while there is none.
    bool CanDisplay() const override { return CoreStreakConfig::InUse() != nullptr; }
    // The first three labels are plain text fixed at setup; only setting up again brings them up
    // to date.
    bool ReSetupScreenOnShown() const override { return true; }
    void SetupScreen(Screen& screen) override {
        screen.Label(Format("is enabled: {0}", CoreStreakConfig::InUse()->isEnabled));
        screen.Label(Format("is EGP enabled: {0}", CoreStreakConfig::InUse()->isEGPDiscountEnabled));
        screen.Label(Format("Total Step: {0}", CoreStreakConfig::InUse()->completeStep));
        screen.Separator(10);
        screen.Label("Progress", [] { return std::to_string(CoreStreakConfig::Progress()); });
        // Progress is read at the press, not at setup, so two presses from 2 lead to 4.
        screen.Button("+1 Progress", [&screen] { Set(screen, CoreStreakConfig::Progress() + 1); });
        screen.Button("+3 Progress", [&screen] { Set(screen, CoreStreakConfig::Progress() + 3); });
        screen.Button("Reset Progress", [&screen] { Set(screen, 0); });
    }
    static void Set(Screen& screen, int progress) {
        CoreStreakConfig::InUse()->SetProgress(progress, true);
        screen.RefreshWidgets();
        // The plate exists only while the main menu is in the scene; elsewhere there is nothing to
        // redraw.
        if (auto* plate = FindFirst<CoreStreakMainMenu>()) plate->Refresh();
    }
};
DebuggerPage<CoreStreakDebugger> page;

}
