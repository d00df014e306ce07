// The package's log, settings and caches, and its types as the shared container classes know them.
#pragma once
#include "backend/liveops/common/ContainerHandler.h"
#include "backend/liveops/lava_quest/LavaQuestClients.h"

namespace Nakama::LavaQuest {

struct LavaQuestLogger {
    static LogCategory& Service();
};

// Every operation that may reach the server, straight into the engine's log.
struct LavaQuestRpcTrace {
    static constexpr const char* Tag = "[LAVAQUEST_RPC_TRACE]";
    static void Log(const std::string& message) { LogInfo("{0} {1}", Tag, message); }
};

using LavaQuestRetryPolicy = InlineRetryPolicy;

// content/settings/LavaQuestSettings.json.
struct LavaQuestSettingsAsset : SettingsAsset<LavaQuestSettingsAsset> {
    bool enabled = true;
    bool autoInitializeOnAuth = true;
};
using ILavaQuestSettings = LavaQuestSettingsAsset;

// What a container has reported, so that no fact is reported twice.
struct LavaQuestAnalyticsEmitState {
    std::optional<int> stepReachedRunId;
    int stepReachedLiveOpsStep = -1;
    std::optional<int> streakResurrectedRunId;
    int streakResurrectedResurrectCount = -1;
    std::optional<int> streakBrokenRunId, streakBrokenResurrectCount, streakBrokenFailedAtStep;
};

// The quests of the signed-in player, on this device only. The service loads it; its handlers write into it.
struct LavaQuestDataCache : StorageObject {
    bool HasStorageData() const;
    int KeepOnly(const std::vector<std::string>& containerIds);  // gives the number of those whose data went
    void Clear() { KeepOnly({}); }
    void TakeOver(const LavaQuestDataCache& stored);  // which couldn't be read at first

    int schemaVersion = 3;
    ByContainer<LavaQuestDataPtr> dataByContainerId;
    ByContainer<DateTime> lostAtUtcByContainerId;  // from which the cooldown estimate counts
    ByContainer<DateTime> trueLossAtUtcByContainerId;  // stays when the server confirms the estimate
    ByContainer<double> cooldownSecondsByContainerId;
    ByContainer<DateTime> lastSyncTrustedAtUtcByContainerId;
    ByContainer<std::optional<LavaQuestAnalyticsEmitState>> analyticsEmitStateByContainerId;
};

class LavaQuestFeatureInstanceAssociationCache : public FeatureInstanceAssociationCacheBase {};
using ILavaQuestFeatureInstanceAssociationCache = LavaQuestFeatureInstanceAssociationCache;

class LavaQuestContainerHandler;
class LavaQuestService;
class LavaQuestDebugService;
class LavaQuestTrackerRegistry;
class LavaQuestImpressionApi;

struct LavaQuestFeature {
    static constexpr const char* Id = "ruvo_dazar";
    static constexpr const char* Name = "Lava Quest";
    static constexpr const char* NotRegistered =
        "ILavaQuestService is not registered (Lava Quest disabled, LavaQuestModule.Initialize was not run, or LavaQuestModule.Shutdown was called).";
    static constexpr const char* SeveralBoundHint = " Use GetContainer(\"id\") to access a specific container instead.";
    static LogCategory& Log() { return LavaQuestLogger::Service(); }

    using Settings = LavaQuestSettingsAsset;
    using Code = LavaQuestError;
    using Data = LavaQuestData;
    using Config = LavaQuestConfig;
    using SyncResult = LavaQuestSyncResult;
    using SyncAllStatus = LavaQuestSyncAllStatus;
    using Cache = LavaQuestDataCache;
    using AssociationCache = LavaQuestFeatureInstanceAssociationCache;
    using Client = ILavaQuestClient;
    using DebugClient = ILavaQuestDebugClient;
    using Handler = LavaQuestContainerHandler;
    using Service = LavaQuestService;
    using DebugService = LavaQuestDebugService;
    using TrackerRegistry = LavaQuestTrackerRegistry;
    using ImpressionApi = LavaQuestImpressionApi;
};

}
