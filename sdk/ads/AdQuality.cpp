/*
 * Carries reports about single ads from any thread to the main thread, where one of two events,
 * for blocked ads and for other incidents, tells the listeners.
 */
#include "sdk/ads/AdQuality.h"

#include "engine/base/PerRun.h"
#include "sdk/util/Extensions.h"

void AdQuality::ReportBlocked(AdIncident incident) {
    // The closure owns the incident, so the reporting thread needn't keep it until the listeners
    // are told.
    DravikMainThreadExecutor::Execute([incident = std::move(incident)] { OnAdBlocked()(incident); });
}

Event<const AdIncident&>& AdQuality::OnAdBlocked() {
    static PerRun<Event<const AdIncident&>> blocked;
    return blocked;
}

void AdQuality::ReportIncident(AdIncident incident) {
    DravikMainThreadExecutor::Execute([incident = std::move(incident)] { OnAdIncident()(incident); });
}

Event<const AdIncident&>& AdQuality::OnAdIncident() {
    static PerRun<Event<const AdIncident&>> incidents;
    return incidents;
}
