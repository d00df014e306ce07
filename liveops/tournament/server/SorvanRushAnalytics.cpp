/*
 * Passes the streak tournament's impression, step and end events on to Dravik as custom events. A
 * listener is put into the tracker registry, and from then on the registry calls it with typed
 * events, which it flattens and sends. TrackImpression makes sure of that listener first and then
 * asks the impression API to report, so the impression can come back through the same path.
 */
#include "liveops/tournament/server/SorvanRushAnalytics.h"
#include "backend/liveops/streak_tournament/StreakTournamentAnalytics.h"
#include "engine/base/PerRun.h"
#include "sdk/Dravik.h"
#include "sdk/DravikServices.h"

namespace GlimraRush {

using namespace Nakama::StreakTournament;

namespace {

class Tracker final : public IStreakTournamentEventTracker {
public:
    void OnStreakTournamentImpression(const IStreakTournamentImpressionEvent& event) override {
        Send(event.eventName, event.ToLiveOpsImpressionParameters());
    }
    void OnLiveOpsStepReachedStreakTournament(const IStreakTournamentStepReachedEvent& event) override {
        Send(event.eventName, event.ToLiveOpsStepReachedParameters());
    }
    void OnLiveOpsEndedStreakTournament(const IStreakTournamentEndedEvent& event) override {
        Send(event.eventName, event.ToLiveOpsEndedParameters());
    }

private:
    // The analytics take flat values only.
    static void Send(const std::string& eventName, const JsonValue& parameters) {
        // An event without a name, or whose parameters aren't an object, is dropped silently.
        if (eventName.empty() || !parameters.IsObject()) return;
        JsonValue flat;
        // A member such as [1,2] is sent as its text, while plain values pass unchanged.
        for (const auto& [key, value] : parameters.Members())
            if (!key.empty()) flat.Set(key, value.IsList() || value.IsObject() ? JsonValue(value.ToText()) : value);
        // Set after the loop, so an event's own "name" can't replace it.
        flat.Set("name", SorvanRushAnalytics::LiveOpsName);
        Dravik::TrackCustomEventWithContext(eventName, flat, "app");
    }
};

// Held weakly: once the registry is gone, lock() gives null and a new one is registered with
// afresh.
PerRun<std::weak_ptr<IStreakTournamentTrackerRegistry>> registeredRegistry;

}

void SorvanRushAnalytics::EnsureRegistered() {
    const auto registry = DravikServices::TryGet<IStreakTournamentTrackerRegistry>();
    if (!registry || registry == (*registeredRegistry).lock()) return;
    registry->Register(std::make_shared<Tracker>());
    *registeredRegistry = registry;
}

void SorvanRushAnalytics::TrackImpression(const std::string& containerId, bool manual) {
    EnsureRegistered();
    const auto impressions = DravikServices::TryGet<IStreakTournamentImpressionApi>();
    if (impressions && !containerId.empty())
        impressions->TrackStreakTournamentImpressionForContainer(
            containerId, "main_menu", manual ? "click" : "automatic");
}

}
