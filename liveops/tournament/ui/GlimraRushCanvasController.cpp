#include "liveops/tournament/ui/GlimraRushCanvasController.h"
#include "app/menu/MainMenu.h"
#include "app/startup/InitializeManager.h"
#include "app/startup/StartupDiagnostics.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Need.h"
#include "engine/scene/Time.h"
#include "engine/ui/Popup.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/ui/TokenFlight.h"
#include "liveops/tournament/server/SorvanRushBridge.h"
#include "liveops/tournament/ui/GlimraRushPopup.h"
#include "liveops/tournament/ui/GlimraRushProgressRewards.h"
#include "liveops/tournament/ui/GlimraRushRewardPopup.h"
#include "liveops/tournament/ui/GlimraRushSeasonPopups.h"
#include "liveops/tournament/ui/GlimraRushWidget.h"
#include <algorithm>

TYPE_TABLE(GlimraRush::GlimraRushCanvasController, Component, FIELD(rushPopup), FIELD(infoPopup), FIELD(rewardPopup),
    FIELD(personalProgressPopup), FIELD(progressRewardsPopup), FIELD(finishedPopup), FIELD(startOnboardingPopup),
    FIELD(onboardingPopup), FIELD(backgroundRaycastBlocker));

namespace GlimraRush {

using Arbiter = MainMenuPopupCollision;
using Gate = GlimraRushMainMenuTutorialGate;

constexpr double MostSecondsOfTutorialWait = 10;

static PerRun<bool> s_forceBlockPlay, s_loggedPendingTutorialBlock;

static bool IsLeavingTheMenu() { return MainMenu::instance && MainMenu::instance->IsPlayTransitionInProgress(); }

static bool IsTutorialStateResolved() {
    return !GlimraRushManager::instance || GlimraRushManager::instance->IsTutorialStateResolved();
}

static void RecordBreadcrumb(const std::string& stage, const std::string& outcome) {
    const InitializeManager* hub = InitializeManager::instance;
    StartupDiagnostics::Record(stage, outcome, hub ? hub->ElapsedStartupSeconds() : 0);
}

// A card that is fading out has closed already.
static bool IsOpen(const Component* popup) {
    const Popup* card = popup->Get<Popup>();
    return popup->object->IsActive() && (!card || card->IsOpen());
}

// ---- life

GlimraRushCanvasController* GlimraRushCanvasController::Find() {
    return dynamic_cast<GlimraRushCanvasController*>(Arbiter::Find(MenuFeature::Rush));
}

void GlimraRushCanvasController::OnStart() {
    if (!GlimraRushManager::instance) return;
    GlimraRushManager::instance->onDataUpdate.Add(this, &GlimraRushCanvasController::OnDataUpdate);
    CheckGlimraRush();
}

void GlimraRushCanvasController::OnDisable() {
    if (backgroundRaycastBlocker) backgroundRaycastBlocker->SetActive(false);
    s_forceBlockPlay = false;
}

// ---- what is open

std::vector<Component*> GlimraRushCanvasController::Popups() const {
    std::vector<Component*> all{rushPopup.Get(), infoPopup.Get(), rewardPopup.Get(), personalProgressPopup.Get(),
        progressRewardsPopup.Get(), finishedPopup.Get(), startOnboardingPopup.Get(), onboardingPopup.Get()};
    std::erase(all, nullptr);
    return all;
}

bool GlimraRushCanvasController::IsGlimraRushUiOpen() const { return std::ranges::any_of(Popups(), &IsOpen); }
bool GlimraRushCanvasController::IsTutorialUiActive() const {
    return (infoPopup && IsOpen(infoPopup.Get())) || (onboardingPopup && IsOpen(onboardingPopup.Get()));
}
bool GlimraRushCanvasController::ShouldBlockMainMenuPlay() const { return Gate::ShouldBlockMainMenuPlay(); }

void GlimraRushCanvasController::SyncInput() {
    backgroundRaycastBlocker->SetActive(IsGlimraRushUiOpen());
    Gate::RefreshMainMenuPlayButton();
}

// A card takes the place of the one before; a gift comes in while that one fades.
void GlimraRushCanvasController::Show(Component* popup) {
    if (Popup* card = popup->Get<Popup>()) {
        for (Component* each : Popups()) each->object->SetActive(false);
        card->Open();
    } else {
        FadeOut();
        popup->object->SetActive(true);
    }
    SyncInput();
}

void GlimraRushCanvasController::FadeOut() {
    for (Component* popup : Popups()) {
        if (Popup* card = popup->Get<Popup>()) card->Close();
        else popup->object->SetActive(false);
    }
}

void GlimraRushCanvasController::Close() {
    FadeOut();
    s_forceBlockPlay = false;
    SyncInput();
}

// ---- opening

void GlimraRushCanvasController::Open(ImpressionTrigger trigger) {
    GlimraRushManager* rush = GlimraRushManager::instance;
    if (!rush || IsLeavingTheMenu()) return;
    rush->CheckAndStartNewSeason();  // midnight may have passed since the last tick
    const GlimraRushData& data = rush->currentData;
    LogInfo(
        "[GlimraRushDebug] Open called. isFinishedPendingClaim: {0}, IsActiveEventRunning: {1}, finishedPopupIsNull: {2}",
        data.isFinishedPendingClaim, rush->IsActiveEventRunning(), !finishedPopup);
    if (data.isFinishedPendingClaim) OpenFinishedPopup();
    else if (!rush->IsActiveEventRunning())
        LogWarning("[GlimraRushDebug] Event is not active or running. Cannot open.");
    else if (!data.isStarted) OpenStartOnboardingPopup();
    else if (Gate::IsTutorialDue()) OpenTutorial();
    else OpenMainPopup(trigger);
}

void GlimraRushCanvasController::OpenStartOnboardingPopup() { Begin(startOnboardingPopup); }

void GlimraRushCanvasController::OpenMainPopup(ImpressionTrigger trigger) {
    if (!IsOpen(rushPopup.Get())) Begin(rushPopup);  // it stays as it is after the steps that explained it
    if (GlimraRushManager::instance) GlimraRushManager::instance->TriggerImpression(trigger);
    SyncInput();
}

void GlimraRushCanvasController::OpenTutorial() {
    if (IsLeavingTheMenu()) return;
    if (!IsTutorialStateResolved()) return StartHydrationWait();
    Show(infoPopup.Get());
    infoPopup->ShowTutorial();
}

void GlimraRushCanvasController::OpenOnboardingPopupAfterInfo() {
    if (!IsTutorialStateResolved()) return;
    Begin(rushPopup);
    if (IsOpen(rushPopup.Get())) onboardingPopup->Initialize();  // else the season has ended under the rules
}

void GlimraRushCanvasController::OpenRewardPopup() { Begin(rewardPopup); }
void GlimraRushCanvasController::OpenPersonalProgressPopup() { Begin(personalProgressPopup); }
void GlimraRushCanvasController::OpenFinishedPopup() { Begin(finishedPopup); }
void GlimraRushCanvasController::OpenProgressRewardsPopup() { Begin(progressRewardsPopup); }

// ---- by itself

void GlimraRushCanvasController::CheckGlimraRush() {
    check.Stop();
    if (GlimraRushManager::instance) check = PresentInTurn();
}

// The tutorial holds Play back, so it yields to a mere wish for ten seconds only; but never opens over a popup.
static bool IsItsTurn(double waited) {
    if (!Arbiter::ShouldDeferGlimraRushOnMainMenu()) return true;
    return Gate::IsTutorialDue() ? waited >= MostSecondsOfTutorialWait && !Arbiter::HasActiveGlimraRushPopupBlocker()
                                 : waited >= Arbiter::MostSecondsOfWait;
}

static bool AreTokensFlying() {
    const GlimraRushTokenGainFlyAnimation* flight = GlimraRushTokenGainFlyAnimation::Instance.Get();
    return flight && (flight->IsHandling() || Need<TokenFlight>(flight).IsAboutToPlay());
}

// Once for each season; not after a claim that only the server has to confirm.
static bool IsFinishedPopupDue() {
    const GlimraRushManager* rush = GlimraRushManager::instance;
    return rush->currentData.isFinishedPendingClaim && !rush->IsLockedByLevel() &&
           Preferences::GetInt(rush->FinishedPopupDismissedKey()) != 1 &&
           !(rush->Sorvan && rush->Sorvan->QueuedLeaderboardClaim());
}

// The player sees what the win brought, or has opened something meanwhile.
static bool IsMenuTaken() {
    return AreTokensFlying() || Arbiter::HasActiveGlimraRushPopupBlocker() ||
           Arbiter::IsAnotherShowing(MenuFeature::Rush);
}

Routine GlimraRushCanvasController::PresentInTurn() {
    co_await NextFrame();
    GlimraRushManager::instance->CheckAndStartNewSeason();
    co_await Until([since = Time::UnscaledNow()] { return IsItsTurn(Time::UnscaledNow() - since); });
    co_await Seconds(0.8f);
    co_await Until([] { return IsLeavingTheMenu() || !IsMenuTaken(); });
    const GlimraRushManager* rush = GlimraRushManager::instance;
    if (!rush || IsGlimraRushUiOpen()) co_return;
    if (IsLeavingTheMenu())
        RecordBreadcrumb("Glimra Rush tutorial flow", "automatic popup deferred until next Main Menu visit");
    else if (IsFinishedPopupDue()) OpenFinishedPopup();
    else if (Gate::IsFirstWinTutorialPending(rush->currentData) && rush->IsActiveEventRunning()) OpenTutorial();
}

// A season may end, and the server's race arrive, long after the menu has had its turn.
void GlimraRushCanvasController::OnDataUpdate(const GlimraRushData& data) {
    SyncInput();
    const bool isTutorialDue = GlimraRushManager::instance->UsesSorvan() && Gate::IsFirstWinTutorialPending(data);
    if (!check && (isTutorialDue || IsFinishedPopupDue())) StartHydrationWait();
}

void GlimraRushCanvasController::StartHydrationWait() {
    if (!hydrationWait) hydrationWait = WaitForTutorialState();
}

Routine GlimraRushCanvasController::WaitForTutorialState() {
    do co_await UnscaledSeconds(1);
    while (!IsTutorialStateResolved());
    CheckGlimraRush();
}

// ---- the gate

bool Gate::IsFirstWinTutorialPending(const GlimraRushData& data) {
    return data.isStarted && !data.hasSeenTutorial && data.tokens > 0;
}

// One that can't open yet mustn't hold Play back: offline the account's answer may never come.
bool Gate::IsTutorialDue() {
    const GlimraRushManager* rush = GlimraRushManager::instance;
    return rush && IsFirstWinTutorialPending(rush->currentData) && rush->IsActiveEventRunning() &&
           rush->IsTutorialStateResolved();
}

bool Gate::ShouldBlockMainMenuPlay() {
    const GlimraRushCanvasController* controller = GlimraRushCanvasController::Find();
    if (!controller || !controller->IsTutorialUiActive()) s_forceBlockPlay = false;
    const bool isPending = IsTutorialDue();
    if (!std::exchange(*s_loggedPendingTutorialBlock, isPending) && isPending)
        RecordBreadcrumb("Glimra Rush tutorial gate", "Play blocked: first-win tutorial pending");
    return isPending || *s_forceBlockPlay || (controller && controller->IsGlimraRushUiOpen());
}

void Gate::SetForceBlockPlay(bool block) {
    s_forceBlockPlay = block;
    RefreshMainMenuPlayButton();
}

void Gate::RefreshMainMenuPlayButton() {
    if (MainMenu::instance) MainMenu::instance->RefreshPlayButtonInteractable();
}

}
