/*
 * Works out what can be derived from a finished gift run: the list of claimed gifts, the text of
 * its exception, and the check that lists of ids have to pass before they are used.
 */
#include "backend/liveops/gifts/Gift.h"

#include "sdk/DravikLog.h"

namespace Nakama::Gifts {

GiftList GiftClaimResult::ClaimedGifts() const {
    GiftList claimed = grantedGifts;
    // A gift whose grant failed has already left the inbox, so it counts as claimed too.
    for (const GiftGrantFailure& failure : grantFailures) claimed.push_back(failure.gift);
    return claimed;
}

static std::string Summary(const GiftClaimResultPtr& result) {
    if (!result) throw ArgumentNullException("result");
    return Format(
        "Gift claim-and-grant completed with partial failures: {0} granted, {1} grant failure(s), {2} claim failure(s), {3} not found.",
        result->grantedGifts.size(), result->grantFailures.size(), result->claimFailures.size(),
        result->notFoundGiftIds.size());
}

// The base class is initialised first, so Summary still sees the pointer before it is moved, and a
// null result throws there.
GiftClaimPartialFailureException::GiftClaimPartialFailureException(GiftClaimResultPtr result)
    : Exception(Summary(result)), result(std::move(result)) {}

std::optional<Error<GiftsError>> CheckIds(const Ids& ids, const char* argumentName) {
    for (size_t i = 0; i < ids.size(); i++)
        if (ids[i].empty())
            return Error(GiftsError::InvalidArgument,
                Format("{0} contains a null or empty entry at index {1}.", argumentName, i));
    return std::nullopt;
}

LogCategory& GiftsLogger::Service() { return PackageLog("GiftsLogger", "Service"); }
LogCategory& GiftsLogger::Claims() { return PackageLog("GiftsLogger", "Claims"); }

}
