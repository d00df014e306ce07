#include "backend/accounts/push/FcmClient.h"

#include "backend/accounts/AccountCalls.h"
#include "backend/accounts/WireMapping.h"
#include "backend/core/GrpcClient.h"
#include "backend/core/WireRecords.h"
#include "fcm.pb.h"

namespace Nakama {

static const std::string& NotEmpty(const std::string& text, const std::string& name) {
    if (text.empty()) throw ArgumentException(name + " cannot be null or empty", name);
    return text;
}

template <class Answer> static std::optional<FcmTokenData> MapTokenData(const Answer& answer) {
    if (!answer.has_data()) return std::nullopt;
    FcmTokenData data;
    if (answer.data().has_last_action()) {
        const wire::FcmTokenAction& action = answer.data().last_action();
        data.lastAction = {SameArgument(action.action_type(), FcmTokenActionType::Revoke, "actionType"), action.unix()};
    }
    if (answer.data().has_token()) {
        const wire::FcmToken& token = answer.data().token();
        data.token = {
            token.token(), SameArgument(token.platform(), MobilePlatform::Ios, "platform"), token.created_unix()};
    }
    return data;
}

template <class Answer> static std::optional<FcmTokenData> MapTokenDataSafe(const Answer& answer) {
    try {
        return MapTokenData(answer);
    } catch (const ArgumentException& error) {
        NakamaLogger::Fcm().Warn("FCM token RPC succeeded but its response could not be mapped: " + error.Message());
        return std::nullopt;
    }
}

template <class Wire>
static void MapNotificationConsumption(const FcmNotificationConsumption& consumption, Wire& made) {
    made.set_message_id(consumption.messageId);
    made.set_opened_unix(consumption.openedUnix);
    made.set_consumption_type(SameArgument(consumption.consumptionType, wire::APP_ALREADY_OPEN, "consumptionType"));
}

static FcmSendEvent MapSendEvent(const wire::FcmSendEvent& event) {
    return {
        SameArgument(event.status(), FcmSendStatus::Revoked, "status"), event.unix(), event.msg_id(), event.user_id()};
}

static FcmPushEvent MapPushEvent(const wire::FcmPushEvent& event) {
    FcmPushEvent made{.pushId = event.push_id()};
    if (event.has_queue_event())
        made.queueEvent = {event.queue_event().enqueued_unix(), event.queue_event().scheduled_unix()};
    if (event.has_send_event()) made.sendEvent = MapSendEvent(event.send_event());
    if (event.has_consumed_event()) {
        const wire::FcmConsumedEvent& consumed = event.consumed_event();
        made.consumedEvent = {
            SameArgument(consumed.consumption_type(), FcmConsumptionType::AppAlreadyOpen, "consumptionType"),
            consumed.server_unix(), consumed.client_unix()};
    }
    return made;
}

static std::vector<FcmPushEvent> MapPushEvents(const wire::FcmDebugUserEventsGetResp& answer) {
    std::vector<FcmPushEvent> events;
    for (const wire::FcmPushEvent& event : answer.pushes()) events.push_back(MapPushEvent(event));
    return events;
}

static std::optional<FcmPush> MapPush(const wire::FcmDebugPushGetResp& answer) {
    if (!answer.has_push()) return std::nullopt;
    const auto texts = [](const auto& map) { return FcmTexts(map.begin(), map.end()); };
    const wire::FcmPush& push = answer.push();
    return FcmPush{
        push.id(), texts(push.titles()), texts(push.contents()), texts(push.data()), push.notification_type()};
}

namespace {
class GrpcFcmClient final : public GrpcClient<IFcmClient> {
public:
    GrpcFcmClient() : GrpcClient("nakama.api.Fcm") {}

    Task<std::optional<FcmTokenData>> GetToken(CancellationToken token) override {
        using Answer = wire::FcmTokenGetResp;
        return SendAsUser<Answer>("FcmTokenGet", wire::FcmTokenGetReq(), token, &MapTokenData<Answer>);
    }
    Task<std::optional<FcmTokenData>> UpdateToken(
        std::string pushToken, MobilePlatform platform, CancellationToken token) override {
        return FailingAsTask([&] {
            wire::FcmTokenUpdateReq request;
            request.set_token(NotEmpty(pushToken, "token"));
            request.set_platform(SameArgument(platform, wire::IOS, "platform"));
            return ChangeToken<wire::FcmTokenUpdateResp>("FcmTokenUpdate", request, token);
        });
    }
    Task<std::optional<FcmTokenData>> DeleteToken(CancellationToken token) override {
        return ChangeToken<wire::FcmTokenDeleteResp>("FcmTokenDelete", wire::FcmTokenDeleteReq(), token);
    }
    Task<void> NotificationConsumed(std::string messageId, int64_t openedUnix, FcmConsumptionType consumptionType,
        CancellationToken token) override {
        return FailingAsTask([&] {
            wire::FcmNotificationConsumedReq request;
            MapNotificationConsumption({NotEmpty(messageId, "messageId"), openedUnix, consumptionType}, request);
            return SendAsUser<wire::FcmNotificationConsumedResp>("FcmNotificationConsumed", request, token);
        });
    }
    Task<std::vector<std::string>> NotificationsConsumed(
        std::vector<FcmNotificationConsumption> consumptions, CancellationToken token) override {
        return FailingAsTask([&] {
            wire::FcmNotificationsConsumedReq request;
            for (const FcmNotificationConsumption& one : consumptions)
                MapNotificationConsumption(one, *request.add_consumptions());
            return SendAsUser<wire::FcmNotificationsConsumedResp>("FcmNotificationsConsumed", request, token,
                [](const auto& answer) { return ToList(answer.acked_message_ids()); });
        });
    }
    Task<std::optional<FcmSendEvent>> SendPushDebug(
        std::string userId, std::string title, std::string body, FcmTexts data, CancellationToken token) override {
        return FailingAsTask([&] {
            wire::FcmDebugSendPushReq request;
            request.set_user_id(NotEmpty(userId, "userId"));
            request.set_title(title);
            request.set_body(body);
            request.mutable_data()->insert(data.begin(), data.end());
            return SendAsUser<wire::FcmDebugSendPushResp>("FcmDebugSendPush", request, token, [](const auto& answer) {
                return answer.has_event() ? std::optional(MapSendEvent(answer.event())) : std::nullopt;
            });
        });
    }
    Task<std::vector<FcmPushEvent>> GetUserEventsDebug(std::string userId, CancellationToken token) override {
        return FailingAsTask([&] {
            wire::FcmDebugUserEventsGetReq request;
            request.set_user_id(NotEmpty(userId, "userId"));
            return SendAsUser<wire::FcmDebugUserEventsGetResp>("FcmDebugUserEventsGet", request, token, &MapPushEvents);
        });
    }
    Task<std::optional<FcmPush>> GetPushDebug(std::string pushId, CancellationToken token) override {
        return FailingAsTask([&] {
            wire::FcmDebugPushGetReq request;
            request.set_push_id(NotEmpty(pushId, "pushId"));
            return SendAsUser<wire::FcmDebugPushGetResp>("FcmDebugPushGet", request, token, &MapPush);
        });
    }

private:
    template <class Answer>
    Task<std::optional<FcmTokenData>> ChangeToken(
        const char* method, const Message& request, const CancellationToken& token) const {
        return CancelledAsCancellation(SendAsUser<Answer>(method, request, token, &MapTokenDataSafe<Answer>), token);
    }
};
}

std::shared_ptr<IFcmClient> MakeFcmClient() { return std::make_shared<GrpcFcmClient>(); }

}
