#include "app/startup/InitializeManager.h"
#include "game/level/LevelData.h"

PerRun<Ref<InitializeManager>> InitializeManager::instance;
PerRun<Event<>> InitializeManager::OnAfterRemoteBaseEconomyApplied;

InitializeManager::InitializeManager() = default;
InitializeManager::~InitializeManager() = default;

void InitializeManager::OnWake() {              // unbuilt: the boot itself
    if (!instance) instance = this;
}
void InitializeManager::OnStart() {}            // unbuilt
void InitializeManager::OnDestroy() {}          // unbuilt

const LevelConfig* InitializeManager::LoadedConfig() const { return nullptr; }  // unbuilt
bool InitializeManager::IsLevelsLocal() const { return false; }                 // unbuilt
void InitializeManager::EnsureRemoteLevelsListReady() {}                        // unbuilt
void InitializeManager::FillLevelLocally(int) {}                                // unbuilt
void InitializeManager::CallFaderMainMenu() {}                                  // unbuilt

bool InitializeManager::IsConveyorHoldFeatureActive() const {
    std::string detail;
    return ResolveChangeConveyorSpeedOnTapEnabled(detail);
}

bool InitializeManager::ResolveChangeConveyorSpeedOnTapEnabled(std::string& diagnosticDetail) const {
    if (remoteConveyorOffer.isMechanicActive) {
        diagnosticDetail = "isMechanicActive is true (hold disabled in favor of UI speed button)";
        return false;
    }
    diagnosticDetail = std::string("remoteConveyor.changeConveyorSpeedOnTap=") + (remoteConveyor.changeConveyorSpeedOnTap ? "True" : "False") + " (authoritative)";
    return remoteConveyor.changeConveyorSpeedOnTap;
}
