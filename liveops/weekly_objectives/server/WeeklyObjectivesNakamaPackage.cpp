/*
 * Brings the weekly table's client into the backend connection and answers whether a player is
 * signed in to an environment that has weeks. A startup hook adds the package to the registry; its
 * Initialize then needs the Nakama server to exist, registers the client there and publishes the
 * service that the weekly refresh looks up. Shutdown takes both away again.
 */
#include "liveops/weekly_objectives/server/WeeklyObjectivesNakamaPackage.h"
#include "backend/core/NakamaApi.h"
#include "engine/base/EnumName.h"
#include "engine/base/Text.h"
#include "engine/scene/Run.h"
#include "sdk/DravikServices.h"

namespace WeeklyObjectives {

using Nakama::INakamaServer;
using Nakama::NakamaEnvironment;

static bool IsSupportedSorvanEnvironment(NakamaEnvironment environment) {
    // In an environment other than these two a signed-in player counts as nobody, so no week is
    // asked for.
    return environment == NakamaEnvironment::Development || environment == NakamaEnvironment::Production;
}

std::string SignedInEnvironment() {
    const auto api = DravikServices::TryGet<Nakama::INakamaApiService>();
    const auto start = api && api->IsUserAuthenticated() ? api->LastInitResult() : nullptr;
    return start && IsSupportedSorvanEnvironment(start->environment) ? std::string(EnumName(start->environment)) : "";
}

// This is a plain function and no coroutine, so its checks run before there is a task. The weekly
// refresh catches what they throw and shows it as a failed fetch.
Task<RemoteConfigs> WeeklyObjectivesSorvanConfigService::GetConfigsAsync(
    const std::string& instanceId, CancellationToken token) const {
    if (!IsReady()) throw InvalidOperationException("Weekly Objectives Nakama client is not ready.");
    if (IsBlank(instanceId)) throw ArgumentException("Weekly Objectives instance ID is required.", "instanceId");
    if (SignedInEnvironment().empty())
        throw InvalidOperationException(
            "Weekly Objectives Sorvan integration requires an authenticated Nakama session.");
    return client->GetConfigsAsync(instanceId, std::move(token));
}

void WeeklyObjectivesNakamaPackage::Register() {
    const auto registry = DravikServices::TryGet<IPackageRegistry>();
    if (registry && !registry->TryGetPackage<WeeklyObjectivesNakamaPackage>())
        registry->AddPackage(std::make_shared<WeeklyObjectivesNakamaPackage>());
}

void WeeklyObjectivesNakamaPackage::Initialize() {
    // A second Initialize must not register another client.
    if (DravikServices::IsRegistered<IWeeklyObjectivesSorvanConfigService>()) return;
    const auto server = DravikServices::TryGet<INakamaServer>();
    if (!server) throw InvalidOperationException("Nakama must initialize before Weekly Objectives.");
    const auto client = MakeWeeklyObjectivesSorvanConfigClient();
    // The client joins the connection first, so whoever finds the service has a client that is
    // already registered.
    server->RegisterClient(client);
    DravikServices::Add<IWeeklyObjectivesSorvanConfigService>(
        std::make_shared<WeeklyObjectivesSorvanConfigService>(client));
}

void WeeklyObjectivesNakamaPackage::Shutdown() {
    // The service goes first, so nobody can look it up while its client is being removed.
    DravikServices::Remove<IWeeklyObjectivesSorvanConfigService>();
    if (const auto server = DravikServices::TryGet<INakamaServer>())
        server->UnregisterClient<IWeeklyObjectivesSorvanConfigClient>();
}

static StartupHook registerPackage(
    StartupPhase::BeforeSplash, 110, "weekly objectives package", &WeeklyObjectivesNakamaPackage::Register);

}
