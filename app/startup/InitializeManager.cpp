/*
 * Takes the game from its first scene to the main menu and tells the player when that stalls or
 * fails. OnWake claims the single instance and hooks up the callbacks, OnStart launches the
 * routines, and the SDK's callback hands the result to HandleDravikInitialize. LoadMainMenuSafely
 * requests the menu, and OnSceneLoaded notes its arrival. Routines and callbacks share flags such
 * as startupFailedBeforeCallback and remoteReadyElapsed, which the two watchdogs poll every
 * quarter of a second. A failure flag has to be set before ShowStartupError, which reads it.
 */
#include "app/startup/InitializeManager.h"

#include "app/menu/MainMenu.h"
#include "app/services/purchases/IAPManager.h"
#include "app/startup/ConstString.h"
#include "app/startup/MavrinOnlyLogHandler.h"
#include "app/startup/StartPicture.h"
#include "app/startup/StartupDiagnostics.h"
#include "engine/async/Routine.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Device.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Run.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Time.h"
#include "engine/ui/Button.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "game/conveyor/boosters/BoosterIconsData.h"
#include "game/level/DifficultyOrder.h"
#include "game/level/LevelConfig.h"
#include "game/level/LevelData.h"
#include "liveops/collection_bar/CollectionBarConfig.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/foundation/core_streak/CoreStreakConfig.h"
#include "liveops/foundation/daily_bonus/DailyBonusConfig.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "liveops/race_journey/EventConfigs.h"
#include "liveops/season_pass/PassRewardTable.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/tournament/GlimraRushConfig.h"
#include "liveops/weekly_objectives/WeeklyObjectivesConfig.h"
#include "sdk/Dravik.h"

TYPE_TABLE(InitializeManager, Component, FIELD(isDebuggerActive), FIELD(logOfferRemoteDiagnostics),
    FIELD(logAutoOfferPopupDiagnostics), FIELD(levelConfigs), FIELD(levelConfigA), FIELD(levelConfigB),
    FIELD(debugLevelData), FIELD(difficultyOrder), FIELD(boosterIcons), FIELD(startPicture), FIELD(startupErrorPanel),
    FIELD(startupErrorStatusText), FIELD(copyStartupReportButton), FIELD(canvasUI), FIELD(canvasGroup),
    FIELD(remoteQuest), FIELD(remoteOfferIapRewards), METHOD(CopyStartupReport));

PerRun<Ref<InitializeManager>> InitializeManager::instance;
PerRun<Event<>> InitializeManager::OnAfterRemoteBaseEconomyApplied;

// While one scene works, the next one is made ready: the menu from the first moment on, then the level.
static bool IsWholeGame() { return Run::Current()->Options().firstScene == "Initializer"; }
// A run that begins in another scene, as the tests do with an empty firstScene, doesn't load the
// menu ahead.
static StartupHook readMenu(StartupPhase::Earliest, -990, "the menu's files", [] {
    if (IsWholeGame()) Scenes::Prepare("MainMenu");
});
static StartupHook makeMenuReady(StartupPhase::AfterFirstScene, 0, "the menu's recipe", &Scenes::FinishPreparing);

// The tail of several messages, in lower case because it follows a comma. ShowStartupError looks
// up the whole sentence, so a new wording here changes those look-ups too.
static const std::string Reopen = "close and reopen the app; there is no in-session retry.";
// Works only inside a catch block; elsewhere std::current_exception() is empty.
static std::string Failed() { return "failed: " + TypeNameOfError(std::current_exception()); }

// Most of these pointers are const members, so they are filled here once; later code changes the
// objects they hold and can't swap them for others.
InitializeManager::InitializeManager()
    : remoteCoreStreak(std::make_unique<CoreStreakConfig>()),
      passConfig(std::make_unique<GlimraPass::PassConfig>()),
      passRewardTable(std::make_unique<GlimraPass::PassRewardTable>()),
      glimraRace(std::make_unique<GlimraRace::GlimraRaceConfig>()),
      glimraRush(std::make_unique<GlimraRush::GlimraRushConfig>()),
      weeklyObjectives(std::make_shared<WeeklyObjectives::WeeklyObjectivesConfig>()),
      collectionBar(std::make_unique<CollectionBar::CollectionBarConfig>()),
      glimraJourney(std::make_unique<GlimraJourney::GlimraJourneyConfig>()),
      offerPopupConfig(std::make_unique<OfferPopupConfig>()),
      defaultLevelDataGamePlay(std::make_unique<LevelData>()) {}
