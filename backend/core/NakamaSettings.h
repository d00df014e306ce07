#pragma once
#include "engine/base/DateTime.h"
#include "sdk/SettingsAsset.h"
#include <vector>

namespace Nakama {

enum class NakamaEnvironment { Development, Production };

// One server.
struct NakamaEnvironmentDefinition {
    std::string host;                           // "https://example.com:7349"
    std::string serverKey;                      // for calls without a session; from a local settings file
    bool IsEmpty() const { return host.empty() || serverKey.empty(); }
    bool operator==(const NakamaEnvironmentDefinition&) const = default;
};
struct NakamaCustomEnvironmentDefinition {
    std::string name, host, serverKey;
    bool IsEmpty() const { return host.empty() || serverKey.empty(); }
    NakamaEnvironmentDefinition ToDefinition() const { return {host, serverKey}; }
};

// Switches, limits and servers of the online account: content/settings/NakamaSettings.json, and for
// addresses and keys a local file of that name (see sdk/SettingsAsset.h).
struct NakamaSettingsAsset : SettingsAsset<NakamaSettingsAsset> {
    NakamaEnvironment environment = NakamaEnvironment::Development;
    NakamaEnvironmentDefinition devServer, prodServer;
    std::vector<NakamaCustomEnvironmentDefinition> customEnvironments;
    std::string activeCustomEnvironmentName;
    bool useStickyId = true;                    // a device id that outlives a reinstallation
    bool enableProfiler = false, enableTraceLogs = false;
    bool autoAuth = false;                      // signs in at the start, without being asked
    // What the game plugs in by name (see StrategyClass); without the first nothing asks for updates.
    std::string updateCheckResolverClass, accountConflictResolverClass, legacyDeviceMigratorClass;
    bool updateCheckOncePerVersion = true;
    int updateCheckCacheTtlMinutes = 60;
    int maxAuthRetries = 5;
    int authRetryBaseDelayMs = 2000, authRetryMaxDelayMs = 30000;
    int initTimeoutMs = 60000;                  // read it through ResolveInitTimeoutMs
    int playerProfileCacheCapacity = 50, playerProfileCacheTtlSeconds = 300;
    bool enableFcm = false, deferFcmUntilOptIn = false;
    bool enableAutoPresence = false;
    // What a build may leave out of the wire messages; nothing reads these while the game runs.
    bool protobufStripEnabled = false, protobufStripDiagnosticToString = true, protobufStripJsonEntryPoints = true,
         protobufStripNullDescriptorGetters = false;

    // The server in use: a named custom one when it is complete, else that of the environment.
    NakamaEnvironmentDefinition EnvironmentDefinition() const;
    int CacheCapacity() const { return playerProfileCacheCapacity; }
    TimeSpan CacheTtl() const { return TimeSpan::FromSeconds(playerProfileCacheTtlSeconds); }

    void SetEnvironment(NakamaEnvironment newEnvironment);      // both log; the file stays as it is
    void SetActiveCustomEnvironment(const std::string& name);
    void OverrideEnvironmentSilently(NakamaEnvironment newEnvironment) { environment = newEnvironment; }
    void OverrideActiveCustomEnvironmentSilently(const std::string& name) { activeCustomEnvironmentName = name; }
};
using INakamaSettings = std::shared_ptr<const NakamaSettingsAsset>;

struct NakamaSettings {
    static std::shared_ptr<NakamaSettingsAsset> Load() { return NakamaSettingsAsset::Load(); }      // or none
    static int ResolveInitTimeoutMs(int configured) { return configured >= 1 ? configured : 60000; }
};

// A tester's choice of server, kept over restarts and applied before anybody reads the settings.
struct NakamaDebuggerEnvironmentSession {
    static void Commit(NakamaEnvironment environment);
    static void CommitCustom(const std::string& name);
    static void ApplyPersistedEnvironmentEarly();
};

// The same for the testers' pages.
struct NakamaDebuggerEnvironmentOverrides {
    static void CommitFromDebugger(NakamaEnvironment environment) {
        NakamaDebuggerEnvironmentSession::Commit(environment);
    }
    static void CommitCustomFromDebugger(const std::string& name) {
        NakamaDebuggerEnvironmentSession::CommitCustom(name);
    }
};

// Stops a package that can't start without its settings: logs why, and throws.
struct SettingsLoadGuard {
    template <class T>
    static void ThrowIfNull(
        const std::shared_ptr<T>& settings, const char* projectSettingsMenuPath, const char* settingsDisplayName) {
        if (!settings) Throw(BuildMissingSettingsMessage(&typeid(T), projectSettingsMenuPath, settingsDisplayName));
    }
    static std::string BuildMissingSettingsMessage(const std::type_info* settingsType,
        const std::string& projectSettingsMenuPath, const std::string& settingsDisplayName);

private:
    [[noreturn]] static void Throw(const std::string& message);
};

}
