#include "engine/base/EnumName.h"
#include "sdk/debugger/CustomDebugger.h"
#include "sdk/standin/StandInAds.h"
#include "sdk/standin/StandInStore.h"
#include "sdk/standin/StandIns.h"

namespace {
// Lets a tester decide what network, ads and store do next.
class StandInPage final : public CustomDebugger {
public:
    bool ReSetupScreenOnShown() const override { return true; }
    std::string GetTitle() const override { return "Stand-ins"; }
    int GetOrderIndex() const override { return -99; }
    bool CanDisplay() const override { return StandIns::AreComplete(); }
    void SetupScreen(Screen& screen) override {
        using Ad = StandInAds::Answer;
        using Payment = StandInStore::Answer;
        // This toggle also gets a getter; the three below get just the value found at set-up.
        screen.Toggle("Online", StandIns::IsOnline(), &StandIns::SetOnline, &StandIns::IsOnline);
        screen.Toggle("Asks for consent", StandIns::Privacy().asksPlayer,
            [](bool asks) { StandIns::Privacy().asksPlayer = asks; });
        screen.Toggle(
            "Asks before paying", StandIns::Store().asksPlayer, [](bool asks) { StandIns::Store().asksPlayer = asks; });
        screen.Toggle(
            "Ads are seen", StandIns::Ads().isOnScreen, [](bool isSeen) { StandIns::Ads().isOnScreen = isSeen; });
        screen.Label("The next ad", [] { return EnumName(StandIns::Ads().nextAnswer); });
        // The answer is captured by value because the loop variable is gone when the button is
        // pressed. The screen is captured by reference and must outlive its buttons.
        for (Ad answer : {Ad::Watched, Ad::Closed, Ad::RewardedLate, Ad::Fails, Ad::Silent})
            screen.Button("Ad: " + EnumName(answer), [&screen, answer] {
                StandIns::Ads().nextAnswer = answer;
                screen.RefreshWidgets();
            });
        screen.Label("The next payment", [] { return EnumName(StandIns::Store().nextAnswer); });
        for (Payment answer : {Payment::Pay, Payment::Cancel, Payment::Decline, Payment::Defer, Payment::Silent})
            screen.Button("Payment: " + EnumName(answer), [&screen, answer] {
                // Stored before the refresh, or the label above would still name the former
                // answer.
                StandIns::Store().nextAnswer = answer;
                screen.RefreshWidgets();
            });
        screen.Button("Pay what was put off", [] { StandIns::Store().PayDeferred(); });
        screen.Button("Call off what was put off", [] { StandIns::Store().CallOffDeferred(); });
    }
};
DebuggerPage<StandInPage> page;
}
