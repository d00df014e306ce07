/*
 * Decides after a finished level which offer, if any, pops up, and keeps the record behind that
 * choice. RecordResult opens a trigger, GetReadyMask sifts the offers, SelectOfferCode picks one,
 * and RecordImpression books it and closes the trigger. The last two need the same ready mask,
 * since the losers in it go first next time. Asking can also write: totals roll over to a new day,
 * and changed offer ids reset their entry.
 */
#include "liveops/offers/OfferPopupTriggerState.h"
#include "engine/base/AddCount.h"
#include "engine/base/TypeTable.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "liveops/offers/endless/EndlessOfferStateStore.h"
#include <algorithm>

RECORD_TABLE(OfferPopupImpressionState, FIELD(offerId), FIELD(utcDay), FIELD(count), FIELD(lastShownAttempt));
RECORD_TABLE(OfferPopupTriggerState, FIELD(completedAttempts), FIELD(pendingAttempt), FIELD(consumedAttempt),
    FIELD(pendingWon), FIELD(deferredMask), FIELD(impressions), FIELD(totalDailyAutomaticUtcDay),
    FIELD(totalDailyAutomaticCount), FIELD(totalDailyAutomaticCountVersion));

static void CountUp(int& counter, int by = 1) { counter = AddCount(counter, by); }

void OfferPopupTriggerState::RecordResult(bool won) {
    CountUp(completedAttempts);
    // Results don't queue: a second one before a decision replaces the first, so two undecided
    // levels still make one trigger, judged by the later result.
    pendingAttempt = completedAttempts;
    pendingWon = won;
}

void OfferPopupTriggerState::EnsureImpressionCapacity() {
    if (impressions.size() < LastOfferCode) impressions.resize(LastOfferCode);
}

OfferPopupImpressionState* OfferPopupTriggerState::GetImpressions(int offerCode, const std::string& offerId) {
    if (offerCode < FirstOfferCode || offerCode > LastOfferCode) return nullptr;
    EnsureImpressionCapacity();
    OfferPopupImpressionState& shown = impressions[size_t(offerCode - 1)];
    // The deferred bit goes with the old entry, or the new offer would inherit its turn. The day's
    // total over all offers keeps what was already counted.
    if (shown.offerId != offerId) {
        shown = {.offerId = offerId};
        deferredMask &= ~OfferBit(offerCode);
    }
    return &shown;
}

void OfferPopupTriggerState::RecordImpression(
    int offerCode, const OfferPopupConfig& config, const std::string& dayKey, bool isAutomatic, int readyMask) {
    // Code 0, the answer for no offer, ends here and leaves the trigger pending.
    if (offerCode < FirstOfferCode || offerCode > LastOfferCode) return;
    // Must run before shown.count goes up: for a record of version 0 it sums the counts per offer,
    // and this impression would be counted twice.
    EnsureTotalDailyAutomaticCount(dayKey);
    OfferPopupImpressionState& shown = *GetImpressions(offerCode, config.GetOfferId(offerCode));
    if (std::exchange(shown.utcDay, dayKey) != dayKey) shown.count = 0;
    shown.lastShownAttempt = completedAttempts;
    if (isAutomatic) {
        CountUp(shown.count);
        CountUp(totalDailyAutomaticCount);
        // Everything that was ready is marked, then the shown one is taken out: 2 and 4 ready with
        // 4 shown leaves 2.
        deferredMask |= readyMask;
    }
    deferredMask &= ~OfferBit(offerCode);
    ConsumeTrigger();
}

int OfferPopupTriggerState::GetDailyCount(int offerCode, const OfferPopupConfig& config, const std::string& dayKey) {
    const OfferPopupImpressionState* shown = GetImpressions(offerCode, config.GetOfferId(offerCode));
    return shown && shown->utcDay == dayKey ? shown->count : 0;
}

void OfferPopupTriggerState::EnsureTotalDailyAutomaticCount(const std::string& dayKey) {
    if (std::exchange(totalDailyAutomaticUtcDay, dayKey) != dayKey) totalDailyAutomaticCount = 0;
    // Past this line only once per record: counts of 2 and 1 for this day give a total of 3.
    if (totalDailyAutomaticCountVersion >= 1) return;
    totalDailyAutomaticCountVersion = 1;
    totalDailyAutomaticCount = 0;
    EnsureImpressionCapacity();
    for (const OfferPopupImpressionState& shown : impressions)
        if (shown.utcDay == dayKey) CountUp(totalDailyAutomaticCount, shown.count);
}

