#include "game/flow/lives/LifeSystem.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/language/LocalizationManager.h"
#include "engine/base/AddCount.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/ui/Label.h"
#include "engine/ui/Sprite.h"
#include "game/flow/PersistentDateTimeUtility.h"
#include "game/flow/PlayerChanges.h"
#include "liveops/season_pass/PassTimer.h"
#include <algorithm>
#include <cmath>

TYPE_TABLE(LifeSystem, Component, FIELD(maxLives), FIELD(refillDuration), FIELD(endlessIcon));

PerRun<Ref<LifeSystem>> LifeSystem::Instance;

int64_t LifeSystem::TimeStampUTCNow() { return DateTime::UtcNow().UnixSeconds(); }
int LifeSystem::RestOfTime() const { return int(std::clamp<int64_t>(endlessLives - TimeStampUTCNow(), 0, INT32_MAX)); }
int LifeSystem::player_Lives() const { return Preferences::GetInt(LivesKey, 0); }

// ---- life of the service

void LifeSystem::OnWake() {
    if (Instance) return object->Destroy();
    Instance = this;
    object->KeepAcrossScenes();
    SavesTogether saves;
    Load();
    OnLivesChanged.Raise(currentLives);
}

void LifeSystem::OnStart() {
    const GlimraPass::PassTimer* pass = GlimraPass::PassTimer::instance.Get();
    if (pass && pass->SeasonAdvancedOnLoad && maxLives > DefaultMaxLives) SetMaxLives(DefaultMaxLives);
}

void LifeSystem::OnDestroy() {
    if (Instance == this) Instance = nullptr;
}

void LifeSystem::Load() {
    maxLives = Preferences::GetInt(MaxLivesKey, maxLives);
    EnsureMaxLivesValid();
    PersistentDateTimeUtility::TryLoadUnixSeconds(Preferences::GetText(EndlessLivesKey, "0"), endlessLives);
    if (IsEndlessLives()) {
        SetLives(maxLives);
        return StopTimer();
    }
    currentLives = std::clamp(Preferences::GetInt(LivesKey, maxLives), 0, maxLives);
    LoadNextLifeTime();
    ValidateAndHealNextLifeTime();
    ProcessOfflineRegeneration();
    RepairStuckZeroLivesState();
}

void LifeSystem::LoadNextLifeTime() {
    DateTime stored;
    bool wasLegacyFormat = false;
    if (PersistentDateTimeUtility::TryLoadLocal(Preferences::GetText(NextLifeTimeKey), stored, wasLegacyFormat)) {
        nextLifeTime = stored.ToUtc();
        if (wasLegacyFormat)
            Preferences::SetText(NextLifeTimeKey, PersistentDateTimeUtility::FormatLocal(nextLifeTime.ToLocal()));
    } else if (currentLives > 0 && currentLives < maxLives) StartTimer(refillDuration);
    else nextLifeTime = DateTime::UtcNow();
}

// ---- what is stored

void LifeSystem::SetLives(int lives) {
    currentLives = lives;
    Preferences::SetInt(LivesKey, lives);
    SaveOrLog();
}

void LifeSystem::StartTimer(double seconds) {
    nextLifeTime = DateTime::UtcNow().AddSeconds(seconds);
    isRefilling = true;
    Preferences::SetText(NextLifeTimeKey, PersistentDateTimeUtility::FormatLocal(nextLifeTime.ToLocal()));
    SaveOrLog();
}

void LifeSystem::StopTimer() {
    nextLifeTime = DateTime::UtcNow();
    isRefilling = false;
    Preferences::DeleteKey(NextLifeTimeKey);
    SaveOrLog();
}

// ---- lives that come back

double LifeSystem::SecondsToNextLife() const { return (nextLifeTime - DateTime::UtcNow()).TotalSeconds(); }

// A clock that was set ahead and back again would else keep the next life away for as long. Only the device's clock
// counts: measured by a trusted one, a device that is hours ahead would start anew in each frame.
bool LifeSystem::IsNextLifeTooFar() const { return SecondsToNextLife() > refillDuration + 3600; }
void LifeSystem::ValidateAndHealNextLifeTime() {
    if (IsWaitingForLives() && IsNextLifeTooFar()) StartTimer(refillDuration);
}

void LifeSystem::ProcessOfflineRegeneration() {
    if (!IsWaitingForLives() || refillDuration <= 0) return;
    const double late = -SecondsToNextLife();
    if (late < 0) {
        isRefilling = true;
        return;
    }
    const double gained = std::floor(late / refillDuration) + 1;  // the one that was due, and one for each span since
    SetLives(int(std::min<double>(currentLives + gained, maxLives)));
    if (currentLives < maxLives) return StartTimer(refillDuration - std::fmod(late, double(refillDuration)));
    StopTimer();
    OnLivesRefilled.Raise();
}

// Without lives and without a time at which one comes, the player would be stuck.
void LifeSystem::RepairStuckZeroLivesState() {
    if (currentLives > 0 || IsEndlessLives() || nextLifeTime > DateTime::UtcNow()) return;
    SetLives(1);
    if (maxLives > 1) StartTimer(refillDuration);
    else StopTimer();
}

