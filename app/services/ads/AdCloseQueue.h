#pragma once
#include <atomic>
#include <mutex>
#include <optional>

// Carries the end of an ad from whichever thread tells it to the main thread. Reports name their session, so one
// that comes too late can't end the next ad. Shared with the SDK's callbacks, which may outlive the AdsManager.
class AdCloseQueue {
public:
    struct Report {
        bool success = false;
        bool forced = false;                    // ends the session whatever state it is in
    };

    void Open();                                // a new session
    void Close();
    void Add(int sessionGeneration, Report report);     // from any thread; reports of one frame merge
    std::optional<Report> Take();

    bool IsOpen() const { return isAdPending; }
    int Generation() const { return adSessionGeneration; }
    bool IsRewardVerified() const { return adRewardVerified; }      // some report of this session told of success

private:
    std::mutex adCloseQueueLock;                // for every change; reading needs none
    std::atomic<bool> isAdPending = false, adRewardVerified = false, pendingAdCloseOnMainThread = false;
    std::atomic<int> adSessionGeneration = 0;
    bool pendingAdCloseForced = false;
};
