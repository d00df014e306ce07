// The package's log, settings and caches, and its types as the shared container classes know them.
#pragma once
#include "backend/liveops/common/ContainerHandler.h"
#include "backend/liveops/streak_tournament/StreakTournamentClients.h"

namespace Nakama::StreakTournament {

struct StreakTournamentLogger {
    static LogCategory& Service();
};

using StreakTournamentRetryPolicy = InlineRetryPolicy;

// The end of a call that is sent once. Once its caller has cancelled, every failure is a cancellation.
struct StreakTournamentResultMapping {
    static Error<StreakTournamentError> MapException(
        const std::exception_ptr& exception, const CancellationToken& token, const std::string& operation);
};

// content/settings/StreakTournamentSettings.json.
struct StreakTournamentSettingsAsset : SettingsAsset<StreakTournamentSettingsAsset> {
    bool enabled = true;
    bool autoInitializeOnAuth = true;
    std::vector<std::string> botPortraits;      // paths of sprites, for BotPortraitAssigner
};
using IStreakTournamentSettings = StreakTournamentSettingsAsset;

struct StreakTournamentSettingsFallback {
    static const IStreakTournamentSettings& Instance();  // the defaults
};

// The races of the signed-in player, on this device only. The service loads it; its handlers write into it.
struct StreakTournamentDataCache : StorageObject {
    static constexpr int CurrentSchemaVersion = 1;
    bool HasStorageData() const { return !dataByContainerId.empty() || !lastSyncTrustedAtUtcByContainerId.empty(); }
    void Remove(const std::string& containerId);
    void Clear();
    void TakeOver(const StreakTournamentDataCache& stored);  // which couldn't be read at first

    int schemaVersion = CurrentSchemaVersion;
    ByContainer<StreakTournamentDataPtr> dataByContainerId;
    ByContainer<DateTime> lastSyncTrustedAtUtcByContainerId;
};

class StreakTournamentFeatureInstanceAssociationCache : public FeatureInstanceAssociationCacheBase {};
using IStreakTournamentFeatureInstanceAssociationCache = StreakTournamentFeatureInstanceAssociationCache;

class StreakTournamentContainerHandler;
class StreakTournamentService;
class StreakTournamentDebugService;
class StreakTournamentTrackerRegistry;
class StreakTournamentImpressionApi;

struct StreakTournamentFeature {
    static constexpr const char* Id = "streak_tournament";
    static constexpr const char* Name = "Streak Tournament";
    static constexpr const char* NotRegistered = "IStreakTournamentService is not registered.";
    static constexpr const char* SeveralBoundHint = "";
    static LogCategory& Log() { return StreakTournamentLogger::Service(); }

    using Settings = StreakTournamentSettingsAsset;
    using Code = StreakTournamentError;
    using Data = StreakTournamentData;
    using Config = StreakTournamentConfig;
    using SyncResult = StreakTournamentSyncResult;
    using SyncAllStatus = StreakTournamentSyncAllStatus;
    using Cache = StreakTournamentDataCache;
    using AssociationCache = StreakTournamentFeatureInstanceAssociationCache;
    using Client = IStreakTournamentClient;
    using DebugClient = IStreakTournamentDebugClient;
    using Handler = StreakTournamentContainerHandler;
    using Service = StreakTournamentService;
    using DebugService = StreakTournamentDebugService;
    using TrackerRegistry = StreakTournamentTrackerRegistry;
    using ImpressionApi = StreakTournamentImpressionApi;
};

}
