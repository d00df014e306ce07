/*
 * Plays a tester's script against one page made for the purpose, whose widgets read and change
 * plain globals. Most steps go through the label-based calls of Debugger, and the globals then
 * show whether the right callback ran. The steps build on each other: coins goes from 0 to 5, to
 * 40, and on to 42.
 */
#include "sdk/debugger/Debugger.h"

#include "engine/platform/Device.h"
#include "sdk/SdkTest.h"
#include <doctest/doctest.h>

namespace {
int coins;
bool isLucky, isOffered, isBuiltAnew = true;

class WalletDebugger final : public CustomDebugger {
public:
    bool ReSetupScreenOnShown() const override { return isBuiltAnew; }
    std::string GetTitle() const override { return "Wallet of a test"; }
    // Low enough to put this page at the head of the menu, which the test checks.
    int GetOrderIndex() const override { return -1000; }
    bool CanDisplay() const override { return isOffered; }
    void SetupScreen(Screen& screen) override {
        DebugTextPair* pair = screen.Label("Coins", [] { return std::to_string(coins); });
        // The label is empty while there are no coins, so Find can't see the pair until a refresh
        // after the first payment.
        pair->produceLabel = [] { return coins ? "Coins" : ""; };
        screen.OpenFoldout("More", false);
        // The colour tag is not part of the name that scripts use: they press "Pay". Capturing the
        // screen by reference works because it belongs to the page, which outlives its widgets.
        screen.Button("<color=green>Pay</color>", [&screen] {
            coins += 5;
            screen.RefreshWidgets();
        });
        screen.CloseFoldout();
        screen.Toggle("Lucky", isLucky, [](bool on) { isLucky = on; });
        screen.ButtonWithInput("Set", "coins", [](const std::string& text) { coins = std::stoi(text); });
        screen.CopyToClipboard("Id", "a…z", [] { return "abcxyz"; });
        screen.Button("Anew", [&screen, this] {
            screen.Clear();
            SetupScreen(screen);
        });
        screen.Button("Explain", [] { Debugger::DisplayPopup("Coins", "are round"); });
    }
};
// Registers the page while the program loads, before a test can open the debugger.
DebuggerPage<WalletDebugger> page;
}

TEST_CASE("a script opens a debugger page and presses what stands there by its label") {
    SdkTest game;
    coins = 0;
    isLucky = false;
    isOffered = false;
    // The debugger does open here and makes its pages, but this one isn't offered. Setting
    // isOffered is then enough, with no need to open it again.
    CHECK_FALSE(Debugger::Press("Wallet of a test/Pay"));
    isOffered = true;
    CHECK(Debugger::Titles().front() == "Wallet of a test");
    CHECK(Debugger::Press("Wallet of a test/Pay"));
    std::string text;
    CHECK(Debugger::TextOf("Wallet of a test/Coins", text));    // its label is shown now
    CHECK(text == "5");
    CHECK(Debugger::Press("Lucky"));
    CHECK(isLucky);
    // Typing into an input also runs its callback, so coins is 40 without a separate press.
    CHECK(Debugger::Type("Set", "40"));
    CHECK(coins == 40);
    CHECK(Debugger::Press("Anew"));
    CHECK(Debugger::Press("Id"));
    CHECK(Device::Clipboard() == "abcxyz");
    CHECK_FALSE(Debugger::Press("Steal"));

    for (const bool isBuilt : {true, false}) {                  // either way it shows what is so now
        // First Show builds the page anew at 41 coins, then it only refreshes the existing widgets
        // at 42.
        isBuiltAnew = isBuilt;
        coins++;
        Debugger::Back();
        Debugger::Show("Wallet of a test");
        CHECK(Debugger::TextOf("Coins", text));
        CHECK(text == std::to_string(coins));
    }

    CHECK(WithoutTags("<color=#FF6B6B>FAIL</color> - <html> 5 < 6") == "FAIL - <html> 5 < 6");

    const Screen& screen = *Debugger::Shown();
    // Widget 1 is the foldout "More", with "Pay" as its single child.
    CHECK(screen.Widgets()[1]->children.size() == 1);           // what follows the foldout stands below it
    CHECK(Debugger::Press("Explain"));
    REQUIRE(Debugger::ShownPopup());
    CHECK(Debugger::ShownPopup()->message == "are round");
    CHECK(Debugger::Press("Ok"));
    CHECK_FALSE(Debugger::ShownPopup());
}
