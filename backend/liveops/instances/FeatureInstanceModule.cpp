/*
 * Puts the instance directory together and takes it apart again. Initialize needs the server and
 * its user client to be there already; it registers two new clients and builds the services on
 * them. From then on each sign-in drops the kept list, until Shutdown undoes the steps in reverse.
 */
#include "backend/liveops/instances/FeatureInstanceModule.h"

#include "backend/core/NakamaModule.h"
#include "backend/liveops/common/LiveOpsModules.h"
#include "backend/liveops/instances/FeatureInstanceClients.h"
#include "backend/liveops/instances/FeatureInstanceDebugService.h"
#include "backend/session/ServerClients.h"
#include "sdk/TrustedTimeService.h"

namespace Nakama {

static ModuleEntry entry(
    {ModuleName::FeatureInstance, &FeatureInstanceModule::Initialize, &FeatureInstanceModule::Shutdown});

// The arguments are ignored, so the list is dropped even when the same player signs in again,
// which the user id test in List would not notice.
static Task<void> InvalidateListCacheOnPostAuthentication(std::string, bool, CancellationToken) {
    if (const auto service = DravikServices::TryGet<IFeatureInstanceService>()) service->InvalidateListCache();
    return Task<void>::FromResult();
}

void FeatureInstanceModule::Initialize() {
    const auto server = DravikServices::Get<INakamaServer>();
    const auto userClient = server->GetClient<IUserClient>();
    const auto client = MakeFeatureInstanceClient();
    const auto debugClient = MakeFeatureInstanceDebugClient();
    server->RegisterClient(client);
    server->RegisterClient(debugClient);
    // The trusted clock may be missing; the service then uses the device's clock.
    DravikServices::Add<IFeatureInstanceService>(
        std::make_shared<FeatureInstanceService>(client, userClient, DravikServices::TryGet<ITrustedTimeService>()));
    DravikServices::Add<IFeatureInstanceDebugService>(std::make_shared<FeatureInstanceDebugService>(debugClient));
    SubscribePostAuthentication(&InvalidateListCacheOnPostAuthentication);
}

Task<void> FeatureInstanceModule::Shutdown() {
    UnsubscribePostAuthentication(&InvalidateListCacheOnPostAuthentication);
    DravikServices::Remove<IFeatureInstanceDebugService>();
    DravikServices::Remove<IFeatureInstanceService>();
    // The server may have been removed before this module, and then there is nothing to unregister
    // from.
    if (const auto server = DravikServices::TryGet<INakamaServer>()) {
        server->UnregisterClient<IFeatureInstanceDebugClient>();
        server->UnregisterClient<IFeatureInstanceClient>();
    }
    return Task<void>::FromResult();
}

}
