#pragma once
#include <optional>
#include <string>

// What can be said of a test purchase of the season pass, from the purchase service's trail and the player's pass.
struct PurchaseVerdicts {
    static PurchaseVerdicts OfThisRun();
    static std::string Sanitize(const std::string& text);   // on one line; "-" for nothing
    static std::string LedgerStatus();          // counts the keys, and never shows one

    std::string CancelCallbackStatus() const;
    std::string SuccessCallbackStatus() const;
    std::string PassLocalStatus() const;
    std::string CancelAssessment() const;
    std::string SuccessAssessment() const;

    std::string requestedId, callbackId, callbackResult, correlation;
    bool hasPassManager = false;
    std::optional<int> loadedActiveSeason;      // none: the pass has not loaded the season that runs
    bool isPremium = false;

private:
    std::string WhyNotAboutThePass() const;     // empty: request and callback are the pass's
};
