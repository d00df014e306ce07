#include "app/menu/SettingsButtonSetup.h"
#include "app/menu/MainMenu.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Button.h"

TYPE_TABLE(SettingsButtonSetup, Component, FIELD(mainMenu), FIELD(settingsButton));

void SettingsButtonSetup::OnStart() {
    if (!settingsButton || settingsButton->Get<Button>()) return;
    auto* button = settingsButton->AddComponent<Button>();
    if (mainMenu) button->onClick.Add(mainMenu.Get(), &MainMenu::OpenSettingsPanel);
}
