#include "liveops/offers/endless/EndlessOfferStateStore.h"
#include "engine/base/DateTime.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "liveops/offers/endless/EndlessOfferPurchaseIntentStore.h"
#include <algorithm>

namespace {
struct EndlessOfferStateSave {
    int schemaVersion = EndlessOfferStateStore::SaveSchemaVersion;
    int64_t maximumActivatedStartUnix = 0;
    EndlessOfferEventState state;
};

// Buttons and rules ask many times a second, so the stored text is parsed only when it has changed.
struct ParsedSave {
    std::string text;
    std::optional<EndlessOfferStateSave> save;
};
}

RECORD_TABLE(
    EndlessOfferEventState, FIELD(eventId), FIELD(startUnix), FIELD(endUnix), FIELD(definition), FIELD(nextStepIndex));
RECORD_TABLE(EndlessOfferStateSave, FIELD(schemaVersion), FIELD(maximumActivatedStartUnix), FIELD(state));

using Store = EndlessOfferStateStore;

PerRun<Event<>> EndlessOfferStateStore::Changed;
static PerRun<ParsedSave> parsed;

static constexpr int64_t SecondsPerDay = 86400, LastDateUnix = 253402300799;

static bool IsStep(int index) { return index >= 0 && index < EndlessOfferDefinition::StepCount; }

static bool TryReadMaximumStart(int64_t& start) {
    start = 0;
    const char* key = Store::MaximumActivatedStartPlayerPrefsKey;
    return !Preferences::HasKey(key) || TryParseInt(Preferences::GetText(key), start);
}

// Where a damaged save doesn't say which window it was from, all that have begun by now count as opened.
static int64_t LastActivatedStart(int64_t nowUnix) {
    int64_t start = 0;
    const bool isDamaged = Preferences::HasKey(Store::StatePlayerPrefsKey) && !Store::Peek();
    if (TryReadMaximumStart(start) && (!isDamaged || (start > 0 && start <= nowUnix))) return start;
    Preferences::SetText(Store::MaximumActivatedStartPlayerPrefsKey, std::to_string(nowUnix));
    SaveOrLog();
    return nowUnix;
}

static std::optional<EndlessOfferStateSave> Parse(const std::string& text) {
    try {
        auto save = FromJson<EndlessOfferStateSave>(text);
        if (!save) return std::nullopt;
        if (save->schemaVersion == Store::SaveSchemaVersion && Store::IsValidState(save->state) &&
            save->maximumActivatedStartUnix >= save->state.startUnix)
            return save;
    } catch (const std::exception&) {
    }
    LogWarning("[EndlessOfferStateStore] The saved event can't be read; it is kept for review.");
    return std::nullopt;
}

static const EndlessOfferStateSave* TryReadSave() {
    if (std::string text = Preferences::GetText(Store::StatePlayerPrefsKey); text != parsed->text) {
        parsed->save = Parse(text);
        parsed->text = std::move(text);
    }
    int64_t maximumStart = 0;
    const bool isReadable =
        parsed->save && TryReadMaximumStart(maximumStart) && parsed->save->maximumActivatedStartUnix == maximumStart;
    return isReadable ? &*parsed->save : nullptr;
}

static bool TryPersist(const EndlessOfferEventState& state, int64_t maximumStart) {
    if (!Store::IsValidState(state) || maximumStart < state.startUnix) return false;
    Preferences::SetText(Store::MaximumActivatedStartPlayerPrefsKey, std::to_string(maximumStart));
    Preferences::SetText(Store::StatePlayerPrefsKey,
        ToJson(EndlessOfferStateSave{.maximumActivatedStartUnix = maximumStart, .state = state}));
    SaveOrLog();
    return TryReadSave();
}

bool EndlessOfferStateStore::IsValidState(const EndlessOfferEventState& state) {
    return !state.eventId.empty() && state.startUnix < state.endUnix && state.definition.IsAvailable() &&
           state.nextStepIndex >= 0 && state.nextStepIndex <= EndlessOfferDefinition::StepCount;
}

// Of windows that overlap, the one that began last.
bool EndlessOfferStateStore::TryFindActiveWindow(
    const std::vector<int>& hoursByWeekday, int64_t nowUnix, int64_t& start, int64_t& end) {
    if (hoursByWeekday.size() != 7 || nowUnix < 0 || nowUnix > LastDateUnix) return false;
    if (std::ranges::any_of(hoursByWeekday, [](int hours) { return hours < 0 || hours > 168; })) return false;
    for (int daysBack = 0; daysBack < 7; daysBack++) {
        const int64_t day = (nowUnix / SecondsPerDay - daysBack) * SecondsPerDay;
        const int hours = hoursByWeekday[size_t(OfferPopupConfig::MondayToSundayIndex(DateTime::FromUnixSeconds(day)))];
        if (nowUnix >= day + hours * 3600) continue;
        start = day;
        end = day + hours * 3600;
        return true;
    }
    return false;
}

const EndlessOfferEventState* EndlessOfferStateStore::Peek() {
    const EndlessOfferStateSave* save = TryReadSave();
    return save ? &save->state : nullptr;
}

bool EndlessOfferStateStore::TryLoad(EndlessOfferEventState& state) {
    const EndlessOfferEventState* saved = Peek();
    if (saved) state = *saved;
    return saved;
}

bool EndlessOfferStateStore::TryGetCurrent(
    const OfferPopupConfig* config, int64_t nowUnix, int playerLevel, EndlessOfferEventState& state) {
    if (IsActiveAt(Peek(), nowUnix)) return TryLoad(state);
    const int64_t lastStart = LastActivatedStart(nowUnix);
    int64_t start = 0, end = 0;
    if (!config) return false;
    const EndlessOfferDefinition& chain = config->endlessOffer;
    if (!chain.IsAvailable() || playerLevel < chain.unlockLevel) return false;
    if (!TryFindActiveWindow(chain.startDurationHoursMondayToSunday, nowUnix, start, end) || start <= lastStart)
        return false;

    const std::string id = "sched_Endless_" + DateTime::FromUnixSeconds(start).ToText("yyyyMMddHHmm");
    const EndlessOfferEventState opened{.eventId = id, .startUnix = start, .endUnix = end, .definition = chain};
    if (!TryPersist(opened, start)) return false;
    Zubrik::LiveOpsRewards::EndlessOfferPurchaseIntentStore::SetAsideIfDamaged();
    state = opened;
    Changed->Raise();
    return true;
}

bool EndlessOfferStateStore::TryAdvanceDeliveredStep(const std::string& eventId, int stepIndex) {
    const EndlessOfferStateSave* save = TryReadSave();
    if (!IsStep(stepIndex) || !save || save->state.eventId != eventId) return false;
    if (stepIndex != save->state.nextStepIndex) return stepIndex < save->state.nextStepIndex;
    EndlessOfferEventState advanced = save->state;
    advanced.nextStepIndex++;
    if (!TryPersist(advanced, save->maximumActivatedStartUnix)) return false;
    Changed->Raise();
    return true;
}

std::string EndlessOfferStateStore::GetRewardScope(const std::string& eventId, int stepIndex) {
    return eventId.empty() || !IsStep(stepIndex) ? "" : Format("endless.{0}.{1}", eventId, stepIndex);
}
