/*
 * Answers what may be shown, how often and for how long, from one config record and an offer code.
 * For the endless offer, enabling, unlock level, skip frequency, impression limit and priority
 * come from the definition current at that moment. For the others they come from the offer's own
 * rule, and a missing or unusable value falls back to a common field or a built-in number. The
 * calendar functions read weekly tables by weekday. Nothing here changes the record, but the
 * clock, the endless event store and the IAPManager also have a say, so two calls can differ.
 */
#include "liveops/offers/OfferPopupConfig.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/DateTime.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/endless/EndlessOfferStateStore.h"
#include <algorithm>
#include <climits>

RECORD_TABLE(OfferPopupRule, FIELD(offerCode), FIELD(offerId), FIELD(enabled), FIELD(priority), FIELD(unlockLevel),
    FIELD(skipFrequency), FIELD(dailyImpressionLimit), FIELD(triggerOnWin), FIELD(triggerOnLose),
    FIELD(timerDurationSec));
RECORD_TABLE(OfferPopupConfig, FIELD(offersEnabled), FIELD(minPlayerLevel), FIELD(dailyDisplayCap),
    FIELD(totalDailyAutomaticDisplayCap), FIELD(endlessOffer), FIELD(levelsBetweenPopups), FIELD(offerRules),
    FIELD(blockWhenPassCanvasVisible), FIELD(blockWhenGlimraRacePanelVisible), FIELD(blockWhenQuestPanelVisible),
    FIELD(primaryOfferCodeMondayToSunday), FIELD(buyAllDurationHours), FIELD(poLowDurationHours),
    FIELD(poMidDurationHours), FIELD(poHighDurationHours), FIELD(buyAllStartDurationHoursMondayToSunday),
    FIELD(poLowStartDurationHoursMondayToSunday), FIELD(poMidStartDurationHoursMondayToSunday),
    FIELD(poHighStartDurationHoursMondayToSunday), FIELD(buyAllBadgeFormat), FIELD(buyAllBadgePercent),
    FIELD(poLowBadgePercentFallback), FIELD(poMidBadgePercentFallback), FIELD(poHighBadgePercentFallback));

using enum OfferPopupKind;

// Codes outside 1 to 5 become None, so the result can index the six-entry tables below without a
// range check.
static OfferPopupKind KindOf(int offerCode) { return OfferPopupKindExtensions::FromCode(offerCode); }

// ---- rules

const OfferPopupRule* OfferPopupConfig::GetRule(int offerCode) const {
    // The first match wins when two rules share a code. The result points into offerRules, so it
    // is valid only until that vector changes.
    const auto found = std::ranges::find(offerRules, offerCode, &OfferPopupRule::offerCode);
    return found == offerRules.end() ? nullptr : &*found;
}

const EndlessOfferDefinition* OfferPopupConfig::GetCurrentEndlessDefinition() const {
    // Without a live-ops time no event can be judged to be running, so the answer falls through to
    // the record's own definition.
    if (int64_t now; OfferPopupTime::TryGetLiveOpsUnixNowSeconds(now))
        if (const EndlessOfferEventState* event = EndlessOfferStateStore::Peek();
            EndlessOfferStateStore::IsActiveAt(event, now))
            return &event->definition;
    return endlessOffer.IsAvailable() ? &endlessOffer : nullptr;
}

// Reads one number of the current definition through a member pointer. Callers choose the answer
// for no chain: the unlock level passes INT_MAX, which keeps the offer out of reach, and the
// others pass 0.
static int OfEndless(const OfferPopupConfig& config, int EndlessOfferDefinition::* value, int withoutChain) {
    const EndlessOfferDefinition* chain = config.GetCurrentEndlessDefinition();
    return chain ? chain->*value : withoutChain;
}