int OfferPopupTriggerState::GetTotalDailyAutomaticCount(const std::string& dayKey) {
    EnsureTotalDailyAutomaticCount(dayKey);
    return totalDailyAutomaticCount;
}

// ---- the rules

static std::vector<int> EligibleCodes(
    const OfferPopupTriggerState& state, const OfferPopupConfig& config, int playerLevel, int activeMask) {
    std::vector<int> codes;
    if (!config.offersEnabled || !state.HasPendingTrigger()) return codes;
    for (int code = FirstOfferCode; code <= LastOfferCode; code++)
        if ((activeMask & OfferBit(code)) && config.IsOfferEnabled(code) &&
            playerLevel >= config.GetUnlockLevel(code) && config.AcceptsLevelResult(code, state.pendingWon))
            codes.push_back(code);
    return codes;
}

bool OfferPopupTriggerPolicy::EnsureEligibilityBaselines(
    OfferPopupTriggerState& state, const OfferPopupConfig& config, int playerLevel, int activeMask) {
    bool hasChanged = false;
    for (int code : EligibleCodes(state, config, playerLevel, activeMask)) {
        OfferPopupImpressionState& shown = *state.GetImpressions(code, config.GetOfferId(code));
        if (shown.lastShownAttempt >= 0) continue;
        // The level before this one, so 6 after 7 levels. It can't go below 0, as a negative value
        // means not set yet.
        shown.lastShownAttempt = std::max(1, state.completedAttempts) - 1;
        hasChanged = true;
    }
    return hasChanged;
}

int OfferPopupTriggerPolicy::GetReadyMask(OfferPopupTriggerState& state, const OfferPopupConfig& config,
    int playerLevel, int activeMask, const std::string& dayKey) {
    if (!config.offersEnabled || !state.HasPendingTrigger()) return 0;
    // Comes before the cap, so baselines are set even on a day that is already full.
    EnsureEligibilityBaselines(state, config, playerLevel, activeMask);
    const int cap = config.totalDailyAutomaticDisplayCap;
    if (cap > 0 && state.GetTotalDailyAutomaticCount(dayKey) >= cap) return 0;
    int ready = 0;
    for (int code : EligibleCodes(state, config, playerLevel, activeMask)) {
        const int limit = config.GetDailyImpressionLimit(code);
        if (limit > 0 && state.GetDailyCount(code, config, dayKey) >= limit) continue;
        const OfferPopupImpressionState& shown = *state.GetImpressions(code, config.GetOfferId(code));
        // An offer opened by the player has a day but may have a count of 0, so both are asked. A
        // baseline alone doesn't hold an offer back.
        const bool wasShown = !shown.utcDay.empty() || shown.count >= 1;
        // With a frequency of 5, an offer shown after level 1 is held back after levels 2 to 5 and
        // ready after 6.
        if (wasShown && int64_t(state.completedAttempts) - shown.lastShownAttempt < config.GetSkipFrequency(code))
            continue;
        ready |= OfferBit(code);
    }
    return ready;
}

int OfferPopupTriggerPolicy::SelectOfferCode(
    const OfferPopupTriggerState& state, const OfferPopupConfig& config, int readyMask) {
    // A deferred offer that isn't ready now keeps its bit for a later level.
    const int candidates = readyMask & state.deferredMask ? readyMask & state.deferredMask : readyMask;
    int choice = 0;
    for (int code = FirstOfferCode; code <= LastOfferCode; code++)
        if ((candidates & OfferBit(code)) && (!choice || config.GetPriority(code) > config.GetPriority(choice)))
            choice = code;
    return choice;
}

bool OfferPopupTriggerPolicy::ShouldWaitForEndlessTime(const OfferPopupTriggerState& state,
    const OfferPopupConfig& config, int playerLevel, int selectedCode, bool hasTrustedTime,
    const EndlessOfferEventState* savedEvent) {
    if (selectedCode != 0 || hasTrustedTime || !state.HasPendingTrigger() || !config.offersEnabled) return false;
    // An unfinished saved event is judged by its own unlock level, before the config is asked.
    if (savedEvent && EndlessOfferStateStore::IsValidState(*savedEvent) && !savedEvent->IsComplete() &&
        playerLevel >= savedEvent->definition.unlockLevel)
        return true;
    return config.endlessOffer.IsAvailable() && playerLevel >= config.endlessOffer.unlockLevel &&
           config.HasExplicitWeeklyScheduleForOfferCode(int(OfferPopupKind::Endless));
}
