/*
 * Starts and ends the gift services and, when switched on, looks into the inbox after a sign-in.
 * Initialize builds one client, registers it under both interfaces and puts the two services on
 * top; Shutdown takes this down in reverse. The sign-in event and the public fetch meet in
 * FetchForUserAsync, which ties the request to one user id, so that an inbox isn't announced to
 * another player.
 */
#include "backend/liveops/gifts/GiftsModule.h"

#include "backend/core/InFlightTaskGuard.h"
#include "backend/core/NakamaApi.h"
#include "backend/core/NakamaModule.h"
#include "backend/liveops/common/LiveOpsModules.h"
#include "backend/liveops/gifts/GiftsClient.h"
#include "backend/liveops/gifts/GiftsDebugService.h"
#include "engine/base/PerRun.h"
#include "engine/base/Text.h"

namespace Nakama::Gifts {

static ModuleEntry entry({ModuleName::Gifts, &GiftsModule::Initialize, &GiftsModule::Shutdown});
static PerRun<bool> autoFetchPendingGiftsOnAuth;
static PerRun<InFlightTaskGuard> inFlightFetchOnAuth;

static LogCategory& Log() { return GiftsLogger::Service(); }

// ---- After a sign-in

static Task<void> FetchForUserAsync(const std::string& userId, const CancellationToken& token) {
    const auto service = DravikServices::TryGet<IGiftsService>();
    if (!service) return Task<void>::FromResult();
    const Callback<bool()> isCurrentUser = CurrentUserTest(userId);
    if (IsBlank(userId)) Log().Warn("FetchPendingGiftsAfterAuthAsync skipped: expected user id is empty.");
    else if (!isCurrentUser || !isCurrentUser())
        Log().Info("FetchPendingGiftsAfterAuthAsync skipped: user " + userId + " is no longer authenticated.");
    else
        return inFlightFetchOnAuth->RunOrJoin(userId, token, [=] {
            token.ThrowIfCancelled();
            return service->FetchPendingGiftsAfterAuthAsync(token, isCurrentUser);
        });
    return Task<void>::FromResult();
}

Task<void> GiftsModule::FetchPendingGiftsAfterAuthAsync(CancellationToken token) {
    const auto api = DravikServices::TryGet<INakamaApiService>();
    if (!api) Log().Warn("FetchPendingGiftsAfterAuthAsync skipped: INakamaApiService is not registered.");
    else if (IsBlank(api->UserId()))
        Log().Warn("FetchPendingGiftsAfterAuthAsync skipped: no authenticated user id is available.");
    else return FetchForUserAsync(api->UserId(), token);
    return Task<void>::FromResult();
}

// Nobody awaits this task, so it has to catch everything itself. The arguments are taken by value
// because they must outlast the event that started it.
static Task<void> FetchPendingGiftsInBackgroundAsync(std::string userId, CancellationToken sessionToken) {
    Log().Info("Post-auth: fetching pending gifts for user " + userId);
    try {
        auto fetching = FetchForUserAsync(userId, sessionToken);
        co_await fetching;
    } catch (...) {
        // A cancelled session is the normal end when a player leaves, so it isn't logged as a
        // warning.
        if (IsCancelledBy(std::current_exception(), sessionToken))
            Log().Info(
                "Post-auth pending-gifts fetch abandoned: user " + userId + " is no longer the authenticated account.");
        else Log().WarnFormat("Post-auth pending-gifts fetch failed: {0}", DescribeFully(std::current_exception()));
    }
}

static Task<void> OnPostAuthenticationCompleted(std::string userId, bool, CancellationToken sessionToken) {
    // The fetch is let go, so the sign-in doesn't wait for the inbox.
    if (*autoFetchPendingGiftsOnAuth) FetchPendingGiftsInBackgroundAsync(userId, sessionToken).Forget();
    return Task<void>::FromResult();
}

static void UpdatePostAuthSubscription() {
    if (!*autoFetchPendingGiftsOnAuth) UnsubscribePostAuthentication(&OnPostAuthenticationCompleted);
    else if (!SubscribePostAuthentication(&OnPostAuthenticationCompleted) &&
             DravikServices::IsRegistered<IGiftsService>())
        Log().Warn("AutoFetchPendingGiftsOnAuth is enabled but INakamaApiService is not registered.");
}

bool GiftsModule::AutoFetchPendingGiftsOnAuth() { return *autoFetchPendingGiftsOnAuth; }

void GiftsModule::SetAutoFetchPendingGiftsOnAuth(bool isOn) {
    // Setting the same value again does nothing, so there is no second subscription.
    if (std::exchange(*autoFetchPendingGiftsOnAuth, isOn) != isOn) UpdatePostAuthSubscription();
}

// ---- Start and end

void GiftsModule::Initialize() {
    if (DravikServices::IsRegistered<IGiftsService>()) return Log().Info("Module already initialized, skipping");
    const auto server = DravikServices::Get<INakamaServer>();
    const auto [client, debugClient] = MakeGiftsClient();
    server->RegisterClient(client);
    server->RegisterClient(debugClient);
    // The callback holds the server and asks it anew at each call, so the service sees the present
    // player and not the one at start.
    DravikServices::Add<IGiftsService>(std::make_shared<GiftsService>(client, [server] { return server->UserId(); }));
    DravikServices::Add<IGiftsDebugService>(std::make_shared<GiftsDebugService>(debugClient));
    // Has to follow the registration of the services, because the warning inside depends on it;
    // this also picks up a flag that was set before the start.
    UpdatePostAuthSubscription();
    Log().Info("Module registered");
}

Task<void> GiftsModule::Shutdown() {
    // The event goes first, so that no new fetch starts while the rest is taken down. The flag
    // keeps its value here.
    UnsubscribePostAuthentication(&OnPostAuthenticationCompleted);
    inFlightFetchOnAuth->Reset();
    if (const auto service = DravikServices::TryGet<IGiftsService>()) {
        auto ending = service->ShutdownAsync();
        co_await ending;
    }
    DravikServices::Remove<IGiftsDebugService>();
    // Initialize takes this registration as the sign that the module is running, so it stays until
    // the service has ended.
    DravikServices::Remove<IGiftsService>();
    if (const auto server = DravikServices::TryGet<INakamaServer>()) {
        server->UnregisterClient<IGiftsDebugClient>();
        server->UnregisterClient<IGiftsClient>();
    }
}

}
