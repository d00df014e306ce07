/*
 * Registers push tokens, records debug pushes and marks them as consumed, all in memory. Send
 * stores the content under the push's id and adds an event to the user's history, with a status
 * that depends on the token held at that moment. Consume later finds that event by its message id.
 * The token calls go through Note, which records what was last done with a user's token and when.
 */
#include "backend/standin/StandInBackend.h"
#include "backend/standin/StoredMessages.h"
#include "fcm.pb.h"

namespace wire = nakama::api;

namespace Nakama {

namespace {
// Push tokens, and the history of pushes. A push goes nowhere: it counts as sent when its user has a token.
class StandInPush final : public StandInService {
public:
    explicit StandInPush(StandInBackend& backend) : backend(backend) {
        AddTokens();
        AddPushes();
    }
    JsonValue Save() const override {
        return JsonValue::Object({{"tokens", SaveMessages(tokens)}, {"pushes", SaveMessages(pushes)},
            {"histories", SaveMessages(histories)}});
    }
    void Load(const JsonValue& json) override {
        LoadMessages(json["tokens"], tokens);
        LoadMessages(json["pushes"], pushes);
        LoadMessages(json["histories"], histories);
    }
    // The pushes stay: they are kept by their own id, and Send takes the next number from how many
    // there are.
    void OnAccountDeleted(const std::string& userId) override {
        tokens.erase(userId);
        histories.erase(userId);
    }

private:
    using Action = wire::FcmTokenAction;
    int64_t Now() const { return backend.Now().UnixSeconds(); }

    // Creates the user's record if there is none. The reference it returns points into the map, so
    // callers finish their change directly on the stored record.
    wire::FcmTokenData& Note(const std::string& userId, Action::TokenActionType action) {
        wire::FcmTokenData& data = tokens[userId];
        data.mutable_last_action()->set_action_type(action);
        data.mutable_last_action()->set_unix(Now());
        return data;
    }

    void AddTokens() {
        backend.On<wire::FcmTokenGetReq, wire::FcmTokenGetResp>(
            "Fcm/FcmTokenGet", [this](auto&, auto& answer, auto& call) {
                if (tokens.contains(call.userId)) *answer.mutable_data() = tokens[call.userId];
            });
        backend.On<wire::FcmTokenUpdateReq, wire::FcmTokenUpdateResp>(
            "Fcm/FcmTokenUpdate", [this](auto& request, auto& answer, auto& call) {
                // Must be worked out before the new token is written below. The first update
                // creates an empty record here.
                const bool isKnown = tokens[call.userId].token().token() == request.token();
                wire::FcmTokenData& data = Note(call.userId, isKnown ? Action::RESEND : Action::CREATE);
                data.mutable_token()->set_token(request.token());
                data.mutable_token()->set_platform(request.platform());
                // A token sent again keeps its creation time, and a different one starts afresh. A
                // token that comes back after a deletion counts as created, since the deletion
                // cleared the old one.
                if (!isKnown) data.mutable_token()->set_created_unix(Now());
                *answer.mutable_data() = data;
            });
        backend.On<wire::FcmTokenDeleteReq, wire::FcmTokenDeleteResp>(
            "Fcm/FcmTokenDelete", [this](auto&, auto& answer, auto& call) {
                // Clears the token but keeps the record, so the deletion remains visible as the
                // last action.
                Note(call.userId, Action::DELETE).clear_token();
                *answer.mutable_data() = tokens[call.userId];
            });
    }

