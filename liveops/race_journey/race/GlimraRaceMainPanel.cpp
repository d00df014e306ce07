/*
 * Runs the race's popups on the main menu, opened by the player or by itself. WhatIsDue() decides
 * from the race's data and the last level's result what is to be shown, and CheckGlimraRace()
 * presents it once no other feature stands in the way. SetAlpha() fades the whole panel, while
 * CloseAllPopups() clears the cards before another one comes. The race itself lives in the
 * manager: joining and claiming go through it, and its data and timer events come back here to
 * close or update what is open.
 */
#include "liveops/race_journey/race/GlimraRaceMainPanel.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/GameManager.h"
#include "game/flow/SoundManager.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/MenuTurn.h"
#include "liveops/race_journey/race/GlimraRaceViews.h"
#include <algorithm>

TYPE_TABLE(GlimraRace::GlimraRaceLayout, Component, FIELD(startPopup), FIELD(introductionPanel), FIELD(failPanel),
    FIELD(cooldownPopup), FIELD(findingPlayers), FIELD(progress), FIELD(startPopupPrizeText), FIELD(failTimerText),
    FIELD(cooldownTimerText), FIELD(startPopupBeatAmountText), FIELD(introPlayerCountText), FIELD(introPrizeAmountText),
    FIELD(introDescrText), FIELD(introAnimateObjs), FIELD(closeButtons), FIELD(startButton), FIELD(introButton),
    FIELD(findingButton), FIELD(trackButton), FIELD(continueButton), FIELD(infoButton), FIELD(claimButton));
TYPE_TABLE(GlimraRace::GlimraRaceMainPanel, Component, FIELD(oldRoot), FIELD(newRoot), FIELD(fallbackIsGroupB),
    FIELD(canvasBackdrop), FIELD(overlayFadeInDuration), FIELD(overlayFadeOutDuration));

