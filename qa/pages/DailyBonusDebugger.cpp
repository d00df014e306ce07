/*
 * Shows whether today's bonus is taken and lets testers clear it, so that it can be collected
 * again without waiting a day.
 */
#include "liveops/foundation/daily_bonus/DailyBonusButton.h"
#include "liveops/foundation/daily_bonus/DailyBonusConfig.h"
#include "sdk/debugger/CustomDebugger.h"

namespace {

class DailyBonusDebugger : public CustomDebugger {
    std::string GetTitle() const override { return "Daily Bonus"; }
    int GetOrderIndex() const override { return 111; }
    void SetupScreen(Screen& screen) override {
        // Given as a function, so the refresh after clearing shows the new state.
        screen.Label("Today's prize: ",
            [] { return std::string(DailyBonusConfig::IsTodayPrizeTaken() ? "Taken" : "Available"); });
        screen.Label("Saved date (y-m-d): ", [] { return DailyBonusConfig::LastPrizeDate(); });
        screen.Button("Clear today", [&screen] {
            DailyBonusConfig::DEBUG_ClearPrizeTaken();
            screen.RefreshWidgets();
            // The button is looked up at each press, as it may not be in the scene.
            if (auto* button = FindFirst<DailyBonusButton>()) button->RefreshWidgetState();
        });
    }
};
DebuggerPage<DailyBonusDebugger> page;

}
