/*
 * Enters Lava Quest in the module list and, if its settings allow, builds the clients, the service
 * and the debug service in that order.
 */
#include "backend/liveops/lava_quest/LavaQuestModule.h"

#include "backend/core/NakamaModule.h"
#include "backend/liveops/lava_quest/LavaQuestAnalytics.h"
#include "backend/liveops/lava_quest/LavaQuestDebugService.h"

namespace Nakama::LavaQuest {

static ModuleEntry entry({ModuleName::LavaQuest, &LavaQuestModule::Initialize, &LavaQuestModule::Shutdown});

void LavaQuestModule::Initialize() {
    const auto settings = SettingsIfDue("Mavrin > Nakama > Lava Quest", "LavaQuestSettings");
    if (!settings) return;
    const auto debugClient = MakeLavaQuestDebugClient();
    // The same debug client serves the registered parts and the debug service below.
    const auto parts = RegisterClients(MakeLavaQuestClient(), debugClient);
    if (!parts.trustedTimeService)
        throw InvalidOperationException(
            "Lava Quest requires ITrustedTimeService (io.dravik.core) for cooldown and cycle timers. Ensure Dravik trusted-time is initialized before NakamaPackage.Initialize().");
    DravikServices::Add<ILavaQuestDebugService>(
        std::make_shared<LavaQuestDebugService>(debugClient, RegisterService(parts)));
    // Comes last, so that an automatic start finds everything registered.
    FinishInitialization(settings->autoInitializeOnAuth);
}

}
