#include "app/services/ads/AdCloseQueue.h"
#include <utility>

void AdCloseQueue::Open() {
    const std::lock_guard lock(adCloseQueueLock);
    adSessionGeneration++;
    isAdPending = true;
}

void AdCloseQueue::Close() {
    const std::lock_guard lock(adCloseQueueLock);
    isAdPending = adRewardVerified = pendingAdCloseOnMainThread = pendingAdCloseForced = false;
}

void AdCloseQueue::Add(int sessionGeneration, Report report) {
    const std::lock_guard lock(adCloseQueueLock);
    if (!isAdPending || sessionGeneration != adSessionGeneration) return;
    if (report.success) adRewardVerified = true;
    if (report.forced) pendingAdCloseForced = true;
    pendingAdCloseOnMainThread = true;
}

std::optional<AdCloseQueue::Report> AdCloseQueue::Take() {
    if (!pendingAdCloseOnMainThread) return std::nullopt;
    const std::lock_guard lock(adCloseQueueLock);
    pendingAdCloseOnMainThread = false;
    return Report{adRewardVerified, std::exchange(pendingAdCloseForced, false)};
}
