#include "game/flow/hud/LevelPanelPolishBinder.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Label.h"
#include "engine/ui/Layouts.h"
#include "engine/ui/Plate.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/Texts.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/GamePanel.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include <algorithm>

RECORD_TABLE(DifficultyLook, FIELD(style), FIELD(word));
TYPE_TABLE(LevelPanelPolishBinder, Component, FIELD(levelText), FIELD(levelTextBG), FIELD(difficultySprites),
    FIELD(multiplierText), FIELD(neighbour), FIELD(buttons));

void LevelPanelPolishBinder::OnStart() {
    Texts::onChanged->Add(this, &LevelPanelPolishBinder::ShowLevel);
    ApplyLevelPanelState();
}

void LevelPanelPolishBinder::ShowLevel() {
    if (levelText)
        levelText->SetText(Texts::Find("UIs", "Level", "Level") + " " + std::to_string(GamePanel::GetDisplayedLevel()));
}

// In the middle where it can be, else as large as fits between its neighbours.
void LevelPanelPolishBinder::MakeRoom() {
    constexpr float gap = 16;
    const auto* row = Get<RowLayout>();
    if (!neighbour || !levelText || !row) return;
    Vector3 corners[4];
    neighbour->WorldCorners(corners);
    const float right = object->Parent()->PointToLocal(corners[0]).x - gap;
    float left = right - 1000;
    for (const Ref<RectTransform>& button : buttons) {
        if (!button || !button->object->IsActive()) continue;
        button->WorldCorners(corners);
        left = std::max(left, object->Parent()->PointToLocal(corners[2]).x + gap);
    }
    RectTransform* own = RectTransform::Of(object);
    const float width = std::max(levelText->ContentSize(own->Size().x).x, row->ContentSize().x);
    const float scale = std::clamp((right - left) / std::max(1.0f, width), 0.5f, 1.0f), half = width * scale / 2;
    if (const float x = std::min(std::max(0.0f, left + half), right - half); x != own->AnchoredPosition().x)
        own->SetAnchoredPosition({x, own->AnchoredPosition().y});
    if (scale != object->LocalScale().x) object->SetLocalScale(scale);
}

void LevelPanelPolishBinder::ApplyLevelPanelState() {
    ShowLevel();
    const LevelData* level = LevelManager::instance ? LevelManager::instance->selectedLevel : nullptr;
    if (!level || !levelTextBG) return;
    const int difficulty = LevelManager::DifficultyOf(*level, LevelManager::calculatedLevel());
    if (difficulty < 0 || difficulty >= int(difficultySprites.size()))
        return LogError("This difficulty don't have any sprites yet! Index: {0}", difficulty);
    const DifficultyLook& look = difficultySprites[size_t(difficulty)];
    const bool isTold = !look.style.empty();
    levelTextBG->object->SetActive(isTold);
    if (RectTransform* text = levelText ? RectTransform::Of(levelText->object) : nullptr) {
        text->top = isTold ? 0 : 25;    // alone it stands half-way down, beside the buttons
        text->Place();
    }
    if (multiplierText) {
        const int multiplier =
            InitializeManager::instance ? InitializeManager::instance->levelRewards.MultiplierOf(difficulty) : 1;
        multiplierText->object->SetActive(multiplier > 1);
        multiplierText->SetText("<sprite=coin 38><space=4>x" + std::to_string(multiplier));
    }
    if (!isTold) return;
    levelTextBG->SetStyle(look.style);
    if (auto* word = levelTextBG->Get<LocalizedText>()) word->SetKey("UIs", look.word);
}
