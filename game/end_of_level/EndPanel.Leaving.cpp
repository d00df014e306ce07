// Giving up on the end panel's own fail screen, and the two ways on from there: again, or home.
#include "game/end_of_level/EndPanel.h"
#include "app/services/ads/AdsManager.h"
#include "app/services/ads/InterstitialFailsafeRunner.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "engine/render/Camera.h"
#include "engine/scene/Need.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Button.h"
#include "engine/ui/Label.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/BucketAreas.h"
#include "game/end_of_level/EventsAtStake.h"
#include "game/end_of_level/PictureStage.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "game/level/LevelBase.h"

static int LoseCoins() {
    return InitializeManager::instance ? InitializeManager::instance->baseEconomy.levelLoseCoin : 0;
}

void EndPanel::ApplyEgpGiveUpAnalyticsAndLeaveCleanup(bool sendGameFinish) {
    giveUp = true;
    PuzzleAnalytics* analytics = PuzzleAnalytics::Instance;
    if (const int coins = LoseCoins(); coins > 0 && analytics && GameManager::instance) {
        const SavesTogether saves;
        analytics->AddCoinBalance(coins);
        GameManager::instance->AddMoney(coins, true);
        analytics->OnItemTransaction(ItemIAP::Coins, coins, 1, Placement::level_lose_giveup, ItemIAP::Coins);
    }
    if (sendGameFinish && UIManager::instance) UIManager::instance->TellAnalyticsOfLoss();
    if (LevelBase::instance) LevelBase::instance->StopAllPoints();
}

// The life goes with the press: a game that is closed during the slide has paid, too.
void EndPanel::OnPressGiveUp() {
    if (offerPurchase.IsWaiting() || std::exchange(isOneTimeFailButton, true)) return;
    const SavesTogether saves;
    ApplyEgpGiveUpAnalyticsAndLeaveCleanup(true);
    if (UIManager* ui = UIManager::instance) {
        ui->TellEventsOfLoss();
        ui->PayLifeForAttempt();
    }
    SlideOut([this] { OpenTryAgain(); });
}

void EndPanel::OpenTryAgain() {
    PictureSlots();
    coinLoseText->object->Parent()->SetActive(LoseCoins() > 0);
    coinLoseText->SetText("+" + std::to_string(LoseCoins()));
    SlideIn(tryAgain);
    SetParentSpawnPoint(tryAgain.continueButton->object);
}

// Nothing moves in them any more, so the camera looks at the slots themselves, and sees nothing else.
void EndPanel::PictureSlots() {
    BucketAreas* row = BucketAreas::instance;
    if (!row || row->waitingAreas.empty()) return;
    row->DisableShadowOnArea();
    Vector3 middle(0);
    for (Object* slot : row->waitingAreas) {
        middle += slot->Position() / float(row->waitingAreas.size());
        PictureStage::PutOnLayer(slot, slotCamera->object->layer);
        const Bucket* bucket = Need<Area>(slot).currentBucket;
        if (!bucket) continue;
        if (bucket->smokeTrail) bucket->smokeTrail->SetActive(false);
        PictureStage::PutOnLayer(bucket->object, slotCamera->object->layer);
    }
    slotCamera->orthographicSize = 0.2f * float(row->waitingAreas.size()) + 0.15f;
    slotCamera->object->SetPosition(middle + Vector3(0, 0.35f, 0) - 6.0f * slotCamera->object->Forward());
}

// ---- again

void EndPanel::OnPressRestartNew() {
    LogInfo("OnPressRestart");
    if (!isRestartButtonPressed && LifeSystem::Instance && !LifeSystem::Instance->HasLives())
        return lifePanel->SetActive(true);
    if (!LockContinue()) return;
    if (!IsSuccessResultScreenActive()) return Retry(false);
    SpawnMultipleCoinsAndAnimate(4, [] {
        if (GameManager::instance) GameManager::instance->RestartScene(false);
    });
}

void EndPanel::Retry(bool toMain) {
    EventsAtStake::TellLevelLeft();
    if (!toMain && LoseInterstitialPolicy::ShouldAttemptFromCurrentGameState())
        return TryShowInterstitial([this](bool wasShown) { OnInterstitialDone(wasShown); }, AdsManager::FS_TYPE_LOSE);
    SpawnCoinAndAnimate([toMain] {
        if (GameManager::instance) GameManager::instance->RestartScene(toMain);
    });
}

// ---- home

void EndPanel::ReturnMenuOnHomeButton_TryAgainUI() {
    if (std::exchange(isRestartButtonPressed, true)) return;
    EventsAtStake::TellLevelLeft();
    if (!InitializeManager::instance || !InitializeManager::instance->remoteValues.exitFS) return GoHome();
    TryShowInterstitial(
        [this](bool wasShown) { OfferNoAdsThen(wasShown, [this] { GoHome(); }); }, AdsManager::FS_TYPE_EXIT);
}

void EndPanel::GoHome() { SpawnCoinAndAnimate(&GameManager::LeaveForMenu); }
