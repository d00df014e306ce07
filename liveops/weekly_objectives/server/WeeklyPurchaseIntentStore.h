#pragma once
#include <string>
#include <vector>

namespace WeeklyObjectives {

// A purchase that is to count for the week in which it was made.
struct WeeklyPurchaseIntent {
    std::string transactionKey, productId, environment, userId, instanceId;
    bool operator==(const WeeklyPurchaseIntent&) const = default;
};

// Keeps such purchases in the preferences, one for each transaction. A journal that can't be read is left as it
// is: nothing is found in it, and nothing is added.
class WeeklyPurchaseIntentStore {
public:
    static constexpr const char* StorageKey = "WeeklyPurchaseIntentJournal.v1";

    static bool TrySave(const WeeklyPurchaseIntent& intent);    // true: it is in the journal, just so
    static std::vector<WeeklyPurchaseIntent> LoadAll();
    static bool Remove(const std::string& transactionKey);
    static bool IsValid(const WeeklyPurchaseIntent& intent);
    static bool HasSameScope(const WeeklyPurchaseIntent& a, const WeeklyPurchaseIntent& b);
};

}
