#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace Zubrik::LiveOpsRewards {

// Which step of the endless offer the player is about to pay for; the store itself only knows the product.
struct EndlessOfferPurchaseIntent {
    std::string eventId;
    int stepIndex = 0;
    std::string productId;
    std::string rewardSnapshot;  // JSON of the reward as it was offered
    int64_t startUnix = 0, endUnix = 0;
    std::string transactionKey;  // empty until a verified payment is bound to it
    bool retryAllowed = false;  // it may go to the store once more
    bool isPutOff = false;  // the player pays later, somewhere else, or never
};

// Keeps the one intent, from before the store is asked until the step is delivered. One that can't be read blocks the
// chain until the next window opens. A payment that fits no intent is quarantined for good.
class EndlessOfferPurchaseIntentStore {
public:
    using Intent = EndlessOfferPurchaseIntent;
    static constexpr const char* SaveKey = "EndlessOfferPurchaseIntent.v1";
    static constexpr const char* QuarantinePrefix = "EndlessOfferUnmatchedTransaction.v1.";

    static bool HasPending();  // readable or not
    static bool TryLoad(Intent& intent);
    static bool TrySave(const Intent& intent);  // only into the empty place
    static bool TryBeginSameIntentRetry(const Intent& expected);
    static void AllowSameIntentRetry(const std::string& productId);
    static void NotePutOff(const std::string& productId);  // until then it must not be sold again
    static bool TryBindTransaction(const std::string& productId, const std::string& transactionKey, Intent& intent);
    static void ForgetPayment(const std::string& transactionKey);  // its money went back; the next call saves it
    static bool Remove(const std::string& transactionKey);

    // An intent that the player gave up on or pays later makes room once its window has closed. It is kept aside, by
    // product, for a payment that comes in late after all. One that is put off in two windows may be paid for twice.
    static void SetAsideIfLapsed(int64_t nowUnix);
    static void SetAsideIfDamaged();
    static std::vector<Intent> Lapsed(const std::string& productId);  // the oldest first
    static void RemoveLapsed(const Intent& intent);

    static bool IsQuarantined(const std::string& productId, const std::string& transactionKey);
    // True the first time.
    static bool QuarantineUnmatchedTransaction(const std::string& productId, const std::string& transactionKey);
};

}
