#pragma once
#include "engine/scene/Component.h"

class Popup;
class Switch;

// The player's switches, in the menu and in a level. On the template UI/SettingsRows; when that lies in a popup, the
// board waits while it is open.
class SettingsPanel : public Component {
public:
    void UpdateSettingsUI();                    // as stored
    void ClosePanel();
    void SettingsHomeButtton();                 // the player wants to leave the level
    void OnPressSoundButton(bool isOn);
    void OnPressMusicButton(bool isOn);
    void OnPressVibrationButton(bool isOn);
    void OnPressPrivacyPolicy();
    void OnPressRestorePurchaseButton();
    void OnPressLanguageButton();

    // Set in the template.
    Ref<Switch> sound, music, vibration;
    Ref<Object> languages;                      // the popup of languages

protected:
    friend struct TypeTableOf<SettingsPanel>;
    void OnEnable() override;
    void OnStart() override;
    void OnDisable() override;

private:
    Popup* OwnPopup() const;
};
