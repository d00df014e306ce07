#pragma once
#include "engine/scene/Component.h"

class MainMenu;

// Makes a plain picture the button that leads to the settings. One that is a button already stays as it is.
class SettingsButtonSetup : public Component {
public:
    Ref<MainMenu> mainMenu;
    Ref<Object> settingsButton;

protected:
    void OnStart() override;
};