// The table of what the offers bring may name fewer than there are.
static bool BringsAnything(OfferPopupKind kind) {
    // Indexed by kind, so the order must follow the enum. There is no entry for Endless, whose
    // index 5 would be past the end; IsOfferEnabled answers for it before calling this.
    constexpr const char* products[] = {
        "", OfferIapIds::BuyAllMaster, OfferIapIds::PoLow, OfferIapIds::PoMid, OfferIapIds::PoHigh};
    const IAPManager* store = IAPManager::Instance;
    // With no store to ask, the offer counts as bringing something. None passes as well, so the
    // empty first entry is never looked up.
    return !store || kind == None || store->BringsAnything(products[int(kind)]);
}

bool OfferPopupConfig::IsOfferEnabled(int offerCode) const {
    // Any current definition enables the endless offer; neither its rule nor the reward table is
    // asked.
    if (KindOf(offerCode) == Endless) return GetCurrentEndlessDefinition();
    const OfferPopupRule* rule = GetRule(offerCode);
    // A missing rule means enabled, so a rule can only switch an offer off.
    return (!rule || rule->enabled) && BringsAnything(KindOf(offerCode));
}

int OfferPopupConfig::GetUnlockLevel(int offerCode) const {
    if (KindOf(offerCode) == Endless) return OfEndless(*this, &EndlessOfferDefinition::unlockLevel, INT_MAX);
    const OfferPopupRule* rule = GetRule(offerCode);
    // A rule's level counts from 1 up. With a rule at 0 and minPlayerLevel 20 the answer is 20;
    // with both at 0 it is 1.
    return std::max(1, rule && rule->unlockLevel >= 1 ? rule->unlockLevel : minPlayerLevel);
}

int OfferPopupConfig::GetSkipFrequency(int offerCode) const {
    if (KindOf(offerCode) == Endless) return OfEndless(*this, &EndlessOfferDefinition::skipFrequency, 0);
    const OfferPopupRule* rule = GetRule(offerCode);
    // Here 0 is a value of its own and only a negative one falls back: with levelsBetweenPopups at
    // 5, a rule of -1 gives 5 and a rule of 0 gives 0.
    return std::max(0, rule && rule->skipFrequency >= 0 ? rule->skipFrequency : levelsBetweenPopups);
}

int OfferPopupConfig::GetDailyImpressionLimit(int offerCode) const {
    if (KindOf(offerCode) == Endless) return OfEndless(*this, &EndlessOfferDefinition::dailyImpressionLimit, 0);
    const OfferPopupRule* rule = GetRule(offerCode);
    // As with the skip frequency, a 0 in the rule stands and a negative value takes
    // dailyDisplayCap.
    return std::max(0, rule && rule->dailyImpressionLimit >= 0 ? rule->dailyImpressionLimit : dailyDisplayCap);
}

int OfferPopupConfig::GetPriority(int offerCode) const {
    const OfferPopupKind kind = KindOf(offerCode);
    if (kind == Endless) return OfEndless(*this, &EndlessOfferDefinition::priority, 0);
    // A rule replaces the built-in order altogether: a Buy All rule left at its default priority
    // gives 10, not the 40 below.
    if (const OfferPopupRule* rule = GetRule(offerCode)) return rule->priority;
    return kind == BuyAll ? 40 : kind == PoHigh ? 30 : kind == PoMid ? 20 : 10;
}

std::string OfferPopupConfig::GetOfferId(int offerCode) const {
    static constexpr const char* ids[] = {"unknown", "buy_all", "po_bronze", "po_silver", "po_gold", "endless"};
    const OfferPopupRule* rule = GetRule(offerCode);
    // The rule is looked up for the endless offer too. An id of blanks counts as missing, and a
    // given one is trimmed.
    return rule && !IsBlank(rule->offerId) ? std::string(Trim(rule->offerId)) : ids[int(KindOf(offerCode))];
}

bool OfferPopupConfig::AcceptsLevelResult(int offerCode, bool won) const {
    // The endless offer doesn't care how the level ended; being enabled is enough. The others
    // accept both results unless their rule says otherwise.
    if (KindOf(offerCode) == Endless) return IsOfferEnabled(offerCode);
    const OfferPopupRule* rule = GetRule(offerCode);
    return !rule || (won ? rule->triggerOnWin : rule->triggerOnLose);
}

