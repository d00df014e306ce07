// The loss stands: its report and its life, lives for one who has none, another try, the way to the menu.
#include "game/end_of_level/EGPController.h"
#include "app/services/ads/AdsManager.h"
#include "app/services/ads/InterstitialFailsafeRunner.h"
#include "app/services/purchases/IAPManager.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Scenes.h"
#include "game/end_of_level/EGPDebug.h"
#include "game/end_of_level/EndPanel.h"
#include "game/end_of_level/EventsAtStake.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/lives/LifePanelInGame.h"
#include "game/flow/lives/LifeSystem.h"
#include "game/level/LevelBase.h"

// Endless lives count as playable even when the counter is empty. Without a LifeSystem the answer
// is no, which leads to the zero-health popup and not to a retry.
bool EGPController::HasPlayableLife() {
    const LifeSystem* lives = LifeSystem::Instance;
    return lives && (lives->IsEndlessLives() || lives->HasLives());
}

void EGPController::OpenLevelFailedOutcomePopup() {
    const SavesTogether saves;  // a kill leaves the events' loss and the life that it costs, or neither
    if (ResolveEndPanel()) endPanel->EndOffers();  // a video that reports late brings the level back no more
    if (UIManager::instance) UIManager::instance->TellEventsOfLoss();
    // Paid before the lives are looked at, for the choice of popup depends on what is left.
    // Whoever loses with 1 life is down to 0 here and gets the zero-health popup; with 2, one
    // remains and the plain failed popup opens.
    DeductFailLifeOnceIfNeeded();
    OpenPopup(HasPlayableLife() ? EGPPopupId::LevelFailedPopup : EGPPopupId::LevelFailedZeroHealthPopup);
}

// Reached from the outcome popup and again from GoToMainMenu. Nothing here remembers the earlier
// call, so charging only once per attempt rests with UIManager.
void EGPController::DeductFailLifeOnceIfNeeded() {
    if (UIManager::instance) UIManager::instance->PayLifeForAttempt();
}

// Both the retry and the way to the menu come through here; as with the life, the record of what
// was already told is not kept in this class.
void EGPController::NotifyNoMoreReviveAndSendGameFinishIfNeeded() {
    if (UIManager::instance) UIManager::instance->TellAnalyticsOfLoss();
}

// ---- no life left

int EGPController::RefillCoinCost() { return LifePanelInGame::RefillPrice(); }

void EGPController::TryRewardedForLifeAndOpenFailed() {
    if (!AdsManager::Instance || !LifeSystem::Instance) return;
    AdsManager::Instance->ShowRewardedVideo(
        [chain = Ref(this)](bool wasSeen) {
            // The life is given before the controller is tested: a player who watched to the end
            // gets it even if the popups have gone meanwhile.
            if (wasSeen && LifeSystem::Instance) LifeSystem::Instance->AddLives(1);
            if (!chain) return;
            const EGPPopupView* asking = chain->GetPopupView(EGPPopupId::LevelFailedZeroHealthPopup);
            // Moves on only while the zero-health popup is still showing. A video that reports
            // late must not replace a popup the player has opened since.
            if (wasSeen && HasPlayableLife() && asking && asking->object->IsActive())
                chain->OpenPopup(EGPPopupId::LevelFailedPopup);
        },
        "WatchLifeRewardAds");
}

void EGPController::TryRefillFromZeroHealthAndOpenFailed() {
    if (!LifeSystem::Instance || !GameManager::instance) return;
    // The order matters: with full lives the purchase is not even tried, so no coins go. If the
    // refill cannot be bought, the coin popup opens and later leads back to the zero-health popup.
    if (LifeSystem::Instance->IsMaxLives() || LifePanelInGame::TryBuyRefill()) OpenPopup(EGPPopupId::LevelFailedPopup);
    else OpenCoinBuyPopup(EGPPopupId::LevelFailedZeroHealthPopup);
}

