#pragma once
#include "engine/base/Callback.h"
#include "engine/base/JsonValue.h"

namespace Mavrin::YELT {

// The bridge class of the ad network's native plug-in. A build for a phone registers it in DravikServices.
class IYeltPlugin {
public:
    virtual ~IYeltPlugin() = default;
    // The call "initialize". From then on it reports each event as flat JSON, on a thread of its own.
    virtual void Initialize(Callback<void(const std::string& eventJson)> onEvent) = 0;
    // Any other static call, with texts and flags; null where it has no result.
    virtual JsonValue CallStatic(const std::string& method, const std::vector<JsonValue>& arguments) = 0;
};
}
