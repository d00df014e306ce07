#include "backend/session/AuthFailures.h"

#include "backend/core/Errors.h"
#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include <algorithm>

namespace Nakama {

AuthRetriesExhaustedException::AuthRetriesExhaustedException(
    int retries, bool isTransient, std::string code, std::string summary)
    : Exception(Format("Device authentication retries exhausted (max retries: {0}).", retries)),
      maxRetries(retries),
      isTransientNetworkFailure(isTransient),
      errorCode(std::move(code)),
      failureSummary(std::move(summary)) {}

NativeDeviceAuthDrainTimeoutException::NativeDeviceAuthDrainTimeoutException(int timeoutMs)
    : TimeoutException(Format("Native device-auth drain timed out after {0}ms.", timeoutMs)) {}

// The error, then its cause, and so on.
static std::vector<std::exception_ptr> ChainOf(std::exception_ptr error) {
    std::vector<std::exception_ptr> chain;
    while (error) {
        chain.push_back(error);
        const Exception* own = ErrorAs<Exception>(error);
        error = own ? own->Inner() : nullptr;
    }
    return chain;
}

static bool Mentions(const std::exception_ptr& error, std::initializer_list<const char*> phrases) {
    const std::string message = MessageOf(error);
    return std::ranges::any_of(phrases, [&](const char* phrase) { return ContainsIgnoringCase(message, phrase); });
}

// Of this one error, without its causes; none when the network isn't to blame.
static const char* NetworkErrorCode(const std::exception_ptr& error) {
    if (Mentions(error, {"dns", "failed to lookup", "No address associated with hostname"})) return "DnsLookupFailed";
    if (Mentions(error, {"timeout", "timed out"}) || HasStatus(error, StatusCode::DeadlineExceeded))
        return AuthNetworkFailureClassifier::ConnectionTimeoutErrorCode;
    if (ErrorAs<IOException>(error) || HasStatus(error, StatusCode::Unavailable)) return "NetworkUnavailable";
    return nullptr;
}

std::exception_ptr AuthNetworkFailureClassifier::GetRootCause(const std::exception_ptr& error) {
    return error ? ChainOf(error).back() : nullptr;
}

std::string AuthNetworkFailureClassifier::Summarize(const std::exception_ptr& error) {
    if (!error) return "Unknown";
    const std::exception_ptr root = GetRootCause(error);
    const std::string message = MessageOf(root);
    return CutToUtf16(
        TypeNameOfError(root) + ": " + message.substr(0, message.find_first_of("\r\n")), MaxSummaryLength);
}

std::string AuthNetworkFailureClassifier::NormalizeErrorCode(const std::exception_ptr& error) {
    for (const std::exception_ptr& link : ChainOf(error))
        if (const char* code = NetworkErrorCode(link)) return code;
    return "AuthFailed";
}

bool AuthNetworkFailureClassifier::IsLikelyTransientNetworkFailure(const std::exception_ptr& error) {
    return std::ranges::any_of(ChainOf(error),
        [](const std::exception_ptr& link) { return NetworkErrorCode(link) || HasStatus(link, StatusCode::Unknown); });
}

bool AuthNetworkFailureClassifier::IsTransientHttpHandlerCleanupFailure(const std::exception_ptr& error) {
    if (const auto* several = ErrorAs<AggregateException>(error))
        return std::ranges::any_of(several->Errors(), &IsTransientHttpHandlerCleanupFailure);
    return std::ranges::any_of(ChainOf(error), [](const std::exception_ptr& link) {
        return ErrorAs<InvalidOperationException>(link) && Contains(MessageOf(link), "Handle is not initialized");
    });
}

}
