#pragma once
#include "engine/fwd.h"
#include <map>
#include <memory>

namespace nakama::api {
class OBParams;
}

namespace Nakama {

// What the server tells players apart by: facts about player, device and sessions.
struct ObParams {
    int appOpenCount = 0;
    std::string appVersion, bundleId, deviceManufacturer, deviceModel;
    int gamesCount = 0;
    std::string platform;
    int sessionCount = 0;
    std::string userId, dvkVersion, advertisingId;
    int bestScore = 0;
    std::string developerDeviceId, level, winRate, adjustAdId, locale, sessionId;
    int activityDaysCount = 0, daysSinceInstall = 0, lastActiveSince = 0;
    std::map<std::string, std::string> customParams;            // all that no field above took
};

struct ObParamsFactory {
    using Params = std::map<std::string, std::string>;
    static Task<ObParams> GetDVKParamsAsync(std::string userId);            // of this moment
    static void SetSource(Callback<Task<Params>()> source);  // for this run, in place of the SDK's; none: that again
};

struct NakamaProtoMapper {
    static void MapObParams(const ObParams& params, nakama::api::OBParams& wire);
};

}