// Defined here and not in the header, because unique_ptr needs the complete types to delete them
// and the header only declares them.
InitializeManager::~InitializeManager() = default;

void InitializeManager::OnWake() {
    // The newcomer leaves before it has subscribed to anything, so the first instance keeps its
    // callbacks and its configuration.
    if (instance && instance != this) {         // the scene was loaded again
        object->Destroy();
        return;
    }
    instance = this;
    // The zero point for ElapsedStartupSeconds, and so for the times that Record writes.
    startupBeganRealtime = Time::RealSinceStart();
    StartupDiagnostics::BeginSession();
    Scenes::sceneLoaded->Add(this, &InitializeManager::OnSceneLoaded);
    Dravik::SubscribeToOnPrivacyOpened(this, &InitializeManager::OnPrivacyOpened);
    Dravik::SubscribeToOnPrivacyClosed(this, &InitializeManager::OnPrivacyClosed);
    if (copyStartupReportButton) copyStartupReportButton->onClick.Add(this, &InitializeManager::CopyStartupReport);
    if (startupErrorPanel) startupErrorPanel->SetActive(false);
    if (!object->Get<ServerTimeAppLifecycle>()) object->AddComponent<ServerTimeAppLifecycle>();
    ApplyLogFilter();
    MainMenu::shownQuestPanel = false;

    // The asset is copied into the manager's own table. Without the asset the table keeps its
    // defaults, and passConfig points to a valid table either way.
    if (const auto* rewards = LoadAsset<GlimraPass::PassRewardTable>("SeasonPassRewards")) *passRewardTable = *rewards;
    passConfig->rewardTable = passRewardTable.get();
}

void InitializeManager::OnStart() {
    // The instance has to outlive the first scene: its routines go on while the menu loads, and
    // its settings are read afterwards.
    object->KeepAcrossScenes();
    ApplyLogFilter();
    StartupDiagnostics::Record("startup", "started", 0);
    // Neither the watchdog nor the way to the menu begins here; WaitForSave ends by starting the
    // whole run over.
    if (Preferences::IsSaveOutOfReach()) {
        WaitForSave();
        return;
    }
    WatchStartupTimeout();
    MoveToMainMenu();
}

void InitializeManager::OnDestroy() {
    // A duplicate that OnWake destroyed ends up here as well. Without this check it would clear
    // the pointer to the instance still in use.
    if (instance != this) return;
    Scenes::sceneLoaded->Remove(this, &InitializeManager::OnSceneLoaded);
    StopWatchingPrivacy();
    Dravik::UnSubscribeOnInitFinishedEvent(this, &InitializeManager::OnDravikInitialize);
    if (copyStartupReportButton) copyStartupReportButton->onClick.Remove(this, &InitializeManager::CopyStartupReport);
    instance = nullptr;
}

// Scripted runs are for developers, who read every line.
void InitializeManager::ApplyLogFilter() {
    if (!Run::Current()->Options().isHeadless) MavrinOnlyLogHandler::Install();
}

double InitializeManager::ElapsedStartupSeconds() const {
    // Never negative, even if the clock reads earlier than at OnWake.
    return std::max(0.0, Time::RealSinceStart() - startupBeganRealtime);
}
void InitializeManager::Record(const std::string& stage, const std::string& outcome) const {
    StartupDiagnostics::Record(stage, outcome, ElapsedStartupSeconds());
}

// ---- the way to the menu

