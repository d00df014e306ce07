#pragma once
#include "engine/scene/Component.h"

// Keeps the font of its object's label in step with the language.
class LocalizationText : public Component {
protected:
    void OnStart() override;

private:
    void UpdateTextFont(std::string code);
};

// A button that picks its language. The one in use stands out.
class LanguageButton : public Component {
public:
    std::string code;                           // "fr"

protected:
    void OnWake() override;
    void OnEnable() override;

private:
    void Pick();
    void ShowWhetherInUse(std::string language);
};

// The popup in which the player picks a language. Appears whenever its object is switched on.
class LocalizationUI : public Component {
public:
    void SetLanguageOnClick(const std::string& code);
    void CloseOnClick();

protected:
    friend struct TypeTableOf<LocalizationUI>;
    void OnEnable() override;
    void OnDisable() override;

private:
    void Fade(float to);
    Ref<Tween> fade;
};
