#include "game/end_of_level/EventsAtStake.h"
#include "app/startup/InitializeManager.h"
#include "liveops/foundation/core_streak/CoreStreakConfig.h"
#include "liveops/foundation/missions/QuestManager.h"
#include "liveops/race_journey/journey/GlimraJourneyManager.h"
#include "liveops/race_journey/race/GlimraRaceManager.h"
#include "liveops/tournament/GlimraRushManager.h"

static const GlimraRace::GlimraRaceManager* TheRace() { return GlimraRace::GlimraRaceManager::instance; }
static GlimraRush::GlimraRushManager* Tournament() { return GlimraRush::GlimraRushManager::instance; }

bool EventsAtStake::IsRaceDay() { return TheRace() && TheRace()->IsAvailableNow(); }
bool EventsAtStake::IsRaceRunning() { return TheRace() && TheRace()->IsActive() && !TheRace()->IsCompleted(); }
EventsAtStake::RaceProgress EventsAtStake::Race() {
    return TheRace() ? RaceProgress{TheRace()->currentData.completedLevels, TheRace()->TotalLevels()} : RaceProgress();
}

bool EventsAtStake::IsStreakRunning() {
    return CoreStreakConfig::InUse() && CoreStreakConfig::InUse()->ShouldShowEGP();
}

bool EventsAtStake::IsTournamentShown() {
    const InitializeManager* hub = InitializeManager::instance;
    return hub && hub->glimraRushAB.isGroupB && Tournament() && Tournament()->currentData.isStarted;
}

bool EventsAtStake::IsJourneyStageRunning() {
    const GlimraJourney::GlimraJourneyManager* journey = GlimraJourney::GlimraJourneyManager::instance;
    if (!journey || !journey->IsScheduledNow() || !journey->currentData.IsStageGrindActive()) return false;
    const int64_t now = journey->CurrentTimeStampUTCNow(), end = journey->currentData.eventEndTime;
    return now && (end < 1 || now < end);  // without a trusted clock the loss doesn't count
}

std::vector<const char*> EventsAtStake::All() {
    std::vector<const char*> names;
    if (IsStreakRunning()) names.push_back("your win streak");
    if (QuestManager::instance && QuestManager::instance->IsStreakAtStake()) names.push_back("your wins for the gift");
    if (Tournament() && Tournament()->IsActiveEventRunning() && Tournament()->HasStreakAtOrAboveX5())
        names.push_back("your multiplier");
    if (IsRaceRunning()) names.push_back("the race");
    if (IsJourneyStageRunning() && GlimraJourney::GlimraJourneyManager::instance->currentData.currentStreakInStage > 0)
        names.push_back("your journey stage");
    return names;
}

void EventsAtStake::TellLevelLeft() {
    if (Tournament()) Tournament()->OnLevelFailed();
}
void EventsAtStake::TellLevelRetried() {
    if (Tournament()) Tournament()->OnLevelFailedTryAgain();
}
