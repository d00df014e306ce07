#include "game/flow/hud/LevelPanelPolishBinder.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Label.h"
#include "engine/ui/Plate.h"
#include "engine/ui/Texts.h"
#include "game/flow/hud/GamePanel.h"
#include "game/flow/UIManager.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"

TYPE_TABLE(LevelPanelPolishBinder, Component, FIELD(levelText), FIELD(difficultyTag), FIELD(multiplierText));

void LevelPanelPolishBinder::OnStart() {
    Texts::onChanged->Add(this, &LevelPanelPolishBinder::ShowLevel);
    ApplyLevelPanelState();
}

void LevelPanelPolishBinder::ShowLevel() {
    if (levelText)
        levelText->SetText(Texts::Find("UIs", "Level", "Level") + " " + std::to_string(GamePanel::GetDisplayedLevel()));
}

void LevelPanelPolishBinder::ApplyLevelPanelState() {
    ShowLevel();
    const LevelData* level = LevelManager::instance ? LevelManager::instance->selectedLevel : nullptr;
    if (!level || !difficultyTag) return;
    struct Tag {
        const char *style, *word;
    };
    static constexpr Tag tags[] = {{}, {"tag.medium", "Medium"}, {"tag.hard", "Hard"}, {"tag.veryhard", "Very hard"}};
    const int difficulty = LevelManager::DifficultyOf(*level, LevelManager::calculatedLevel());
    if (difficulty < 0 || difficulty >= int(std::size(tags)))
        return LogError("This difficulty don't have any sprites yet! Index: {0}", difficulty);
    difficultyTag->object->SetActive(difficulty > 0);
    if (multiplierText) {
        const int multiplier =
            InitializeManager::instance ? InitializeManager::instance->levelRewards.MultiplierOf(difficulty) : 1;
        multiplierText->object->SetActive(multiplier > 1);
        multiplierText->SetText("<sprite=coin 38><space=4>×" + std::to_string(multiplier));
    }
    if (difficulty == 0) return;
    difficultyTag->SetStyle(tags[difficulty].style);
    if (auto* word = difficultyTag->Get<LocalizedText>()) word->SetKey("UIs", tags[difficulty].word);
}
