// Who decides when a record was changed both here and on another device.
#pragma once
#include "backend/storage/StorageObject.h"
#include "engine/async/Task.h"

namespace Nakama {

enum class ConflictResolution { UseLocal, UseRemote };

struct ConflictInfo {
    std::string key;
    StorageObjectPtr localObject, remoteObject;
    int64_t localSequence = 0, remoteSequence = 0;
    int64_t remoteUpdatedAtUnix = 0;
};

// One answer for all conflicts of a synchronisation. It is asked inside the storage's lock and can't call the storage.
class IConflictResolver {
public:
    virtual ~IConflictResolver() = default;
    virtual Task<ConflictResolution> Resolve(std::vector<ConflictInfo> conflicts, CancellationToken token) = 0;
};

// A resolver that is also this hears what came of its decisions, outside the lock.
class IConflictResolutionObserver {
public:
    virtual ~IConflictResolutionObserver() = default;
    virtual Task<void> OnConflictResolutionApplied(
        ConflictResolution resolution, std::vector<std::string> keys, CancellationToken token) = 0;
};

// Always gives the same answer, at once.
template <ConflictResolution answer> class FixedConflictResolver : public IConflictResolver {
public:
    Task<ConflictResolution> Resolve(std::vector<ConflictInfo>, CancellationToken) override {
        return Task<ConflictResolution>::FromResult(answer);
    }
};
using RemoteConflictResolver = FixedConflictResolver<ConflictResolution::UseRemote>;
using LocalConflictResolver = FixedConflictResolver<ConflictResolution::UseLocal>;

}
