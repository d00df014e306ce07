// At each start, the classes that the settings name take their places in the registries, before any package runs.
#include "backend/core/AccountConflict.h"
#include "backend/core/NakamaSettings.h"
#include "backend/core/StrategyClass.h"
#include "backend/session/UpdateCheck.h"
#include "engine/scene/Run.h"

namespace Nakama {

template <class Interface, class Registry> static void RegisterNamed(std::string NakamaSettingsAsset::* className) {
    if (const INakamaSettings settings = NakamaSettings::Load())
        Registry::Register(StrategyClass<Interface>::Create((*settings).*className));
}

static StartupHook updateCheck(StartupPhase::Earliest, -840, "update check resolver", [] {
    RegisterNamed<IUpdateCheckResolver, UpdateCheckResolverRegistry>(&NakamaSettingsAsset::updateCheckResolverClass);
});
static StartupHook accountConflict(StartupPhase::Earliest, -840, "account conflict resolver", [] {
    RegisterNamed<IAccountConflictResolver, AccountConflictResolverRegistry>(
        &NakamaSettingsAsset::accountConflictResolverClass);
});
static StartupHook legacyDevice(StartupPhase::Earliest, -840, "legacy device migrator", [] {
    RegisterNamed<ILegacyDeviceMigrator, LegacyDeviceMigratorRegistry>(&NakamaSettingsAsset::legacyDeviceMigratorClass);
});

}
