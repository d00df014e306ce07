#include "liveops/tournament/GlimraRushManager.h"
#include "engine/base/TypeTable.h"

// unbuilt: no scene holds it yet
TYPE_TABLE(GlimraRushManager, Component);

PerRun<Ref<GlimraRushManager>> GlimraRushManager::instance;

void GlimraRushManager::OnWake() {
    if (!instance) instance = this;
}            // unbuilt: the event itself
void GlimraRushManager::RefreshConfig() {}                                      // unbuilt
