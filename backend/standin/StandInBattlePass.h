#pragma once
#include "backend/standin/StandInInstances.h"

namespace Nakama {

// The stand-in server's battle pass: the same two tracks for every instance, and each player's progress in each. It
// takes the balance and the claims as they are reported.
class StandInBattlePass final : public StandInService, public StandInQuirks {
public:
    // For Refuse, Hold and Calls.
    static constexpr const char* sync = "BattlePass/BattlePassSync";
    static constexpr const char* unlock = "BattlePass/BattlePassUnlockTrack";

    using Amounts = std::map<std::string, int>;
    struct Milestone {
        int tokens = 0;
        Amounts rewards;
    };
    struct Track {
        bool isPremium = false;
        std::vector<Milestone> milestones;  // numbered from 1
    };
    struct PassProgress {
        Amounts balance;
        std::map<std::string, std::set<int>> claimed;  // both by track
        std::map<std::string, bool> locked;  // where it isn't as the track began
        int infiniteClaimCount = 0;
    };

    explicit StandInBattlePass(StandInBackend& backend);
    JsonValue Save() const override;
    void Load(const JsonValue& json) override;
    void OnAccountDeleted(const std::string& userId) override { users.erase(userId); }

    std::map<std::string, Track> tracks;  // "free" and "battlepass_premium"; any other is refused
    std::map<std::string, std::string> tags{{"UnlockLevel", "60"}, {"TokensEasy", "3"}, {"TokensMedium", "3"},
        {"TokensHard", "6"}, {"TokensVeryHard", "9"}, {"ProductId", "glimrapass_zubrik"}};
    Milestone infiniteReward{100, {{"coin", 50}}};
    int maxInfiniteClaims = 0;
    std::map<std::string, std::map<std::string, PassProgress>> users;  // by user, then by instance
    int refusedTracks = 0;  // so many of the next unlocks, though their track exists
    bool refusesOpenTracks = false;

private:
    struct Handlers;
    StandInBackend& backend;
};

}
