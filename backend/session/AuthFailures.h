// How a sign-in fails, and what its failures mean.
#pragma once
#include "engine/base/Exceptions.h"

namespace Nakama {

class AuthRetriesExhaustedException final : public Exception {
public:
    AuthRetriesExhaustedException(
        int maxRetries, bool isTransientNetworkFailure, std::string errorCode, std::string failureSummary);
    const char* TypeName() const override { return "AuthRetriesExhaustedException"; }

    const int maxRetries;
    const bool isTransientNetworkFailure;
    const std::string errorCode, failureSummary;  // of the last attempt; empty when it merely gave no session
};

// An earlier device sign-in is still under way, so no other may start.
class NativeDeviceAuthDrainTimeoutException final : public TimeoutException {
public:
    explicit NativeDeviceAuthDrainTimeoutException(int timeoutMs);
    const char* TypeName() const override { return "NativeDeviceAuthDrainTimeoutException"; }
};

EXCEPTION_TYPE(StickyIdStoreNotReadyException, InvalidOperationException)

// Each question looks at the error and at all that caused it.
struct AuthNetworkFailureClassifier {
    static constexpr int MaxSummaryLength = 200;
    static constexpr const char* ConnectionTimeoutErrorCode = "ConnectionTimeout";

    static std::exception_ptr GetRootCause(const std::exception_ptr& error);
    static std::string Summarize(const std::exception_ptr& error);  // one line about the root cause
    static std::string NormalizeErrorCode(const std::exception_ptr& error);  // for analytics: "DnsLookupFailed"
    static bool IsLikelyTransientNetworkFailure(const std::exception_ptr& error);
    static bool IsTransientHttpHandlerCleanupFailure(const std::exception_ptr& error);
    static bool IsTransient(const std::exception_ptr& error) {
        return IsLikelyTransientNetworkFailure(error) || IsTransientHttpHandlerCleanupFailure(error);
    }
};

}
