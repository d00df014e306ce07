/*
 * Decides which backend the game talks to: a named custom one, or else the production or
 * development server of the settings asset. A tester's choice is kept in the preferences under one
 * of two keys, and a startup hook lays it over the loaded settings. Another hook switches
 * automatic sign-in off when the chosen definition is empty. The last part words and raises the
 * error for settings that can't be loaded.
 */
#include "backend/core/NakamaSettings.h"

#include "backend/core/NakamaLogger.h"
#include "engine/base/EnumName.h"
#include "engine/base/Exceptions.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Run.h"
#include "sdk/PlatformUtils.h"

using namespace Nakama;
RECORD_TABLE(NakamaEnvironmentDefinition, FIELD(host), FIELD(serverKey));
RECORD_TABLE(NakamaCustomEnvironmentDefinition, FIELD(name), FIELD(host), FIELD(serverKey));
RECORD_TABLE(NakamaSettingsAsset, FIELD(environment), FIELD(devServer), FIELD(prodServer), FIELD(customEnvironments),
    FIELD(activeCustomEnvironmentName), FIELD(useStickyId), FIELD(enableProfiler), FIELD(enableTraceLogs),
    FIELD(autoAuth), FIELD(updateCheckResolverClass), FIELD(accountConflictResolverClass),
    FIELD(legacyDeviceMigratorClass), FIELD(updateCheckOncePerVersion), FIELD(updateCheckCacheTtlMinutes),
    FIELD(maxAuthRetries), FIELD(authRetryBaseDelayMs), FIELD(authRetryMaxDelayMs), FIELD(initTimeoutMs),
    FIELD(playerProfileCacheCapacity), FIELD(playerProfileCacheTtlSeconds), FIELD(enableFcm), FIELD(deferFcmUntilOptIn),
    FIELD(enableAutoPresence), FIELD(protobufStripEnabled), FIELD(protobufStripDiagnosticToString),
    FIELD(protobufStripJsonEntryPoints), FIELD(protobufStripNullDescriptorGetters));