void EGPController::OnHappyHourPurchaseFromZeroHealth() {
    EGPDebugTrace::Log("HH", "OnHappyHourPurchaseFromZeroHealth");
    if (!IAPManager::Instance) return LogWarning("[EGPController] Happy Hour: IAPManager yok.");
    if (!AwaitedPurchase::CanStart()) return;
    LifePanelInGame* panel = ResolveLifePanelInGame();
    if (!panel && happyHourProductIdEgp.empty())
        return LogWarning(
            "[EGPController] Happy Hour: LifePanelInGame yok, Inspector’da EGP’ye Life Panel ekle veya happyHourProductIdEgp doldur.");
    // Taken after the last early return, so each lock is matched by a result that ends it.
    BeginEgpPurchaseInputLock();
    const auto onResult = [chain = Ref(this)](bool isSuccess) {
        if (chain) chain->OnHappyHourEgpResult(isSuccess);
    };
    // The life panel makes the purchase itself when there is one; the controller's own product ID
    // is needed only without it.
    if (panel) panel->BuyHappyHour(onResult);
    else happyHourPurchase.Start(this, happyHourProductIdEgp, onResult);
}

void EGPController::OnHappyHourEgpResult(bool isSuccess) {
    EGPDebugTrace::Log("HH", Format("OnHappyHourEgpResult isSuccess={0}", isSuccess));
    if (!isSuccess) return EndEgpPurchaseInputLock();
    OpenPopup(EGPPopupId::LevelFailedPopup);
    // The failed popup opens while the lock still holds and takes taps from the next frame on.
    EndEgpPurchaseInputLockNextFrame();
}

// ---- another try

void EGPController::TryRestartFromLevelFailed() {
    // Keeps a second tap from starting another restart, and a restart from competing with a way to
    // the menu that has already begun.
    if (_loseRestartInProgress || isLeaving || !LifeSystem::Instance || !GameManager::instance) return;
    // Turned away before the flag is set, so that a player who gets a life from the zero-health
    // popup can still retry.
    if (!HasPlayableLife()) return OpenPopup(EGPPopupId::LevelFailedZeroHealthPopup);
    _loseRestartInProgress = true;
    // The loss and the retry are reported before the ad is tried, so neither depends on how the ad
    // ends.
    NotifyNoMoreReviveAndSendGameFinishIfNeeded();
    EventsAtStake::TellLevelRetried();
    if (!LoseInterstitialPolicy::ShouldAttemptFromCurrentGameState()) return CompleteLevelFailedRestart();
    // The routine is kept in a member so that OnDisable can abandon it. The restart follows
    // whatever the ad reports, since the callback ignores its argument.
    retryAfterAd = InterstitialFailsafeRunner::ShowRoutine(
        this, AdsManager::FS_TYPE_LOSE, [this](bool) { CompleteLevelFailedRestart(); });
}

void EGPController::CompleteLevelFailedRestart() {
    // Only the first call gets through, so the scene is not restarted twice. The mark is taken
    // back just where no GameManager is there to restart, which leaves another try possible.
    if (std::exchange(_levelFailedRestartCommitted, true)) return;
    retryAfterAd = {};
    if (GameManager::instance) GameManager::instance->RestartScene(false);
    else ResetLevelFailedRestartState();
}

// ---- to the menu

bool EGPController::ShouldShowGlimraJourneyFailPopup() { return EventsAtStake::IsJourneyStageRunning(); }

void EGPController::TryOpenGlimraJourneyFailPopupOrMainMenu() {
    // A restart that has begun wins over the close button, also while its ad is still running.
    if (_loseRestartInProgress) return;
    if (ShouldShowGlimraJourneyFailPopup()) {
        // The journey popup's own close handler calls GoToMainMenu directly, so the player is not
        // led back here.
        if (GetPopupView(EGPPopupId::LevelFailedGlimraJourney)) return OpenPopup(EGPPopupId::LevelFailedGlimraJourney);
        LogWarning("[EGPController] LevelFailedGlimraJourney popup bound değil; ana menüye dönülüyor.");
    }
    GoToMainMenu(true);
}

void EGPController::GoToMainMenu(bool shouldSendGameFinish) {
    // The first call decides: once the player is leaving, a later call does nothing, even with
    // another argument.
    if (std::exchange(isLeaving, true)) return;
    EventsAtStake::TellLevelLeft();
    if (shouldSendGameFinish) {
        // Covers a loss that reaches the menu without the outcome popup. After that popup the life
        // has been paid already, and UIManager has to know it.
        DeductFailLifeOnceIfNeeded();
        if (ResolveEndPanel()) endPanel->ApplyEgpGiveUpAnalyticsAndLeaveCleanup(false);
        else if (LevelBase::instance) LevelBase::instance->StopAllPoints();
        NotifyNoMoreReviveAndSendGameFinishIfNeeded();
    }
    GameManager::LeaveForMenu();
}
