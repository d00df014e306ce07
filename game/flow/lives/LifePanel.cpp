#include "game/flow/lives/LifePanel.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Label.h"
#include "game/flow/lives/LifeSystem.h"

TYPE_TABLE(LifePanel, Component, FIELD(lifeCountText), FIELD(timerText));

// The service tells each new text of its timer, also one in another language.
void LifePanel::OnStart() {
    LifeSystem* lives = LifeSystem::Instance;
    if (!lives) return LogError("LifeSystem bulunamadı! Menü sahnesinde LifeSystem'i başlattığınızdan emin olun.");
    lives->OnLivesChanged.Add(this, &LifePanel::ShowLives);
    lives->OnTimerChanged.Add(this, &LifePanel::ShowTimer);
    lives->OnLivesRefilled.Add(this, &LifePanel::OnLivesRefilled);
    Show();
}

void LifePanel::Show() {
    const LifeSystem* lives = LifeSystem::Instance.Get();
    if (!lives) return;
    lives->SetCurrentLives(lifeCountText);
    if (timerText) timerText->SetText(lives->GetTimeToNextLife());
}

void LifePanel::OnLivesRefilled() { LogInfo("Canlar tamamen doldu!"); }

void LifePanel::UseLife() {
    if (LifeSystem::Instance && LifeSystem::Instance->HasLives()) LifeSystem::Instance->UseLife();
}
void LifePanel::RefillLives() {
    if (LifeSystem::Instance) LifeSystem::Instance->RefillLives();
}
void LifePanel::AddLives(int amount) {
    if (LifeSystem::Instance) LifeSystem::Instance->AddLives(amount);
}
