#pragma once
#include <string>
#include <vector>

struct EndlessOfferReward {
    int coins = 0;
    int extraSlot = 0, moveBlockedBucket = 0, fillABucket = 0;  // boosters, by place in the bar
    int infiniteLifeMinutes = 0;

    bool IsPositiveAndNonNegative() const;
};

struct EndlessOfferStep {
    std::string id;  // unique within the chain
    std::string type;  // "Free" or "Paid"
    std::string sku;  // the store's product of a paid step
    EndlessOfferReward reward;

    bool IsFree() const { return type == "Free"; }
    bool IsPaid() const { return type == "Paid"; }
};

// The endless offer: a chain of steps that the player takes in order, most of them free. Part of OfferPopupConfig.
struct EndlessOfferDefinition {
    static constexpr int StepCount = 26, PaidStepCount = 6;

    int schemaVersion = 1;
    std::string revision;
    bool enabled = false;
    int unlockLevel = 25;
    int priority = 35;
    int skipFrequency = 6;
    int dailyImpressionLimit = 3;
    std::vector<int> startDurationHoursMondayToSunday{0, 0, 0, 96, 0, 0, 0};  // of windows that open at 00:00 UTC
    std::vector<EndlessOfferStep> steps;

    bool TryValidate(std::string& error) const;
    bool IsAvailable() const;  // enabled and valid
    static const char* GetExpectedSku(int paidOrdinal);  // from 1
};
