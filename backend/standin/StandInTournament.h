#pragma once
#include "backend/standin/StandInInstances.h"

namespace Nakama {

// The stand-in server's streak tournament, in whatever container is asked for. A cycle is a day from midnight UTC; a
// player's first sync in it joins a race against bots that score evenly until its end. A finished race stands in the
// way of the next one until its reward is claimed, unless nothing was scored in it.
class StandInTournament final : public StandInService {
public:
    static constexpr int cycleSeconds = 86400;
    static std::string Method(const char* name) { return std::string("StreakTournament/StreakTournament") + name; }

    struct Race {
        int cycleId = 0, progress = 0, step = 0, lastClaimedMilestone = 0, participations = 0;
        bool isFinished = false, isRewardClaimed = false;
        std::map<std::string, int> botScores;  // that a tester has set
    };

    // What the operators have set up.
    struct Rules {
        std::string itemId = "level", rewardName = "coins";
        int paidRanks = 3;
        std::map<std::string, std::string> tags;
        bool namesRunningCycle = false;  // beside a finished race, in place of that race's own
    };
    static Rules RulesOfTheGame() { return {"level_win", "coin", 30, {{"UnlockLevel", "1"}}, true}; }

    explicit StandInTournament(StandInBackend& backend);
    JsonValue Save() const override;
    void Load(const JsonValue& json) override;
    void OnAccountDeleted(const std::string& userId) override { races.erase(userId); }
    int CurrentCycle() const { return int(backend.Now().UnixSeconds() / cycleSeconds); }

    std::map<std::string, std::map<std::string, Race>> races;  // by user id and container
    StandInQuirks quirks;
    Rules rules;

private:
    template <class Request, class Answer, class Handler> void On(const char* name, Handler handler);
    template <class Request, class Answer, class Change> void OnChange(const char* name, Change change);
    void AddSync();
    void AddQuestions();
    void AddDebugCalls();
    void Join(Race& race) const;

    StandInBackend& backend;
};

}
