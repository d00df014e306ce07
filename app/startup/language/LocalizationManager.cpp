#include "app/startup/language/LocalizationManager.h"

#include "app/startup/ConstString.h"
#include "engine/async/Routine.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Device.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "game/flow/BusSystem.h"
#include "game/flow/PlayerChanges.h"

RECORD_TABLE(MaterialPreset, FIELD(postfix), FIELD(enMat), FIELD(krMat), FIELD(jpMat));
TYPE_TABLE(LocalizationManager, Component, FIELD(enFont), FIELD(krFont), FIELD(jpFont), FIELD(materialPresets));

PerRun<Ref<LocalizationManager>> LocalizationManager::Instance;

// The language of that code in the game's own spelling; empty when it doesn't speak it.
static std::string FindLanguage(std::string_view code) {
    for (const std::string& language : Texts::Languages())
        if (EqualsIgnoringCase(language, code)) return language;
    return "";
}

std::string LocalizationManager::GetDeviceLanguageCode() {
    const std::string language = FindLanguage(Device::Language());
    return language.empty() ? "en" : language;
}

void LocalizationManager::OnWake() {
    if (Instance) return Destroy();             // the first scene was loaded again
    Instance = this;
}
void LocalizationManager::OnStart() { ChooseLanguage(); }

Routine LocalizationManager::ChooseLanguage() {
    const bool isChosen = Preferences::GetInt(ExplicitLanguagePrefKey) == 1;
    if (!isChosen && Preferences::HasKey(ConstString::LanguageDevicePhone) &&
        Preferences::GetText(ConstString::LanguageDevicePhone, "en") != GetDeviceLanguageCode())
        Preferences::DeleteKey(ConstString::Language);  // the device speaks another language since the last choice
    const bool isStored = Preferences::HasKey(ConstString::Language);
    currentLanguage = FindLanguage(isStored ? Preferences::GetText(ConstString::Language) : GetDeviceLanguageCode());
    if (currentLanguage.empty()) currentLanguage = "en";
    Texts::Select(currentLanguage);
    Preferences::SetText(ConstString::Language, currentLanguage);
    if (!isStored) Preferences::SetText(ConstString::LanguageDevicePhone, currentLanguage);
    co_await Until([] { return Texts::IsReady(); });  // so that all who listen find their texts
    BusSystem::CallLocalizationChange(Texts::Selected());
}

// Listeners look up the new language's texts at once, so they have to be there.
void LocalizationManager::Select(const std::string& code) {
    Texts::Select(code);
    Texts::FinishLoading();
}

void LocalizationManager::SetLanguage(const std::string& code) {
    const std::string language = FindLanguage(code);
    if (language.empty()) return;
    LogInfo("Language set to: {0}", code);
    Select(language);
    Preferences::SetText(ConstString::Language, language);
    Preferences::SetInt(ExplicitLanguagePrefKey, 1);
    PlayerChanges::Tell(PlayerValue::Language);
    SaveOrLog();
    currentLanguage = language;
    BusSystem::CallLocalizationChange(language);
}

void LocalizationManager::ApplyRecoveredLanguage(const std::string& code) {
    const std::string language = FindLanguage(code);
    if (language.empty() || !Texts::IsReady()) return;
    currentLanguage = language;
    Select(language);
    BusSystem::CallLocalizationChange(language);
}

std::string LocalizationManager::GetLocalizedString(
    std::string_view table, std::string_view key, std::string_view fallback) {
    return Texts::Find(table, key, fallback);
}
bool LocalizationManager::IsTableLoaded(std::string_view table) { return Texts::IsTableLoaded(table); }
bool LocalizationManager::TryGetReadyLocale(std::string& locale) {
    locale = Texts::IsReady() ? Texts::Selected() : "";
    return Texts::IsReady();
}

const Font* LocalizationManager::GetFontByLanguage(std::string_view code) const {
    return code == "ko" ? krFont : code == "ja" ? jpFont : enFont;
}

std::string LocalizationManager::GetFontMaterial(std::string_view materialName, std::string_view code) const {
    for (const MaterialPreset& preset : materialPresets)
        if (!materialName.empty() && materialName.ends_with(preset.postfix))
            return code == "ko" ? preset.krMat : code == "ja" ? preset.jpMat : preset.enMat;
    return "";
}

void LocalizationManager::ApplyFontToTMP(Label* label, std::string_view code) const {
    if (!label || code.empty()) return;
    label->font = GetFontByLanguage(code);
    if (const std::string style = GetFontMaterial(label->style, code); !style.empty()) label->SetStyle(style);
}
