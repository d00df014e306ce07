#pragma once
#include "app/services/cloud_save/CloudAccount.h"
#include "app/services/cloud_save/ZubrikProgressionStorage.h"
#include "engine/base/DateTime.h"
#include "engine/fwd.h"

class DataManager;
namespace Nakama {
struct NakamaInitEventArgs;
}

namespace VroskTemplate::NakamaIntegration {

// How the bridge stands, for the testers' page.
struct NakamaProgressionDiagnostics {
    static constexpr const char* UnknownPlayerClassification = "Unknown; waiting for cloud sync";

    bool localProgressionRegistered = false, nakamaServiceRegistered = false, authenticated = false;
    bool storageRegistered = false, storageSynced = false, syncInProgress = false, flushInProgress = false;
    int localLevel = 0, localNonLoopLevel = 0, pendingLevel = 1, pendingNonLoopLevel = 1;
    std::optional<int> cloudLevel, cloudNonLoopLevel;
    std::optional<bool> cloudObjectWasDefault;
    std::string playerClassification = UnknownPlayerClassification;
    std::string initialSyncResult = "Pending";
    bool cloudWritesAllowed = false, cloudApplyDeferred = false, gameplayStartBlocked = true;
    std::string gameplayReadinessStatus = "Waiting for storage synchronization", gameplayGateResult = "Not started";
    double gameplayGateTimeoutSeconds = 0;
    std::optional<DateTime> gameplayGateStartedUtc, gameplayGateCompletedUtc;
    std::string lastSyncStatus = "Waiting for authentication", lastSyncError;
    std::optional<DateTime> lastSyncUtc;
};

// Keeps the account's progression record: the markers of live events, and, once a local store is registered, the level,
// which never goes back. The game registers none: the level stays on the device. One for the run.
class NakamaProgressionBridge : public Living {
public:
    static NakamaProgressionBridge& Get();
    void SubscribeToNakama();  // before the first scene

    // ---- Markers. A question is answered with false while the answer isn't known; a mark, without an account.
    int ParticipationRevision() const { return participationRevision; }  // changes with any answer
    bool TryGetRushJoined(const std::string& containerId, int cycleId, bool& joined);
    bool TryGetRushTutorialCompleted(const std::string& containerId, int cycleId, bool& completed);
    bool TryGetPassStartCompleted(const std::string& backendInstanceId, bool& completed);
    bool TryGetPassShopTutorialCompleted(const std::string& backendInstanceId, bool& completed);
    bool TryGetPassInfoTutorialCompleted(const std::string& backendInstanceId, bool& completed);
    bool MarkRushJoined(const std::string& containerId, int cycleId);
    bool MarkRushTutorialCompleted(const std::string& containerId, int cycleId);
    bool MarkPassStartCompleted(const std::string& backendInstanceId);
    bool MarkPassShopTutorialCompleted(const std::string& backendInstanceId);
    bool MarkPassInfoTutorialCompleted(const std::string& backendInstanceId);
    void TryFlushPendingParticipationMarkers();

    // ---- The level
    void RegisterLocalProgression(DataManager* store);
    void NotifyLocalProgressionChanged(int level, int nonLoopLevel);
    void RetryFailedSyncIfNeeded();  // whatever has failed and waited long enough
    bool IsGameplayStartBlocked() const { return status.gameplayStartBlocked; }
    Event<> GameplayReadinessChanged;

    // ---- For testers
    Task<void> SynchronizeForQaAsync();
    Task<bool> ResetProgressionToLevelOneForQaAsync();
    NakamaProgressionDiagnostics GetDiagnostics() const;

    struct Marker {
        ParticipationMarkers::Kind kind = nullptr;  // none: its arguments were wrong
        std::string tag, parts;  // before and after the account in its key
    };

private:
    using Record = std::shared_ptr<ZubrikProgressionStorage>;
    static constexpr double OperationTimeout = 30;  // seconds

    struct LevelPair {
        int level = 1, nonLoop = 1;
        void RaiseTo(LevelPair other);
        void Normalize();
    };

    static bool IsRunning(const AnyTask& task) { return task.IsSet() && !task.IsCompleted(); }
    static void ThrowUnlessAccepted(const Nakama::FlushResult& result, const char* format);
    static bool IsAuthenticated();
    bool IsCurrent(const Identity& identity) const { return SignedInIdentity() == identity; }
    std::optional<Identity> RefreshActiveProgressionIdentity();
    void SetSyncStatus(std::string text, std::string error = "", bool isCompleted = true);

    // NakamaProgressionBridge.Markers.cpp
    std::optional<Identity> TryGetParticipationIdentity();  // and loads its journal
    void SavePendingParticipation(const Identity& identity);
    bool TryGetMarker(const Marker& marker, bool& isMarked);
    bool Mark(const Marker& marker);
    Task<void> FlushPendingParticipationMarkersAsync(Identity identity, Storage storage);
    Task<bool> WriteMarkersAsync(Identity identity, Storage storage, CancellationToken token);
    Task<void> MergeRemoteParticipationMarkersAsync(Storage storage, Record progression, CancellationToken token);

    // NakamaProgressionBridge.cpp
    void OnActiveSceneChanged(Scene* scene);
    void OnNakamaInitializationCompleted(const Nakama::NakamaInitEventArgs& result);
    void TryStartCloudSync();
    Task<void> SynchronizeProgressionAsync(bool requestSyncIfNeeded);
    Task<void> SynchronizeAsync(Identity identity, Storage storage, bool requestSyncIfNeeded);
    void ClassifyCloudPlayer(const ZubrikProgressionStorage& record);
    void MergeLevels(const Record& record);
    void MarkLateGameplayReadinessSynced();
    void TryApplyDeferredCloudProgression();
    Task<void> FlushPendingProgressionAsync();
    Task<Nakama::FlushStatus> WriteProgressionAsync(
        Identity identity, Storage storage, Record record, CancellationToken token);
    void TryRetryPendingProgressionFlush();
    void CompleteInitialSync(bool isSuccess);
    void PrepareRetry();
    void StartGameplayReadinessGate(double timeout);
    Task<void> RunGameplayReadinessGateAsync(double timeout);
    Task<bool> WaitForInitialSyncAsync(double timeout);

    // NakamaProgressionBridge.Qa.cpp
    bool RefusesReset();
    void MarkQaResetLevelWritePending();
    Task<void> ResetAsync(Identity identity, Storage storage, std::shared_ptr<bool> wasWritten);

    Ref<DataManager> dataManager;
    NakamaProgressionDiagnostics status;  // the part of it that is kept; GetDiagnostics adds the rest

    std::optional<Identity> active;  // as last seen
    Record cloud;  // of that account, once it is loaded
    bool areLevelsHydrated = false, areMarkersHydrated = false, needsRemoteHydration = false;
    LevelPair pending, local;  // to be written; the highest that the store has told
    int progressionRevision = 0, participationRevision = 0;
    bool isFlushPending = false, isResetting = false;
    std::optional<ParticipationMarkers> pendingMarkers;  // its journal, once that is read
    RetryPause syncRetry, flushRetry, markerRetry;  // 5, 10, 20, then 30 seconds
    Task<void> syncTask, flushTask, markerTask, gateTask;
    TaskSource<bool> initialSync;
};

}
