// The scenes of the race's hub, and what moves in them.
#pragma once
#include "engine/ui/RectTransform.h"
#include "liveops/race_journey/race/GlimraRaceData.h"

class LocalizedText;
class Particles;
class Sequence;

namespace GlimraRace {

// All grow from nothing together, after a moment.
Sequence& PopInTogether(const std::vector<Ref<Object>>& things);
// A pill's text: the clock and the time, or the race's word for it once that is over.
std::string Countdown(int seconds, std::string_view endKey);

// A lid of the path.
class GlimraRacePath : public Component {
public:
    Object* MoveT() const { return moveTransform->object; }
    void ResetPos();
    void Rise(Sequence& sequence);
    void Fall(float delay);  // it tilts, sinks and fades
    void PlayParticleWDelay(float delay);

    Ref<RectTransform> moveTransform;
    Ref<Particles> particle;
};

// The field as a fixed number of balls, each of which stands for several players.
class GlimraRacePlayers : public Component {
public:
    float ConversionRate() const;
    void SetCount(int count);
    std::vector<Object*> Animate(int toCount, float duration, float delay);  // tells which balls come or go
    void SetPlayer(bool isActive);
    float AnimDuration() const;

    Ref<Object> botParent, player;

private:
    int IconsFor(int count) const;

    Ref<Tween> seq;
    int lastSettedCount = 0;
};

// After joining: a counter runs up to the size of the field, and the rivals appear.
class FindingPlayers : public Component {
public:
    void StartFind(Callback<void()> onTap);
    void Tap();  // once they are all there
    bool IsOpen() const { return object->IsActiveSelf(); }

    Ref<Label> prizeText, countText;
    Ref<Object> searching, tapToContinue;       // the second takes the first one's turn
    Ref<GlimraRacePlayers> players;
    std::vector<Ref<Object>> animateObjs;

protected:
    void OnDisable() override;

private:
    Callback<void()> onTap;
};

// The track with the player on it, and the prize at its end. It stands on the race's panel.
class Progress : public Component {
public:
    void Open(const GlimraRaceData& data, bool advance);  // advance: the last win is shown happening
    void Close();
    bool OnContinueButtonPressed();  // true: the hub may close; else the prize is on show
    bool OnTap(bool fromContinueButton);  // the same, anywhere, once the hint is there
    void Claim(Callback<void()> onComplete, int rewardOverride, bool rewardAlreadyGranted);  // the coins fly
    bool IsOpen() const { return object->IsActiveSelf() || prizePanel->IsActiveSelf(); }
    bool IsInitialized() const { return !spawnedPaths.empty(); }
    bool CanTap() const { return tapToContinue->IsActiveSelf(); }

    // Set in the template.
    Ref<RectTransform> headerT;
    Ref<Object> onGoingObj, finishedObj, cloudParent, tapToContinue;
    Ref<Object> pathParent;  // holds the start and perhaps a point for each level but the last, the furthest first
    std::vector<Ref<Object>> pathPoints;  // the route along which points are made where those don't fit
    const Template *pathPointPrefab = nullptr, *botPrefab = nullptr, *playerPrefab = nullptr;
    Ref<Object> startPathPoint, prizePathPoint, botFallParent;
    Ref<GlimraRacePlayers> players;  // also the player's marker
    Ref<Label> timerText, playersText, levelsText, prizeText;
    Ref<Particles> playersParticle, levelsParticle;
    Ref<LocalizedText> descriptionLocalText, shareLocalText;
    Ref<Object> prizePanel, botsParent, prizePlayerT, coinSpawnPoint, coinTargetPoint;
    Ref<Label> prizeTotalRewardText, prizeRewardText;
    std::vector<Ref<Object>> prizeAnimateObjs, prizeAftBotsAnimateObjs;

protected:
    void OnWake() override;
    void OnDisable() override;

private:
    bool SetPath();  // true when it has built a new one
    bool GeneratePoints(int levels);
    void ShowPointsFrom(int first);
    void StandOn(int level);
    void PlayAdvance(int level, bool isRunning);
    void RunCounters(int level, Sequence& show);
    Object* Drop(const Template* form, Sequence& show);
    void PlayEntrance();
    void ShowTime();
    void OnTimerUpdate(int) { ShowTime(); }
    void OnDataUpdate(const GlimraRaceData&) { ShowTime(); }
    void ShowPrizePanel();

    std::vector<Ref<Object>> spawnedPaths;  // from the start to the prize; empty: there is no valid one
    std::vector<Ref<Object>> spawnedPathClones;
    bool isCompleted = false, isClaimed = false, prizeGrantInProgress = false;
    int lastParticipantRemains = 0, prize = 0;
};

}