// The player isn't shown as new: the game tries again, and starts over as soon as the save can be read.
Routine InitializeManager::WaitForSave() {
    Record("saved progress", "can't be opened");
    StartupDiagnostics::SetSessionOutcome("Saved progress can't be opened");
    co_await UnscaledSeconds(0.25);
    // The look-up in ShowStartupError doesn't wait for texts, so they are loaded to the end first.
    Texts::FinishLoading();
    ShowStartupError(Preferences::IsSaveForbidden() ? "SaveNotAllowed" : "SaveOutOfReach");
    while (!Preferences::IsSaveBackInReach()) co_await UnscaledSeconds(1);
    Run::RequestStartOver();
}

Routine InitializeManager::MoveToMainMenu() {
    co_await NextFrame();
    try {
        // The local list is in place before the SDK is asked to call back, so the callback finds
        // levels even if it comes during the subscription.
        FillLevelLocallyA();
        Record("local level preparation", "complete");
    } catch (...) {
        // Ends WatchStartupTimeout at its next check and makes ShowStartupError take the start
        // picture away altogether.
        startupFailedBeforeCallback = true;
        StopWatchingPrivacy();
        Record("local level preparation", Failed());
        StartupDiagnostics::SetSessionOutcome("Local level preparation failed");
        ShowStartupError("Local level preparation failed. Copy the report. If startup does not continue, " + Reopen);
        co_return;
    }
    // What HandleDravikInitialize throws is caught in OnDravikInitialize, so a failure there isn't
    // taken for a failed subscription, even when the callback comes at once.
    try {
        // It may call back at once.
        Dravik::SubscribeOnInitFinishedEvent(this, &InitializeManager::OnDravikInitialize);
        // If the callback came during the subscription, this entry stands after "Dravik callback |
        // received" in the report.
        Record("Dravik subscription", "registered");
    } catch (const std::exception& error) {
        startupFailedBeforeCallback = true;
        StopWatchingPrivacy();
        Record("Dravik subscription", Failed());
        StartupDiagnostics::SetSessionOutcome("Dravik subscription failed");
        ShowStartupError(
            "Could not subscribe to startup initialization. Copy the report. Close and reopen the app to try again; there is no in-session retry.");
        LogError("[InitializeManager] Dravik startup subscription failed: {0}", error.what());
    }
}

void InitializeManager::OnDravikInitialize(const DravikInitCallbackResult& result) {
    if (startupCallbackStarted) {
        Record("Dravik callback", "duplicate ignored");
        return;
    }
    // Set before the work begins, so that a second call is dropped even if it arrives while the
    // first is still being handled, or after that one failed.
    startupCallbackStarted = true;
    Record("Dravik callback", "received");
    // Zero means "not yet" to the watchdog, so a callback at 0.0 seconds is stored as 0.001.
    remoteReadyElapsed = std::max(0.001, ElapsedStartupSeconds());
    try {
        HandleDravikInitialize(result);
    } catch (...) {
        startupFailedAfterCallback = true;
        Record("startup callback", Failed());
        StartupDiagnostics::SetSessionOutcome("Startup initialization failed");
        ShowStartupError(
            "Startup initialization failed. Copy the report. Close and reopen the app to try again; there is no in-session retry.");
        LogError("[InitializeManager] Startup callback failed: {0}", DescribeFully(std::current_exception()));
    }
}

// The two optional steps have a try block each: a failure in one is recorded, and neither the
// other step nor the request for the menu is lost.
void InitializeManager::LoadMainMenuSafely() {
    try {
        if (GlimraPass::PassTimer* timer = GlimraPass::PassTimer::instance) timer->InitializeSeasonState();
        Record("Pass initialization", GlimraPass::PassTimer::instance ? "complete" : "not present");
    } catch (const std::exception& error) {
        Record("Pass initialization", Failed());
        LogError("[InitializeManager] PassTimer init failed: {0}", error.what());
    }
    try {
        if (IAPManager* purchases = IAPManager::Instance) purchases->RetryPendingGlimraPassPurchaseIfReady();
        Record("optional IAP retry", IAPManager::Instance ? "complete" : "not present");
    } catch (...) {
        Record("optional IAP retry", Failed());
        LogWarning("[InitializeManager] Optional IAP retry failed: {0}", TypeNameOfError(std::current_exception()));
    }
    Record("scene request", ConstString::MAINMENU_SCENE);
    StartupDiagnostics::SetSessionOutcome("MainMenu load requested");
    // Started before the load, so that its 30 seconds count from the request.
    WatchMainMenuArrival();
    Scenes::Load(ConstString::MAINMENU_SCENE);
    // The timeout message said that the game was still waiting for the SDK. That is over now, so
    // its panel goes.
    if (startupTimedOut && startupErrorPanel) startupErrorPanel->SetActive(false);
}

