#pragma once
#include "backend/standin/StandInInstances.h"

namespace Nakama {

// The stand-in server's lava quest, in whatever container is asked for. A cycle is a day from midnight UTC. A run ends
// with its cycle, unless its prize is still to be claimed; who has claimed one starts no other in that cycle.
class StandInQuest final : public StandInService {
public:
    static constexpr int cycleSeconds = 86400;
    static std::string Method(const char* name) { return std::string("LavaQuest/LavaQuest") + name; }

    struct Rules {
        std::vector<int> survivors = {100, 50, 20};  // one for each level
        int prizeCoins = 100, maxResurrect = 1, maxFailures = 0, cooldownSeconds = 600;
    };
    enum class State { NotJoined, Running, Won, Lost, Claimed };
    struct Run {
        State state = State::NotJoined;
        int id = 0;                             // also how many were started
        int cycle = 0, step = 0, resurrects = 0;
        int64_t lostAtUnix = 0;
        std::vector<int> survivors;
    };

    explicit StandInQuest(StandInBackend& backend);
    JsonValue Save() const override;
    void Load(const JsonValue& json) override;
    void OnAccountDeleted(const std::string& userId) override { runs.erase(userId); }

    Rules rules;
    std::map<std::string, std::map<std::string, Run>> runs;  // the last one, by user id and container
    StandInQuirks quirks;

private:
    template <class Request, class Answer, class Handler> void On(const char* name, Handler handler);
    void AddSync();
    void AddStart();
    void AddDebugCalls();
    void Begin(Run& run) const;
    bool Expire(Run& run) const;                // whether it went with its cycle just now
    int64_t Now() const { return backend.Now().UnixSeconds(); }

    StandInBackend& backend;
};

}
