/*
 * Holds the resolver that presents an update to the player, and picks the one in force. A game
 * registers its own, tests can put another in front of it, and the provider hands out the override
 * before the registered one. A ready-made resolver that opens the update's address is offered by
 * name.
 */
#include "backend/session/UpdateCheck.h"

#include "backend/core/StrategyClass.h"
#include "engine/base/Log.h"
#include "engine/base/PerRun.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Device.h"

namespace Nakama {

static constinit PerRun<std::shared_ptr<IUpdateCheckResolver>> registered, resolverOverride;
static constinit PerRun<std::optional<MobilePlatform>> platformOverride;

Task<UpdateCheckResolution> OpenUrlUpdateCheckResolver::Resolve(UpdateCheckResponse response, CancellationToken) {
    if (!response.updateUrl.empty()) ::Device::OpenAddress(response.updateUrl);
    // The answer doesn't depend on the address: a forced update without one still blocks.
    co_return response.action == UpdateCheckAction::Force ? UpdateCheckResolution::Block
                                                          : UpdateCheckResolution::Proceed;
}

static StrategyClass<IUpdateCheckResolver> openUrl("OpenUrlUpdateCheckResolver",
    []() -> std::shared_ptr<IUpdateCheckResolver> { return std::make_shared<OpenUrlUpdateCheckResolver>(); });

std::shared_ptr<IUpdateCheckResolver> UpdateCheckResolverRegistry::Resolver() { return *registered; }

void UpdateCheckResolverRegistry::Register(std::shared_ptr<IUpdateCheckResolver> resolver) {
    if (!resolver) return;
    // Registering the same object again is silent. Both names come from the objects' dynamic
    // types, so the log shows the concrete classes.
    if (const IUpdateCheckResolver* old = registered.Get().get(); old && old != resolver.get())
        LogWarning("[Mavrin.Nakama] Replacing previously registered IUpdateCheckResolver '{0}' with '{1}'.",
            ReadableName(typeid(*old)), ReadableName(typeid(*resolver)));
    registered = std::move(resolver);
}

std::optional<MobilePlatform>& NakamaUpdateCheckTestOverrides::Platform() { return *platformOverride; }
std::shared_ptr<IUpdateCheckResolver>& NakamaUpdateCheckTestOverrides::Resolver() { return *resolverOverride; }
void NakamaUpdateCheckTestOverrides::Reset() {
    // Both accessors return references to the stored values, so this empties them in place and
    // leaves the registered resolver alone.
    Platform().reset();
    Resolver().reset();
}

std::shared_ptr<IUpdateCheckResolver> UpdateCheckResolverProvider::Get() {
    return resolverOverride ? *resolverOverride : *registered;
}

}