void InitializeManager::OnSceneLoaded(Scene* scene) {
    // Other scenes leave the subscription in place, so the wait for the menu goes on.
    if (scene->Name() != ConstString::MAINMENU_SCENE) return;
    startupSceneArrived = true;
    Record("scene arrival", scene->Name());
    StartupDiagnostics::SetSessionOutcome("MainMenu scene arrived");
    // Only the first arrival counts; a later return to the menu doesn't run these steps again.
    Scenes::sceneLoaded->Remove(this, &InitializeManager::OnSceneLoaded);
    StopWatchingPrivacy();
    PrepareLevels();
}

// Not while the menu makes its entrance.
Routine InitializeManager::PrepareLevels() {
    co_await UnscaledSeconds(0.3);
    Scenes::Prepare(ConstString::GAME_SCENE);
}

// ---- watchdogs

// Counts the time that the player spends looking at the game, not at the privacy screen or another app.
Routine InitializeManager::WatchStartupTimeout() {
    double foregroundSeconds = 0, previous = Time::RealSinceStart();
    while (foregroundSeconds < StartupTimeoutSeconds) {
        if (startupFailedBeforeCallback || remoteReadyElapsed > 0) co_return;
        co_await UnscaledSeconds(0.25);
        const double now = Time::RealSinceStart();
        // A tick that saw the privacy screen, a pause or the return from one adds nothing.
        // Quarter-second ticks need about 120 counted ones to reach the 30 seconds.
        if (!startupPrivacyOpen && !startupAppPaused && !skipStartupWaitTick)
            foregroundSeconds += std::max(0.0, now - previous);
        skipStartupWaitTick = false;
        // Moves on for uncounted ticks too. Otherwise the first tick after 60 seconds on the
        // privacy screen would add all 60 and end the wait at once.
        previous = now;
    }
    // The callback or a failure may have come during the last wait, after the check inside the
    // loop.
    if (startupFailedBeforeCallback || remoteReadyElapsed > 0) co_return;
    // Only a notice: the subscription stays, and a late callback still goes through
    // OnDravikInitialize as usual.
    startupTimedOut = true;
    Record("Dravik callback", "timeout; waiting for SDK");
    StartupDiagnostics::SetSessionOutcome("Timed out; still waiting for Dravik");
    ShowStartupError(
        "Startup is taking longer than expected. The game is still waiting for Dravik. Copy the report. If startup never finishes, " +
        Reopen);
}

Routine InitializeManager::WatchMainMenuArrival() {
    const double requested = Time::UnscaledNow();
    while (!startupSceneArrived && !startupFailedAfterCallback) {
        co_await UnscaledSeconds(0.25);
        // The loop condition is checked again after continue, so an arrival during the wait ends
        // the routine silently. A tick at 29.9 seconds goes on; the next, at about 30.15, reports.
        if (Time::UnscaledNow() - requested < StartupTimeoutSeconds || startupSceneArrived ||
            startupFailedAfterCallback)
            continue;
        Record("scene arrival", "timeout; MainMenu not observed");
        StartupDiagnostics::SetSessionOutcome("Timed out waiting for MainMenu scene");
        ShowStartupError("The menu has not opened yet. Copy the report. If startup never finishes, " + Reopen);
        co_return;
    }
}

void InitializeManager::OnPause(bool paused) {
    // Compares with the old state, so it has to come before the assignment. Only a return from a
    // pause sets the flag, and WatchStartupTimeout clears it after one tick.
    if (startupAppPaused && !paused) skipStartupWaitTick = true;
    startupAppPaused = paused;
}

