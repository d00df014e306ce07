/*
 * Wires the test buttons to level changes, wins and losses, and lets the first canvas of a run
 * outlive its scene. Fields are filled and clicks connected once, at the start. A typed level and
 * a step up or down both end in GoToLevel, which writes the stored level, then the running one,
 * refreshes the menu's boxes and reloads the level scene if that is the active one. Win and lose
 * go through LevelFor, which finds them a LevelManager only in that scene.
 */
#include "qa/tools/TestCanvas.h"
#include "app/menu/MainMenu.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Button.h"
#include "engine/ui/Label.h"
#include "engine/ui/RectTransform.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/lives/LifePanel.h"
#include "game/level/FailType.h"
#include "game/level/LevelManager.h"
#include "qa/pages/GamePage.h"
#include "qa/tools/InputField.h"
#include "sdk/Dravik.h"
#include <algorithm>

TYPE_TABLE(TestCanvas, Component, OPTIONAL_FIELD(levelSelectPanel), FIELD(levelInputField), FIELD(levelSelectButton),
    FIELD(levelSelectRefillButton), FIELD(levelSelectCloseButton), OPTIONAL_FIELD(fpsText), OPTIONAL_FIELD(winButton),
    OPTIONAL_FIELD(loseButton), OPTIONAL_FIELD(nextLevelButton), OPTIONAL_FIELD(previousLevelButton),
    METHOD(OpenLevelSelectPanel), METHOD(ToggleLevelSelectPanel));

PerRun<Ref<TestCanvas>> TestCanvas::Instance;

static bool IsInLevel() { return Scenes::ActiveName() == "SampleScene"; }

// Null means that the click can't be served. The reason is logged here already, so callers just
// return.
static LevelManager* LevelFor(const char* button) {
    if (!IsInLevel()) LogInfo("{0} butonu sadece SampleScene'de çalışır!", button);
    else if (!LevelManager::instance) LogWarning("LevelManager bulunamadı!");
    else return LevelManager::instance;
    return nullptr;
}

void TestCanvas::OnWake() {
    // A later copy, as when its scene is loaded again, removes itself and leaves Instance on the
    // first one.
    if (Instance) return object->Destroy();
    Instance = this;
    object->KeepAcrossScenes();
}

void TestCanvas::ConstructLevelSelectPanel() {
    if (Object* panel = object->Find("LevelSelectPanel"); panel && !levelSelectPanel)
        levelSelectPanel = panel->Get<RectTransform>();
    if (levelSelectPanel) {
        // Hides the panel however the scene file left it, so that the open flag starts in step
        // with what is shown.
        CloseLevelSelectPanel();
        Connect(levelSelectButton, nullptr, &TestCanvas::OnLevelSelectButtonClicked);
        Connect(levelSelectRefillButton, nullptr, &TestCanvas::OnLevelSelectRefillButtonClicked);
        Connect(levelSelectCloseButton, nullptr, &TestCanvas::CloseLevelSelectPanel);
    }
    Connect(winButton, "WinButton", &TestCanvas::OnWinButtonClicked);
    Connect(loseButton, "LoseButton", &TestCanvas::OnLoseButtonClicked);
    Connect(nextLevelButton, "NextLevelButton", &TestCanvas::OnNextLevelButtonClicked);
    Connect(previousLevelButton, "PreviousLevelButton", &TestCanvas::OnPreviousLevelButtonClicked);
    UpdateLevelBoxes();
}

// Takes the field by reference, so a button found by name is kept in it. A field that is set wins
// over the name, and a null name means no search. With neither, the button is skipped silently.
void TestCanvas::Connect(Ref<Button>& button, const char* childName, void (TestCanvas::*onClick)()) {
    if (Object* child = !button && childName ? object->Find(childName) : nullptr) button = child->Get<Button>();
    if (button) button->onClick.Add(this, onClick);
}

void TestCanvas::UpdateLevelBoxes() {
    if (MainMenu::instance) MainMenu::instance->UpdateLevelBoxes();
    else LogWarning("TestCanvas: MainMenu bulunamadı, level box güncellenmedi!");
}

// ---- the panel

void TestCanvas::OpenLevelSelectPanel() { DravikBehaviour::OpenDebugger(); }

void TestCanvas::ToggleLevelSelectPanel() {
    if (!levelSelectPanel) return;
    // Asks the object rather than the flag, so one call is enough even if something else hid or
    // showed the panel.
    isLevelSelectPanelOpen = !levelSelectPanel->object->IsActiveSelf();
    levelSelectPanel->object->SetActive(isLevelSelectPanelOpen);
}

void TestCanvas::CloseLevelSelectPanel() {
    if (levelSelectPanel) levelSelectPanel->object->SetActive(false);
    isLevelSelectPanelOpen = false;
}

void TestCanvas::OnLevelSelectButtonClicked() {
    if (!levelInputField || levelInputField->text.empty()) return;
    int level = 0;
    if (!TryParseInt(levelInputField->text, level)) return LogWarning("Geçersiz level sayısı!");
    if (level < 1) return LogWarning("Level 1'den küçük olamaz!");
    if (!GameManager::instance || !DataManager::instance) return;
    // The second number stops one past the main levels. With 100 of them, a typed 250 gives level
    // 250 and non-loop level 101, while 40 gives 40 for both.
    GoToLevel(level, std::min(level, MainLevelCount() + 1), "Level {0}'e değiştirildi!");
    CloseLevelSelectPanel();
}

void TestCanvas::OnLevelSelectRefillButtonClicked() {
    if (!MainMenu::instance) return LogWarning("TestCanvas: MainMenu bulunamadı, can doldurulamadı!");
    if (!MainMenu::instance->lifePanel) return;
    MainMenu::instance->lifePanel->RefillLives();
    LogInfo("Canlar dolduruldu!");
}

// ---- the level

void TestCanvas::OnWinButtonClicked() {
    LevelManager* level = LevelFor("Win");
    if (!level) return;
    level->Success();
    LogInfo("Win fonksiyonu çağrıldı!");
}

void TestCanvas::OnLoseButtonClicked() {
    LevelManager* level = LevelFor("Lose");
    if (!level) return;
    level->FailWithoutSecondCheck(FailType::NoSpace);
    LogInfo("Lose fonksiyonu çağrıldı!");
}

void TestCanvas::OnNextLevelButtonClicked() { StepLevel(1, "Level {0}'e artırıldı!"); }
void TestCanvas::OnPreviousLevelButtonClicked() { StepLevel(-1, "Level {0}'e azaltıldı!"); }

void TestCanvas::StepLevel(int step, const char* logLine) {
    if (!GameManager::instance || !DataManager::instance) return LogWarning("GameManager veya DataManager bulunamadı!");
    // Steps from the running level, not the stored one, so going down twice from 12 gives 11, then
    // 10. At level 1 a step down gives 0, which is raised to 1 again.
    const int level = std::max(GameManager::instance->level + step, 1);
    GoToLevel(level, level, logLine);
}

// Both managers must exist; the two callers check that first.
void TestCanvas::GoToLevel(int level, int nonLoopLevel, const char* logLine) {
    DataManager::instance->SetLevel(level);
    DataManager::instance->SetNonLoopLevel(nonLoopLevel);
    GameManager::instance->level = level;       // last: each save tells it the stored level
    LogInfo(logLine, level);
    UpdateLevelBoxes();
    if (IsInLevel()) Scenes::Load("SampleScene");
}
