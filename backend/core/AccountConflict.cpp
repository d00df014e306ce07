#include "backend/core/AccountConflict.h"

#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/base/PerRun.h"
#include "engine/base/TypeTable.h"

namespace Nakama {

Task<AccountConflictIncomingPreview> AccountConflict::PreviewIncomingAsync(CancellationToken token) const {
    try {
        if (previewIncomingHook) return previewIncomingHook(std::move(token));
    } catch (...) {
        return Task<AccountConflictIncomingPreview>::FromException(std::current_exception());
    }
    return Task<AccountConflictIncomingPreview>::FromException(InvalidOperationException(
        "PreviewIncomingAsync is not available for this AccountConflict instance: it was constructed without preview capability (e.g. via the public constructor)."));
}

template <class T> static void Replace(std::shared_ptr<T>& slot, std::shared_ptr<T> hook, const char* interfaceName) {
    if (!hook || hook == slot) return;
    if (slot)
        LogWarning("[Mavrin.Nakama] Replacing previously registered {0} '{1}' with '{2}'.", interfaceName,
            ReadableName(typeid(*slot)), ReadableName(typeid(*hook)));
    slot = std::move(hook);
}

static PerRun<std::shared_ptr<IAccountConflictResolver>> resolver;
std::shared_ptr<IAccountConflictResolver> AccountConflictResolverRegistry::Resolver() { return *resolver; }
void AccountConflictResolverRegistry::Register(std::shared_ptr<IAccountConflictResolver> hook) {
    Replace(*resolver, std::move(hook), "IAccountConflictResolver");
}

static PerRun<std::shared_ptr<ILegacyDeviceMigrator>> migrator;
std::shared_ptr<ILegacyDeviceMigrator> LegacyDeviceMigratorRegistry::Migrator() { return *migrator; }
void LegacyDeviceMigratorRegistry::Register(std::shared_ptr<ILegacyDeviceMigrator> hook) {
    Replace(*migrator, std::move(hook), "ILegacyDeviceMigrator");
}

}
