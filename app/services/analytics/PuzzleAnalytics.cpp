#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "game/flow/GameManager.h"
#include <algorithm>

// unbuilt: no scene holds it yet
TYPE_TABLE(PuzzleAnalytics, Component);

PerRun<Ref<PuzzleAnalytics>> PuzzleAnalytics::Instance;

void PuzzleAnalytics::OnWake() {                // unbuilt: stored counters
    if (!Instance) Instance = this;
}
void PuzzleAnalytics::OnStart() {}              // unbuilt

void PuzzleAnalytics::ResetAttemptValues() {
    softCurrencyUsed = objectivesLeft = nbInGameBoostersUsed = egpsUsed = movesUsed = movesLeft = 0;
    booster1_addslot = booster2_moveblockedbox = booster3_fillabox = booster4_used = 0;
    AddCoinBalance(0);
}

static void AddTo(int& counter, int delta) { counter = std::max(counter + delta, 0); }
void PuzzleAnalytics::AddSoftCurrencyUsed(int delta) { AddTo(softCurrencyUsed, delta); }
void PuzzleAnalytics::AddObjectivesLeft(int delta) { AddTo(objectivesLeft, delta); }
void PuzzleAnalytics::AddEgpsUsed(int delta) { AddTo(egpsUsed, delta); }
void PuzzleAnalytics::AddMovesUsed(int delta) { AddTo(movesUsed, delta); }
void PuzzleAnalytics::AddMovesLeft(int delta) { AddTo(movesLeft, delta); }
void PuzzleAnalytics::AddCoinBalance(int delta) {
    coin_balance = (GameManager::instance ? GameManager::instance->money : 0) + std::max(delta, 0);
}

void PuzzleAnalytics::AddBooster(BoosterTypes type) {
    const auto* hub = InitializeManager::instance.Get().Get();
    const int place = hub && hub->remoteBoosterConfig ? hub->remoteBoosterConfig->GetBoosterIndex(type) : int(type);
    int* counters[] = {&booster1_addslot, &booster2_moveblockedbox, &booster3_fillabox, &booster4_used};
    if (place < 0 || place >= int(std::size(counters)))
        return LogError("This {0} booster index is not implemented yet!", place);
    ++*counters[place];
    nbInGameBoostersUsed = booster1_addslot + booster2_moveblockedbox + booster3_fillabox + booster4_used;
}

void PuzzleAnalytics::OnGameStart(int levelId, int objects, const std::string&, int) {  // unbuilt: the report
    level = levelId;
    numberObjects = objects;
}
void PuzzleAnalytics::OnGameFinish(int) {}  // unbuilt
void PuzzleAnalytics::LevelEndEvent(int) {}  // unbuilt
void PuzzleAnalytics::OnItemTransaction(ItemIAP, int, int, Placement, ItemIAP, int) {}  // unbuilt
void PuzzleAnalytics::OOLCCustomEvent(OOLCTypes) {}  // unbuilt
