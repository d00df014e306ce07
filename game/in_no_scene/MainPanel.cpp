/*
 * Writes the level on enabling, at the start and whenever progression changes, but the coins only
 * at the start.
 */
#include "game/in_no_scene/MainPanel.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Label.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"

// In no scene: levels start at once, and the menu has labels of its own.
TYPE_TABLE(MainPanel, Panel, FIELD(levelText), FIELD(moneyText));

void MainPanel::OnEnable() {
    DataManager::OnProgressionChanged->Add(this, &MainPanel::OnProgressionChanged);
    ShowLevel();
}

void MainPanel::OnStart() {
    // OnEnable may have found no GameManager and written nothing; this makes up for it.
    ShowLevel();
    if (moneyText && GameManager::instance) moneyText->SetText(ThousandsApart(GameManager::instance->money));
}

void MainPanel::OnDisable() {
    DataManager::OnProgressionChanged->Remove(this, &MainPanel::OnProgressionChanged);
    // The override hides the base's version, so it is called here.
    Panel::OnDisable();
}

void MainPanel::ShowLevel() {
    if (levelText && GameManager::instance) levelText->SetText("LEVEL " + std::to_string(GameManager::instance->level));
}
