/*
 * Turns the calls of both gift interfaces into gRPC requests and maps the answers back to the
 * plain types of Gift.h, so that wire types stay inside. The methods build a request and pass it
 * to Call, which sends it for the signed-in user and applies a mapping function to the answer. The
 * two receipt calls take a detour through UnlessUnimplemented: the first Unimplemented from the
 * server sets a flag that they share, and from then on both give an empty success without a
 * request.
 */
#include "backend/liveops/gifts/GiftsClient.h"

#include "backend/accounts/AccountCalls.h"
#include "backend/core/GrpcClient.h"
#include "gifts.pb.h"

namespace Nakama::Gifts {

static Gift MapToGift(const wire::Gift& gift) {
    // The cast keeps a type number that GiftType doesn't name, so a newer kind of gift passes
    // through instead of failing.
    Gift mapped{gift.id(), {gift.items().begin(), gift.items().end()}, gift.message(), gift.sent_at_unix_secs(),
        gift.claimed_at_unix_secs(), GiftType(gift.type())};
    // Without purchase data bundleSku stays unset, which differs from a purchase with an empty
    // SKU.
    if (gift.has_purchase_data()) mapped.bundleSku = gift.purchase_data().bundle_sku();
    return mapped;
}

// Holder is whatever message carries the repeated gifts: the data part of an inbox answer, or the
// whole answer to SendGiftsDebug.
template <class Holder> static GiftList MapGifts(const Holder& holder) {
    GiftList gifts;
    for (const wire::Gift& gift : holder.gifts()) gifts.push_back(MapToGift(gift));
    return gifts;
}
static GiftList MapInbox(const wire::GetPendingGiftsResp& answer) { return MapGifts(answer.data()); }

template <class Answer> static RewardItemList MapRewardItems(const Answer& answer) {
    RewardItemList items;
    for (const wire::RewardItem& item : answer.reward_items()) items.push_back({item.identifier(), item.description()});
    return items;
}

template <class Request> static Request WithItems(const RewardItemList& items) {
    Request request;
    for (const RewardItem& item : items) {
        // The request owns the new element, so it is filled in place through the reference.
        wire::RewardItem& sent = *request.add_reward_items();
        sent.set_identifier(item.identifier);
        sent.set_description(item.description);
    }
    return request;
}

static wire::ClaimGiftsReq WithIds(const Ids& giftIds) {
    wire::ClaimGiftsReq request;
    for (const std::string& id : giftIds) request.add_gift_ids(id);
    return request;
}

namespace {
// Both interfaces inherit INakamaClient virtually, so the object has a single base of that kind
// and one readiness for both.
class GrpcGiftsClient final : public GrpcClient<IGiftsClient>,
                              public IGiftsDebugClient,
                              public std::enable_shared_from_this<GrpcGiftsClient> {
    // Answer is the wire type of the reply, and map makes the caller's value from it. Calls that
    // leave map out, such as ClaimGiftsAsync, report no more than that the server didn't refuse.
    template <class Answer, class Map = Nakama::Nothing>
    auto Call(const char* method, const Message& request, CancellationToken token, Map map = {}) const {
        return CancelledAsCancellation(SendAsUser<Answer>(method, request, token, map), token);
    }

public:
    GrpcGiftsClient() : GrpcClient("nakama.api.Gifts") {}

    Task<GiftList> GetPendingGiftsAsync(CancellationToken token) override {
        return Call<wire::GetPendingGiftsResp>("GetPendingGifts", wire::GetPendingGiftsReq(), token, &MapInbox);
    }
    Task<void> ClaimGiftsAsync(Ids giftIds, CancellationToken token) override {
        return Call<wire::ClaimGiftsResp>("ClaimGifts", WithIds(giftIds), token);
    }
    Task<GiftList> ListUnackedClaimsAsync(CancellationToken token) override {
        // The flag is read before a request is built; an empty list tells the recovery that there
        // is nothing to do.
        if (receiptsUnsupported) return Task<GiftList>::FromResult();
        return UnlessUnimplemented(
            Call<wire::GetPendingGiftsResp>("ListUnackedClaims", wire::GetPendingGiftsReq(), token, &MapInbox));
    }
    Task<void> AckGrantAsync(Ids giftIds, CancellationToken token) override {
        if (receiptsUnsupported) return Task<void>::FromResult();
        return UnlessUnimplemented(Call<wire::ClaimGiftsResp>("AckGrant", WithIds(giftIds), token));
    }

    Task<GiftList> SendGiftsAsync(
        std::vector<GiftContent> newGifts, std::string userId, CancellationToken token) override {
        wire::SendGiftsDebugReq request;
        request.set_user_id(userId);
        for (const GiftContent& content : newGifts) {
            wire::GiftContent& sent = *request.add_new_gifts();
            sent.set_message(content.message);
            sent.mutable_items()->insert(content.items.begin(), content.items.end());
        }
        return Call<wire::SendGiftsDebugResp>("SendGiftsDebug", request, token, &MapGifts<wire::SendGiftsDebugResp>);
    }
    Task<RewardItemList> AddRewardItemsAsync(RewardItemList rewardItems, CancellationToken token) override {
        return ChangeItems<wire::AddRewardItemsDebugResp>(
            "AddRewardItemsDebug", WithItems<wire::AddRewardItemsDebugReq>(rewardItems), token);
    }
    Task<RewardItemList> SetRewardItemsAsync(RewardItemList rewardItems, CancellationToken token) override {
        return ChangeItems<wire::SetRewardItemsDebugResp>(
            "SetRewardItemsDebug", WithItems<wire::SetRewardItemsDebugReq>(rewardItems), token);
    }
    Task<RewardItemList> DeleteRewardItemsAsync(Ids identifiers, CancellationToken token) override {
        wire::DeleteRewardItemsDebugReq request;
        for (const std::string& identifier : identifiers) request.add_identifiers(identifier);
        return ChangeItems<wire::DeleteRewardItemsDebugResp>("DeleteRewardItemsDebug", request, token);
    }
    Task<void> DeleteAllRewardItemsAsync(CancellationToken token) override {
        return Call<wire::DeleteAllRewardItemsDebugResp>(
            "DeleteAllRewardItemsDebug", wire::DeleteAllRewardItemsDebugReq(), token);
    }

private:
    template <class Answer>
    Task<RewardItemList> ChangeItems(const char* method, const Message& request, CancellationToken token) const {
        return Call<Answer>(method, request, token, &MapRewardItems<Answer>);
    }

    // Waits for a receipt call and swallows one kind of refusal, Unimplemented; other errors go on
    // to the caller, so a passing outage doesn't switch the receipts off.
    template <class T> Task<T> UnlessUnimplemented(Task<T> receiptCall) {
        try {
            co_return co_await receiptCall;
        } catch (const RpcException& refusal) {
            if (refusal.Code() != StatusCode::Unimplemented) throw;
        }
        // Two receipt calls may be under way when the first refusal comes; exchange gives the old
        // value, so just one of them writes the log line.
        if (!std::exchange(receiptsUnsupported, true))
            GiftsLogger::Claims().Info(
                "ListUnackedClaims/AckGrant returned Unimplemented; server has no claim-receipt support. Disabling crash-safe recovery RPCs for this process — the claim-then-grant crash window stays open, see Gifts overview Known limitation.");
        // An empty list or a plain success, the same as the calls give once the flag is set, so
        // TryAckAsync in the service logs no failure.
        co_return T();
    }

    // Belongs to this client object and isn't set back to false, so a new sign-in with the same
    // client doesn't ask again.
    bool receiptsUnsupported = false;
};
}

// Both pointers share one object and its ownership, so it lives until the holders of either
// interface have let go.
std::pair<std::shared_ptr<IGiftsClient>, std::shared_ptr<IGiftsDebugClient>> MakeGiftsClient() {
    const auto client = std::make_shared<GrpcGiftsClient>();
    return {client, client};
}

}
