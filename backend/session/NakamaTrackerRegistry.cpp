/*
 * Passes news of sign-ins and account links on to the registered trackers, in the order they were
 * added. Each notification wraps its values in a lambda, and Tell runs that on one tracker after
 * another before it returns. A tracker that throws is logged under the category the notification
 * chose, and the caller never learns of it.
 */
#include "backend/session/NakamaTrackerRegistry.h"

#include "backend/core/NakamaLogger.h"

namespace Nakama {

// Null is refused here because Tell dereferences without a check. A tracker added twice is told
// twice.
void NakamaTrackerRegistry::Register(std::shared_ptr<INakamaEventTracker> tracker) {
    if (!tracker) throw ArgumentNullException("tracker");
    trackers.push_back(std::move(tracker));
}

template <class Call> void NakamaTrackerRegistry::Tell(LogCategory& (*log)(), const char* operation, Call call) const {
    // A copy, since a tracker may register another while it is being told, which could move the
    // vector's contents under the loop. The newcomer hears from the next notification on.
    const std::vector<std::shared_ptr<INakamaEventTracker>> snapshot = trackers;
    for (const std::shared_ptr<INakamaEventTracker>& tracker : snapshot) {
        try {
            call(*tracker);
        } catch (...) {
            // Caught inside the loop, so the trackers after this one are still told.
            log().Exception(std::current_exception(), std::string("NakamaEventTracker failed on ") + operation);
        }
    }
}

void NakamaTrackerRegistry::NotifyAuthStarted(NakamaLoginType authType, bool isFirstLaunch) const {
    // Capturing by reference is enough, as the lambda isn't kept beyond this call.
    Tell(&NakamaLogger::Auth, "TrackAuthStarted",
        [&](INakamaEventTracker& tracker) { tracker.TrackAuthStarted(authType, isFirstLaunch); });
}
void NakamaTrackerRegistry::NotifyAuthSuccess(
    NakamaLoginType authType, int durationMs, const std::string& userId, bool isNewUser) const {
    Tell(&NakamaLogger::Auth, "TrackAuthSuccess",
        [&](INakamaEventTracker& tracker) { tracker.TrackAuthSuccess(authType, durationMs, userId, isNewUser); });
}
void NakamaTrackerRegistry::NotifyNakamaUserIdReceived(
    const std::string& serverUserID, NakamaLoginType authType, bool isNewUser) const {
    Tell(&NakamaLogger::Auth, "TrackNakamaUserIdReceived",
        [&](INakamaEventTracker& tracker) { tracker.TrackNakamaUserIdReceived(serverUserID, authType, isNewUser); });
}
void NakamaTrackerRegistry::NotifyAuthFailed(
    NakamaLoginType authType, const std::string& errorCode, const std::string& errorMessage, int retryCount) const {
    Tell(&NakamaLogger::Auth, "TrackAuthFailed",
        [&](INakamaEventTracker& tracker) { tracker.TrackAuthFailed(authType, errorCode, errorMessage, retryCount); });
}
void NakamaTrackerRegistry::NotifyAccountLinkSuccess(NakamaLoginType authType) const {
    // Link results are logged under Linking, unlike the sign-in news above.
    Tell(&NakamaLogger::Linking, "TrackAccountLinkSuccess",
        [&](INakamaEventTracker& tracker) { tracker.TrackAccountLinkSuccess(authType); });
}
void NakamaTrackerRegistry::NotifyAccountLinkFailed(NakamaLoginType authType) const {
    Tell(&NakamaLogger::Linking, "TrackAccountLinkFailed",
        [&](INakamaEventTracker& tracker) { tracker.TrackAccountLinkFailed(authType); });
}

}
