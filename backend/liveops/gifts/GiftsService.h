#pragma once
#include "backend/liveops/common/LiveOpsEvent.h"
#include "backend/liveops/gifts/Gift.h"
#include "engine/async/Task.h"

namespace Nakama::Gifts {

class IGiftsClient;

// The game's way to give a gift's items to the player; it fails by throwing. A gift whose acknowledgement was lost
// comes again, so it has to remember what it has granted.
class IGiftItemGrantHandler {
public:
    virtual ~IGiftItemGrantHandler() = default;
    virtual Task<void> GrantItemsAsync(Gift gift, CancellationToken token) = 0;
};
using GrantHandler = std::shared_ptr<IGiftItemGrantHandler>;

// The inbox; GiftsModule hands it out. A run takes one gift after another: claims it, has it granted, and only then
// acknowledges it, so the server still lists one whose grant never happened. The device keeps nothing. Main thread.
class GiftsService : public std::enable_shared_from_this<GiftsService> {
public:
    // Succeeds whatever became of single gifts. A cancelled one fails, and has what it did until then as its value.
    using Run = Task<Outcome<GiftClaimResultPtr>>;
    // A run ends like a cancelled one once somebody else plays: what is left belongs in another wallet.
    GiftsService(std::shared_ptr<IGiftsClient> client, Callback<std::string()> getUserId);

    bool IsReady() const;
    LiveOpsEvent<const GiftList&> onPendingGiftsAfterAuth;  // never with none; a failing subscriber ends the fetch

    Task<Outcome<GiftList>> GetPendingGiftsAsync(CancellationToken token = {});
    Task<Result<GiftsError>> ClaimGiftsAsync(Ids giftIds, CancellationToken token = {});  // and grants nothing
    Run ClaimAndGrantAsync(Ids giftIds, GrantHandler grantHandler, CancellationToken token = {});
    Run ClaimAllPendingAndGrantAsync(GrantHandler grantHandler, CancellationToken token = {});
    // Changes the given result.
    Run RetryGrantFailuresAsync(GiftClaimResultPtr result, GrantHandler grantHandler, CancellationToken token = {});
    Run RecoverUnackedGrantsAsync(GrantHandler grantHandler, CancellationToken token = {});
    Task<void> ShutdownAsync() { return Task<void>::FromResult(); }

    Task<void> FetchPendingGiftsAfterAuthAsync(CancellationToken token, Callback<bool()> isCurrentUser = nullptr);

private:
    enum class Start { Pending, Claimed };  // how the gifts of a run stand on the server
    GiftClaimResultPtr BeginRun() const;  // before its first call
    bool HasLeft(const GiftClaimResult& run) const;
    Run ClaimAndGrantCoreAsync(
        GiftList gifts, Start start, GiftClaimResultPtr result, GrantHandler grantHandler, CancellationToken token);
    Task<std::exception_ptr> ProcessOneAsync(
        Gift gift, Start start, GiftClaimResultPtr result, GrantHandler grantHandler, CancellationToken token);
    Task<std::exception_ptr> GrantAndAckOneAsync(
        Gift gift, GiftClaimResultPtr result, GrantHandler grantHandler, CancellationToken token);
    Task<void> TryAckAsync(std::string giftId, CancellationToken token);

    std::shared_ptr<IGiftsClient> client;
    Callback<std::string()> getUserId;
};
using IGiftsService = GiftsService;  // its name in DravikServices

}
