// Items that the server hands to a player outside any event, and how a run over them ended.
#pragma once
#include "sdk/util/Result.h"
#include <map>
#include <memory>
#include <optional>

class LogCategory;

namespace Nakama::Gifts {

enum class GiftsError { Success, NotReady, Cancelled, RequestFailed, InvalidArgument };
enum class GiftType { Support, WebStore };      // other numbers pass as they come

template <class T> using Outcome = Result<T, GiftsError>;
using Ids = std::vector<std::string>;

struct Gift {
    std::string id;
    std::map<std::string, int> items;
    std::string message;
    int sentAtUnixSecs = 0, claimedAtUnixSecs = 0;
    GiftType type = GiftType::Support;
    std::optional<std::string> bundleSku;       // of a purchase in the web store
};
using GiftList = std::vector<Gift>;

// For testers: a gift to be sent, and an entry of the server's catalogue of items.
struct GiftContent {
    std::map<std::string, int> items;
    std::string message;
};
struct RewardItem {
    std::string identifier, description;
};
using RewardItemList = std::vector<RewardItem>;

struct GiftFailure {
    Gift gift;
    std::exception_ptr error;
};
using GiftClaimFailure = GiftFailure;
using GiftGrantFailure = GiftFailure;

struct GiftClaimResult {
    GiftList grantedGifts;
    std::vector<GiftGrantFailure> grantFailures;  // claimed, so a retry or the recovery has to grant them
    std::vector<GiftClaimFailure> claimFailures;
    Ids notFoundGiftIds;
    GiftList unprocessedGifts;                  // left by a cancellation
    bool wasCancelled = false;
    std::string userId;                         // whose gifts they are

    bool HasFailures() const { return !grantFailures.empty() || !claimFailures.empty(); }
    bool IsFullSuccess() const {
        return !HasFailures() && !wasCancelled && notFoundGiftIds.empty() && unprocessedGifts.empty();
    }
    GiftList ClaimedGifts() const;              // the granted ones, then those whose grant failed
};
using GiftClaimResultPtr = std::shared_ptr<GiftClaimResult>;

// For callers who would rather throw; the inbox itself never does.
class GiftClaimPartialFailureException : public Exception {
public:
    explicit GiftClaimPartialFailureException(GiftClaimResultPtr result);
    const char* TypeName() const override { return "GiftClaimPartialFailureException"; }
    const GiftClaimResultPtr result;
};

std::optional<Error<GiftsError>> CheckIds(const Ids& ids, const char* argumentName);  // none of them may be empty

struct GiftsLogger {
    static LogCategory& Service();
    static LogCategory& Claims();
};

}
