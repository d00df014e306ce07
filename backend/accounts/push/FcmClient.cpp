/*
 * Sends the push calls to the server's Fcm service as the signed-in user and turns the answers
 * into plain records. Each method fills a wire request and hands it to SendAsUser, with a function
 * that maps the answer where there is something to give back. Requests whose building can throw
 * are built inside FailingAsTask, so that a wrong argument fails the task instead of the caller's
 * line. Calls that change the token read their answer leniently, the others strictly.
 */
#include "backend/accounts/push/FcmClient.h"

#include "backend/accounts/AccountCalls.h"
#include "backend/accounts/WireMapping.h"
#include "backend/accounts/push/FcmMapping.h"
#include "backend/core/GrpcClient.h"
#include "backend/core/WireRecords.h"

namespace Nakama {

// Gives back the very text it was passed, so it can wrap an argument in place. The name goes into
// the message: an empty push token gives "token cannot be null or empty".
static const std::string& NotEmpty(const std::string& text, const std::string& name) {
    if (text.empty()) throw ArgumentException(name + " cannot be null or empty", name);
    return text;
}

using Mapper = GrpcFcmProtoMapper;

// An answer without data is none and no error, but an unknown number in the data throws. GetToken
// can afford that, since it changes nothing on the server.
template <class Answer> static std::optional<FcmTokenData> MapTokenData(const Answer& answer) {
    return answer.has_data() ? std::optional(Mapper::MapTokenData(answer.data())) : std::nullopt;
}

// For answers to a change that the server has already made: failing the task would make the caller
// believe that it hadn't happened. None can therefore also mean unreadable data, and just the
// warning tells the two apart. Exceptions of other types still pass through.
template <class Answer> static std::optional<FcmTokenData> MapTokenDataSafe(const Answer& answer) {
    try {
        return MapTokenData(answer);
    } catch (const ArgumentException& error) {
        NakamaLogger::Fcm().Warn("FCM token RPC succeeded but its response could not be mapped: " + error.Message());
        return std::nullopt;
    }
}

namespace {
// The lambdas below capture the parameters by reference, so FailingAsTask must run them before the
// method returns.
class GrpcFcmClient final : public GrpcClient<IFcmClient> {
public:
    GrpcFcmClient() : GrpcClient("nakama.api.Fcm") {}

    Task<std::optional<FcmTokenData>> GetToken(CancellationToken token) override {
        using Answer = wire::FcmTokenGetResp;
        return SendAsUser<Answer>("FcmTokenGet", wire::FcmTokenGetReq(), token, &MapTokenData<Answer>);
    }
    // Here token is the cancellation token, while the message for an empty pushToken calls that
    // one "token".
    Task<std::optional<FcmTokenData>> UpdateToken(
        std::string pushToken, MobilePlatform platform, CancellationToken token) override {
        return FailingAsTask([&] {
            wire::FcmTokenUpdateReq request;
            request.set_token(NotEmpty(pushToken, "token"));
            request.set_platform(Mapper::MapMobilePlatform(platform));
            return ChangeToken<wire::FcmTokenUpdateResp>("FcmTokenUpdate", request, token);
        });
    }
    // The request has no fields that could be wrong, so it needs no FailingAsTask.
    Task<std::optional<FcmTokenData>> DeleteToken(CancellationToken token) override {
        return ChangeToken<wire::FcmTokenDeleteResp>("FcmTokenDelete", wire::FcmTokenDeleteReq(), token);
    }
    // No mapping is passed because the answer holds nothing for the caller; the task just ends or
    // fails.
    Task<void> NotificationConsumed(std::string messageId, int64_t openedUnix, FcmConsumptionType consumptionType,
        CancellationToken token) override {
        return FailingAsTask([&] {
            wire::FcmNotificationConsumedReq request;
            request.set_message_id(NotEmpty(messageId, "messageId"));
            request.set_opened_unix(openedUnix);
            request.set_consumption_type(Mapper::MapConsumptionType(consumptionType));
            return SendAsUser<wire::FcmNotificationConsumedResp>("FcmNotificationConsumed", request, token);
        });
    }
    // One unknown consumption type throws while the request is being filled, so none of the batch
    // is sent. An empty list is sent as it is.
    Task<std::vector<std::string>> NotificationsConsumed(
        std::vector<FcmNotificationConsumption> consumptions, CancellationToken token) override {
        return FailingAsTask([&] {
            wire::FcmNotificationsConsumedReq request;
            for (const FcmNotificationConsumption& one : consumptions)
                *request.add_consumptions() = Mapper::MapNotificationConsumption(one);
            return SendAsUser<wire::FcmNotificationsConsumedResp>("FcmNotificationsConsumed", request, token,
                [](const auto& answer) { return ToList(answer.acked_message_ids()); });
        });
    }
    // Only the user id is required; title, body and data may be empty.
    Task<std::optional<FcmSendEvent>> SendPushDebug(
        std::string userId, std::string title, std::string body, FcmTexts data, CancellationToken token) override {
        return FailingAsTask([&] {
            wire::FcmDebugSendPushReq request;
            request.set_user_id(NotEmpty(userId, "userId"));
            request.set_title(title);
            request.set_body(body);
            request.mutable_data()->insert(data.begin(), data.end());
            return SendAsUser<wire::FcmDebugSendPushResp>("FcmDebugSendPush", request, token, [](const auto& answer) {
                return answer.has_event() ? std::optional(Mapper::MapSendEvent(answer.event())) : std::nullopt;
            });
        });
    }
    // A user without pushes gives an empty list.
    Task<std::vector<FcmPushEvent>> GetUserEventsDebug(std::string userId, CancellationToken token) override {
        return FailingAsTask([&] {
            wire::FcmDebugUserEventsGetReq request;
            request.set_user_id(NotEmpty(userId, "userId"));
            return SendAsUser<wire::FcmDebugUserEventsGetResp>("FcmDebugUserEventsGet", request, token,
                [](const auto& answer) { return Mapper::MapPushEvents(answer.pushes()); });
        });
    }
    Task<std::optional<FcmPush>> GetPushDebug(std::string pushId, CancellationToken token) override {
        return FailingAsTask([&] {
            wire::FcmDebugPushGetReq request;
            request.set_push_id(NotEmpty(pushId, "pushId"));
            return SendAsUser<wire::FcmDebugPushGetResp>("FcmDebugPushGet", request, token, [](const auto& answer) {
                return answer.has_push() ? std::optional(Mapper::MapPush(answer.push())) : std::nullopt;
            });
        });
    }

private:
    // Update and delete share this, as both answers carry the same optional data. The caller's
    // token goes both into the call and into CancelledAsCancellation around it, and the two must
    // stay the same one.
    template <class Answer>
    Task<std::optional<FcmTokenData>> ChangeToken(
        const char* method, const Message& request, const CancellationToken& token) const {
        return CancelledAsCancellation(SendAsUser<Answer>(method, request, token, &MapTokenDataSafe<Answer>), token);
    }
};
}

// Makes a new client on each call, known to callers by its interface alone.
std::shared_ptr<IFcmClient> MakeFcmClient() { return std::make_shared<GrpcFcmClient>(); }

}
