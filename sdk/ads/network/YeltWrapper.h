#pragma once
#include <map>
#include <memory>
#include <string>

class IAdMediation;

namespace Mavrin::YELT {

enum class YeltSetupMode {
    WithMediation,                              // one network among several; the mediation starts the plug-in
    Standalone
};

// Joins the ad network's wrapper to the SDK: its log, the testers' switches, and the events that feed its signals.
class YeltWrapper {
public:
    // Only the first call of a run counts.
    static void Setup(YeltSetupMode mode, bool hasConsent, std::map<std::string, std::string> sdkParameters = {});
    // For a build without a mediation: ads from this network alone. It does the set-up when it is initialised.
    static std::shared_ptr<IAdMediation> CreateStandaloneAdapter();
};
}
