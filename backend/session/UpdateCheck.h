// What a game plugs in to tell the player that a newer version is wanted. Without a resolver nothing is checked.
#pragma once
#include "backend/core/Records.h"
#include "engine/async/Task.h"
#include <memory>

namespace Nakama {

enum class UpdateCheckResolution { Proceed, Block };

// Shows the prompt. Its answer decides about a recommended update; a forced one blocks whatever it says.
class IUpdateCheckResolver {
public:
    virtual ~IUpdateCheckResolver() = default;
    virtual Task<UpdateCheckResolution> Resolve(UpdateCheckResponse response, CancellationToken token) = 0;
};

// Opens the address of the update, and blocks only a forced one. The settings may name it as their resolver.
class OpenUrlUpdateCheckResolver final : public IUpdateCheckResolver {
public:
    Task<UpdateCheckResolution> Resolve(UpdateCheckResponse response, CancellationToken token) override;
};

// The game registers its resolver before the packages start.
struct UpdateCheckResolverRegistry {
    static std::shared_ptr<IUpdateCheckResolver> Resolver();  // or none
    static void Register(std::shared_ptr<IUpdateCheckResolver> resolver);  // none is ignored
};

// For tests and testers: what takes the place of the real platform and the registered resolver in this run.
struct NakamaUpdateCheckTestOverrides {
    static std::optional<MobilePlatform>& Platform();
    static std::shared_ptr<IUpdateCheckResolver>& Resolver();
    static void Reset();
};

struct UpdateCheckResolverProvider {
    static std::shared_ptr<IUpdateCheckResolver> Get();  // the override, else the registered one, else none
};

}
