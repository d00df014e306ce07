#pragma once
#include "sdk/SettingsAsset.h"

class JsonValue;

// Where events go, and what they are signed with. All three come from outside the repository.
struct AnalyticsSettings : SettingsAsset<AnalyticsSettings> {
    std::string gatewayUrl, proxyServer, signingKey;
};

// The publisher's own analytics provider: signs what the game and the SDK report and hands it to the Tracker.
// What comes before the SDK's start waits for it; without the player's consent nothing is kept.
class AnalyticsManager {
public:
    static void Initialize();                   // with the packages
    static JsonValue ContextVariables(const JsonValue& properties);  // those that the gateway takes; null for none
};
