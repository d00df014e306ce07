/*
 * Claims gifts, hands them to the caller's grant handler and acknowledges them to the server, one
 * gift at a time. A run takes its gifts from the pending inbox or, for a recovery, from the claims
 * without an acknowledgement, and passes them to ClaimAndGrantCoreAsync, which fills one shared
 * GiftClaimResult. A refused claim or a failed grant is entered there and the run goes on, so its
 * outcome can be a success although the result has failures. Cancellation or another player's
 * sign-in stops the run, and the partial result then travels with the failure.
 */
#include "backend/liveops/gifts/GiftsService.h"

#include "backend/liveops/common/LiveOpsCalls.h"
#include "backend/liveops/gifts/GiftsClient.h"
#include "engine/base/Text.h"

namespace Nakama::Gifts {

using RunOutcome = Outcome<GiftClaimResultPtr>;

static constexpr const char* NotReadyMessage =
    "IGiftsClient is not initialized. Call NakamaPackage.ApiService.InitializeAsync() first.";
static constexpr const char* CancelledMessage =
    "The operation was cancelled; the partial GiftClaimResult is on the failure's Value.";

static LogCategory& Log() { return GiftsLogger::Claims(); }
static Error<GiftsError> NoHandler() { return {GiftsError::InvalidArgument, "grantHandler is null."}; }

static RunOutcome ToClaimResult(GiftClaimResultPtr result, std::exception_ptr cancellation) {
    if (!result->wasCancelled) return result;
    // There is no exception to pass on when the run stopped between two gifts or because the
    // player changed, so one is made.
    if (!cancellation) cancellation = std::make_exception_ptr(OperationCanceledException(CancelledMessage));
    return RunOutcome::Failure({GiftsError::Cancelled, cancellation}, result);
}

// For runs that end before they have a gift list. A cancelled one still carries a result, empty
// but marked, so callers can read Value after a cancellation as usual; other errors carry none.
static RunOutcome WithoutGifts(const Error<GiftsError>& error) {
    if (error.Code() != GiftsError::Cancelled) return error;
    return RunOutcome::Failure(error, std::make_shared<GiftClaimResult>(GiftClaimResult{.wasCancelled = true}));
}

GiftsService::GiftsService(std::shared_ptr<IGiftsClient> client, Callback<std::string()> getUserId)
    : client(NotNull(client, "client")), getUserId(NotNull(getUserId, "getUserId")) {}

bool GiftsService::IsReady() const { return client->IsReady(); }

// ---- Single calls

Task<Outcome<GiftList>> GiftsService::GetPendingGiftsAsync(CancellationToken token) {
    if (!IsReady()) return FailWith<GiftList>(GiftsError::NotReady, NotReadyMessage);
    return AsResult<GiftsError>(client->GetPendingGiftsAsync(token), token);
}

Task<Result<GiftsError>> GiftsService::ClaimGiftsAsync(Ids giftIds, CancellationToken token) {
    if (const auto invalid = CheckIds(giftIds, "giftIds")) return Task<Result<GiftsError>>::FromResult(*invalid);
    // Nothing to claim is a success even when the client isn't ready.
    if (giftIds.empty()) return Task<Result<GiftsError>>::FromResult(Result<GiftsError>::Success());
    if (!IsReady()) return FailWith<void>(GiftsError::NotReady, NotReadyMessage);
    return AsResult<GiftsError>(client->ClaimGiftsAsync(giftIds, token), token);
}

Task<void> GiftsService::FetchPendingGiftsAfterAuthAsync(CancellationToken token, Callback<bool()> isCurrentUser) {
    auto fetching = GetPendingGiftsAsync(token);
    const Outcome<GiftList> inbox = co_await fetching;
    // Asked after the wait and before the failure is looked at, so an error caused by the player's
    // leaving isn't logged as a warning. Without a test the inbox counts as current.
    if (isCurrentUser && !isCurrentUser())
        GiftsLogger::Service().Info("Discarding pending-gifts result because the authenticated user changed.");
    else if (inbox.IsFailure())
        GiftsLogger::Service().WarnFormat("Post-auth pending-gifts fetch failed: {0}", inbox.Error().ToString());
    else if (!inbox.Value().empty()) onPendingGiftsAfterAuth(inbox.Value());
}

// ---- Runs

GiftClaimResultPtr GiftsService::BeginRun() const {
    return std::make_shared<GiftClaimResult>(GiftClaimResult{.userId = getUserId()});
}

// Between two sessions nobody is signed in, and the wallet is still the last one's.
bool GiftsService::HasLeft(const GiftClaimResult& run) const {
    const std::string userId = getUserId();
    // For a run of user-1, user-2 gives true, while user-1 or an empty id gives false; a player
    // who comes back can therefore go on with an old result.
    return !userId.empty() && userId != run.userId;
}

GiftsService::Run GiftsService::ClaimAndGrantAsync(Ids giftIds, GrantHandler grantHandler, CancellationToken token) {
    if (!grantHandler) co_return NoHandler();
    if (const auto invalid = CheckIds(giftIds, "giftIds")) co_return *invalid;
    if (giftIds.empty()) co_return std::make_shared<GiftClaimResult>();
    // Notes the player before the inbox is fetched. If another one signs in during the fetch,
    // HasLeft stops the run before its first claim.
    const GiftClaimResultPtr result = BeginRun();
    auto fetching = GetPendingGiftsAsync(token);
    const Outcome<GiftList> inbox = co_await fetching;
    if (inbox.IsFailure()) co_return WithoutGifts(inbox.Error());

    GiftList gifts = inbox.Value();
    // Filtering the inbox, instead of looking up the ids, keeps the inbox's order and handles an
    // id once even if the caller names it twice.
    std::erase_if(gifts, [&](const Gift& gift) { return !std::ranges::count(giftIds, gift.id); });
    Ids& notFound = result->notFoundGiftIds;
    // The second count keeps repeated ids out: with gift-1 in the inbox, gone, gift-1, gone gives
    // one entry, gone.
    for (const std::string& id : giftIds)
        if (!std::ranges::count(gifts, id, &Gift::id) && !std::ranges::count(notFound, id)) notFound.push_back(id);
    if (!notFound.empty())
        Log().WarnFormat(
            "ClaimAndGrantAsync: {0} gift id(s) not in pending inbox: {1}", notFound.size(), Join(notFound, ", "));
    auto running = ClaimAndGrantCoreAsync(gifts, Start::Pending, result, grantHandler, token);
    co_return co_await running;
}

// Readiness is checked inside GetPendingGiftsAsync, whose error comes back through WithoutGifts.
// An empty inbox ends as a full success.
GiftsService::Run GiftsService::ClaimAllPendingAndGrantAsync(GrantHandler grantHandler, CancellationToken token) {
    if (!grantHandler) co_return NoHandler();
    const GiftClaimResultPtr result = BeginRun();
    auto fetching = GetPendingGiftsAsync(token);
    const Outcome<GiftList> inbox = co_await fetching;
    if (inbox.IsFailure()) co_return WithoutGifts(inbox.Error());
    auto running = ClaimAndGrantCoreAsync(inbox.Value(), Start::Pending, result, grantHandler, token);
    co_return co_await running;
}

GiftsService::Run GiftsService::RecoverUnackedGrantsAsync(GrantHandler grantHandler, CancellationToken token) {
    if (!grantHandler) co_return NoHandler();
    // This run calls the client directly, so it needs its own check.
    if (!IsReady()) co_return Error(GiftsError::NotReady, NotReadyMessage);
    const GiftClaimResultPtr result = BeginRun();
    auto listing = AsResult<GiftsError>(client->ListUnackedClaimsAsync(token), token);
    const Outcome<GiftList> claimed = co_await listing;
    if (claimed.IsFailure()) co_return WithoutGifts(claimed.Error());
    // Start::Claimed leaves out the claim, since the server has already taken these gifts from the
    // inbox.
    auto running = ClaimAndGrantCoreAsync(claimed.Value(), Start::Claimed, result, grantHandler, token);
    const RunOutcome outcome = co_await running;
    // A recovery that finds nothing stays silent in the log.
    if (outcome.IsSuccess() && !claimed.Value().empty())
        Log().InfoFormat("Unacked-claim recovery: {0} recovered, {1} failed.", outcome.Value()->grantedGifts.size(),
            outcome.Value()->grantFailures.size());
    co_return outcome;
}

GiftsService::Run GiftsService::ClaimAndGrantCoreAsync(
    GiftList gifts, Start start, GiftClaimResultPtr result, GrantHandler grantHandler, CancellationToken token) {
    std::exception_ptr cancellation;
    // Points into gifts, which is a parameter by value and so lives as long as this coroutine.
    auto next = gifts.begin();
    while (next != gifts.end() && !token.IsCancelled() && !HasLeft(*result)) {
        // next moves on before the wait, so a gift that was begun isn't counted as unprocessed,
        // however it ends. If the fourth of five is cancelled, only the fifth is left over.
        auto processing = ProcessOneAsync(*next++, start, result, grantHandler, token);
        if (const std::exception_ptr failure = co_await processing; IsCancelledBy(failure, token))
            cancellation = failure;
    }
    result->unprocessedGifts.assign(next, gifts.end());
    // The first part covers a cancellation during the last gift, when nothing is left over; the
    // second covers a stop between gifts. A token cancelled after the last grant changes nothing.
    result->wasCancelled = cancellation || next != gifts.end();
    if (result->wasCancelled)
        Log().WarnFormat("Claim-and-grant cancelled: {0} granted, {1} {2} gift(s) left unattempted.",
            result->grantedGifts.size(), result->unprocessedGifts.size(),
            start == Start::Pending ? "pending" : "claimed-unacknowledged");
    co_return ToClaimResult(result, cancellation);
}

// Gives the failure that it has entered in the result, or none.
Task<std::exception_ptr> GiftsService::ProcessOneAsync(
    Gift gift, Start start, GiftClaimResultPtr result, GrantHandler grantHandler, CancellationToken token) {
    if (start == Start::Pending) {
        try {
            // One id per request, so a refusal concerns this gift alone and the others can still
            // be claimed.
            auto claiming = client->ClaimGiftsAsync(Ids(1, gift.id), token);
            co_await claiming;
        } catch (...) {
            // A lost answer lands here too, although the server may have made the claim; the gift
            // is then found by RecoverUnackedGrantsAsync. A cancelled claim is entered the same
            // way and also returned, so that the loop can recognise it.
            co_return result->claimFailures.emplace_back(gift, std::current_exception()).error;
        }
    }
    auto granting = GrantAndAckOneAsync(gift, result, grantHandler, token);
    const std::exception_ptr failure = co_await granting;
    // The gift is claimed by now and won't come with the inbox again, so this entry is what
    // RetryGrantFailuresAsync works from.
    if (failure) result->grantFailures.emplace_back(gift, failure);
    else
        Log().InfoFormat(start == Start::Pending ? "Granted items for gift {0} ({1})."
                                                 : "Recovered unacknowledged claim for gift {0} ({1}).",
            gift.id, EnumName(gift.type));
    co_return failure;
}

// Gives the grant's failure, or none.
Task<std::exception_ptr> GiftsService::GrantAndAckOneAsync(
    Gift gift, GiftClaimResultPtr result, GrantHandler grantHandler, CancellationToken token) {
    try {
        // The player may have changed while the claim was waiting. Throwing inside the try turns
        // this into an ordinary grant failure, before the handler can credit the wrong wallet.
        if (HasLeft(*result)) throw InvalidOperationException("The player of this gift is no longer signed in.");
        auto granting = grantHandler->GrantItemsAsync(gift, token);
        co_await granting;
    } catch (...) {
        co_return std::current_exception();
    }
    // Entered before the acknowledgement, so that its failure can't turn a finished grant into a
    // failed one.
    result->grantedGifts.push_back(gift);
    // Matters for a retry, where the gift is still listed as failed; in a first run there is
    // nothing to remove.
    std::erase_if(result->grantFailures, [&](const GiftGrantFailure& failure) { return failure.gift.id == gift.id; });
    auto acknowledging = TryAckAsync(gift.id, token);
    co_await acknowledging;
    co_return std::exception_ptr();
}

// Has no failure to report, as the items are already handed out. A gift whose acknowledgement is
// missing stays on the server's list and reaches the handler again in a recovery, so handlers must
// expect the same gift id twice.
Task<void> GiftsService::TryAckAsync(std::string giftId, CancellationToken token) {
    auto acknowledging = AsResult<GiftsError>(client->AckGrantAsync(Ids(1, giftId), token), token);
    const Result<GiftsError> acknowledged = co_await acknowledging;
    if (acknowledged.IsSuccess()) co_return;
    if (acknowledged.Error().Code() == GiftsError::Cancelled)
        Log().Info("AckGrant for gift " + giftId + " cancelled; will retry on next recovery pass.");
    else
        Log().Warn("AckGrant failed for gift " + giftId + ": " + acknowledged.Error().Message() +
                   ". Will retry on next recovery pass.");
}

GiftsService::Run GiftsService::RetryGrantFailuresAsync(
    GiftClaimResultPtr result, GrantHandler grantHandler, CancellationToken token) {
    if (!result) co_return Error(GiftsError::InvalidArgument, "result is null.");
    if (!grantHandler) co_return NoHandler();
    if (result->grantFailures.empty()) co_return result;
    // Works on a copy, because a successful grant erases its entry from result->grantFailures
    // during the loop.
    const std::vector<GiftGrantFailure> failures = result->grantFailures;
    std::exception_ptr cancellation;
    int recovered = 0;
    for (const GiftGrantFailure& earlier : failures) {
        // Set anew in each round, which clears the mark of an earlier run; a retry that gets
        // through all entries is then no longer cancelled. Gifts in unprocessedGifts aren't
        // touched, so IsFullSuccess stays false while there are some.
        result->wasCancelled = token.IsCancelled() || HasLeft(*result);
        if (result->wasCancelled) break;
        auto granting = GrantAndAckOneAsync(earlier.gift, result, grantHandler, token);
        const std::exception_ptr failure = co_await granting;
        if (!failure) recovered++;
        else if (IsCancelledBy(failure, token)) {
            // The entry keeps its earlier error, which says more than the cancellation. With the
            // token cancelled, the next round breaks off.
            cancellation = failure;
            result->wasCancelled = true;
        } else
            for (GiftGrantFailure& entry : result->grantFailures)
                if (entry.gift.id == earlier.gift.id) entry.error = failure;
    }
    Log().InfoFormat("Grant retry: {0} recovered, {1} still failing, cancelled={2}.", recovered,
        result->grantFailures.size(), result->wasCancelled);
    // This is the caller's own object, changed in place, so what was granted shows there even if
    // the retry was cut short.
    co_return ToClaimResult(result, cancellation);
}

}
