// Typed clients of the server's smaller services: updates, users and remote configuration. One call for
// each operation; failures arrive as they are, and wrong arguments fail the task, unsent.
#pragma once
#include "backend/core/NakamaServer.h"
#include "backend/core/Records.h"

namespace Nakama {

// Whether this version of the app may still play.
class IUpdateCheckClient : public INakamaClient {
public:
    virtual Task<CompetitiveEventsMinVersionResp> GetCompetitiveEventsMinVersion(CancellationToken token = {}) = 0;
    // Answers with the same type as the getter above, while the reset below answers with nothing,
    // so whoever needs the value after a reset has to ask for it again.
    virtual Task<CompetitiveEventsMinVersionResp> UpdateCompetitiveEventsMinVersion(
        std::string minVersionCompetitiveEvents, CancellationToken token = {}) = 0;
    virtual Task<void> ResetCompetitiveEventsMinVersion(CancellationToken token = {}) = 0;
    virtual Task<UpdateCheckResponse> UpdateCheck(
        MobilePlatform platform, std::string currentVersion, CancellationToken token = {}) = 0;
    // A rule has no id here. Adding and removing take the same four values, so whoever means to
    // take a rule back must still know its platform, both versions and its action.
    virtual Task<bool> AddUpdateCheckRule(MobilePlatform platform, std::string versionStart, std::string versionEnd,
        UpdateCheckAction action, CancellationToken token = {}) = 0;
    virtual Task<bool> RemoveUpdateCheckRule(MobilePlatform platform, std::string versionStart, std::string versionEnd,
        UpdateCheckAction action, CancellationToken token = {}) = 0;
    virtual Task<bool> ClearAllUpdateCheckRules(CancellationToken token = {}) = 0;
};

class IUserClient : public INakamaClient {
public:
    virtual std::string UserId() const = 0;     // of the present session
    // The user is an argument and isn't filled in from UserId(), so a caller who means the present
    // player has to pass that id.
    virtual Task<UserClientAttributes> GetUserClientAttributesAsync(
        std::string userId, CancellationToken token = {}) = 0;
    virtual Task<UserLastActiveTime> GetUserLastActiveTimeAsync(std::string userId, CancellationToken token = {}) = 0;
};

class IOmbrelClient : public INakamaClient {
public:
    virtual Task<ConfigResponse> SetOmbrelConfigDebug(
        std::string id, std::string json, CancellationToken token = {}) = 0;
    virtual Task<ConfigResponse> GetOmbrelConfig(
        std::string id, std::string featureId, CancellationToken token = {}) = 0;
    // Takes and answers the same types as GetOmbrelConfig, so nothing in the type of the answer
    // tells which of the two was called.
    virtual Task<ConfigResponse> GetOmbrelConfigWithFallback(
        std::string id, std::string featureId, CancellationToken token = {}) = 0;
};

std::shared_ptr<IUpdateCheckClient> MakeUpdateCheckClient();
std::shared_ptr<IUserClient> MakeUserClient();
std::shared_ptr<IOmbrelClient> MakeOmbrelClient();

}
