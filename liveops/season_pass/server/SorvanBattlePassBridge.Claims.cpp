// What the player does: claims a tier, buys the premium track.
#include "liveops/season_pass/server/SorvanBattlePassBridge.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/Log.h"
#include "engine/scene/Time.h"
#include "liveops/season_pass/PassPurchaseManager.h"

namespace GlimraPass {

using Bridge = SorvanBattlePassBridge;
using namespace Nakama::BattlePass;
using namespace ServerPassData;

// The index follows the order of the array: 2 gives _tokensHard, while -1 or 4 gives 0. Until the
// container is ready, 0 is also the answer for a valid difficulty.
int Bridge::GetTokensForDifficulty(int difficulty) {
    const int tokens[] = {state->_tokensEasy, state->_tokensMedium, state->_tokensHard, state->_tokensVeryHard};
    return IsReady() && difficulty >= 0 && difficulty < std::ssize(tokens) ? tokens[difficulty] : 0;
}

// ---- claims

std::optional<int> Bridge::GetPremiumMaxLivesForClaim() {
    return HasContainer() ? ConfiguredPremiumMaxLives() : LegacyPremiumMaxLives;
}

// The container is refreshed first, so the legacy review is asked about the instance that is
// active now. Having no container means yes, as the server then has no say; a container that isn't
// ready means no.
bool Bridge::CanClaim(const std::string& trackId, int tierNumber) {
    TryAttach();
    RefreshActiveContainer();
    if (IsLegacyClaimReviewRequiredFor(ActiveBackendInstanceId())) return false;
    if (!HasContainer()) return true;
    if (!IsReady() || !state->_container->CanClaim(trackId, tierNumber)) return false;
    // Premium tier 1 decides the cap of lives, so it is refused while the server names no
    // max_lives, even where the container would allow the claim.
    if (trackId != PremiumTrackId || tierNumber != 1 || ConfiguredPremiumMaxLives()) return true;
    LogError("[GlimraPass] Premium tier 1 cannot be claimed: Sorvan max_lives reward is missing.");
    return false;
}

bool Bridge::TryClaim(const std::string& trackId, int tierNumber) {
    if (!CanClaim(trackId, tierNumber)) return false;
    if (!HasContainer()) return true;
    if (!state->_container->ClaimReward(trackId, tierNumber).success) return false;
    state->_claimSyncPending = true;
    state->_claimSyncContainerId = ActiveContainerId();
    // The first retry waits a whole interval, because a sync is asked for right below.
    // RetryClaimsWhenDue then goes on asking until an answer that isn't from the cache clears the
    // flag for this container.
    state->_nextClaimSyncRetryAt = Time::UnscaledNow() + ClaimSyncRetrySeconds;
    RequestSync();
    return true;
}

// ---- the premium track

// Takes the money for a track through the game's store, one payment at a time. One for the run.
class Bridge::GlimraPassIapPaymentProvider final : public IBattlePassPaymentProvider,
                                                   public std::enable_shared_from_this<GlimraPassIapPaymentProvider> {
public:
    Task<bool> ProcessPaymentAsync(std::string productId, CancellationToken token) override {
        // This id never reaches the store: the answer is whether premium is already owned.
        if (productId == PaidProductId) co_return PassPurchaseManager::HasPremium();
        const Ref<IAPManager> store = *IAPManager::Instance;
        if (_purchaseInProgress || productId.empty() || !store || store->RefuseWhileBusy()) co_return false;

        _purchaseInProgress = true;
        // Id and completion are set before the handler is added and BuyProduct is called, so a
        // result that comes back at once still finds its match.
        awaitedProductId = productId;
        completion = {};
        store->OnProductPurchaseResult.Add(shared_from_this(), &GlimraPassIapPaymentProvider::OnResult);
        // The callback holds the source of this payment rather than the field, which the next
        // payment replaces.
        const CancellationCallback onCancel = token.OnCancel([source = completion] { source.TrySetCancelled(); });
        try {
            store->BuyProduct(productId);
        } catch (...) {
            // The error goes into the task instead of leaving the method here, so the handler is
            // still removed and the flag lowered.
            completion.TrySetException(std::current_exception());
        }
        const Task<bool> paying = completion.Task();
        auto ending = WhenAny(paying);  // in whatever way
        co_await ending;
        if (store) store->OnProductPurchaseResult.Remove(shared_from_this(), &GlimraPassIapPaymentProvider::OnResult);
        _purchaseInProgress = false;
        // Throws if the payment was cancelled or BuyProduct failed, which is why the cleanup comes
        // first.
        co_return paying.Result();
    }

private:
    void OnResult(const std::string& productId, bool isSuccess) {
        if (productId == awaitedProductId) completion.TrySetResult(isSuccess);
    }

    bool _purchaseInProgress = false;
    std::string awaitedProductId;
    TaskSource<bool> completion;
};

std::shared_ptr<IBattlePassPaymentProvider> Bridge::PaymentProvider() {
    // The busy flag lives in the object, so a second provider would let two payments run side by
    // side.
    static PerRun<std::shared_ptr<GlimraPassIapPaymentProvider>> provider;
    if (!provider) provider = std::make_shared<GlimraPassIapPaymentProvider>();
    return *provider;
}

Task<Bridge::PremiumUnlockResult> Bridge::TryUnlockPremiumAsync(std::string productId, CancellationToken token) {
    using Answer = PremiumUnlockResult;
    TryAttach();
    RefreshActiveContainer();
    // An initialized service without containers sends the caller to the legacy way. Containers of
    // which none is ready give NotReady instead.
    if (!state->_service || !state->_service->IsInitialized()) co_return Answer::NotReady;
    if (state->_service->Containers().empty()) co_return Answer::LegacyFallback;
    if (!IsReady()) co_return Answer::NotReady;
    try {
        auto unlocking = state->_container->TryUnlockTrackAsync(PremiumTrackId, productId, token);
        const Outcome<BattlePassUnlockResult> outcome = co_await unlocking;
        if (outcome.IsFailure()) {
            if (outcome.Error().Code() == BattlePassError::Cancelled) co_return Answer::PaymentFailed;
            LogWarning("[GlimraPass] Sorvan premium unlock failed: {0} - {1}", EnumName(outcome.Error().Code()),
                outcome.Error().Message());
            co_return Answer::Failed;
        }
        if (outcome.Value().success) {
            MarkSnapshotDirty();
            co_return Answer::Success;
        }
        if (outcome.Value().onlineRequired) co_return Answer::OnlineRequired;
        if (!outcome.Value().paymentSucceeded) co_return Answer::PaymentFailed;
        // The payment succeeded but the unlock isn't confirmed, so a sync is asked for and the
        // caller hears ServerPending rather than a failure.
        RequestSync();
        co_return Answer::ServerPending;
    } catch (const OperationCanceledException&) {
        co_return Answer::PaymentFailed;
    } catch (...) {
        LogCaughtException();
        co_return Answer::Failed;
    }
}

}