void LifeSystem::RefreshRegenerationFromClock() {
    if (IsEndlessLives() && !IsMaxLives()) {  // they are back, with a clock that was set back
        SavesTogether saves;
        SetLives(maxLives);
        StopTimer();
        return OnLivesChanged.Raise(currentLives);
    }
    if (!IsWaitingForLives() || (isRefilling && SecondsToNextLife() > 0 && !IsNextLifeTooFar())) return;
    const int before = currentLives;
    {
        SavesTogether saves;
        ValidateAndHealNextLifeTime();
        ProcessOfflineRegeneration();
        RepairStuckZeroLivesState();
    }
    if (currentLives != before) OnLivesChanged.Raise(currentLives);
}

void LifeSystem::OnFrame() {
    RefreshRegenerationFromClock();
    TellTimer();
}
void LifeSystem::OnPause(bool paused) {
    if (paused) SaveOrLog();
    else OnFrame();
}
void LifeSystem::OnFocus(bool focused) {
    if (focused) OnFrame();
}

void LifeSystem::TellTimer() {
    std::string text = GetTimeToNextLife();
    if (text == lastTimerString) return;
    lastTimerString = text;
    OnTimerChanged.Raise(std::move(text));
}

// ---- taken and given

void LifeSystem::UseLife() {
    if (IsEndlessLives()) {
        SetLives(maxLives);
        return OnLivesChanged.Raise(currentLives);
    }
    if (currentLives < 1) return;
    {
        SavesTogether saves;
        SetLives(currentLives - 1);
        if (currentLives < maxLives && !isRefilling) StartTimer(refillDuration);  // one that runs goes on as it is
    }
    OnLivesChanged.Raise(currentLives);
    if (currentLives == 0 && PuzzleAnalytics::Instance) PuzzleAnalytics::Instance->OOLCCustomEvent(OOLCTypes::OOL);
}

void LifeSystem::AddLives(int amount) {
    ReturnLives(amount);
    if (IsMaxLives()) OnLivesRefilled.Raise();
}

void LifeSystem::ReturnLives(int amount) {
    RefreshRegenerationFromClock();  // what has come back while the game was away counts first
    const int lives = AddCount(currentLives, amount);
    const bool isFull = IsEndlessLives() || lives >= maxLives;
    {
        SavesTogether saves;
        SetLives(isFull ? maxLives : lives);
        if (isFull) StopTimer();
        else if (DateTime::UtcNow() >= nextLifeTime) StartTimer(refillDuration);
    }
    OnLivesChanged.Raise(currentLives);
}

void LifeSystem::RefillLives() { AddLives(maxLives); }

void LifeSystem::EnsureMaxLivesValid() {
    if (maxLives < 1) maxLives = DefaultMaxLives;
}

void LifeSystem::SetMaxLives(int newMax) {
    maxLives = newMax;
    Preferences::SetInt(MaxLivesKey, newMax);
    RefillLives();
}

void LifeSystem::AddEndlessMinute(int minutes) {
    SavesTogether saves;
    endlessLives = TimeStampUTCNow() + int64_t(minutes) * 60 + RestOfTime();
    Preferences::SetText(EndlessLivesKey, PersistentDateTimeUtility::FormatUnixSeconds(endlessLives));
    RefillLives();
    PlayerChanges::Tell(PlayerValue::InfiniteLives);
}

void LifeSystem::ApplyRecoveredInfiniteLivesExpiry(int64_t unixSeconds) {
    endlessLives = std::max<int64_t>(0, unixSeconds);
    Preferences::SetText(EndlessLivesKey, PersistentDateTimeUtility::FormatUnixSeconds(endlessLives));
    SaveOrLog();
    if (IsEndlessLives()) RefillLives();
    else RefreshRegenerationFromClock();
    OnTimerChanged.Raise(lastTimerString = GetTimeToNextLife());
}

void LifeSystem::QaSetExactLives(int target) {
    {
        SavesTogether saves;
        endlessLives = 0;
        Preferences::DeleteKey(EndlessLivesKey);
        SetLives(std::clamp(target, 0, maxLives));
        if (currentLives < maxLives) StartTimer(refillDuration);
        else StopTimer();
    }
    OnLivesChanged.Raise(currentLives);
    PlayerChanges::Tell(PlayerValue::InfiniteLives);
}

// ---- what is shown

std::string LifeSystem::FormatTimer(int seconds) {
    return GlimraPass::PassTimer::FormatTime(TimeSpan::FromSeconds(std::max(0, seconds)));
}

std::string LifeSystem::GetTimeToNextLife() const {
    if (IsEndlessLives()) return FormatTimer(RestOfTime());
    if (IsMaxLives()) return LocalizationManager::GetLocalizedString("UIs", "Full", "Full");
    return GlimraPass::PassTimer::FormatTime(std::max(TimeSpan(), nextLifeTime - DateTime::UtcNow()));
}

std::string LifeSystem::TimePillText() const {
    return (IsEndlessLives() ? "<sprite=heart-endless 46><space=10>" : "<sprite=heart 42><space=10>") +
           GetTimeToNextLife();
}

void LifeSystem::SetCurrentLives(Label* text) const {
    if (IsEndlessLives()) ShowEndless(text);
    else if (text) text->SetText(std::to_string(currentLives));
}

void LifeSystem::ShowEndless(Label* text) const {
    if (!text) return;
    if (!text->sprites) text->sprites = endlessIcon;
    text->SetText("<sprite=0>");
}
