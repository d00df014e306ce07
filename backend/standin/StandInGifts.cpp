/*
 * Keeps an inbox of gifts for each user and a catalogue of reward items, both in one state that is
 * saved whole. A gift is pending while its claimedAtUnix is 0; claiming sets the time, and
 * acknowledging then removes it. Listing claimed gifts and acknowledging them are refused unless
 * hasReceipts is set, whereas claiming works either way.
 */
#include "backend/standin/StandInGifts.h"

#include "engine/base/StoredJson.h"
#include "gifts.pb.h"
#include <algorithm>

RECORD_TABLE(Nakama::StandInGifts::SentGift, FIELD(id), FIELD(items), FIELD(message), FIELD(bundleSku),
    FIELD(sentAtUnix), FIELD(claimedAtUnix));
RECORD_TABLE(Nakama::StandInGifts::State, FIELD(inboxes), FIELD(rewardItems), FIELD(sent));

namespace wire = nakama::api;

namespace Nakama {

static StandInServiceOf<StandInGifts> entry("gifts");

StandInGifts::StandInGifts(StandInBackend& backend) : backend(backend) {
    AddInbox();
    AddCatalogue();
}

JsonValue StandInGifts::Save() const { return ToStoredJson(state); }
void StandInGifts::Load(const JsonValue& json) { state = FromStoredJson<State>(json); }

StandInGifts::SentGift& StandInGifts::Send(
    const std::string& userId, std::map<std::string, int> items, std::string message) {
    // The counter is part of the saved state, so ids go on after Load and don't depend on how many
    // gifts remain. The reference returned points into the inbox and should be used before the
    // inbox changes.
    return state.inboxes[userId].emplace_back("gift-" + std::to_string(++state.sent), std::move(items),
        std::move(message), "", int(backend.Now().UnixSeconds()));
}

void StandInGifts::NeedReceipts() const {
    if (!hasReceipts) throw RpcException({StatusCode::Unimplemented});
}

static void Tell(const StandInGifts::SentGift& gift, wire::Gift& told) {
    told.set_id(gift.id);
    told.mutable_items()->insert(gift.items.begin(), gift.items.end());
    told.set_message(gift.message);
    told.set_sent_at_unix_secs(gift.sentAtUnix);
    told.set_claimed_at_unix_secs(gift.claimedAtUnix);
    // A gift without a bundle keeps the default type and has no purchase data.
    if (gift.bundleSku.empty()) return;
    told.set_type(wire::WEB_STORE);
    told.mutable_purchase_data()->set_bundle_sku(gift.bundleSku);
}

void StandInGifts::AddInbox() {
    // One loop registers both lists. The flag is captured by value because the handlers run long
    // after the loop has ended.
    for (const bool ofClaimed : {false, true})
        backend.On<wire::GetPendingGiftsReq, wire::GetPendingGiftsResp>(
            ofClaimed ? unacked : pending, [this, ofClaimed](auto&, auto& answer, auto& call) {
                if (ofClaimed) NeedReceipts();
                for (const SentGift& gift : state.inboxes[call.userId])
                    if ((gift.claimedAtUnix != 0) == ofClaimed) Tell(gift, *answer.mutable_data()->add_gifts());
            });
    backend.On<wire::ClaimGiftsReq, wire::ClaimGiftsResp>(claim, [this](auto& request, auto& answer, auto& call) {
        // The claims are made on a copy that is stored only at the end, so they all succeed or
        // none does. If the second of two ids isn't pending, the first stays pending too. An id
        // given twice also fails, as its first claim already shows in the copy.
        std::vector<SentGift> inbox = state.inboxes[call.userId];
        for (const std::string& id : request.gift_ids()) {
            const auto gift = std::ranges::find(inbox, id, &SentGift::id);
            if (gift == inbox.end() || gift->claimedAtUnix)
                throw RpcException({StatusCode::FailedPrecondition, id + " isn't pending."});
            gift->claimedAtUnix = int(backend.Now().UnixSeconds());
            (*answer.mutable_claimed_gifts())[id] = true;
        }
        state.inboxes[call.userId] = inbox;
    });
    backend.On<wire::ClaimGiftsReq, wire::ClaimGiftsResp>(ack, [this](auto& request, auto&, auto& call) {
        NeedReceipts();
        // Ids that are unknown or still pending are passed over without an error.
        for (const std::string& id : request.gift_ids())
            std::erase_if(
                state.inboxes[call.userId], [&](const SentGift& gift) { return gift.id == id && gift.claimedAtUnix; });
    });
    backend.On<wire::SendGiftsDebugReq, wire::SendGiftsDebugResp>(
        "Gifts/SendGiftsDebug", [this](auto& request, auto& answer, auto& call) {
            // The recipient is settled first, since the loop reads it back from the answer.
            answer.set_user_id(request.user_id().empty() ? call.userId : request.user_id());
            for (const wire::GiftContent& content : request.new_gifts())
                Tell(Send(answer.user_id(), {content.items().begin(), content.items().end()}, content.message()),
                    *answer.add_gifts());
        });
}

// Each change is answered with the whole catalogue.
void StandInGifts::AddCatalogue() {
    const auto tell = [this](auto& answer) {
        for (const auto& [identifier, description] : state.rewardItems) {
            wire::RewardItem& told = *answer.add_reward_items();
            told.set_identifier(identifier);
            told.set_description(description);
        }
    };
    // The lambdas here are captured by copy, as the handlers outlive this method. An identifier
    // that exists gets the new description.
    const auto add = [this, tell](auto& request, auto& answer, auto&) {
        for (const wire::RewardItem& item : request.reward_items())
            state.rewardItems[item.identifier()] = item.description();
        tell(answer);
    };
    backend.On<wire::AddRewardItemsDebugReq, wire::AddRewardItemsDebugResp>("Gifts/AddRewardItemsDebug", add);
    backend.On<wire::SetRewardItemsDebugReq, wire::SetRewardItemsDebugResp>(
        "Gifts/SetRewardItemsDebug", [this, add](auto& request, auto& answer, auto& call) {
            // Clearing first is what makes this a replacement, where the add call keeps earlier
            // items.
            state.rewardItems.clear();
            add(request, answer, call);
        });
    backend.On<wire::DeleteRewardItemsDebugReq, wire::DeleteRewardItemsDebugResp>(
        "Gifts/DeleteRewardItemsDebug", [this, tell](auto& request, auto& answer, auto&) {
            for (const std::string& identifier : request.identifiers()) state.rewardItems.erase(identifier);
            tell(answer);
        });
    // The answer needs no filling, as the catalogue is now empty.
    backend.On<wire::DeleteAllRewardItemsDebugReq, wire::DeleteAllRewardItemsDebugResp>(
        "Gifts/DeleteAllRewardItemsDebug", [this](auto&, auto&, auto&) { state.rewardItems.clear(); });
}

}