int OfferPopupConfig::GetTimerDurationSeconds(int offerCode) const {
    const OfferPopupRule* rule = GetRule(offerCode);
    return rule ? std::max(0, rule->timerDurationSec) : 0;
}

// ---- calendar

static bool IsWeek(const std::vector<int>* table) { return table && table->size() == 7; }
// The size check also keeps max away from an empty table, for which it has no defined result.
static int LongestOf(const std::vector<int>* table) { return IsWeek(table) ? std::ranges::max(*table) : 0; }

// Turns a week counted from Sunday = 0 into one counted from Monday = 0: Monday gives (1 + 6) % 7
// = 0 and Sunday (0 + 6) % 7 = 6.
int OfferPopupConfig::MondayToSundayIndex(const DateTime& date) { return (int(date.DayOfWeek()) + 6) % 7; }

int OfferPopupConfig::GetOfferCodeForDate(const DateTime& date) const {
    if (!IsWeek(&primaryOfferCodeMondayToSunday)) return 0;
    // An unknown code in the table comes out as 0, the same as a missing table. With the default
    // table a Wednesday has index 2 and gives 1, Buy All.
    return int(KindOf(primaryOfferCodeMondayToSunday[size_t(MondayToSundayIndex(date))]));
}

int OfferPopupConfig::GetDurationHoursForOfferCode(int offerCode) const {
    // Indexed by kind: None gets 24 hours and Endless 96, neither from the record. The floor of 1
    // below keeps a zero or negative setting from making an empty window.
    const int hours[] = {24, buyAllDurationHours, poLowDurationHours, poMidDurationHours, poHighDurationHours, 96};
    return std::max(1, hours[int(KindOf(offerCode))]);
}

const std::vector<int>* OfferPopupConfig::GetStartDurationsArrayForOfferCode(int offerCode) const {
    switch (KindOf(offerCode)) {
        case BuyAll: return &buyAllStartDurationHoursMondayToSunday;
        case PoLow: return &poLowStartDurationHoursMondayToSunday;
        case PoMid: return &poMidStartDurationHoursMondayToSunday;
        case PoHigh: return &poHighStartDurationHoursMondayToSunday;
        // Uses the record's own chain, not that of a running event, and only if it has steps. The
        // table's size isn't checked here; callers do that.
        case Endless: return endlessOffer.steps.empty() ? nullptr : &endlessOffer.startDurationHoursMondayToSunday;
        default: return nullptr;
    }
}

int OfferPopupConfig::GetStartDurationHoursForOfferCodeAndDate(int offerCode, const DateTime& date) const {
    const std::vector<int>* table = GetStartDurationsArrayForOfferCode(offerCode);
    // 0 means that no campaign starts on that day, and negative entries count as 0. The default
    // PoLow table gives 72 on a Monday and 0 on other days.
    return IsWeek(table) ? std::max(0, (*table)[size_t(MondayToSundayIndex(date))]) : 0;
}

bool OfferPopupConfig::HasExplicitWeeklyScheduleForOfferCode(int offerCode) const {
    // One positive entry is enough; a table of zeros is the same as no schedule.
    return LongestOf(GetStartDurationsArrayForOfferCode(offerCode)) > 0;
}

bool OfferPopupConfig::HasAnyExplicitWeeklySchedule() const {
    for (OfferPopupKind kind : {BuyAll, PoLow, PoMid, PoHigh})
        if (HasExplicitWeeklyScheduleForOfferCode(int(kind))) return true;
    // Asked apart from the loop because the endless offer must also be available for its table to
    // count.
    return endlessOffer.IsAvailable() && HasExplicitWeeklyScheduleForOfferCode(int(Endless));
}

int OfferPopupConfig::GetMaxWindowHoursForOfferCode(int offerCode) const {
    // The longer of the flat duration and the longest weekly entry: PoHigh has 48 and at most 24
    // by default, so 48; an entry of 72 would make it 72.
    return std::max(GetDurationHoursForOfferCode(offerCode), LongestOf(GetStartDurationsArrayForOfferCode(offerCode)));
}
