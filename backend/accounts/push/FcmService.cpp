/*
 * Joins the push client and the token lifecycle into one status and tells listeners when it
 * changes. The testers' calls go straight to the client, with exceptions turned into error codes.
 */
#include "backend/accounts/push/FcmService.h"

#include "backend/accounts/AccountCalls.h"

namespace Nakama {

// The lifecycle is given the member, since newClient has been moved from. Status reads both, so
// lastStatus has to be declared after them.
FcmService::FcmService(
    std::shared_ptr<IFcmClient> newClient, std::shared_ptr<INakamaApiEvents> apiEvents, MobilePlatform platform)
    : client(std::move(newClient)),
      lifecycle(std::make_shared<FcmTokenLifecycle>(client, std::move(apiEvents), platform)),
      lastStatus(Status()) {
    lifecycle->stateChanged.Add(this, &FcmService::OnStateChanged);
}

// A send that still runs keeps the lifecycle for a moment.
FcmService::~FcmService() {
    // Unsubscribed first, so that a change during Dispose doesn't reach a service being destroyed.
    lifecycle->stateChanged.Remove(this, &FcmService::OnStateChanged);
    lifecycle->Dispose();
}

FcmStatus FcmService::Status() const {
    return {client->IsReady(), lifecycle->HasToken(), lifecycle->IsTokenRegistered(), lifecycle->LastToken()};
}

void FcmService::OnStateChanged() {
    const FcmStatus status = Status();
    // Stores the new status before telling anyone, and stays silent if nothing differs.
    if (std::exchange(lastStatus, status) != status) onStatusChanged(status);
}

// ---- For testers

template <class T> FcmTask<T> FcmService::AsResult(Task<T> call, CancellationToken token) const {
    using enum FcmError;
    try {
        co_return co_await call;
    } catch (...) {
        const std::exception_ptr error = std::current_exception();
        // The order decides: an empty user id on a client that isn't ready gives NotReady, not
        // InvalidArgument.
        if (token.IsCancelled()) co_return Error(Cancelled, error);
        if (!client->IsReady()) co_return Error(NotReady, error);
        co_return Error(ErrorAs<ArgumentException>(error) ? InvalidArgument : RequestFailed, error);
    }
}

FcmTask<std::optional<FcmSendEvent>> FcmService::SendPushDebug(
    std::string userId, std::string title, std::string body, FcmTexts data, CancellationToken token) {
    return AsResult(client->SendPushDebug(userId, title, body, data, token), token);
}

FcmTask<std::vector<FcmPushEvent>> FcmService::GetUserEventsDebug(std::string userId, CancellationToken token) {
    return AsResult(client->GetUserEventsDebug(userId, token), token);
}

FcmTask<std::optional<FcmPush>> FcmService::GetPushDebug(std::string pushId, CancellationToken token) {
    return AsResult(client->GetPushDebug(pushId, token), token);
}

}
