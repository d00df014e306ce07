#pragma once
#include "backend/core/NakamaServer.h"
#include "backend/liveops/gifts/Gift.h"

namespace Nakama::Gifts {

// The server's gifts. Once it has said that it keeps no receipts, the last two calls aren't sent any more.
class IGiftsClient : public virtual INakamaClient {
public:
    virtual Task<GiftList> GetPendingGiftsAsync(CancellationToken token) = 0;
    virtual Task<void> ClaimGiftsAsync(Ids giftIds, CancellationToken token) = 0;
    virtual Task<GiftList> ListUnackedClaimsAsync(CancellationToken token) = 0;
    virtual Task<void> AckGrantAsync(Ids giftIds, CancellationToken token) = 0;
};

// The same service's calls for testers.
class IGiftsDebugClient : public virtual INakamaClient {
public:
    virtual Task<GiftList> SendGiftsAsync(
        std::vector<GiftContent> newGifts, std::string userId, CancellationToken token) = 0;
    virtual Task<RewardItemList> AddRewardItemsAsync(RewardItemList rewardItems, CancellationToken token) = 0;
    virtual Task<RewardItemList> SetRewardItemsAsync(RewardItemList rewardItems, CancellationToken token) = 0;
    virtual Task<RewardItemList> DeleteRewardItemsAsync(Ids identifiers, CancellationToken token) = 0;
    virtual Task<void> DeleteAllRewardItemsAsync(CancellationToken token) = 0;
};

// One object under both interfaces.
std::pair<std::shared_ptr<IGiftsClient>, std::shared_ptr<IGiftsDebugClient>> MakeGiftsClient();

}
