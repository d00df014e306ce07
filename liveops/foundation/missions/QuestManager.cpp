#include "liveops/foundation/missions/QuestManager.h"
#include "engine/base/TypeTable.h"

// unbuilt: no scene holds it yet
TYPE_TABLE(QuestManager, Component);

PerRun<Ref<QuestManager>> QuestManager::instance;

void QuestManager::OnWake() {
    if (!instance) instance = this;
}     // unbuilt: the missions
void QuestManager::InitCurrentQuest(const std::string&) {}          // unbuilt
int QuestManager::ReturnToMainMenu() const { return 16; }           // unbuilt: the missions' own
