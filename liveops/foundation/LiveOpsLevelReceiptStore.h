// A journal of played levels for the events that a server runs, so that each level counts once for each of them, and
// only where it provably fell into the event. The proof is the monotonic clock of one run of the game, held against a
// time that the server gave in the same run. Ticks are those of DateTime. Main thread only.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace VroskTemplate::LiveOpsReceipts {

enum class LiveOpsReceiptConsumer : int32_t { Weekly, Pass };
enum class LiveOpsReceiptTimeTrust : int32_t { Unknown, Monotonic, LocalClock };

// Parts that aren't known are empty.
struct LiveOpsReceiptIdentity {
    std::string accountId, environment, deviceFingerprint;

    bool IsWhole() const { return !accountId.empty() && !environment.empty() && !deviceFingerprint.empty(); }
    bool operator==(const LiveOpsReceiptIdentity&) const = default;
};

// One run of an event, as the server confirmed it.
struct VerifiedInstance {
    std::string instanceId;
    LiveOpsReceiptIdentity owner;
    int64_t startsUtcTicks = 0, endsUtcTicks = 0;
    int64_t verifiedServerUtcTicks = 0, verifiedMonotonicMilliseconds = 0;      // the same moment on both clocks
    std::string sessionId;

    bool Exists() const { return !instanceId.empty() || !sessionId.empty() || owner != LiveOpsReceiptIdentity(); }
    bool Covers(int64_t ticks) const { return startsUtcTicks >= 1 && startsUtcTicks <= ticks && ticks < endsUtcTicks; }
};

struct LiveOpsLevelReceipt {
    std::string attemptId;
    bool won = false;
    int completedLevel = 0;
    std::string difficulty;
    LiveOpsReceiptIdentity player;
    int64_t occurredUtcTicks = 0;               // by the device
    int64_t trustedOccurredUtcTicks = 0;
    std::string sessionId;
    int64_t sessionElapsedMilliseconds = 0;
    LiveOpsReceiptTimeTrust timeTrust = LiveOpsReceiptTimeTrust::Unknown;
    VerifiedInstance weekly, pass;              // that it is bound to
    bool weeklyAcknowledged = false, passAcknowledged = false;
};

// A stored journal that can't be read is left as it is: nothing is found in it, and nothing is added.
class LiveOpsLevelReceiptStore {
public:
    static constexpr const char* StorageKey = "LiveOpsLevelReceipts.v1";

    static std::string GetCurrentDeviceFingerprint();
    static bool TryGetCurrentIdentity(LiveOpsReceiptIdentity& identity);
    static int64_t GetCurrentSessionMonotonicMilliseconds();
    static void ResetSession();                 // each run begins with a new one by itself

    static std::optional<LiveOpsLevelReceipt> RecordLevelOutcome(
        const std::string& attemptId, bool won, int completedLevel, const std::string& difficulty);
    static bool HasUnboundCurrentSessionReceipts(LiveOpsReceiptConsumer consumer);
    static std::vector<LiveOpsLevelReceipt> GetPending(LiveOpsReceiptConsumer consumer, const std::string& accountId,
        const std::string& environment, const std::string& deviceFingerprint, const std::string& instanceId);
    static bool Acknowledge(const std::string& attemptId, LiveOpsReceiptConsumer consumer);

    static void SetVerifiedInstance(LiveOpsReceiptConsumer consumer, const LiveOpsReceiptIdentity& identity,
        const std::string& instanceId, int64_t startsUtcTicks, int64_t endsUtcTicks, int64_t verifiedServerUtcTicks);
    // Both deltas are seconds since, counted at the server's answer. It also binds the earlier levels of this run.
    static bool SetVerifiedInstanceFromServerRelativeTiming(LiveOpsReceiptConsumer consumer,
        const LiveOpsReceiptIdentity& identity, const std::string& instanceId, bool isRunning, int startDeltaSeconds,
        int endDeltaSeconds, int64_t responseMilliseconds, int64_t trustedUnixNowSeconds);
    static bool TryGetCachedVerifiedInstance(
        LiveOpsReceiptConsumer consumer, VerifiedInstance& instance, int64_t& trustedNowUtcTicks);
};

}