namespace GlimraRace {

using Arbiter = MainMenuPopupCollision;
using Status = GlimraRaceManager::LevelStatus;

static GlimraRaceManager& Race() { return *GlimraRaceManager::instance.Get(); }
static bool IsAvailable() { return GlimraRaceManager::instance && Race().IsAvailableNow(); }

namespace {

// What the hub has to tell the player on arriving at the menu.
enum class Due { Nothing, FirstShow, Track, Advance, Failure };

// The order of the questions matters. A race that has ended is dealt with first, then a fresh win,
// then a goal already reached, and only then a loss. So a level lost after the goal was reached
// leads back to the track with its prize, not to the failure card.
Due WhatIsDue() {
    if (!IsAvailable() || !GameManager::instance) return Due::Nothing;
    const GlimraRaceData& data = Race().currentData;
    const Status status = Race().LastLevelStatus();
    if (GameManager::instance->level == Race().UnlockLevel() && Race().CanStart() &&
        Preferences::GetInt(GlimraRaceManager::FIRST_SHOW_SAVE) == 0)
        return Due::FirstShow;
    // Only an ending that makes the player wait is shown as a failure. A race whose time ran out
    // ends one second in the past, has no cooldown and yields nothing here.
    if (!data.isStarted) return data.wasStarted && Race().IsInSeasonCooldown() ? Due::Failure : Due::Nothing;
    if (data.wasStarted && status == Status::None)
        return data.lastPaused ? Due::Failure : data.completedLevels < Race().TotalLevels() ? Due::Track : Due::Nothing;
    if (status == Status::Win) return data.isClaimed ? Due::Nothing : Due::Advance;
    // A refused prize, or a share below one coin, would bring the player back to a claim that
    // can't succeed.
    if (Race().IsCompleted())  // to the prize, which the player left the game without
        return Race().wasPrizeRefused || Race().SharedRewardAmount() < 1 ? Due::Nothing : Due::Track;
    return status == Status::Fail ? Due::Failure : Due::Nothing;
}

}

// CloseAllPopups() and the backdrop both go by this list: a popup left out of it would stay open
// and have no backdrop of its own.
std::vector<Object*> GlimraRaceLayout::Popups() const {
    return {failPanel, startPopup, cooldownPopup, introductionPanel, findingPlayers->object, progress->object,
        progress->prizePanel};
}

// ---- life

GlimraRaceMainPanel* GlimraRaceMainPanel::Find() {
    return dynamic_cast<GlimraRaceMainPanel*>(Arbiter::Find(MenuFeature::Race));
}

void GlimraRaceMainPanel::OnStart() {
    if (!GlimraRaceManager::instance) return;
    Race().onDataUpdate.Add(this, &GlimraRaceMainPanel::OnDataUpdate);
    Race().onTimerUpdate.Add(this, &GlimraRaceMainPanel::OnTimerUpdate);
}

// While the panel fades in, its first popup may still have to come; nothing beneath it can be pressed then.
void GlimraRaceMainPanel::OnLateFrame() {
    // SetAlpha() sets blocksTouches when a fade begins, so a running tween together with it means
    // fading in. On the way out the popups, still active until the fade has ended, keep the
    // backdrop on.
    const bool isComing = openCloseTween && Need<CanvasGroup>(this).blocksTouches;
    canvasBackdrop->SetActive(isComing || (layout && std::ranges::any_of(layout->Popups(), &Object::IsActiveSelf)));
}

// Makes the layout when it is first needed, and again if the player's group has changed since. The
// object's name records which look it is. A change destroys the old layout, so no pointer into it
// may be kept across a call that could rebuild it.
GlimraRaceLayout& GlimraRaceMainPanel::Layout() {
    const InitializeManager* hub = InitializeManager::instance;
    const bool isGroupB = hub ? hub->remotePolishUI.isGroupB : fallbackIsGroupB;
    const std::string name = isGroupB ? "New" : "Old";
    if (layout && layout->object->name == name) return *layout.Get();
    if (layout) layout->object->Destroy();
    layout = Need(isGroupB ? newRoot : oldRoot).Create(object)->Get<GlimraRaceLayout>();
    layout->object->name = name;
    Bind();
    return *layout.Get();
}

// Has to run for each new layout, because the buttons belong to it and go with it.
void GlimraRaceMainPanel::Bind() {
    using Hub = GlimraRaceMainPanel;
    for (const Ref<Button>& button : layout->closeButtons) button->onClick.Add(this, &Hub::Close);
    layout->startButton->onClick.Add(this, &Hub::OnPressStart);
    layout->introButton->onClick.Add(this, &Hub::StartRace);
    layout->findingButton->onClick.Add(this, &Hub::OnFindingTap);
    layout->trackButton->onClick.Add(this, &Hub::OnTrackTap);
    layout->continueButton->onClick.Add(this, &Hub::OnProgressTap);
    layout->infoButton->onClick.Add(this, &Hub::ShowIntroFromProgress);
    layout->claimButton->onClick.Add(this, &Hub::OnProgressClaim);
}

// ---- by itself

// It wishes only for what it will show, so nobody waits for it in vain.
bool GlimraRaceMainPanel::WantsToOpenOnMainMenu() const { return WhatIsDue() != Due::Nothing; }

// A plain function, so that the same condition serves the first look and the wait in
// DeferredCheck().
static bool MustWait() {
    return Arbiter::ShouldDeferGlimraRaceOnMainMenu() || Arbiter::IsAnotherShowing(MenuFeature::Race);
}

void GlimraRaceMainPanel::CheckGlimraRace() {
    // Remembered so that OnDataUpdate() can make up for this check if racing begins while the menu
    // is open.
    hasMissedItsTurn = !IsAvailable();
    if (hasMissedItsTurn) return;
    // A check that still waits is dropped first, or two of them could present the same thing.
    deferredCheck.Stop();
    if (MustWait()) deferredCheck = DeferredCheck();
    else CheckGlimraRaceInternal();
}

Routine GlimraRaceMainPanel::DeferredCheck() {
    co_await NextFrame();
    co_await Until(MenuTurn(&MustWait));
    // What is due is worked out only now, since the race may have changed during the wait.
    CheckGlimraRaceInternal();
}

void GlimraRaceMainPanel::CheckGlimraRaceInternal() {
    if (IsGlimraRaceUiOpenOrFading()) return;  // the player was quicker
    switch (WhatIsDue()) {
        case Due::FirstShow:
        case Due::Track: return Open(ImpressionTrigger::Automatic);
        case Due::Advance: return AdvanceProgress();
        case Due::Failure: return PresentFailure();
        case Due::Nothing:
            // Nobody is told of this ending, but its mark must go, or it would be carried along
            // until the next race.
            if (!Race().currentData.isStarted && Race().currentData.wasStarted)
                Race().RacePreviewed();  // its time ran out
    }
}

// The step forward starts only after the fade, when the player can see it. If the race isn't
// available, SetAlpha() returns early and neither the track nor the report follows.
void GlimraRaceMainPanel::AdvanceProgress() {
    SetAlpha(1, [this] {
        ShowProgress(true);
        Race().ReportImpression(ImpressionTrigger::Automatic);
    });
}

void GlimraRaceMainPanel::PresentFailure() {
    ShowCountdown(Layout().failPanel);
    SetAlpha(1);
    // Clears the mark of the lost race, so the card comes once. The cooldown's end and the wins
    // stay, and the report below still reads those wins.
    Race().RacePreviewed();
    Race().ReportImpression(ImpressionTrigger::Automatic);
    SoundManager::Play("Popup");
}

// ---- opening and closing

void GlimraRaceMainPanel::Open(ImpressionTrigger trigger) {
    if (!IsAvailable()) return;
    Race().EndWhatIsOver();  // its time may have run out since the last tick
    if (WhatIsDue() == Due::FirstShow) {
        // Marked before anything is shown, so the first invitation comes by itself only once, even
        // if the player leaves at this point.
        Preferences::SetInt(GlimraRaceManager::FIRST_SHOW_SAVE, 1);
        SaveOrLog();
    }
    CloseAllPopups();
    const GlimraRaceData data = Race().currentData.Clone();
    // A running race leads to its track. An ended one that hasn't been told yet does so only when
    // the panel opens by itself; a player who presses the button gets the invitation or the
    // cooldown. The track moves forward here only if it hasn't been set up yet and the last level
    // was won.
    if (data.isStarted || (trigger == ImpressionTrigger::Automatic && data.wasStarted))
        ShowProgress(!Layout().progress->IsInitialized() && !data.isClaimed && Race().LastLevelStatus() == Status::Win);
    else ShowStartOrCooldown();
    SetAlpha(1);
    Race().ReportImpression(trigger);
    SoundManager::Play("Popup");
}

void GlimraRaceMainPanel::Close() {
    // A check that still waits would otherwise open the panel again after the player has closed
    // it.
    deferredCheck.Stop();
    if (GlimraRaceManager::instance) Race().RacePreviewed();
    // The cards stay until the fade has ended, so they fade with the panel. Only then does the
    // arbiter hear that the menu is free.
    SetAlpha(0, [this] {
        CloseAllPopups();
        Arbiter::NotifyGlimraRaceMainPanelFullyClosed();
    });
    SoundManager::Play("Popup");
}

// Its days may begin while the menu is open; other events wait for what it wishes to show.
void GlimraRaceMainPanel::OnDataUpdate(const GlimraRaceData&) {
    if (!IsAvailable()) CloseForAvailabilityLoss();
    else if (hasMissedItsTurn) CheckGlimraRace();
}

void GlimraRaceMainPanel::CloseForAvailabilityLoss() {
    deferredCheck.Stop();
    if (!IsGlimraRaceUiOpenOrFading()) return;
    CloseAllPopups();
    SetAlpha(0, [] { Arbiter::NotifyGlimraRaceMainPanelFullyClosed(); });
    // Skips the fade's duration, since the cards are gone already. There is a tween here, because
    // SetAlpha() returns early only when it is asked to show.
    openCloseTween->Complete();
}

// Works on the layout that exists and never makes one just to close it. The introduction's tween
// and the track are stopped before their objects are switched off.
void GlimraRaceMainPanel::CloseAllPopups() {
    if (!layout) return;
    if (introSequence) introSequence->Kill(true);
    layout->progress->Close();
    for (Object* popup : layout->Popups()) popup->SetActive(false);
}

// Showing is refused while the race isn't available, and onComplete isn't called then. Hiding goes
// through at all times.
void GlimraRaceMainPanel::SetAlpha(float target, Callback<void()> onComplete) {
    const bool isVisible = target > 0.5f;
    if (isVisible && !IsAvailable()) return;
    // Only one fade may work on the group; a new one takes over from the last.
    if (openCloseTween) openCloseTween->Kill();
    const Ref group = Get<CanvasGroup>();
    // Touches change hands when the fade begins: a panel that comes takes them at once, and one
    // that goes lets go at once. IsGlimraRaceUiOpenOrFading() reads the same flag to tell whether
    // the panel is open.
    group->interactable = group->blocksTouches = isVisible;
    openCloseTween = &UiMoves::Fade(group, target, isVisible ? overlayFadeInDuration : overlayFadeOutDuration)
                          .OnComplete([this, onComplete] {
                              // Cleared before the callback: if that started another fade, its
                              // tween would be lost here, and whoever asks from the callback
                              // should no longer find a fade running.
                              openCloseTween = nullptr;
                              if (onComplete) onComplete();
                          });
}

bool GlimraRaceMainPanel::IsGlimraRaceUiOpenOrFading() const {
    return object->IsActive() && (openCloseTween || Need<CanvasGroup>(this).blocksTouches);
}

// ---- the cards

void GlimraRaceMainPanel::ShowStartPopup() {
    // Doing nothing until a race can be joined is what lets OnTimerUpdate() call this on each
    // tick.
    if (!Race().CanStart()) return;
    CloseAllPopups();
    UiMoves::PopIn(Layout().startPopup);
    layout->startPopupPrizeText->SetText("<sprite=coin><space=20>" + ThousandsApart(Race().RewardAmount()));
    layout->startPopupBeatAmountText->UpdateInteger("amount", Race().TotalLevels());
}

void GlimraRaceMainPanel::ShowStartOrCooldown() {
    if (Race().CanStart()) ShowStartPopup();
    else ShowCountdown(Layout().cooldownPopup);
}

void GlimraRaceMainPanel::ShowCountdown(Object* popup) {
    CloseAllPopups();
    UiMoves::PopIn(popup);
    // Filled in at once, or the card would show old text until the next tick.
    if (int seconds = 0; Race().RemainTimeInSeconds(seconds)) ShowSecondsLeft(seconds);
}

// It stands at nothing left for as long as the next race can't be joined.
void GlimraRaceMainPanel::ShowSecondsLeft(int seconds) {
    // With -3 seconds the card stands at 0 while joining is still barred, and gets the -3 once it
    // is possible.
    const int left = Race().CanStart() ? seconds : std::max(seconds, 0);
    layout->failTimerText->SetText(Countdown(left, "Finished"));
    layout->cooldownTimerText->SetText(Countdown(left, "Join"));
}

// Both countdowns turn into the invitation when they have run out.
void GlimraRaceMainPanel::OnTimerUpdate(int seconds) {
    // Other cards are left alone, so the invitation can't push aside the track or the
    // introduction.
    if (!layout || !(layout->failPanel->IsActiveSelf() || layout->cooldownPopup->IsActiveSelf())) return;
    ShowSecondsLeft(seconds);
    ShowStartPopup();
}

// ---- from joining to the track

void GlimraRaceMainPanel::OnPressStart() {
    if (!IsAvailable() || !Race().CanStart()) return;
    // The race begins here, before the introduction and the search for players, so its time
    // already runs while the player reads.
    Race().StartRace();
    CloseAllPopups();
    showProgressAfterIntro = false;
    if (Preferences::GetInt(GlimraRaceManager::INTRO_SAVE) == 1) StartRace();
    else ShowIntroduction(false);
}

// Serves both the first joining and the track's info button. The flag is kept for StartRace(),
// which goes on to the track or to the search for players.
void GlimraRaceMainPanel::ShowIntroduction(bool showProgressAfter) {
    CloseAllPopups();
    Layout().introductionPanel->SetActive(true);
    introSequence = &PopInTogether(layout->introAnimateObjs).SetTarget(layout);
    layout->introPlayerCountText->UpdateInteger("amount", Race().TotalParticipants());
    layout->introPrizeAmountText->UpdateInteger("amount", Race().RewardAmount());
    layout->introDescrText->UpdateInteger("amount", Race().TotalLevels());
    showProgressAfterIntro = showProgressAfter;
    SoundManager::Play("Popup");
}

// Reached from the introduction's button, or directly from OnPressStart() when the introduction
// has been seen before.
void GlimraRaceMainPanel::StartRace() {
    if (!IsAvailable()) return;
    if (Layout().introductionPanel->IsActiveSelf()) {
        if (introSequence) return;  // its tiles are still coming
        layout->introductionPanel->SetActive(false);
        // Set only on the way through this button: who closes the introduction instead gets it
        // again when joining the next time.
        Preferences::SetInt(GlimraRaceManager::INTRO_SAVE, 1);
        SaveOrLog();
    }
    if (!IsGlimraRaceUiOpenOrFading()) SetAlpha(1);
    // The search is played only for a race that has just been joined and still runs. ShowTrack()
    // asks again after the search, as the race may end during it.
    if (showProgressAfterIntro || !Race().currentData.isStarted) ShowTrack();
    else layout->findingPlayers->StartFind([this] { ShowTrack(); });
}

void GlimraRaceMainPanel::OnFindingTap() { Layout().findingPlayers->Tap(); }

// ---- the track and the prize

void GlimraRaceMainPanel::ShowProgress(bool advance) { Layout().progress->Open(Race().currentData.Clone(), advance); }

// The race may have ended while the player was away.
void GlimraRaceMainPanel::ShowTrack() {
    if (Race().currentData.isStarted) ShowProgress(false);
    else ShowStartOrCooldown();
}

// The first presses may only hurry the track along; it answers with true when the panel may close.
void GlimraRaceMainPanel::OnProgressTap() {
    if (Layout().progress->OnContinueButtonPressed()) Close();
}

void GlimraRaceMainPanel::OnTrackTap() {
    if (Layout().progress->OnTap(false)) Close();
}

void GlimraRaceMainPanel::OnProgressClaim() {
    if (!IsAvailable()) return;
    // In that case the manager has paid already through TryPayWhatIsOwed(). No second claim is
    // tried, and coins stays at -1.
    const bool isPaid = Race().currentData.isClaimed;  // its time ran out while the track or the prize was on show
    int coins = -1;
    // The refusal is kept in the manager, where WhatIsDue() reads it and stops bringing the player
    // back to this prize.
    Race().wasPrizeRefused = !isPaid && !Race().TryClaim(coins);
    if (Race().wasPrizeRefused) return Close();  // the prize's screen has no other way out
    Race().RecoverClaimedRaceReward();
    // Claiming saves and tells all listeners, and the race day may be over by now, so availability
    // is asked again before more is shown.
    if (!IsAvailable()) return CloseForAvailabilityLoss();
    Layout().progress->Claim([this] { OnClaimShown(); }, coins, true);
}

void GlimraRaceMainPanel::OnClaimShown() {
    Race().RecoverClaimedRaceReward();
    // The win that led here has been shown; left in place, it could count as news once more.
    Race().ClearPendingLevelResultPresentation();
    deferredCheck.Stop();
    if (!IsAvailable()) return CloseForAvailabilityLoss();
    ShowStartOrCooldown();
    SetAlpha(1);
}

// ---- for testers

void GlimraRaceMainPanel::Hide(Ref<Object> GlimraRaceLayout::* popup) {
    // Takes a pointer to the member, so one helper serves four popups and leaves a layout that was
    // never made alone.
    if (layout) (layout.Get()->*popup)->SetActive(false);
}

// As in the other openers below, SetAlpha() does nothing on a day without racing. The invitation
// also needs a race that can be joined.
void GlimraRaceMainPanel::DebugOpenStartPopup() {
    SetAlpha(1);
    CloseAllPopups();
    ShowStartPopup();
}
void GlimraRaceMainPanel::DebugOpenIntroductionPopup() {
    SetAlpha(1);
    ShowIntroduction(false);
}
void GlimraRaceMainPanel::DebugOpenProgressPopup() {
    SetAlpha(1);
    CloseAllPopups();
    ShowProgress(false);
}
void GlimraRaceMainPanel::DebugOpenFailPopup() {
    SetAlpha(1);
    ShowCountdown(Layout().failPanel);
}
void GlimraRaceMainPanel::DebugOpenCooldownPopup() {
    SetAlpha(1);
    ShowCountdown(Layout().cooldownPopup);
}

void GlimraRaceMainPanel::DebugCloseStartPopup() { Hide(&GlimraRaceLayout::startPopup); }
void GlimraRaceMainPanel::DebugCloseIntroductionPopup() { Hide(&GlimraRaceLayout::introductionPanel); }
void GlimraRaceMainPanel::DebugCloseFailPopup() { Hide(&GlimraRaceLayout::failPanel); }
void GlimraRaceMainPanel::DebugCloseCooldownPopup() { Hide(&GlimraRaceLayout::cooldownPopup); }
void GlimraRaceMainPanel::DebugCloseProgressPopup() {
    // The track is closed by its own method, as in CloseAllPopups(), and not merely switched off.
    if (layout) layout->progress->Close();
}

}
