/*
 * Passes sign-in and account-link events on to a list of analytics trackers. Each Notify method
 * takes the same parameters as the Track method it stands for, so a new event needs a change in
 * the interface, in the registry and in the classes that implement the interface.
 */
#pragma once
#include "backend/core/NakamaApi.h"

// Declared without its header, which is enough because Tell only names a reference to it.
class LogCategory;

namespace Nakama {

// The game's analytics, as they watch players sign in and link accounts.
class INakamaEventTracker {
public:
    virtual ~INakamaEventTracker() = default;
    virtual void TrackAuthStarted(NakamaLoginType authType, bool isFirstLaunch) = 0;
    virtual void TrackAuthSuccess(
        NakamaLoginType authType, int durationMs, const std::string& userId, bool isNewUser) = 0;
    virtual void TrackNakamaUserIdReceived(
        const std::string& serverUserID, NakamaLoginType authType, bool isNewUser) = 0;
    virtual void TrackAuthFailed(
        NakamaLoginType authType, const std::string& errorCode, const std::string& errorMessage, int retryCount) = 0;
    virtual void TrackAccountLinkSuccess(NakamaLoginType authType) = 0;
    virtual void TrackAccountLinkFailed(NakamaLoginType authType) = 0;
};

// Tells all trackers; one that fails is logged and disturbs nobody. Found in DravikServices. Main thread.
class NakamaTrackerRegistry {
public:
    void Register(std::shared_ptr<INakamaEventTracker> tracker);
    void NotifyAuthStarted(NakamaLoginType authType, bool isFirstLaunch) const;
    void NotifyAuthSuccess(NakamaLoginType authType, int durationMs, const std::string& userId, bool isNewUser) const;
    void NotifyNakamaUserIdReceived(const std::string& serverUserID, NakamaLoginType authType, bool isNewUser) const;
    void NotifyAuthFailed(
        NakamaLoginType authType, const std::string& errorCode, const std::string& errorMessage, int retryCount) const;
    void NotifyAccountLinkSuccess(NakamaLoginType authType) const;
    void NotifyAccountLinkFailed(NakamaLoginType authType) const;

private:
    // A function that yields the category is passed, not the category itself. As a template that
    // is only declared here, Tell can be used only where its body is visible.
    template <class Call> void Tell(LogCategory& (*log)(), const char* operation, Call call) const;
    // Shared ownership: a tracker stays alive while it is listed, even when whoever registered it
    // lets go.
    std::vector<std::shared_ptr<INakamaEventTracker>> trackers;
};

}
