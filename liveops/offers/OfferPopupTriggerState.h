#pragma once
#include <string>
#include <vector>

struct EndlessOfferEventState;
struct OfferPopupConfig;

// How often one offer was shown. Days are UTC days of the offer clock, "yyyyMMdd".
struct OfferPopupImpressionState {
    std::string offerId;  // empty: this place is unused
    std::string utcDay;
    int count = 0;  // automatic ones on that day
    int lastShownAttempt = -1;
};

// Finished levels ("attempts"), and the offers that popped up after them. The scheduler owns and saves the one record.
struct OfferPopupTriggerState {
    int completedAttempts = 0;
    int pendingAttempt = 0, consumedAttempt = 0;  // the latest one; the latest that was decided on
    bool pendingWon = false;
    int deferredMask = 0;  // offers that were ready when another one was shown
    // An offer's place is its code − 1.
    std::vector<OfferPopupImpressionState> impressions = std::vector<OfferPopupImpressionState>(4);
    std::string totalDailyAutomaticUtcDay;
    int totalDailyAutomaticCount = 0;
    int totalDailyAutomaticCountVersion = 0;  // 0: saved before there was a total

    bool HasPendingTrigger() const { return consumedAttempt < pendingAttempt; }
    void RecordResult(bool won);
    void ConsumeTrigger() { consumedAttempt = pendingAttempt; }

    // An offer whose id has changed starts afresh. None for a code that is no offer.
    OfferPopupImpressionState* GetImpressions(int offerCode, const std::string& offerId);
    void EnsureImpressionCapacity();
    void RecordImpression(
        int offerCode, const OfferPopupConfig& config, const std::string& dayKey, bool isAutomatic, int readyMask);
    int GetDailyCount(int offerCode, const OfferPopupConfig& config, const std::string& dayKey);
    void EnsureTotalDailyAutomaticCount(const std::string& dayKey);
    int GetTotalDailyAutomaticCount(const std::string& dayKey);
};

// Which offer may pop up after the level that waits for a decision. Masks are made of OfferBit.
struct OfferPopupTriggerPolicy {
    // True when the record has changed and should be saved.
    static bool EnsureEligibilityBaselines(
        OfferPopupTriggerState& state, const OfferPopupConfig& config, int playerLevel, int activeMask);
    static int GetReadyMask(OfferPopupTriggerState& state, const OfferPopupConfig& config, int playerLevel,
        int activeMask, const std::string& dayKey);
    // Deferred offers first, then the highest priority, then the lowest code; 0: none.
    static int SelectOfferCode(const OfferPopupTriggerState& state, const OfferPopupConfig& config, int readyMask);
    // The endless offer could be due, but only trusted time can tell.
    static bool ShouldWaitForEndlessTime(const OfferPopupTriggerState& state, const OfferPopupConfig& config,
        int playerLevel, int selectedCode, bool hasTrustedTime, const EndlessOfferEventState* savedEvent);
};
