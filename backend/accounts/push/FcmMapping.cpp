/*
 * Copies push data field by field between wire messages and records. Enum values cross as numbers
 * through SameArgument, which is given the last value known on the receiving side. Both sides must
 * therefore number their values alike, and a value added at the end needs its bound here moved
 * too. Blocks missing from a message become empty optionals.
 */
#include "backend/accounts/push/FcmMapping.h"

#include "backend/accounts/WireMapping.h"

namespace Nakama {

// ---- The token

FcmTokenData GrpcFcmProtoMapper::MapTokenData(const wire::FcmTokenData& data) {
    // A missing block stays none, which keeps "no token" apart from a token whose text is empty.
    FcmTokenData made;
    if (data.has_last_action()) made.lastAction = MapTokenAction(data.last_action());
    if (data.has_token()) made.token = MapToken(data.token());
    return made;
}

// Revoke is 4, the last action: 4 is taken and 5 throws.
FcmTokenAction GrpcFcmProtoMapper::MapTokenAction(const wire::FcmTokenAction& action) {
    return {SameArgument(action.action_type(), FcmTokenActionType::Revoke, "actionType"), action.unix()};
}

// An unknown platform throws, and with it the whole MapTokenData fails, last action included.
FcmToken GrpcFcmProtoMapper::MapToken(const wire::FcmToken& token) {
    return {token.token(), SameArgument(token.platform(), MobilePlatform::Ios, "platform"), token.created_unix()};
}

// ---- Pushes and what became of them

FcmSendEvent GrpcFcmProtoMapper::MapSendEvent(const wire::FcmSendEvent& event) {
    // The statuses run from Failure, 0, to Revoked, 6, so 7 throws.
    return {
        SameArgument(event.status(), FcmSendStatus::Revoked, "status"), event.unix(), event.msg_id(), event.user_id()};
}

FcmConsumedEvent GrpcFcmProtoMapper::MapConsumedEvent(const wire::FcmConsumedEvent& event) {
    // Server and client time have the same type, so swapping them would still compile; the order
    // has to follow the record's fields.
    return {SameArgument(event.consumption_type(), FcmConsumptionType::AppAlreadyOpen, "consumptionType"),
        event.server_unix(), event.client_unix()};
}

// Each stage is filled only if the server reports it, so a push that is still queued has no send
// event.
FcmPushEvent GrpcFcmProtoMapper::MapPushEvent(const wire::FcmPushEvent& event) {
    FcmPushEvent made{.pushId = event.push_id()};
    if (event.has_queue_event())
        made.queueEvent = {event.queue_event().enqueued_unix(), event.queue_event().scheduled_unix()};
    if (event.has_send_event()) made.sendEvent = MapSendEvent(event.send_event());
    if (event.has_consumed_event()) made.consumedEvent = MapConsumedEvent(event.consumed_event());
    return made;
}

// Keeps the server's order. One event with an unknown number throws, and the whole list is lost.
std::vector<FcmPushEvent> GrpcFcmProtoMapper::MapPushEvents(
    const google::protobuf::RepeatedPtrField<wire::FcmPushEvent>& events) {
    std::vector<FcmPushEvent> made;
    for (const wire::FcmPushEvent& event : events) made.push_back(MapPushEvent(event));
    return made;
}

FcmPush GrpcFcmProtoMapper::MapPush(const wire::FcmPush& push) {
    // Wire maps have no fixed order; the copy is sorted by key.
    const auto texts = [](const auto& map) { return FcmTexts(map.begin(), map.end()); };
    return {push.id(), texts(push.titles()), texts(push.contents()), texts(push.data()), push.notification_type()};
}

// ---- What the device tells

wire::MobilePlatform GrpcFcmProtoMapper::MapMobilePlatform(MobilePlatform platform) {
    // On the way out the bound is the wire's last value, which stops a number that was cast into
    // the enum.
    return SameArgument(platform, wire::IOS, "platform");
}

wire::FcmConsumptionType GrpcFcmProtoMapper::MapConsumptionType(FcmConsumptionType consumptionType) {
    return SameArgument(consumptionType, wire::APP_ALREADY_OPEN, "consumptionType");
}

wire::FcmNotificationConsumption GrpcFcmProtoMapper::MapNotificationConsumption(
    const FcmNotificationConsumption& consumption) {
    wire::FcmNotificationConsumption made;
    made.set_message_id(consumption.messageId);
    made.set_opened_unix(consumption.openedUnix);
    // The one step here that can throw, which is how a single bad entry stops a whole batch.
    made.set_consumption_type(MapConsumptionType(consumption.consumptionType));
    return made;
}

}
