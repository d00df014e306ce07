#include "qa/pages/GamePage.h"
#include "engine/base/Text.h"
#include "qa/pages/CustomDebuggerIcons.h"
#include "sdk/debugger/Debugger.h"

void GamePage::SetupScreen(Screen& newScreen) {
    screen = &newScreen;
    CustomDebuggerIcons::Apply(newScreen, iconKey);
    Build();
}

void GamePage::NumberInput(const std::string& label, const std::string& placeholder, Callback<void(int)> act) {
    screen->ButtonWithInput(label, placeholder, [this, act](const std::string& typed) {
        int number = 0;
        if (!TryParseInt(Trim(typed), number)) return RefuseInput(typed);
        act(number);
        screen->RefreshWidgets();
    });
}

void GamePage::RefuseInput(const std::string& typed) {
    Debugger::DisplayPopup("Nothing changed", "\"" + typed + "\" is no number that this input takes.");
}
