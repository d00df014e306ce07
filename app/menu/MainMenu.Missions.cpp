// The button of the daily missions.
#include "app/menu/MainMenu.h"
#include "engine/base/Text.h"
#include "engine/ui/Texts.h"
#include "liveops/foundation/missions/QuestManager.h"
#include "liveops/foundation/missions/QuestUI.h"
#include "liveops/foundation/ui/EventButton.h"

PerRun<bool> MainMenu::shownQuestPanel;

// Without quests on offer the button is hidden; below their level it shows that level instead of a
// timer.
void MainMenu::QuestTimerUpdate() {
    if (!questButton) return;
    QuestManager* quests = QuestManager::instance;
    if (!quests || !quests->IsQuestOnOffer()) return questButton->SetPresentation(false);
    if (quests->IsLockedByLevel()) {
        questButton->SetPresentation(true);
        return questButton->ShowLocked(quests->currentQuestData->lockedByLevel);
    }
    // Goes away once the streak's reward is claimed. Before there is any player data it is shown.
    questButton->SetPresentation(!quests->playerQuestData || !quests->playerQuestData->Streak.IsClaim);
    questButton->ShowTimer(QuestManager::FormatTimer(quests->questTimer));
    questButton->SetBadge(quests->ClaimableCount());
}

void MainMenu::OpenAutoQuest() {
    if (!questUI || !questUI->WantsToOpenOnMainMenu()) return;
    shownQuestPanel = true;
    questUI->Show();
    const Streak& streak = QuestManager::instance->playerQuestData->Streak;
    // Points at a reward that is earned but not yet taken.
    if (streak.IsCompleted() && !streak.IsClaim) questUI->ShakeReward();
}

void MainMenu::OpenQuestOnClick() {
    const QuestManager* quests = QuestManager::instance;
    // multiClick is set only by a refusal, and for 1.4 seconds: further presses in that time do
    // nothing, or the refusal would start over with each. Once the level is reached, a press opens
    // the panel directly.
    if (!quests || !quests->currentQuestData || !questUI || multiClick) return;
    if (!quests->IsLockedByLevel()) return questUI->Show();
    multiClick = true;
    CallLater(1.4f, [this] { multiClick = false; });
    questButton->Refuse(Replace(Texts::Find("UIs", "Opens at level {0}", "Opens at level {0}"), "{0}",
        std::to_string(quests->currentQuestData->lockedByLevel)));
}
