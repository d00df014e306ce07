#pragma once
#include "engine/scene/Component.h"

// The menu's counter of lives, with the time until the next one.
class LifePanel : public Component {
public:
    void UseLife();
    void RefillLives();
    void AddLives(int amount);
    void ShowPanel() { object->SetActive(true); }
    void HidePanel() { object->SetActive(false); }

    Ref<Label> lifeCountText, timerText;        // set in the scene file
    Label* LifeTimerText() const { return timerText; }

protected:
    friend struct TypeTableOf<LifePanel>;
    void OnStart() override;

private:
    void ShowLives(int) { Show(); }
    void ShowTimer(std::string) { Show(); }
    void OnLivesRefilled();
    void Show();
};
