#include "game/flow/hud/LevelPanelPolishBinder.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Label.h"
#include "engine/ui/Layouts.h"
#include "engine/ui/Plate.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/Texts.h"
#include "game/flow/hud/GamePanel.h"
#include "game/flow/UIManager.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"

TYPE_TABLE(
    LevelPanelPolishBinder, Component, FIELD(levelText), FIELD(difficultyTag), FIELD(multiplierText), FIELD(neighbour));

void LevelPanelPolishBinder::OnStart() {
    Texts::onChanged->Add(this, &LevelPanelPolishBinder::ShowLevel);
    ApplyLevelPanelState();
}

void LevelPanelPolishBinder::ShowLevel() {
    if (levelText)
        levelText->SetText(Texts::Find("UIs", "Level", "Level") + " " + std::to_string(GamePanel::GetDisplayedLevel()));
}

void LevelPanelPolishBinder::MakeRoom() {
    constexpr float gap = 16;
    const auto* row = Get<RowLayout>();
    if (!neighbour || !levelText || !row) return;
    Vector3 corners[4];
    neighbour->WorldCorners(corners);
    const float edge = object->Parent()->PointToLocal(corners[0]).x - gap;
    RectTransform* own = RectTransform::Of(object);
    const float width = std::max(levelText->ContentSize(own->Size().x).x, row->ContentSize().x);
    if (const float x = std::min(0.0f, edge - width / 2); x != own->AnchoredPosition().x)
        own->SetAnchoredPosition({x, own->AnchoredPosition().y});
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
    if (RectTransform* text = levelText ? RectTransform::Of(levelText->object) : nullptr) {
        text->top = difficulty > 0 ? 0 : 25;    // alone it stands half-way down, beside the buttons
        text->Place();
    }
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
