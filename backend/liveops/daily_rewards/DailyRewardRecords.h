// What the daily rewards keep on the device: one record of each kind for all containers of a player.
#pragma once
#include "backend/liveops/daily_rewards/DailyRewardData.h"
#include "backend/storage/StorageObject.h"

namespace Nakama::DailyRewards {

struct DailyRewardDataCache : StorageObject {
    std::map<std::string, DailyRewardDataPtr> dataByContainerId;
};

// A claim that was sent and whose outcome hasn't been seen. It is never sent again.
struct PendingClaim {
    std::string containerId, trackId;
    int stepNum = 0;
    bool operator==(const PendingClaim&) const = default;
};

// The journal of claims.
struct PendingDailyRewardClaimsCache : StorageObject {
    std::vector<PendingClaim> claims;
    std::vector<PendingClaim> settled;  // while the stored claims couldn't be read; not stored
    void Add(const PendingClaim& claim);        // each once
    static void Merge(const StorageObject& stored, StorageObject& noted);
};

}
