/*
 * Connects the settings switches and buttons to the services behind them. Enabling the panel
 * copies the current state into the switches; a change of a switch goes the other way, to
 * DataManager and, for sound and music, on to SoundManager. The buttons mostly close the
 * surrounding popup before they hand over to something else. The same code also runs where no
 * popup surrounds it, and closing then does nothing.
 */
#include "game/flow/SettingsPanel.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Popup.h"
#include "engine/ui/Switch.h"
#include "game/flow/DataManager.h"
#include "game/flow/SoundManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/GamePanel.h"
#include "game/flow/lives/LifeSystem.h"
#include "game/level/LevelBase.h"
#include "sdk/Dravik.h"

TYPE_TABLE(SettingsPanel, Component, FIELD(sound), FIELD(music), FIELD(vibration), FIELD(languages),
    METHOD(SettingsHomeButtton), METHOD(OnPressPrivacyPolicy), METHOD(OnPressRestorePurchaseButton),
    METHOD(OnPressLanguageButton));

Popup* SettingsPanel::OwnPopup() const { return object->GetInParents<Popup>(true); }

void SettingsPanel::OnStart() {
    // Each switch is optional, so a template may leave one out.
    if (sound) sound->onChanged.Add(this, &SettingsPanel::OnPressSoundButton);
    if (music) music->onChanged.Add(this, &SettingsPanel::OnPressMusicButton);
    if (vibration) vibration->onChanged.Add(this, &SettingsPanel::OnPressVibrationButton);
}

void SettingsPanel::OnEnable() {
    // Only a panel inside a popup covers the board; without one, or outside a level, the flag is
    // left alone.
    if (OwnPopup() && LevelBase::instance) LevelBase::instance->isSettingsOpen = true;
    UpdateSettingsUI();
}
void SettingsPanel::OnDisable() {
    if (OwnPopup() && LevelBase::instance) LevelBase::instance->isSettingsOpen = false;
}

void SettingsPanel::UpdateSettingsUI() {
    // Without DataManager no switch is refreshed, not even sound and music, whose values come from
    // SoundManager.
    if (!DataManager::instance) return;
    if (sound && SoundManager::instance) sound->Set(SoundManager::instance->sound);
    if (music && SoundManager::instance) music->Set(SoundManager::instance->music);
    if (vibration) vibration->Set(DataManager::instance->vibration);
}

void SettingsPanel::ClosePanel() {
    if (Popup* popup = OwnPopup()) popup->Close();
}

// With endless lives the level is left at once, without a question. Otherwise the exit popup is
// opened first and the settings close behind it. Without a HUD nothing happens, and the panel
// stays open.
void SettingsPanel::SettingsHomeButtton() {
    GamePanel* hud = UIManager::Hud();
    if (!hud) return;
    if (LifeSystem::Instance && LifeSystem::Instance->IsEndlessLives())
        return hud->ExitPanelConfirmButton();       // there is nothing to lose
    hud->OpenExitPopupForSettings();
    ClosePanel();
}

void SettingsPanel::OnPressSoundButton(bool isOn) {
    if (!DataManager::instance) return;
    DataManager::instance->SetSound(isOn);
    if (SoundManager::instance) SoundManager::instance->AllSound(isOn);
    SoundManager::Play("Popup");                // heard only where it was switched on
}
void SettingsPanel::OnPressMusicButton(bool isOn) {
    if (!DataManager::instance) return;
    // The music switch leaves the effects volume alone, so whether the sound below is heard
    // depends on the sound switch.
    DataManager::instance->SetMusic(isOn);
    if (SoundManager::instance) SoundManager::instance->AllMusic(isOn);
    SoundManager::Play("Popup");
}
void SettingsPanel::OnPressVibrationButton(bool isOn) {
    if (!DataManager::instance) return;
    DataManager::instance->SetVibration(isOn);
    SoundManager::Play("Popup");
}

void SettingsPanel::OnPressPrivacyPolicy() {
    ClosePanel();
    Dravik::ShowGDPRSettings();
}

void SettingsPanel::OnPressRestorePurchaseButton() {
    if (!IAPManager::Instance) return LogError("SettingsPanel: IAPManager instance not found");
    LogInfo("SettingsPanel: Restore purchase button pressed");
    IAPManager::Instance->RestorePurchases();
}

// The languages are an object of their own, opened after this panel has closed; if none is set,
// the panel just closes.
void SettingsPanel::OnPressLanguageButton() {
    ClosePanel();
    if (languages) languages->SetActive(true);
}
