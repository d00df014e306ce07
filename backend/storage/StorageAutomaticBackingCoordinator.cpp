/*
 * Ties the app's pause, focus and quit events to a flush of the storage's dirty records. Start
 * subscribes, Stop unsubscribes, and the handlers end in TriggerFlushDirty, which starts the flush
 * without waiting if CanFlush allows it.
 */
#include "backend/storage/StorageAutomaticBackingCoordinator.h"

#include "backend/storage/StorageTrackers.h"

namespace Nakama {

using Coordinator = StorageAutomaticBackingCoordinator;

Coordinator::StorageAutomaticBackingCoordinator(std::shared_ptr<IStorageService> storageService,
    ICloudStorageSettings settings, std::shared_ptr<IAppLifecycleService> lifecycleService)
    : storageService(storageService), settings(settings), lifecycleService(lifecycleService) {
    if (!storageService) throw ArgumentNullException("storageService");
    if (!settings) throw ArgumentNullException("settings");
    if (!lifecycleService) throw ArgumentNullException("lifecycleService");
}

void Coordinator::Start() {
    // shared_from_this needs a shared_ptr that already owns the object, so this can't move into
    // the constructor.
    lifecycleService->pauseChanged.Add(shared_from_this(), &Coordinator::OnPauseChanged);
    lifecycleService->focusChanged.Add(shared_from_this(), &Coordinator::OnFocusChanged);
    lifecycleService->quitting.Add(shared_from_this(), &Coordinator::TriggerFlushDirty);
}

void Coordinator::Stop() {
    lifecycleService->pauseChanged.Remove(this, &Coordinator::OnPauseChanged);
    lifecycleService->focusChanged.Remove(this, &Coordinator::OnFocusChanged);
    lifecycleService->quitting.Remove(this, &Coordinator::TriggerFlushDirty);
}

void Coordinator::Dispose() {
    // The flag is set before Stop, so a second call does nothing and CanFlush is false from here
    // on.
    if (!std::exchange(disposed, true)) Stop();
}

void Coordinator::OnPauseChanged(bool paused) {
    if (paused) TriggerFlushDirty();
}

void Coordinator::OnFocusChanged(bool hasFocus) {
    if (!hasFocus) TriggerFlushDirty();
}

void Coordinator::TriggerFlushDirty() {
    if (CanFlush()) FlushDirtyAsync().Forget();
}

Task<void> Coordinator::FlushDirtyAsync() {
    // The caller has forgotten this task, so a failure is logged here; the try also covers a throw
    // from FlushDirtyNow itself.
    try {
        auto flushing = storageService->FlushDirtyNow();
        co_await flushing;
    } catch (...) {
        CloudStorageLogger::Service().Exception(
            std::current_exception(), "Automatic backing FlushDirty failed (non-fatal).");
    }
}

}
