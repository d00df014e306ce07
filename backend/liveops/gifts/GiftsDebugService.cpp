/*
 * Gives testers the debug calls of the gift service with outcomes instead of exceptions. The
 * methods wrap their client call in a lambda and hand it to RunAsync, which makes the call if the
 * client is ready and otherwise answers NotReady without touching the server.
 */
#include "backend/liveops/gifts/GiftsDebugService.h"

#include "backend/liveops/common/LiveOpsCalls.h"
#include "backend/liveops/gifts/GiftsClient.h"

namespace Nakama::Gifts {

// T has to be named by the caller, because the NotReady answer is built without a call from which
// it could be deduced. The lambdas may capture parameters by reference, since call runs before
// this function returns and the client takes its lists by value.
template <class T, class Call> static auto RunAsync(const INakamaClient& client, CancellationToken token, Call call) {
    if (client.IsReady()) return AsResult<GiftsError>(call(), token);
    return FailWith<T>(GiftsError::NotReady,
        "IGiftsDebugClient is not initialized. Call NakamaPackage.ApiService.InitializeAsync() first.");
}

// Inside the initialiser debugClient is the parameter, not the member that is being set.
GiftsDebugService::GiftsDebugService(std::shared_ptr<IGiftsDebugClient> debugClient)
    : debugClient(NotNull(debugClient, "debugClient")) {}

Task<Outcome<GiftList>> GiftsDebugService::SendGiftsAsync(
    std::vector<GiftContent> newGifts, std::string userId, CancellationToken token) {
    return RunAsync<GiftList>(
        *debugClient, token, [&] { return debugClient->SendGiftsAsync(newGifts, userId, token); });
}

GiftsDebugService::Items GiftsDebugService::AddRewardItemsAsync(RewardItemList rewardItems, CancellationToken token) {
    return RunAsync<RewardItemList>(
        *debugClient, token, [&] { return debugClient->AddRewardItemsAsync(rewardItems, token); });
}

GiftsDebugService::Items GiftsDebugService::SetRewardItemsAsync(RewardItemList rewardItems, CancellationToken token) {
    return RunAsync<RewardItemList>(
        *debugClient, token, [&] { return debugClient->SetRewardItemsAsync(rewardItems, token); });
}

GiftsDebugService::Items GiftsDebugService::DeleteRewardItemsAsync(Ids identifiers, CancellationToken token) {
    // Comes before the readiness check, so an empty identifier gives InvalidArgument even when
    // nobody is signed in.
    if (const auto invalid = CheckIds(identifiers, "identifiers")) return Items::FromResult(*invalid);
    return RunAsync<RewardItemList>(
        *debugClient, token, [&] { return debugClient->DeleteRewardItemsAsync(identifiers, token); });
}

Task<Result<GiftsError>> GiftsDebugService::DeleteAllRewardItemsAsync(CancellationToken token) {
    return RunAsync<void>(*debugClient, token, [&] { return debugClient->DeleteAllRewardItemsAsync(token); });
}

}