void InitializeManager::OnPrivacyOpened() {
    startupPrivacyOpen = true;
    Record("privacy", "opened");
}
void InitializeManager::OnPrivacyClosed() {
    startupPrivacyOpen = false;
    Record("privacy", "closed");
}
void InitializeManager::StopWatchingPrivacy() {
    Dravik::UnsubscribeToOnPrivacyOpened(this, &InitializeManager::OnPrivacyOpened);
    Dravik::UnsubscribeToOnPrivacyClosed(this, &InitializeManager::OnPrivacyClosed);
}

// ---- what the player sees of it

void InitializeManager::ShowStartupError(const std::string& message) {
    // The message serves as key and as fallback, so a sentence without a translation is shown as
    // it stands.
    if (startupErrorStatusText) startupErrorStatusText->SetText(Texts::Find("UIs", message, message));
    if (startupErrorPanel) startupErrorPanel->SetActive(true);
    if (!startPicture) return;
    startPicture->MakeRoom();
    // After a timeout the start may still succeed, so the picture only makes room; after a failure
    // it is switched off.
    if (startupFailedBeforeCallback || startupFailedAfterCallback) startPicture->SetEnabled(false);
}

void InitializeManager::CopyStartupReport() {
    Device::SetClipboard(StartupDiagnostics::GetReport());
    const std::string message = "Startup report copied. If startup never finishes, " + Reopen;
    if (startupErrorStatusText) startupErrorStatusText->SetText(Texts::Find("UIs", message, message));
    if (Label* label = copyStartupReportButton ? copyStartupReportButton->Get<Label>() : nullptr)
        label->SetText("<sprite=check>");
}

void InitializeManager::CallFaderMainMenu() {
    // FadeToMainMenu uses both without checking them again.
    if (canvasUI && canvasGroup) FadeToMainMenu();
}
bool InitializeManager::IsMenuStillCovered() {
    // The last quarter of the fade counts as uncovered: with 0.125 of its 0.5 seconds left, alpha
    // is 0.25 and the answer is already false.
    return instance && instance->canvasUI && instance->canvasUI->object->IsActive() &&
           instance->canvasGroup->alpha > 0.25f;
}
Routine InitializeManager::FadeToMainMenu() {
    constexpr float duration = 0.5f;
    canvasUI->object->SetActive(true);
    canvasGroup->alpha = 1;
    canvasGroup->blocksTouches = true;
    const double latest = Time::UnscaledNow() + 3;  // whatever came in its place isn't hidden for ever
    // Goes on when the menu exists or after three unscaled seconds, whichever comes first.
    co_await Until([latest] { return *MainMenu::instance || Time::UnscaledNow() > latest; });
    canvasGroup->blocksTouches = false;                     // the menu takes touches as soon as it is there
    canvasGroup->alpha = CanvasGroup::AlmostOpaque;         // the menu's first picture takes longer than the others
    co_await NextFrame();
    // Goes by unscaled time, so a changed game speed doesn't matter. A frame of 0.1 seconds lowers
    // alpha by 0.2, and the loop ends before alpha could turn negative.
    for (float left = duration; left > 0; left -= Time::UnscaledDelta()) {
        canvasGroup->alpha = left / duration;
        co_await NextFrame();
    }
    canvasUI->object->SetActive(false);
}

// ---- belts

bool InitializeManager::IsConveyorHoldFeatureActive() const {
    // The explanation is dropped; callers who want it ask ResolveChangeConveyorSpeedOnTapEnabled
    // themselves.
    std::string detail;
    return ResolveChangeConveyorSpeedOnTapEnabled(detail);
}

bool InitializeManager::ResolveChangeConveyorSpeedOnTapEnabled(std::string& diagnosticDetail) const {
    // The offer's mechanic wins: with isMechanicActive set the answer is false, even if
    // changeConveyorSpeedOnTap is true.
    if (remoteConveyorOffer.isMechanicActive) {
        diagnosticDetail = "isMechanicActive is true (hold disabled in favor of UI speed button)";
        return false;
    }
    diagnosticDetail =
        Format("remoteConveyor.changeConveyorSpeedOnTap={0} (authoritative)", remoteConveyor.changeConveyorSpeedOnTap);
    return remoteConveyor.changeConveyorSpeedOnTap;
}
