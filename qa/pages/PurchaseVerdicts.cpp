/*
 * Turns the last store request and callback, the state of the pass and the transaction ledger into
 * sentences for testers. OfThisRun takes the facts once; the status methods each word one part of
 * them, and the assessments combine these, callback first, then pass, then premium. The
 * assessments recognise a status by its opening words, so rewording "Observed UserCancelled",
 * "Observed completed callback" or "NOT VERIFIED" changes the verdicts.
 */
#include "qa/pages/PurchaseVerdicts.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassTimer.h"
#include <algorithm>

PurchaseVerdicts PurchaseVerdicts::OfThisRun() {
    // The values fill the struct's first four strings in the order of their declaration;
    // reordering those fields would mix them up without a compile error.
    PurchaseVerdicts verdicts{IAPManager::QaLastRequestedProductId(), IAPManager::QaLastCallbackProductId(),
        IAPManager::QaLastCallbackResult(), IAPManager::QaLastCallbackCorrelation()};
    const GlimraPass::PassPurchaseManager* pass = GlimraPass::PassPurchaseManager::instance;
    const GlimraPass::PassTimer* timer = GlimraPass::PassTimer::instance;
    verdicts.hasPassManager = pass != nullptr;
    verdicts.isPremium = pass && pass->IsPurchased();
    // With season 2 loaded while the timer is at 3, this stays empty, and the premium flag, which
    // then speaks of another season, is not judged.
    if (pass && timer && pass->LoadedSeasonIndex() == timer->CurrentSeasonIndex())
        verdicts.loadedActiveSeason = pass->LoadedSeasonIndex();
    return verdicts;
}

std::string PurchaseVerdicts::Sanitize(const std::string& text) {
    // A "\r\n" becomes two spaces, since the two characters are replaced one after the other.
    return text.empty() ? "-" : Replace(Replace(text, "\r", " "), "\n", " ");
}

std::string PurchaseVerdicts::LedgerStatus() {
    const std::string ledger = Preferences::GetText(IAPManager::RewardedTransactionIdsKey);
    // Has to come before the count, which would give 1 for an empty ledger.
    if (ledger.empty())
        return "0 locally fulfilled transaction keys; no purchase transaction is recorded in this install's ledger";
    // Keys are separated by '|', so "a|b|c" has two separators and counts as 3.
    return std::to_string(std::ranges::count(ledger, '|') + 1) +
           " locally fulfilled transaction keys; ledger entries are not mapped to SKUs. Compare before/after counts; raw keys are omitted.";
}

std::string PurchaseVerdicts::WhyNotAboutThePass() const {
    if (requestedId != ProductCatalogue::SeasonPass) return "NOT VERIFIED - last request is not Glimra Pass Premium";
    return callbackId == ProductCatalogue::SeasonPass
               ? ""
               : "NOT VERIFIED - callback SKU does not match Glimra Pass Premium";
}

std::string PurchaseVerdicts::CancelCallbackStatus() const {
    if (std::string refusal = WhyNotAboutThePass(); !refusal.empty()) return refusal;
    if (ContainsIgnoringCase(callbackResult, "UserCancelled"))
        return "Observed UserCancelled callback for Glimra Pass Premium; correlation: " + Sanitize(correlation);
    // Tested after UserCancelled, because "Failure callback - UserCancelled" contains both phrases
    // and would otherwise be reported as a different failure.
    if (ContainsIgnoringCase(callbackResult, "Failure callback"))
        return "Different store failure observed: " + Sanitize(callbackResult);
    return "NOT VERIFIED - no UserCancelled callback recorded in this session";
}

std::string PurchaseVerdicts::SuccessCallbackStatus() const {
    if (std::string refusal = WhyNotAboutThePass(); !refusal.empty()) return refusal;
    // Needs the whole phrase, so a completed callback without an accepted reward does not pass.
    if (ContainsIgnoringCase(callbackResult, "Complete callback - reward accepted"))
        return "Observed completed callback; app accepted it; correlation: " + Sanitize(correlation);
    return "NOT VERIFIED - successful accepted callback not recorded in this session";
}

std::string PurchaseVerdicts::PassLocalStatus() const {
    if (!hasPassManager) return "NOT VERIFIED - PassPurchaseManager is unavailable";
    if (!loadedActiveSeason) return "NOT VERIFIED - local purchase state is not loaded for the active season";
    // The index starts at zero: 0 is shown as season 1.
    return Format("Season {0}; Premium purchased locally={1}", *loadedActiveSeason + 1, isPremium);
}

std::string PurchaseVerdicts::CancelAssessment() const {
    // A different store failure ends here too, as its status opens with other words.
    if (!CancelCallbackStatus().starts_with("Observed UserCancelled"))
        return "NOT VERIFIED - first observe UserCancelled for the Pass SKU";
    // Must precede the premium check: isPremium is also false when there is no pass manager, which
    // would read as a locked pass.
    if (std::string pass = PassLocalStatus(); pass.starts_with("NOT VERIFIED")) return pass;
    if (isPremium)
        return "CHECK REQUIRED - Premium is locally unlocked after the cancel callback; confirm it was locked before this attempt and inspect the store-sheet evidence";
    return "Observed UserCancelled and Premium remains locally locked; confirm the store sheet was cancelled because same-SKU callbacks are not request-correlated";
}

std::string PurchaseVerdicts::SuccessAssessment() const {
    if (!SuccessCallbackStatus().starts_with("Observed completed callback"))
        return "NOT VERIFIED - successful accepted callback required";
    if (std::string pass = PassLocalStatus(); pass.starts_with("NOT VERIFIED")) return pass;
    if (isPremium)
        return "Accepted callback and Premium entitlement are present locally. Compare transaction-ledger count with the pre-purchase report; verify store success and no duplicate charge manually.";
    return "MISMATCH OBSERVED - accepted callback but Premium is still locally locked; inspect callback and Pass season state";
}
