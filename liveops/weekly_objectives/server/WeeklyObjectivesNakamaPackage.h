#pragma once
#include "backend/liveops/custom_features/WeeklyObjectivesSorvanConfigClient.h"
#include "sdk/PackageRegistry.h"

namespace WeeklyObjectives {

// Fetches a week's table for the player who is signed in. What can't be asked throws at the call.
class WeeklyObjectivesSorvanConfigService {
public:
    explicit WeeklyObjectivesSorvanConfigService(std::shared_ptr<IWeeklyObjectivesSorvanConfigClient> client)
        : client(std::move(client)) {}
    bool IsReady() const { return client->IsReady(); }
    Task<RemoteConfigs> GetConfigsAsync(const std::string& instanceId, CancellationToken token = {}) const;

private:
    std::shared_ptr<IWeeklyObjectivesSorvanConfigClient> client;
};
using IWeeklyObjectivesSorvanConfigService = WeeklyObjectivesSorvanConfigService;       // its name in DravikServices

// The game's own backend package: it adds the client to the account's connection, and publishes the service.
class WeeklyObjectivesNakamaPackage final : public IPackage {
public:
    static void Register();

    std::string Name() const override { return "com.harrowby.zubrik.nakama.weeklyobjectives"; }
    std::string DisplayName() const override { return "Zubrik Weekly Objectives"; }
    PackageVersion Version() const override { return {1, 0, 0}; }
    int Priority() const override { return 110; }           // after the backend's
    void Initialize() override;
    void Shutdown() override;
};

// "Development" or "Production" while somebody is signed in to one of them, else empty.
std::string SignedInEnvironment();

}
