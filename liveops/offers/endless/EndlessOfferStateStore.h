#pragma once
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "liveops/offers/endless/EndlessOfferDefinition.h"
#include <optional>

struct OfferPopupConfig;

// One window of the endless offer, and how far the player has come in it.
struct EndlessOfferEventState {
    std::string eventId;
    int64_t startUnix = 0, endUnix = 0;
    EndlessOfferDefinition definition;  // as it was when the event opened
    int nextStepIndex = 0;

    bool IsComplete() const { return nextStepIndex >= EndlessOfferDefinition::StepCount; }
};

// Opens each window of the endless offer once, and keeps the player's place in it. A save that can't be read, or whose
// two keys disagree, stays as it is until the next window opens: opening its own anew would give its free steps away
// again.
class EndlessOfferStateStore {
public:
    static constexpr const char* StatePlayerPrefsKey = "EndlessOffer_State_v1";
    static constexpr const char* MaximumActivatedStartPlayerPrefsKey = "EndlessOffer_MaxActivatedStart_v1";
    static constexpr int SaveSchemaVersion = 1;
    static PerRun<Event<>> Changed;  // an event has opened, or a step was taken

    // The event that runs at this trusted time; opens and saves it when its window has begun.
    static bool TryGetCurrent(
        const OfferPopupConfig* config, int64_t nowUnix, int playerLevel, EndlessOfferEventState& state);
    static bool TryLoad(EndlessOfferEventState& state);  // the saved one, whatever the time
    static const EndlessOfferEventState* Peek();  // the same without a copy; gone with the next change
    // Also true when that was done before.
    static bool TryAdvanceDeliveredStep(const std::string& eventId, int stepIndex);

    static std::string GetRewardScope(const std::string& eventId, int stepIndex);  // empty for what is no step
    static bool IsActiveAt(const EndlessOfferEventState* state, int64_t nowUnix) {
        return state && state->startUnix <= nowUnix && nowUnix < state->endUnix;
    }
    static bool IsValidState(const EndlessOfferEventState& state);
    static bool TryFindActiveWindow(
        const std::vector<int>& hoursByWeekday, int64_t nowUnix, int64_t& start, int64_t& end);
};
