/*
 * Turns key presses into cheats for levels, lives, boosters, time and stored data. OnFrame first
 * checks that the keys are on and the debug window is shut, then sends the digits to one receiver
 * and runs the other handlers in a fixed order. The handlers keep no state of their own: they act
 * on the managers of the running scene and test that those exist, since the component outlives
 * scenes in which they may be absent.
 */
#include "qa/tools/KeyboardInputManager.h"
#include "app/menu/MainMenu.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/input/Input.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Time.h"
#include "engine/ui/DebugWindow.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/ScriptableManager.h"
#include "game/flow/hud/BoosterPanel.h"
#include "game/flow/lives/LifePanel.h"
#include "game/level/FailType.h"
#include "game/level/LevelManager.h"
#include "qa/tools/TestCanvas.h"
#include <algorithm>

TYPE_TABLE(KeyboardInputManager, Component);

PerRun<Ref<KeyboardInputManager>> KeyboardInputManager::instance;

namespace {
using enum BoosterTypes;

bool Pressed(KeyCode key) { return Input::KeyWentDown(key); }
void ReloadScene() { Scenes::Load(std::string(Scenes::ActiveName())); }

// For this run only: the stored level never falls.
bool LevelDown() {
    GameManager* game = GameManager::instance;
    if (!game || !DataManager::instance) return false;
    // Stops at 1. At level 1 the call still returns true, so the Left key reloads the scene even
    // then.
    const int level = std::max(game->level - 1, 1);
    DataManager::instance->SaveLevelProgression(level);
    DataManager::instance->SetNonLoopLevel(level);
    game->level = level;
    return true;
}

// Shared by the keys F and H. Does nothing outside a level or once the level has ended, so a
// result can't be overturned by a late key.
void FailLevel() {
    if (LevelManager::instance && !LevelManager::instance->IsGameEnded())
        LevelManager::instance->OnFail(FailType::NoSpace);
}

// The place counts from 0 in the remote configuration, so that configuration decides which booster
// a key adds. Without a panel, a configuration or a booster at that place, nothing is added or
// logged.
void AddBoosterOfBar(int place, const char* logLine) {
    BoosterPanel* panel = FindFirst<BoosterPanel>();
    const InitializeManager* hub = InitializeManager::instance;
    BoosterTypes type{};
    if (!panel || !hub || !hub->remoteBoosterConfig || !hub->remoteBoosterConfig->TryGetBoosterAt(place, type)) return;
    panel->AddBooster(type, 10);
    LogInfo(logLine);
}

void ClickBooster(BoosterTypes type, const char* logLine) {
    BoosterPanel* panel = FindFirst<BoosterPanel>();
    if (!panel) return;
    panel->OnBoosterClicked(type);
    LogInfo(logLine);
}

// A refusal by UseBooster is only logged, with one message for all its causes.
void UseExtraSlot(BoosterManager& boosters) {
    if (!boosters.UseBooster(ExtraSlot))
        return LogInfo("Extra Slot booster kullanılamadı (kilitli, yok veya animasyon devam ediyor)");
    LogInfo("Numpad 1 ile Extra Slot booster kullanıldı!");
}

// Digit1 and Digit2 mean something else here than in HandleNumberRow; OnFrame calls only one of
// the two in a frame.
void HandleMainMenu(MainMenu& menu) {
    if (Pressed(KeyCode::Digit9)) menu.AddMoney(200);
    if (Pressed(KeyCode::Digit1) && menu.lifePanel) menu.lifePanel->UseLife();
    if (Pressed(KeyCode::Digit2) && menu.lifePanel) menu.lifePanel->RefillLives();
}

void HandleInventory(BoosterManager& boosters) {
    // Meant to empty the stock whatever it holds: the tests expect a count of 7 to end at 0, not
    // at -992.
    if (Pressed(KeyCode::Y))
        for (BoosterTypes type : {ExtraSlot, FillABucket, Mania, MoveBlockedBucket, Shuffle, Stash})
            boosters.AddBooster(type, -999);
    if (Pressed(KeyCode::I) && GameManager::instance) {
        LogInfo("Mevcut seviye: {0}", GameManager::instance->level);
        LogInfo("Extra Slot açılma seviyesi: {0}", boosters.GetBoosterUnlockLevel(ExtraSlot));
        LogInfo("Move Blocked Bucket açılma seviyesi: {0}", boosters.GetBoosterUnlockLevel(MoveBlockedBucket));
        LogInfo("Fill a Bucket açılma seviyesi: {0}", boosters.GetBoosterUnlockLevel(FillABucket));
    }
    if (Pressed(KeyCode::B)) {
        boosters.ResetStartingBoosters();
        LogInfo("Başlangıç booster'ları sıfırlandı!");
    }
    if (Pressed(KeyCode::N)) {
        boosters.GiveStartingBoosters();
        LogInfo("Başlangıç booster'ları manuel olarak verildi!");
    }
}

// Runs in the menu as well as in a level. The keys that need a BoosterPanel look for it when
// pressed and do nothing without one, while the level keys need only the GameManager.
void HandleBoosterPanel() {
    if (Pressed(KeyCode::U)) AddBoosterOfBar(0, "U tuşu ile Extra Slot eklendi!");
    if (Pressed(KeyCode::O)) AddBoosterOfBar(1, "O tuşu ile Move Blocked Bucket eklendi!");
    if (Pressed(KeyCode::P)) AddBoosterOfBar(2, "P tuşu ile Fill a Bucket eklendi!");
    if (BoosterPanel* panel = Pressed(KeyCode::M) ? FindFirst<BoosterPanel>() : nullptr)
        for (BoosterTypes type : {Shuffle, Stash, Mania}) panel->AddBooster(type, 10);
    if (BoosterManager::instance) HandleInventory(*BoosterManager::instance.Get());
    if (Pressed(KeyCode::L) && GameManager::instance) {
        GameManager::instance->LevelUp();
        LogInfo("Seviye yükseltildi! Yeni seviye: {0}", GameManager::instance->level);
    }
    // LevelDown returns true only when GameManager exists, so the log line may use it without
    // another test.
    if (Pressed(KeyCode::K) && LevelDown()) LogInfo("Seviye düşürüldü! Yeni seviye: {0}", GameManager::instance->level);
    if (Pressed(KeyCode::R)) ReloadScene();
}

void HandleNumberRow() {
    if (Pressed(KeyCode::Digit1) && BoosterManager::instance) UseExtraSlot(*BoosterManager::instance.Get());
    if (Pressed(KeyCode::Digit2)) ClickBooster(MoveBlockedBucket, "Numpad 2 ile MoveBlockedBucket paneli açıldı!");
    if (Pressed(KeyCode::Digit3)) ClickBooster(FillABucket, "Numpad 3 ile FillABucket paneli açıldı!");
}

// Right and Left change the level as L and K do, but also reload the scene so that the new level
// is the one shown.
void HandleGameManager() {
    if (Pressed(KeyCode::Right) && GameManager::instance) {
        GameManager::instance->LevelUp();
        ReloadScene();
    }
    if (Pressed(KeyCode::Left) && LevelDown()) ReloadScene();
    // Guards only the two time keys below; the level keys above work without the game's data.
    if (!ScriptableManager::instance || !ScriptableManager::instance->gameDatas) return;
    // Doubling and halving undo each other: three presses of Up lead from 1 to 8, and three of
    // Down lead back to 1.
    if (Pressed(KeyCode::Up)) Time::SetScale(Time::Scale() * 2);
    if (Pressed(KeyCode::Down)) Time::SetScale(Time::Scale() * 0.5f);
}

void HandleLevelManager() {
    // F counts only when S did not act, so pressing both in one frame wins the level and doesn't
    // fail it too.
    if (Pressed(KeyCode::S) && LevelManager::instance) LevelManager::instance->Success();
    else if (Pressed(KeyCode::F)) FailLevel();
    // The digits were handed out earlier in this frame, so opening or closing the panel redirects
    // them from the next frame on.
    if (Pressed(KeyCode::Z) && TestCanvas::Instance) TestCanvas::Instance->ToggleLevelSelectPanel();
}

void HandleGamePanel() {
    if (Pressed(KeyCode::H)) FailLevel();
}

void HandleClear() {
    if (!Pressed(KeyCode::C)) return;
    Preferences::DeleteAll();
    // A failure of the backup is caught here, so that the cleared preferences are still saved
    // below.
    try {
        Preferences::Backup().DeleteAll();
        Preferences::Backup().Save();
    } catch (const std::exception& error) {
        LogWarning("[KeyboardInputManager] The backup couldn't be cleared: {0}", error.what());
    }
    Preferences::Save();
    LogInfo("[KeyboardInputManager] Preferences and save files were cleared.");
}
}

void KeyboardInputManager::OnWake() {
    // A later visit to the developer scene makes a second manager. It removes itself before it can
    // replace the first, which keeps its switch as the tester left it.
    if (instance) return Destroy();
    instance = this;
    object->KeepAcrossScenes();
}

void KeyboardInputManager::OnFrame() {
    if (!areKeysPolled || DebugWindow::IsOpen()) return;
    // A digit goes to the test panel's input while that is open, to the menu there, and to the boosters elsewhere.
    if (!TestCanvas::Instance || !TestCanvas::Instance->isLevelSelectPanelOpen) {
        if (MainMenu::instance) HandleMainMenu(*MainMenu::instance.Get());
        else HandleNumberRow();
    }
    HandleBoosterPanel();
    HandleGameManager();
    HandleLevelManager();
    HandleGamePanel();
    HandleClear();
}
