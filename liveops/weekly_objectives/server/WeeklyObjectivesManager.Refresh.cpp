// Asks the server which week runs for the player who is signed in, and puts its table in force.
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "backend/core/NakamaApi.h"
#include "backend/liveops/instances/FeatureInstanceModule.h"
#include "backend/storage/StorageModule.h"
#include "engine/base/Log.h"
#include "engine/base/RaisedFlag.h"
#include "engine/platform/Preferences.h"
#include "liveops/foundation/LiveOpsLevelReceiptStore.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/weekly_objectives/server/SorvanBinding.h"
#include "liveops/weekly_objectives/server/WeeklyObjectivesNakamaPackage.h"
#include "liveops/weekly_objectives/server/WeeklyObjectivesSorvanConfig.h"
#include "liveops/weekly_objectives/ui/WeeklyObjectivesCanvasController.h"

namespace WeeklyObjectives {

using namespace VroskTemplate::LiveOpsReceipts;
using Manager = WeeklyObjectivesManager;
using Nakama::FeatureState;
using Nakama::INakamaApiService;

namespace {

// Answers only when the receipt store's current identity matches both the account and the
// environment. Anything else gives nullopt, and both callers then leave the store as it is, so one
// player's levels aren't tied to another's week.
std::optional<LiveOpsReceiptIdentity> ReceiptIdentityOf(const std::string& userId, const std::string& environment) {
    LiveOpsReceiptIdentity identity;
    if (!LiveOpsLevelReceiptStore::TryGetCurrentIdentity(identity) || identity.accountId != userId ||
        identity.environment != environment)
        return std::nullopt;
    return identity;
}

// Lets the levels that this run of the game has seen so far count for the week, too.
void BindEarlierReceipts(
    const SorvanAssignment& week, const Nakama::FeatureInstanceListResult& list, int64_t answeredAt) {
    const auto source = std::ranges::find_if(list.instances, [&](const Nakama::FeatureInstance& one) {
        return one.instanceId == week.instanceId && one.containerId == week.containerId &&
               one.state == FeatureState::Running;
    });
    const auto identity = ReceiptIdentityOf(week.scope.userId, week.scope.environment);
    int64_t now = 0;
    // A gap here just leaves the earlier levels unbound, and the week itself goes on. The trusted
    // time may not be there yet, as the refresh merely starts its sync.
    if (source == list.instances.end() || !source->timingData || !identity ||
        !OfferPopupTime::TryGetTrustedUnixNowSeconds(now))
        return;
    LiveOpsLevelReceiptStore::SetVerifiedInstanceFromServerRelativeTiming(LiveOpsReceiptConsumer::Weekly, *identity,
        week.instanceId, true, source->timingData->startDeltaSeconds, source->timingData->endDeltaSeconds, answeredAt,
        now);
}

bool IsRunning(const Nakama::FeatureInstanceTiming& timing) {
    // The state alone isn't enough, since the end may have passed while it still says Running. An
    // end equal to the start, or before it, is refused too.
    return timing.isValid && timing.state == FeatureState::Running && timing.endUtc > timing.startUtc &&
           !timing.HasEnded();
}

}

// ---- what starts a refresh

void Manager::OnSorvanApiRegistered(const std::shared_ptr<INakamaApiService>& api) {
    // Registering the same service again changes nothing. Otherwise the old subscription goes
    // before the new one is made, so a replaced service no longer calls back. Null just
    // unsubscribes, which is how OnDestroy uses it.
    if (api == sorvanApi) return;
    if (sorvanApi) sorvanApi->UnsubscribeOnInitCompleted(this, &Manager::OnSorvanInitCompleted);
    sorvanApi = api;
    if (!api) return;
    api->SubscribeOnInitCompleted(this, &Manager::OnSorvanInitCompleted);
    // A sign-in completed before this subscription may already have sent its event, so the refresh
    // starts here.
    if (api->IsUserAuthenticated()) StartSorvanRefresh();
}

void Manager::OnSorvanStorageRegistered(const StorageService& storage) {
    if (storage == sorvanStorageSubscription) return;
    if (sorvanStorageSubscription) sorvanStorageSubscription->onSynced.Remove(this, &Manager::OnSorvanStorageSynced);
    sorvanStorageSubscription = storage;
    if (storage) storage->onSynced.Add(this, &Manager::OnSorvanStorageSynced);
}

void Manager::OnSorvanInitCompleted(const Nakama::NakamaInitEventArgs& result) {
    // Storage is bound again even when the init failed; just the refresh needs success. The null
    // step is required, because OnSorvanStorageRegistered returns early for a storage it already
    // holds and wouldn't add the listener again.
    if (StorageService storage; Nakama::StorageModule::TryGetApi(storage)) {
        OnSorvanStorageRegistered(nullptr);     // anew: a logout drops the storage's listeners
        OnSorvanStorageRegistered(storage);
    }
    if (result.IsSuccess()) StartSorvanRefresh();
}

Routine Manager::PollSorvanConfig() {
    for (;;) {
        // A tick that finds a refresh still running ends at its flag, so a slow server doesn't
        // pile up requests. The wait is in unscaled time, so a paused or slowed game keeps
        // polling.
        StartSorvanRefresh();
        co_await UnscaledSeconds(30);
    }
}

void Manager::OnDestroy() {
    DisposeSorvanState();
    OnSorvanApiRegistered(nullptr);
    OnSorvanStorageRegistered(nullptr);
}

void Manager::StartSorvanRefresh() { RefreshSorvanConfigAsync().Forget(); }

Task<bool> Manager::RefreshSorvanAfterReconnectAsync(bool requireActiveConfig) {
    if (!UsesSorvanConfig()) co_return false;
    auto refreshing = RefreshSorvanConfigAsync();
    co_await refreshing;
    // A failed fetch ends in SorvanConfigStatus and not in an exception, so completion alone says
    // little. A caller that needs an active config passes true and gets the answer of
    // HasVerifiedSorvanConfig; with false the result is true either way.
    co_return !requireActiveConfig || HasVerifiedSorvanConfig();
}

// ---- the refresh

// Asked again after each wait: what was begun for one player ends when another has come.
bool Manager::IsCurrentSorvanUser(const std::string& userId) const {
    return IsServerBacked() && SignedInEnvironment() == sorvanEnvironment &&
           DravikServices::Get<INakamaApiService>()->UserId() == userId;
}

Task<void> Manager::RefreshSorvanConfigAsync() {
    // The poll, the init event and a reconnect can overlap; whoever comes second returns without
    // waiting. The flag stays raised across the awaits below and drops when the coroutine ends,
    // also after an error.
    if (sorvanRefreshInProgress) co_return;
    const RaisedFlag running(sorvanRefreshInProgress);
    const std::string environment = SignedInEnvironment();
    const auto tables = DravikServices::TryGet<IWeeklyObjectivesSorvanConfigService>();
    if (environment.empty() || !DravikServices::IsRegistered<Nakama::IFeatureInstanceService>() || !tables ||
        !tables->IsReady()) {
        SorvanConfigStatus = "Waiting for authenticated Nakama and Sorvan services";
        co_return;
    }
    try {
        FollowSorvanUser(DravikServices::Get<INakamaApiService>()->UserId(), environment);
        // One time limit covers the whole chain: list, preload, table and binding share this
        // token, so that a hung request doesn't keep later refreshes out.
        const CancellationSource limit(SorvanTimeoutSeconds);
        auto resolving = ResolveSorvanWeekAsync(sorvanUserId, limit.Token());
        co_await resolving;
    } catch (const std::exception& error) {
        SorvanConfigStatus = Format("Fetch failed: {0}: {1}", TypeNameOfError(std::current_exception()), error.what());
        LogWarning("[WeeklyObjectivesManager] Sorvan config refresh failed: {0}", error.what());
    }
    FlushSorvanProgressAsync().Forget();        // what a binding or a failure has held back keeps the next week away
}

// Nothing of the previous player stays in view.
void Manager::FollowSorvanUser(const std::string& userId, const std::string& environment) {
    // The poll comes through here every 30 seconds, and for an unchanged player it must not touch
    // the week in force.
    if (userId == sorvanUserId && environment == sorvanEnvironment) return;
    if (IsServerBacked()) {
        DisposeSorvanState();
        currentData = {};
    }
    sorvanUserId = userId;
    sorvanEnvironment = environment;
    SetSorvanUnavailable("Waiting for this player's config");
}

// userId is taken by value: the coroutine keeps the player it began for, while sorvanUserId may
// change during a wait. A reference to the member would follow that change, and the checks after
// each wait would pass for the wrong player.
Task<void> Manager::ResolveSorvanWeekAsync(std::string userId, CancellationToken token) {
    const auto directory = Nakama::FeatureInstanceModule::Api();
    OfferPopupTime::EnsureTrustedServerSyncStarted();
    // Without this the list could come from the cache, and a week that has ended or changed on the
    // server would go unseen.
    directory->InvalidateListCache();
    auto listing = directory->List(token);
    co_await listing;
    // Read right after the answer, before the table is fetched, because the relative timings that
    // BindEarlierReceipts hands on count from this moment. Read later, it would shift the week by
    // the time spent waiting.
    const int64_t answeredAt = LiveOpsLevelReceiptStore::GetCurrentSessionMonotonicMilliseconds();
    if (!IsCurrentSorvanUser(userId)) co_return;
    if (listing.Result().IsFailure()) {
        SorvanConfigStatus = "Instance list failed: " + listing.Result().Error().ToString();
        co_return;
    }

    const Nakama::FeatureInstanceList list = listing.Result().Value();
    Nakama::FeatureInstanceContainerEntry entry;
    std::string error;
    if (!WeeklyObjectivesSorvanResolution::TrySelectRunning(list, entry, error)) co_return SetSorvanUnavailable(error);
    SorvanAssignment week{{sorvanEnvironment, userId}, entry.containerId, entry.instanceId};
    if (!directory->TryGetTiming(week.containerId, week.timing) || !IsRunning(week.timing))
        co_return SetSorvanUnavailable("Running instance has no valid server timing");
    // Another week is in force, and its table is switched off before the next one is fetched. A
    // new version of the same instance doesn't come here, so the old version stays active while
    // the new one loads.
    if (sorvanConfigReady && !IsInForce(week.containerId, week.instanceId))
        SetSorvanUnavailable("New container config is loading");  // what the old week owes is being written down

    Task<Nakama::StorageObjects> preloading;
    // The saved records are requested before the table, so that the binding has less to wait for.
    // For a week already in force, or without synced storage, the task stays empty and reaches
    // BindSorvanStateAsync like that.
    if (!IsInForce(week.containerId, week.instanceId) && SyncedStorage())
        preloading = SyncedStorage()->LoadsAsync(WeeklyRecordTypes(), token);
    auto fetching =
        DravikServices::Get<IWeeklyObjectivesSorvanConfigService>()->GetConfigsAsync(week.instanceId, token);
    const RemoteConfigs configs = co_await fetching;
    if (!IsCurrentSorvanUser(userId)) co_return;
    if (!WeeklyObjectivesSorvanResolution::TryResolve(list, configs, entry, week.table, error))
        co_return SetSorvanUnavailable("Config invalid: " + error);
    week.version = configs.front().id;
    week.rawConfigJson = configs.front().value;
    {
        const SavesTogether save;  // with a full disk the week goes on
        SetVerifiedWeeklyReceiptContext(userId, sorvanEnvironment, week.instanceId, week.timing);
        BindEarlierReceipts(week, *list, answeredAt);
    }

    // A poll that finds the same container, instance and version goes straight to the replays. If
    // v1 is in force and the server now answers v2 for the same instance, IsInForce is true but
    // the version differs, so the binding runs again. A deferred migration forces it as well.
    if (!IsInForce(week.containerId, week.instanceId) || legacyMigrationDeferred ||
        SorvanConfigVersion != week.version) {
        SorvanConfigStatus = "Loading cloud progress and reward journal";
        {
            // The inner block ends before PutInForce, so login tracking and notifications run with
            // this flag down.
            const RaisedFlag isBinding(sorvanStateBinding);
            auto binding = BindSorvanStateAsync(week, preloading, token);
            // Without a binding the week isn't put in force. The condition above still holds then,
            // so the next refresh tries again.
            if (const bool isBound = co_await binding; !isBound || !IsCurrentSorvanUser(userId)) co_return;
        }
        PutInForce(week);
    }
    SorvanConfigStatus = "Ready";
    // Both replays need the week in force. They run on each refresh that gets this far, even if it
    // changed nothing.
    ReplayPendingLevelReceipts();
    ReplayPendingPurchaseIntents();
}

bool Manager::IsInForce(const std::string& containerId, const std::string& instanceId) const {
    // The version is left out on purpose of the comparison: a changed table for the same instance
    // is still the same week.
    return sorvanConfigReady && SorvanContainerId == containerId && sorvanInstanceId == instanceId;
}

void Manager::SetVerifiedWeeklyReceiptContext(const std::string& userId, const std::string& environment,
    const std::string& instanceId, const Nakama::FeatureInstanceTiming& timing) const {
    // The third time is the present as the server's timing gives it, worked back from the end:
    // with an end at 18:00 and two hours remaining it is 16:00.
    if (const auto identity = ReceiptIdentityOf(userId, environment))
        LiveOpsLevelReceiptStore::SetVerifiedInstance(LiveOpsReceiptConsumer::Weekly, *identity, instanceId,
            timing.startUtc.Ticks(), timing.endUtc.Ticks(), (timing.endUtc - timing.remaining).Ticks());
}

void Manager::PutInForce(const SorvanAssignment& week) {
    SorvanContainerId = week.containerId;
    SorvanConfigVersion = week.version;
    config = std::make_shared<WeeklyObjectivesConfig>(week.table);
    // Table and ready flag are set before TrackDailyLogin and the notification, so that both find
    // the new week.
    sorvanConfigReady = true;
    LastLoadSourceDescription = "Sorvan " + week.scope.environment + " custom feature";
    TrackDailyLogin();
    NotifySorvanConfigChanged();
}

void Manager::SetSorvanUnavailable(const std::string& status) {
    SorvanConfigStatus = status;
    LastLoadSourceDescription = "Sorvan (no active config)";
    // The texts above change on each call, but listeners hear of it once: with nothing active any
    // more, a poll that fails every 30 seconds doesn't refresh the screens again.
    if (!sorvanConfigReady && !config->isActive) return;
    sorvanConfigReady = false;
    config = std::make_shared<WeeklyObjectivesConfig>(*config);  // the hub's own stays on
    config->isActive = false;
    SorvanContainerId = SorvanConfigVersion = "-";
    NotifySorvanConfigChanged();
}

void Manager::NotifySorvanConfigChanged() {
    onDataUpdate(currentData);
    if (auto* screens = WeeklyObjectivesCanvasController::Find()) screens->CheckWeeklyMissions();
}

}
