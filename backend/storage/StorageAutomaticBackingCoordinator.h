#pragma once
#include "backend/storage/CloudStorageSettings.h"
#include "backend/storage/IStorageService.h"

namespace Nakama {

// Flushes the dirty records when the app is paused, loses the focus or quits; nobody waits for that. The storage
// module has one while the settings ask for it.
class StorageAutomaticBackingCoordinator : public std::enable_shared_from_this<StorageAutomaticBackingCoordinator> {
public:
    StorageAutomaticBackingCoordinator(std::shared_ptr<IStorageService> storageService, ICloudStorageSettings settings,
        std::shared_ptr<IAppLifecycleService> lifecycleService);
    void Start();
    void Stop();
    void Dispose();
    void TriggerFlushDirty();
    bool CanFlush() const { return !disposed && settings->enableAutomaticBacking && settings->enableObjectCache; }

private:
    void OnPauseChanged(bool paused);
    void OnFocusChanged(bool hasFocus);
    Task<void> FlushDirtyAsync();

    std::shared_ptr<IStorageService> storageService;
    ICloudStorageSettings settings;
    std::shared_ptr<IAppLifecycleService> lifecycleService;
    bool disposed = false;
};

}
