#pragma once
#include "backend/standin/StandInInstances.h"

namespace Nakama {

// The stand-in server's daily rewards. Days begin at midnight UTC; coming on the next one lengthens the streak, and
// missing one stops it until it is resurrected or forfeited. A track begins anew after its last step.
class StandInDailyRewards final : public StandInService, public StandInQuirks {
public:
    // For Refuse, Hold and Calls.
    static constexpr const char* sync = "DailyReward/DailyRewardSync";
    static constexpr const char* claim = "DailyReward/DailyRewardClaim";

    using Track = std::vector<std::map<std::string, int>>;  // the rewards of its steps, which count from 1
    struct Streak {
        int length = 1;
        bool isStopped = false;
        int64_t lastDay = 0;                    // none before the first call
        int forfeits = 0;
        std::map<std::string, std::set<int>> claimedDays;  // by track
    };

    explicit StandInDailyRewards(StandInBackend& backend);
    JsonValue Save() const override;
    void Load(const JsonValue& json) override;
    void OnAccountDeleted(const std::string& userId) override { users.erase(userId); }

    std::map<std::string, Track> usualTracks;   // "free"
    std::map<std::string, std::map<std::string, Track>> tracksByContainer;  // of those that have others
    std::map<std::string, std::map<std::string, Streak>> users;  // by user, then by container

private:
    struct Handlers;
    StandInBackend& backend;
};

}
