#include "game/flow/hud/GamePanel.h"
#include "app/services/ads/AdsManager.h"
#include "app/services/ads/InterstitialFailsafeRunner.h"
#include "app/startup/InitializeManager.h"
#include "engine/async/Routine.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Haptics.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Scenes.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/Popup.h"
#include "engine/ui/UiMoves.h"
#include "game/board/buckets/Area.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/boosters/FillABucketManager.h"
#include "game/conveyor/input/GameplayTouchInputHandler.h"
#include "game/end_of_level/EndPanel.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/coins/CoinPanelPolishBinder.h"
#include "game/flow/hud/BoosterPanel.h"
#include "game/level/LevelManager.h"
#include "liveops/race_journey/race/GlimraRaceManager.h"
#include "liveops/tournament/GlimraRushManager.h"

RECORD_TABLE(PanelTexts, FIELD(title), FIELD(description));
TYPE_TABLE(GamePanel, Panel, FIELD(moneyText), FIELD(exitPopup), OPTIONAL_FIELD(exitPopupPolish),
    FIELD(moveBlockedBucketPanel), FIELD(moveBlockedBucketPanelNew), FIELD(fillABucketPanel),
    FIELD(fillABucketPanelNew), FIELD(moveBlockedBucketTexts), FIELD(fillABucketTexts), METHOD(ExitPanelConfirmButton),
    METHOD(CloseExitPanel), METHOD(OnClickRestartButton));

bool GamePanel::IsRemotePolishGroupB() { return CoinPanelPolishBinder::IsRemotePolishGroupB(); }

void GamePanel::OnStart() {
    for (Object* panel : {moveBlockedBucketPanel.Get(), moveBlockedBucketPanelNew.Get(), fillABucketPanel.Get(),
             fillABucketPanelNew.Get()})
        if (panel) panel->SetActive(false);
    BusSystem::OnCoinAdded->Add(this, &GamePanel::UpdateCoin);
    UpdateMoneyText();
    if (const Canvas* canvas = Canvas::Of(object)) GameplayTouchInputHandler::EnsureOnCanvas(canvas->object);
}

// ---- the level

int GamePanel::GetDisplayedLevel() {
    const GameManager* game = GameManager::instance.Get();
    if (!game) return LevelManager::calculatedLevel();
    return game->IsQaReplayActive() ? game->QaReplayLevel() : game->level;
}

// ---- coins

static EndPanel* End() { return UIManager::instance ? UIManager::instance->endPanel : nullptr; }

// Coins of a win are counted when they fly; after giving up, the counter stays as it is once, unless lives are on sale.
bool GamePanel::MayShowCoins() {
    const EndPanel* end = End();
    return !end || (!end->IsSuccessResultScreenActive() && (!end->giveUp || end->IsRefillLivesUIOpen()));
}

void GamePanel::SyncCoinHudWithGameState(bool ignoreEndPanel) {
    if (ignoreEndPanel || MayShowCoins()) UpdateMoneyText();
    if (!ignoreEndPanel && End()) End()->giveUp = false;  // only one count is passed over
}

void GamePanel::UpdateMoneyText() {
    if (!moneyText || !GameManager::instance) return;
    if (tween) tween->Kill();
    inGameCurrency = GameManager::instance->money;
    moneyText->SetText(ThousandsApart(inGameCurrency));
}

void GamePanel::SetMoney(int target, float duration) {
    if (!moneyText) return;
    if (tween) tween->Kill();
    tween = &UiMoves::Count(moneyText, std::exchange(inGameCurrency, target), target, duration);
}

// ---- a booster asks for its target

// It leaves by itself once it is closed.
static void ShowTargetPanel(Object* panel) {
    if (!panel) return;
    panel->SetActive(true);
    if (auto* fade = panel->Get<CanvasGroup>()) fade->alpha = 1;
}

// A loss that was due has waited for the choice.
static void FinishChoice() {
    if (UIManager::BoosterBar()) UIManager::BoosterBar()->DisableOutlines();
    Haptics::Play(Haptic::Medium);
    BoosterManager::CheckFailSoon();
}

