// Only for the files of StorageService.
#pragma once
#include "backend/storage/StorageService.h"
#include "sdk/util/BackOff.h"

namespace Nakama {

// One flush, from taking the lock to leaving it; it outlives the tasks that it is passed to.
struct StorageService::FlushOperation {
    Records objects;                            // less those that the server's copy has replaced
    CancellationToken token;
    BackOff backOff;                            // only failed puts use it up
    std::set<SaveSkip> skips;
    bool hasSynchronized = false;

    struct Pass {
        double start = 0;
        bool isSynced = false, wroteLocally = false;
        std::vector<SyncedStorageObject> sent;
        Records sentRecords;                    // in the same order
    } pass;
};

}
