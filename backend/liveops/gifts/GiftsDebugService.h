/*
 * Declares the testers' side of the gift service, whose methods pass through to one shared client
 * and report failures as outcomes. Its interface name is an alias of the class itself, so looking
 * up either name in DravikServices finds the same service.
 */
#pragma once
#include "backend/liveops/gifts/Gift.h"
#include "engine/async/Task.h"

namespace Nakama::Gifts {

class IGiftsDebugClient;

// Lets testers send gifts and keep the server's catalogue of items.
class GiftsDebugService {
public:
    using Items = Task<Outcome<RewardItemList>>;
    explicit GiftsDebugService(std::shared_ptr<IGiftsDebugClient> debugClient);

    Task<Outcome<GiftList>> SendGiftsAsync(
        std::vector<GiftContent> newGifts, std::string userId, CancellationToken token = {});
    Items AddRewardItemsAsync(RewardItemList rewardItems, CancellationToken token = {});
    Items SetRewardItemsAsync(RewardItemList rewardItems, CancellationToken token = {});
    // An empty identifier fails the whole call with InvalidArgument, and then none of the others
    // is deleted.
    Items DeleteRewardItemsAsync(Ids identifiers, CancellationToken token = {});
    Task<Result<GiftsError>> DeleteAllRewardItemsAsync(CancellationToken token = {});

private:
    std::shared_ptr<IGiftsDebugClient> debugClient;
};
using IGiftsDebugService = GiftsDebugService;   // its name in DravikServices

}
