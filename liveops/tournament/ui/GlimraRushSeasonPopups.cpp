#include "liveops/tournament/ui/GlimraRushSeasonPopups.h"
#include "app/menu/MainMenu.h"
#include "app/menu/MainMenuFakeBallAnimation.h"
#include "app/services/cloud_save/NakamaProgressionBridge.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Need.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "game/flow/TimeFormatter.h"
#include "liveops/foundation/ui/StepOverlay.h"
#include "liveops/tournament/server/SorvanRushBridge.h"
#include "liveops/tournament/ui/GlimraRushCanvasController.h"
#include "liveops/tournament/ui/GlimraRushLadder.h"
#include "liveops/tournament/ui/GlimraRushLeaderboardRow.h"
#include "liveops/tournament/ui/GlimraRushTexts.h"

TYPE_TABLE(GlimraRush::GlimraRushStartOnboardingPopup, Component, FIELD(timerText), FIELD(ladder),
    METHOD(OnStartClicked), METHOD(OnCloseClicked));
TYPE_TABLE(GlimraRush::GlimraRushInfoPopup, Component, METHOD(OnIntroFinishClicked));
TYPE_TABLE(GlimraRush::GlimraRushOnboarding, Component, FIELD(litParts), FIELD(ladder), FIELD(ladderArrow));
TYPE_TABLE(GlimraRush::GlimraRushFinishedPopup, Component, FIELD(rank1Row), FIELD(rank2Row), FIELD(rank3Row),
    FIELD(playerRow), FIELD(claimText), METHOD(OnClaimClicked), METHOD(OnCloseClicked));

namespace GlimraRush {

using Gate = GlimraRushMainMenuTutorialGate;

// The controller opens none of these without the manager.
static GlimraRushManager& Rush() { return *GlimraRushManager::instance.Get(); }
static GlimraRushCanvasController* Controller() { return GlimraRushCanvasController::Find(); }

// ---- joining

void GlimraRushStartOnboardingPopup::OnWake() {
    if (GlimraRushManager::instance) Rush().onTimerUpdate.Add(this, &GlimraRushStartOnboardingPopup::OnTimerUpdate);
}

void GlimraRushStartOnboardingPopup::Initialize() {
    ladder->Light(Rush().GetMaxMultiplierIndex());
    if (int seconds = 0; Rush().RemainTimeInSeconds(seconds)) OnTimerUpdate(seconds);
}

void GlimraRushStartOnboardingPopup::OnTimerUpdate(int seconds) {
    timerText->SetText(
        "<sprite=clock 38><space=10>" + FormatterUtility::ToTimer(seconds, Texts::Find("GlimraRace", "Join", "Join")));
}

void GlimraRushStartOnboardingPopup::OnStartClicked() {
    Rush().CheckAndStartNewSeason();  // midnight may have passed since the last tick
    Rush().JoinEvent();
    if (!Rush().currentData.isStarted) return timerText->SetText(Rush().SorvanError());
    Controller()->Close();
    MainMenu* menu = MainMenu::instance;
    if (menu && menu->playAnimation) menu->playAnimation->StartAnimation();
    else if (menu) menu->OnPlayButtonClicked();
}

void GlimraRushStartOnboardingPopup::OnCloseClicked() { Controller()->Close(); }

// ---- the rules

void GlimraRushInfoPopup::ShowTutorial() {
    if (Rush().IsTutorialStateResolved()) Gate::SetForceBlockPlay(true);
}

void GlimraRushInfoPopup::OnIntroFinishClicked() {
    if (Rush().currentData.hasSeenTutorial) Controller()->OpenMainPopup(ImpressionTrigger::Automatic);
    else if (Rush().IsTutorialStateResolved()) Controller()->OpenOnboardingPopupAfterInfo();
    else Controller()->Close();  // the account has changed under it, and the card has no other way out
}

// ---- the steps

void GlimraRushOnboarding::OnWake() {
    Need<StepOverlay>(this).onStepShown.Add(this, &GlimraRushOnboarding::OnStepShown);
    Need<StepOverlay>(this).onFinished.Add(this, &GlimraRushOnboarding::Dismiss);
}

void GlimraRushOnboarding::Initialize() {
    if (!Rush().IsTutorialStateResolved()) {
        Need<StepOverlay>(this).Hide();
        return Gate::SetForceBlockPlay(false);
    }
    Need<StepOverlay>(this).Begin();
    Gate::SetForceBlockPlay(true);
}

void GlimraRushOnboarding::OnStepShown(int step) {
    if (step < int(litParts.size())) Need<StepOverlay>(this).Light(litParts[size_t(step)]);
    if (const Object* stair = step == 0 ? ladder->LitStair() : nullptr) {   // their parents have one middle
        const Vector3 place = ladderArrow->LocalPosition();
        ladderArrow->SetLocalPosition({stair->LocalPosition().x, place.y, place.z});
    }
}

void GlimraRushOnboarding::Dismiss() {
    Rush().currentData.hasSeenTutorial = true;
    Rush().SaveData();
    if (const auto& bridge = Rush().Sorvan)
        Cloud::NakamaProgressionBridge::Get().MarkRushTutorialCompleted(bridge->ContainerId(), bridge->CycleId());
    Need<StepOverlay>(this).Hide();
    Gate::SetForceBlockPlay(false);
    Controller()->OpenMainPopup(ImpressionTrigger::Automatic);
}

// ---- the end

void GlimraRushFinishedPopup::OnWake() { Texts::onChanged->Add(this, &GlimraRushFinishedPopup::Initialize); }

void GlimraRushFinishedPopup::OnDisable() {
    if (claimText) StopPulse(claimText);
}

// Three places, and the player's row among them or below.
void GlimraRushFinishedPopup::Initialize() {
    if (!GlimraRushManager::instance || !object->IsActive()) return;
    GlimraRushLeaderboardRow::CloseAnyOpenMiniPopup();
    StartPulse(claimText, 1.1f);
    const std::vector<GlimraRushPlayer>& leaderboard = Rush().currentData.leaderboard;
    const int rank = Rush().GetPlayerRank();
    GlimraRushLeaderboardRow* botRows[] = {rank1Row, rank2Row, rank3Row};
    size_t bots = 0;
    for (int place = 1; place <= std::min(3, int(leaderboard.size())); place++) {
        if (place == rank) continue;
        const GlimraRushPlayer& bot = leaderboard[size_t(place - 1)];
        botRows[bots]->object->SetActive(true);
        botRows[bots++]->SetData(place, bot.name, bot.score, false);
    }
    for (; bots < std::size(botRows); bots++) botRows[bots]->object->SetActive(false);
    playerRow->SetData(rank, "You", Rush().currentData.tokens, true);
    playerRow->object->SetSiblingIndex(rank < 1 ? 3 : std::min(rank, 4) - 1);
}

void GlimraRushFinishedPopup::OnClaimClicked() { Controller()->OpenRewardPopup(); }

void GlimraRushFinishedPopup::OnCloseClicked() {
    const std::string key = Rush().FinishedPopupDismissedKey();
    Preferences::SetInt(key, 1);
    SaveOrLog();
    LogInfo("[GlimraRushDebug] Finished popup dismissed. Saved PlayerPref key: {0}", key);
    Controller()->Close();
}

}
