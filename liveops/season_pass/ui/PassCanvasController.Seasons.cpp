// What opens by itself, one at a time: the season is over, what it still owes, the new one begins.
#include "liveops/season_pass/ui/PassCanvasController.h"
#include "app/menu/MainMenu.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Need.h"
#include "engine/scene/Time.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/MenuTurn.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/ui/BattlePassFinishedClaimPopupController.h"
#include "liveops/season_pass/ui/PassOnboarding.h"

namespace GlimraPass {

namespace {
using Arbiter = MainMenuPopupCollision;
using Ledger = PassSeasonUnclaimedLedger;

// Holds 1 from the end of a season until the player dismisses the finished popup, so the popup
// comes back if it was never closed. An absent key counts as dismissed.
constexpr const char* NotDismissedKey = "GlimraPass_SeasonEndedInGame_NotDismissed";
// An upper bound: when it runs out, the chain goes on without a MainMenu.
constexpr double MostSecondsOfMenuWait = 3;

bool HasEndedInGame() { return PassStore::GetInt(NotDismissedKey) == 1; }
bool HasAdvancedOnLoad() { return PassTimer::instance && PassTimer::instance->SeasonAdvancedOnLoad; }

bool OthersComeFirst() {
    return Arbiter::ShouldDeferBattlePassAndOtherMainMenuPopups() || Arbiter::IsAnotherShowing(MenuFeature::Pass);
}

// True for a season that was over before the player had unlocked the pass, so nothing is owed for
// it. The season pending in the ledger is exempt, and with no unlock on record the answer is
// false, so nothing is thrown away on a guess.
bool EndedBeforeFirstUnlock(int season) {
    const PassTimer* timer = PassTimer::instance.Get();
    return timer && season != Ledger::PendingEndClaimSeason() && timer->GetFirstUnlockTimestamp() > 0 &&
           !timer->HadUnlockedBy(season);
}
}

void PassCanvasController::OnEnable() {
    ResolvePopupVariantReferences();
    if (PassTimer* timer = PassTimer::instance) {
        timer->OnNewSeason.Add(this, &PassCanvasController::OnSeasonChanged);
        timer->OnSeasonExpired.Add(this, &PassCanvasController::OnSeasonExpired);
        timer->OnSeasonAdvancedWithUnclaimedReady.Add(
            this, &PassCanvasController::ScheduleMainMenuBattlePassPopupChain);
    }
    // An advance noted during loading is kept as a flag on the timer, and a popup may be left over
    // from before, so the chain starts here without waiting for an event.
    ScheduleMainMenuBattlePassPopupChain();
}

void PassCanvasController::OnDisable() {
    PassTimer* timer = PassTimer::instance;
    if (!timer) return;
    timer->OnNewSeason.Remove(this, &PassCanvasController::OnSeasonChanged);
    timer->OnSeasonExpired.Remove(this, &PassCanvasController::OnSeasonExpired);
    timer->OnSeasonAdvancedWithUnclaimedReady.Remove(this, &PassCanvasController::ScheduleMainMenuBattlePassPopupChain);
}

// ---- the chain

bool PassCanvasController::WantsToOpenOnMainMenu() const {
    // Has to agree with what TryShowBattlePassPopupsOnMainMenu would really open. Without the test
    // of isClaimPutOff, for one, the watch would restart the chain over and over for a claim popup
    // that TryShowClaimPopup refuses.
    return HasEndedInGame() || HasAdvancedOnLoad() || (!isClaimPutOff && Ledger::CanShowEndSeasonClaimPopupNow()) ||
           Need<PassOnboardingManager>(this).IsSeasonStartDue();
}

void PassCanvasController::CheckOnMainMenu() { ScheduleMainMenuBattlePassPopupChain(); }

void PassCanvasController::TryScheduleBattlePassChainIfMainMenu() {
    if (instance) instance->ScheduleMainMenuBattlePassPopupChain();
}

void PassCanvasController::ScheduleMainMenuBattlePassPopupChain() {
    // A new request replaces a chain that is still waiting, so two never run side by side. The
    // watch is started once only, since it calls this method itself and must not be replaced while
    // it runs.
    chain.Stop();
    chain = CoDeferredTryShowBattlePassPopupsMainMenu();
    if (!watch) watch = WatchForLatePopups();
}

Routine PassCanvasController::CoDeferredTryShowBattlePassPopupsMainMenu() {
    co_await NextFrame();
    // Measured in real time, so a stopped or slowed game clock doesn't lengthen the wait.
    const double menuWait = Time::RealSinceStart() + MostSecondsOfMenuWait;
    while (!MainMenu::instance && Time::RealSinceStart() < menuWait) co_await NextFrame();
    co_await Until(MenuTurn(&OthersComeFirst));
    TryShowBattlePassPopupsOnMainMenu();
}

// A popup may become due with nobody asking for it, and other events wait as long as one is.
Routine PassCanvasController::WatchForLatePopups() {
    while (true) {
        co_await UnscaledSeconds(0.5);
        // A chain that is still waiting is left alone, as a restart would begin its wait anew. An
        // empty reason means that nothing blocks the popup.
        if (!chain && WantsToOpenOnMainMenu() &&
            Arbiter::TryGetPresentationBlockReasonForLiveOps(Arbiter::GetOfferCfg()).empty())
            ScheduleMainMenuBattlePassPopupChain();
    }
}

// Goes from the most to the least urgent and stops at the first that opens. The finished popup may
// push open panels aside; the claim popup and the onboarding come only when nothing of the pass is
// up.
void PassCanvasController::TryShowBattlePassPopupsOnMainMenu() {
    if (HasAdvancedOnLoad()) {
        // If the advance was already cleared for the current season, the flag is stale: it is
        // dropped and the later cases get their chance.
        if (!PassTimer::instance->HasAlreadyClearedSeasonAdvancedForCurrentSeason())
            return ShowFinishedPopup("TryShowBattlePassPopupsOnMainMenu (1)");
        PassTimer::instance->ClearSeasonAdvancedOnLoad();
    }
    if (HasEndedInGame())
        return ShowFinishedPopup("TryShowBattlePassPopupsOnMainMenu (1, in-game ended not dismissed)");
    if (IsAnythingUp() || TryShowClaimPopup()) return;
    Need<PassOnboardingManager>(this).TryShowSeasonStartOnboarding();
}

bool PassCanvasController::TryShowClaimPopup() {
    if (isClaimPutOff || !Ledger::CanShowEndSeasonClaimPopupNow()) return false;
    // Such a season is ticked off in the ledger without being shown, and false lets the onboarding
    // follow in the same pass.
    if (int season = -1; Ledger::BuildDataForClaimPopup(season) && EndedBeforeFirstUnlock(season)) {
        Ledger::OnClaimPopupCompletedForSeason(season);
        return false;
    }
    ResolvePopupVariantReferences();
    // The content is prepared while the popup is still hidden. If that reports false, it stays
    // shut and isn't marked as shown this session.
    if (!Ref(battlePassFinishedClaimPopup->GetInChildren<BattlePassFinishedClaimPopupController>(true))
            ->RefreshAndShow())
        return false;
    Ledger::MarkEndClaimPopupShownThisSession();
    Open(battlePassFinishedClaimPopup);
    return true;
}

// ---- the end of a season

void PassCanvasController::MarkSeasonEndedInGamePending() {
    PassStore::SetInt(NotDismissedKey, 1);
    SaveOrLog();
}

void PassCanvasController::MarkFinishedPopupDismissed() {
    PassStore::DeleteKey(NotDismissedKey);
    SaveOrLog();
}

void PassCanvasController::OnSeasonChanged(int) {
    if (IsShopOpen()) RefreshShopContent(true);
    ScheduleMainMenuBattlePassPopupChain();
}

void PassCanvasController::OnSeasonExpired() {
    // The current index is taken as that of the season that has just expired.
    const int season = PassTimer::instance->CurrentSeasonIndex();
    if (PassPurchaseManager::instance) PassPurchaseManager::instance->LoadSeason(season);
    EndSeason(season, "OnSeasonExpired");
}

void PassCanvasController::CloseAll() {
    HidePanels();
    const PassTimer* timer = PassTimer::instance.Get();
    const int current = timer ? timer->CurrentSeasonIndex() : 0;
    // Finds which season has ended. With current at 5 and not expired, the timer has already moved
    // on and 4 is the one; with 5 expired, it is 5 itself. An index of 0 stays 0 and never becomes
    // -1.
    const bool hasMovedOn = current >= 1 && !timer->IsSeasonExpired();
    EndSeason(hasMovedOn ? current - 1 : current, "CloseAll (MainMenu)");
}

void PassCanvasController::EndSeason(int season, const char* cause) {
    SavesTogether together;
    // The records are written before anything is shown, so the popup can still be brought back by
    // the chain if it can't open now.
    SaveUnclaimedAtSeasonEndSnapshot(season);
    Ledger::KeepForClaimPopup(season);
    MarkSeasonEndedInGamePending();
    if (Arbiter::IsAnotherShowing(MenuFeature::Pass)) ScheduleMainMenuBattlePassPopupChain();  // once that is closed
    else ShowFinishedPopup(cause);
}

void PassCanvasController::SaveUnclaimedAtSeasonEndSnapshot(int season) {
    const PassTimer* timer = PassTimer::instance.Get();
    const PassProgression* progression = PassProgression::instance;
    if (!timer || !progression || !progression->Table() || season < 0) return;
    if (timer->GetFirstUnlockTimestamp() == 0 || timer->IsRunNotStarted()) return;
    const int reached = progression->ReachedTierOf(season);
    // Premium tiers are stored even if the track wasn't bought; the purchase state goes beside
    // them.
    PassUnclaimedAtEndSave::Save(season, PassPurchaseManager::GetPurchasedForSeason(season),
        UnclaimedTiers(progression->Table(), reached, true, PassClaimSave::LoadPremiumClaimed(season)),
        UnclaimedTiers(progression->Table(), reached, false, PassClaimSave::LoadFreeClaimed(season)));
}

void PassCanvasController::ShowFinishedPopup(const char* cause) {
    if (!PassTimer::IsOffered()) return CloseBattlePassFinishedPopup();  // no next one is on its way
    if (battlePassFinishedPopup->IsActiveSelf()) return;
    LogInfo("[PassCanvasController] battlePassFinishedPopup.SetActive(true) — FROM: {0}", cause);
    // Opened before the panels are hidden: CloseShop, at the end of HidePanels, fades the canvas
    // out if it finds nothing up.
    Open(battlePassFinishedPopup);
    battlePassFinishedClaimPopup->SetActive(false);
    Need<PassOnboardingManager>(this).seasonStartOnboarding->Hide();
    HidePanels();
}

void PassCanvasController::CloseBattlePassFinishedPopup() {
    const SavesTogether together;
    // What is unclaimed is put off to the next start of the app. Otherwise the records of this
    // season are emptied first, and only then is an earlier one taken up.
    if (BattlePassFinishedClaimPopupController::HasUnclaimedRewards())
        Ledger::ScheduleEndClaimPopupAfterNextAppRestart();
    else {
        PassUnclaimedAtEndSave::Clear();        // it may hold rewards of the next season's table
        Ledger::ClearPendingEndClaimSeason();
        Ledger::ClearScheduleEndClaimPopupAfterRelaunch();
        Ledger::TakeUpEarlierSeason();
    }
    ContinueIntoNewSeason();
}

void PassCanvasController::CloseBattlePassFinishedClaimPopup() {
    // Hidden first, so the closing check in ContinueIntoNewSeason doesn't count it as still up.
    battlePassFinishedClaimPopup->SetActive(false);
    ContinueIntoNewSeason();
}

void PassCanvasController::ContinueIntoNewSeason() {
    const SavesTogether together;               // a full disk doesn't keep the player here
    battlePassFinishedPopup->SetActive(false);
    // This stored mark and the timer's flag below would each make the chain open the finished
    // popup again.
    MarkFinishedPopupDismissed();
    if (PassTimer* timer = PassTimer::instance) {
        timer->ClearSeasonAdvancedOnLoad();
        timer->EnsureSeasonStateUpdated();
    }
    Need<PassOnboardingManager>(this).TryShowSeasonStartOnboarding();
    // Fades the canvas only if the onboarding didn't come up in the line before.
    CloseRestoredSeasonStartOverlayIfUnowned();
}

}
