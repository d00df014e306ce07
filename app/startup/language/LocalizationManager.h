#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

class Font;

// Other text styles for the labels whose own style has this ending, by the font that they get.
struct MaterialPreset {
    std::string postfix;
    std::string enMat, krMat, jpMat;
};

// Chooses the player's language: the one picked in the game, else the device's. Every change is announced as
// BusSystem::OnLocalizationChange. One for the run.
class LocalizationManager : public Component {
public:
    static PerRun<Ref<LocalizationManager>> Instance;
    static constexpr const char* ExplicitLanguagePrefKey = "Zubrik.LanguageExplicitlyChosen";

    void SetLanguage(const std::string& code);  // the player's choice, which outlasts a change of the device's language
    void ApplyRecoveredLanguage(const std::string& code);  // from a restored account; nothing is stored
    static std::string GetDeviceLanguageCode();  // "en" for a language that the game doesn't speak
    const std::string& CurrentLanguage() const { return currentLanguage; }

    // Never waits: the fallback comes back until the table is there.
    static std::string GetLocalizedString(std::string_view table, std::string_view key, std::string_view fallback = "");
    static std::string GetLocalizedStringNow(
        std::string_view table, std::string_view key, std::string_view fallback = "") {
        return GetLocalizedString(table, key, fallback);
    }
    static bool TryGetReadyLocale(std::string& locale);
    static bool IsTableLoaded(std::string_view table);

    // The letters of Korean and Japanese are drawn by hands of their own, which then also draw what stands beside them.
    const Font* GetFontByLanguage(std::string_view code) const;  // none: the game's own
    std::string GetFontMaterial(std::string_view materialName, std::string_view code) const;  // empty: no preset fits
    std::string GetFontMaterial(std::string_view materialName) const {
        return GetFontMaterial(materialName, currentLanguage);
    }
    void ApplyFontToTMP(Label* label, std::string_view code) const;

    const Font* enFont = nullptr;  // these four are set in the scene file
    const Font* krFont = nullptr;
    const Font* jpFont = nullptr;
    std::vector<MaterialPreset> materialPresets;

protected:
    friend struct TypeTableOf<LocalizationManager>;
    void OnWake() override;
    void OnStart() override;

private:
    Routine ChooseLanguage();
    void Select(const std::string& code);

    std::string currentLanguage = "en";
};
