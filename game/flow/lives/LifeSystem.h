#pragma once
#include "engine/base/DateTime.h"
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// The player's lives. A lost or abandoned level takes one; they come back one by one, also while the game is
// closed. For a while they can be endless: then they are full, and none is taken. One for the run.
class LifeSystem : public Component {
public:
    static PerRun<Ref<LifeSystem>> Instance;
    static constexpr int DefaultMaxLives = 5;
    static constexpr const char* LivesKey = "lives";            // preferences
    static constexpr const char* MaxLivesKey = "GlimraPass_MaxLives";
    static constexpr const char* NextLifeTimeKey = "nextLifeTime";
    static constexpr const char* EndlessLivesKey = "endlessLives";

    Event<int> OnLivesChanged;
    Event<std::string> OnTimerChanged;          // the text of GetTimeToNextLife
    Event<> OnLivesRefilled;                    // they are full again

    int GetCurrentLives() const { return currentLives; }
    int GetMaxLives() const { return maxLives; }
    bool HasLives() const { return currentLives > 0; }
    bool IsMaxLives() const { return currentLives >= maxLives; }
    bool IsEndlessLives() const { return TimeStampUTCNow() < endlessLives; }
    int RestOfTime() const;                     // seconds of endless lives
    int player_Lives() const;                   // as stored

    void UseLife();                             // UIManager.LostLife.cpp says when
    void AddLives(int amount);
    void ReturnLives(int amount);               // that a pause had taken: nothing was won, so no hearts fly
    void RefillLives();
    void SetMaxLives(int newMax);               // also fills them up
    void EnsureMaxLivesValid();
    void AddEndlessMinute(int minutes);         // on top of what is left
    void ApplyRecoveredInfiniteLivesExpiry(int64_t unixSeconds);        // from a restored account
    void QaSetExactLives(int target);           // ends endless lives

    std::string GetTimeToNextLife() const;      // "29m 59s", what is left of endless lives, or "Full"
    std::string GetTimeToNextLifeMax() const { return GetTimeToNextLife(); }
    std::string TimePillText() const;           // the same behind a small picture: a heart comes, or all are endless
    static std::string FormatTimer(int seconds);
    void SetCurrentLives(Label* text) const;    // the number, or the icon of endless lives
    void ShowEndless(Label* text) const;        // that icon, also while they are still on their way
    static int64_t TimeStampUTCNow();           // of the device

    // Set in the scene file.
    int maxLives = DefaultMaxLives;
    float refillDuration = 1800;                // seconds until a life is back
    const Sprite* endlessIcon = nullptr;

protected:
    friend struct TypeTableOf<LifeSystem>;
    void OnWake() override;
    void OnStart() override;
    void OnFrame() override;
    void OnPause(bool paused) override;
    void OnFocus(bool focused) override;
    void OnDestroy() override;

private:
    void Load();
    void LoadNextLifeTime();
    void RefreshRegenerationFromClock();
    void ValidateAndHealNextLifeTime();
    void ProcessOfflineRegeneration();
    void RepairStuckZeroLivesState();
    void StartTimer(double seconds);
    void StopTimer();
    void SetLives(int lives);
    void TellTimer();
    double SecondsToNextLife() const;
    bool IsNextLifeTooFar() const;
    bool IsWaitingForLives() const { return currentLives < maxLives && !IsEndlessLives(); }

    int currentLives = DefaultMaxLives;
    int64_t endlessLives = 0;                   // their end in Unix seconds; 0: none
    DateTime nextLifeTime;                      // UTC, so that a journey to another time zone changes nothing
    bool isRefilling = false;                   // that time counts
    std::string lastTimerString;
};
