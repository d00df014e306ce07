#include "app/startup/language/LocalizationUI.h"

#include "app/startup/language/LocalizationManager.h"
#include "engine/base/TypeTable.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/Plate.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/BusSystem.h"
#include "game/flow/SoundManager.h"

// In no scene: labels are bound by LocalizedText; this is for those that code makes.
TYPE_TABLE(LocalizationText, Component);
TYPE_TABLE(LanguageButton, Component, FIELD(code));
TYPE_TABLE(LocalizationUI, Component, METHOD(CloseOnClick));

void LocalizationText::OnStart() {
    BusSystem::OnLocalizationChange->Add(this, &LocalizationText::UpdateTextFont);
    if (const LocalizationManager* manager = LocalizationManager::Instance) UpdateTextFont(manager->CurrentLanguage());
}
void LocalizationText::UpdateTextFont(std::string code) {
    if (const LocalizationManager* manager = LocalizationManager::Instance) manager->ApplyFontToTMP(Get<Label>(), code);
}

void LanguageButton::OnWake() {
    if (Button* button = Get<Button>()) button->onClick.Add(this, &LanguageButton::Pick);
    BusSystem::OnLocalizationChange->Add(this, &LanguageButton::ShowWhetherInUse);  // an account may bring another one
}
void LanguageButton::OnEnable() {
    const LocalizationManager* manager = LocalizationManager::Instance;
    ShowWhetherInUse(manager ? manager->CurrentLanguage() : "");
}
void LanguageButton::ShowWhetherInUse(std::string language) {
    if (Plate* plate = Get<Plate>()) plate->SetStyle(language == code ? "button.go" : "button.neutral");
}
void LanguageButton::Pick() {
    if (auto* popup = object->GetInParents<LocalizationUI>()) popup->SetLanguageOnClick(code);
}

void LocalizationUI::OnEnable() {
    UiMoves::PopIn(object);  // its close button leaves the card clear and deaf
    if (CanvasGroup* group = Get<CanvasGroup>()) group->alpha = 0;
    Fade(1);
}
void LocalizationUI::OnDisable() {
    if (fade) fade->Kill();
}

void LocalizationUI::SetLanguageOnClick(const std::string& code) {
    if (LocalizationManager* manager = LocalizationManager::Instance) manager->SetLanguage(code);
    CloseOnClick();
}
void LocalizationUI::CloseOnClick() { Fade(0); }

void LocalizationUI::Fade(float to) {
    SoundManager::Play("Popup");
    if (fade) fade->Kill();
    const Ref<CanvasGroup> group = Get<CanvasGroup>();
    fade = &Tweens::Value(group ? group->alpha : 1 - to, to, 0.3f,
        [group](float alpha) {
            if (group) group->alpha = alpha;
        })
                .SetUnscaled()
                .LinkTo(object)
                .OnComplete([this, to] {
                    if (to == 0) object->SetActive(false);
                });
}