namespace Nakama {

// An empty name finds nothing, even if an entry has no name, and of two entries with the same name
// the first wins. The pointer leads into the settings' own list, so it mustn't be kept across a
// change of that list.
static const NakamaCustomEnvironmentDefinition* FindCustom(
    const NakamaSettingsAsset& settings, const std::string& name) {
    for (const NakamaCustomEnvironmentDefinition& custom : settings.customEnvironments)
        if (!name.empty() && custom.name == name) return &custom;
    return nullptr;
}

// A custom environment goes before the built-in ones, but only if its name is found and it isn't
// empty. With an unknown name and Production set, for example, the result is prodServer; any value
// but Production gives devServer.
NakamaEnvironmentDefinition NakamaSettingsAsset::EnvironmentDefinition() const {
    const NakamaCustomEnvironmentDefinition* custom = FindCustom(*this, activeCustomEnvironmentName);
    if (custom && !custom->IsEmpty()) return custom->ToDefinition();
    return environment == NakamaEnvironment::Production ? prodServer : devServer;
}

void NakamaSettingsAsset::SetEnvironment(NakamaEnvironment newEnvironment) {
    // A custom name left standing would still win in EnvironmentDefinition, and the new
    // environment would have no effect.
    activeCustomEnvironmentName.clear();
    environment = newEnvironment;
    NakamaLogger::Server().InfoFormat("Environment changed to: {0}", EnumName(environment));
}

void NakamaSettingsAsset::SetActiveCustomEnvironment(const std::string& name) {
    // The name isn't checked here; an unknown one leaves the built-in environment in force. That
    // environment is kept, so clearing the name returns to it.
    activeCustomEnvironmentName = name;
    if (name.empty())
        NakamaLogger::Server().Info("Active custom environment cleared, reverting to Development/Production");
    else NakamaLogger::Server().Info("Active custom environment changed to: " + name);
}

// ---- The tester's choice

static std::string KeyFor(const char* prefix) {
    // The bundle id is part of the key, so apps with different ids keep separate choices.
    const std::string& bundleId = PlatformUtils::BundleId();
    return prefix + (bundleId.empty() ? "default" : bundleId);
}
static std::string EnvironmentKey() { return KeyFor("io.mavrin.nakama.debugger.environment."); }
static std::string CustomKey() { return KeyFor("io.mavrin.nakama.debugger.customEnvironment."); }

static void Forget(const std::string& key) {
    // Without the key there is nothing to delete, and the save is spared.
    if (!Preferences::HasKey(key)) return;
    Preferences::DeleteKey(key);
    Preferences::Save();
}

// Keeps at most one of the two keys. Production is stored as the absence of both, so the settings
// then apply as they are; Development is stored as its number.
void NakamaDebuggerEnvironmentSession::Commit(NakamaEnvironment environment) {
    Forget(CustomKey());
    if (environment == NakamaEnvironment::Production) return Forget(EnvironmentKey());
    Preferences::SetInt(EnvironmentKey(), int(environment));
    Preferences::Save();
}

void NakamaDebuggerEnvironmentSession::CommitCustom(const std::string& name) {
    Forget(EnvironmentKey());
    // An empty name leaves neither key behind, the same state as after committing Production.
    if (name.empty()) return Forget(CustomKey());
    Preferences::SetText(CustomKey(), name);
    Preferences::Save();
}

void NakamaDebuggerEnvironmentSession::ApplyPersistedEnvironmentEarly() {
    // Looks at the keys first, so the settings aren't loaded here when no choice was stored.
    if (!Preferences::HasKey(CustomKey()) && !Preferences::HasKey(EnvironmentKey())) return;
    const std::shared_ptr<NakamaSettingsAsset> settings = NakamaSettings::Load();
    if (!settings) return;
    // If both keys exist the custom one counts, and the other isn't looked at even when the name
    // is empty or unknown.
    if (Preferences::HasKey(CustomKey())) {
        const std::string name = Preferences::GetText(CustomKey());
        // The stored name is checked against the current list. One that is gone is forgotten, and
        // the settings keep their own choice for this run.
        if (FindCustom(*settings, name)) settings->OverrideActiveCustomEnvironmentSilently(name);
        else if (!name.empty()) Forget(CustomKey());        // it is no longer offered
    } else if (Preferences::GetInt(EnvironmentKey(), -1) == int(NakamaEnvironment::Development)) {
        // The settings may name a custom environment themselves; it has to be cleared or it would
        // go before Development.
        settings->OverrideActiveCustomEnvironmentSilently("");
        settings->OverrideEnvironmentSilently(NakamaEnvironment::Development);
    }
}
static StartupHook applyChoice(StartupPhase::Earliest, -850, "chosen backend server",
    &NakamaDebuggerEnvironmentSession::ApplyPersistedEnvironmentEarly);

// Without a server nobody tries to sign in. Scripted runs are so unless they ask for one.
static StartupHook playOffline(StartupPhase::Earliest, -830, "no backend server", [] {
    const std::shared_ptr<NakamaSettingsAsset> settings = NakamaSettings::Load();
    // Missing settings are left alone here; only settings that exist but yield an empty definition
    // turn sign-in off.
    if (!settings || !settings->EnvironmentDefinition().IsEmpty()) return;
    settings->autoAuth = false;
    if (!Run::Current()->Options().isHeadless)
        LogWarning("[Backend] The settings name no server with an address and a key: the game plays offline.");
});

// ---- Missing settings

std::string SettingsLoadGuard::BuildMissingSettingsMessage(const std::type_info* settingsType,
    const std::string& projectSettingsMenuPath, const std::string& settingsDisplayName) {
    // The diagnosis is filled in by the call below. A status of Ok explains nothing about the
    // failure, so the general text is used then; otherwise the diagnosis starts the message.
    std::string diagnosis;
    if (SettingsLoadDiagnostics::TryDiagnoseRuntime(settingsType, diagnosis) == SettingsLoadStatus::Ok)
        return settingsDisplayName + " missing! Check 'Project Settings > " + projectSettingsMenuPath +
               "' and review your build logs.";
    return diagnosis + " Configure via Project Settings > " + projectSettingsMenuPath + " before building.";
}

void SettingsLoadGuard::Throw(const std::string& message) {
    // Logged before the throw, so the message is on record even if a caller catches the exception.
    NakamaLogger::Build().Error(message);
    throw InvalidOperationException(message);
}

}
