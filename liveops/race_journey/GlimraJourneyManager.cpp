#include "liveops/race_journey/GlimraJourneyManager.h"
#include "engine/base/TypeTable.h"

// unbuilt: no scene holds it yet
TYPE_TABLE(GlimraJourney::GlimraJourneyManager, Component);

namespace GlimraJourney {

PerRun<Ref<GlimraJourneyManager>> GlimraJourneyManager::instance;
PerRun<std::string> GlimraJourneyManager::LastLoadSourceDescription;

void GlimraJourneyManager::OnWake() {
    if (!instance) instance = this;
}         // unbuilt: the event itself
void GlimraJourneyManager::RefreshConfig() {}                                   // unbuilt

}
