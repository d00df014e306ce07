#pragma once
#include "engine/base/PerRun.h"
#include <optional>
#include <string>

// What the player gains during its life counts once for an online account, though several of its phones give it for the
// same reason: a purchase that the store delivers to each of them, or the gifts for a new player. It stands within the
// grant's SavesTogether.
//     const GivenOnce purchase(transactionKey);
class GivenOnce {
public:
    static constexpr const char *StartingCoins = "StartingCoins", *StartingBoosters = "StartingBoosters";

    explicit GivenOnce(const std::string& reason) : before(*now) {  // empty: unknown, so that each time counts
        if (!before || !reason.empty()) *now = reason;
    }
    ~GivenOnce() { *now = before; }
    GivenOnce(const GivenOnce&) = delete;

    static const std::optional<std::string>& Reason() { return *now; }  // none: nothing is being given

private:
    static inline PerRun<std::optional<std::string>> now;
    std::optional<std::string> before;
};