void GamePanel::OpenMoveBlockedBucketPanel() {
    if (isMoveBlockedBucketPanelOpen || (!moveBlockedBucketPanel && !moveBlockedBucketPanelNew)) return;
    isMoveBlockedBucketPanelOpen = true;
    Area::CheckAllShakes();
    ShowTargetPanel(BoosterManager::Catalogue().useNewMove ? moveBlockedBucketPanelNew : moveBlockedBucketPanel);
    if (UIManager::BoosterBar()) UIManager::BoosterBar()->OutlineMoveBox();
    OnMoveBlockedBucketPanelToggled.Raise(true);
    Haptics::Play(Haptic::Medium);
}
void GamePanel::CloseMoveBlockedBucketPanel() {
    if (!isMoveBlockedBucketPanelOpen) return;
    isMoveBlockedBucketPanelOpen = false;
    Area::CheckAllShakes();
    OnMoveBlockedBucketPanelToggled.Raise(false);
    FinishChoice();
}
void GamePanel::OpenFillABucketPanel() {
    if (isFillABucketPanelOpen || (!fillABucketPanel && !fillABucketPanelNew)) return;
    isFillABucketPanelOpen = true;
    ShowTargetPanel(BoosterManager::Catalogue().useNewFill ? fillABucketPanelNew : fillABucketPanel);
    if (UIManager::BoosterBar()) UIManager::BoosterBar()->OutlineFillABucket();
    OnFillABucketPanelToggled.Raise(true);
    Haptics::Play(Haptic::Medium);
}
void GamePanel::CloseFillABucketPanel() {
    if (!isFillABucketPanelOpen) return;
    isFillABucketPanelOpen = false;
    OnFillABucketPanelToggled.Raise(false);
    if (FillABucketManager::instance) FillABucketManager::instance->DeactivateFillBoosterParticles();
    FinishChoice();
}
void GamePanel::CloseTargetPanels() {
    CloseMoveBlockedBucketPanel();
    CloseFillABucketPanel();
}

// ---- the way out

Object* GamePanel::FindPolishExitPopup() const {
    if (exitPopupPolish) return exitPopupPolish;
    if (!_cachedPolishExitPopup)
        for (const Popup* popup : FindAll<Popup>(true))
            if (popup->object->name == PolishExitPopupSceneName) return _cachedPolishExitPopup = popup->object;
    return _cachedPolishExitPopup;
}

Object* GamePanel::GetActiveExitPopup() const {
    Object* second = IsRemotePolishGroupB() ? FindPolishExitPopup() : nullptr;
    return second ? second : exitPopup.Get();
}

static void Show(Object* popup, bool isShown) {
    if (!popup) return;
    Popup* card = popup->Get<Popup>();
    if (!card) popup->SetActive(isShown);
    else if (isShown) card->Open();
    else card->Close();
}

Object* GamePanel::OpenExitPopupForSettings() {
    Object* popup = GetActiveExitPopup();
    Show(popup, true);
    return popup;
}
void GamePanel::CloseExitPanel() {
    Show(exitPopup, false);
    Show(FindPolishExitPopup(), false);
}

// At the press, for a game that is closed during the ad has paid, too.
static void PayForLeaving() {
    const SavesTogether saves;
    if (UIManager* ui = UIManager::instance) {
        ui->TellEventsOfLoss();
        ui->TellAnalyticsOfLoss();
        ui->PayLifeForAttempt();
    }
    if (GlimraRush::GlimraRushManager* rush = GlimraRush::GlimraRushManager::instance) rush->OnLevelFailed();
}

void GamePanel::ExitPanelConfirmButton() {
    if (isLeaving || (GameManager::instance && GameManager::instance->ExitQaReplay())) return;
    isLeaving = true;
    if (LevelManager::instance) LevelManager::instance->Abandon();
    PayForLeaving();
    const InitializeManager* hub = InitializeManager::instance.Get();
    AdsManager* ads = AdsManager::Instance;
    if (!hub || !hub->remoteValues.exitFS || !ads || InterstitialFailsafeRunner::IsBypassedByTimeout())
        return OnExitInterstitialDone(false);
    InterstitialFailsafeRunner::ShowRoutine(
        this, AdsManager::FS_TYPE_EXIT, [this](bool wasShown) { OnExitInterstitialDone(wasShown); });
}

void GamePanel::OnExitInterstitialDone(bool) {
    CloseExitPanel();
    LoadMainMenuWithDelay();
}

void GamePanel::LoadMainMenuWithDelay() {
    if (GlimraRace::GlimraRaceManager* race = GlimraRace::GlimraRaceManager::instance) race->ReturnToMainMenu();
    GameManager::LeaveForMenu();
}

void GamePanel::OnClickRestartButton() {
    const bool isReplay = GameManager::IsQaReplay();
    if (!isReplay && (isLeaving || (LevelManager::instance && LevelManager::instance->IsGameEnded())))
        return;  // its end takes its course
    if (GameManager::instance) GameManager::instance->RestartScene(true);
}