    wire::FcmSendEvent Send(const wire::FcmDebugSendPushReq& request) {
        // Nothing in this class removes single pushes, so the count plus one is a new number: with
        // two stored, the next is "push-3". Taken before the line below adds the entry.
        const std::string id = "push-" + std::to_string(pushes.size() + 1);
        wire::FcmPush& push = pushes[id];
        push.set_id(id);
        push.set_notification_type("debug");
        (*push.mutable_titles())["en"] = request.title();
        (*push.mutable_contents())["en"] = request.body();
        *push.mutable_data() = request.data();

        // The event is recorded even if the user has no token; only its status differs.
        wire::FcmPushEvent& event = *histories[request.user_id()].add_pushes();
        event.set_push_id(id);
        event.mutable_queue_event()->set_enqueued_unix(Now());
        event.mutable_queue_event()->set_scheduled_unix(Now());
        wire::FcmSendEvent& sent = *event.mutable_send_event();
        // Both tests are needed: a user may have no record at all, or one whose token was deleted.
        // Testing contains first also keeps [] from adding an empty record.
        const bool hasToken = tokens.contains(request.user_id()) && tokens[request.user_id()].has_token();
        sent.set_status(hasToken ? wire::FcmSendEvent::SUCCESS : wire::FcmSendEvent::NO_TOKEN);
        sent.set_unix(Now());
        // Derived from the push's id, so "push-3" has the message id "message-of-push-3". Consume
        // looks for exactly this text.
        sent.set_msg_id("message-of-" + id);
        sent.set_user_id(request.user_id());
        return sent;
    }

    // Searches only the given user's history, so nobody can consume a push that was sent to
    // someone else. Consuming it again overwrites the earlier type and times. It is a template
    // because the single call passes its request itself and the other one passes entries of a
    // list; both have the fields read here.
    template <class Consumption> bool Consume(const std::string& userId, const Consumption& consumption) {
        for (wire::FcmPushEvent& event : *histories[userId].mutable_pushes()) {
            if (event.send_event().msg_id() != consumption.message_id()) continue;
            event.mutable_consumed_event()->set_consumption_type(consumption.consumption_type());
            event.mutable_consumed_event()->set_client_unix(consumption.opened_unix());
            event.mutable_consumed_event()->set_server_unix(Now());
            return true;
        }
        return false;
    }

    void AddPushes() {
        backend.On<wire::FcmDebugSendPushReq, wire::FcmDebugSendPushResp>("Fcm/FcmDebugSendPush",
            [this](auto& request, auto& answer, auto&) { *answer.mutable_event() = Send(request); });
        // Histories are stored in the type of this answer, so one can be handed over whole. A user
        // without pushes gets an empty one.
        backend.On<wire::FcmDebugUserEventsGetReq, wire::FcmDebugUserEventsGetResp>("Fcm/FcmDebugUserEventsGet",
            [this](auto& request, auto& answer, auto&) { answer = histories[request.user_id()]; });
        backend.On<wire::FcmDebugPushGetReq, wire::FcmDebugPushGetResp>(
            "Fcm/FcmDebugPushGet", [this](auto& request, auto& answer, auto&) {
                // An unknown id gives an answer without a push, not an error.
                if (pushes.contains(request.push_id())) *answer.mutable_push() = pushes[request.push_id()];
            });
        // Whether the message was found is ignored here, so an unknown id passes silently.
        backend.On<wire::FcmNotificationConsumedReq, wire::FcmNotificationConsumedResp>(
            "Fcm/FcmNotificationConsumed", [this](auto& request, auto&, auto& call) { Consume(call.userId, request); });
        backend.On<wire::FcmNotificationsConsumedReq, wire::FcmNotificationsConsumedResp>(
            "Fcm/FcmNotificationsConsumed", [this](auto& request, auto& answer, auto& call) {
                for (const wire::FcmNotificationConsumption& one : request.consumptions())
                    if (Consume(call.userId, one)) answer.add_acked_message_ids(one.message_id());
            });
    }

    StandInBackend& backend;
    std::map<std::string, wire::FcmTokenData> tokens;                   // by user id
    std::map<std::string, wire::FcmDebugUserEventsGetResp> histories;   // the same
    std::map<std::string, wire::FcmPush> pushes;                        // by their id
};
}

static StandInServiceOf<StandInPush> entry("push");

}
