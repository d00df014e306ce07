/*
 * Fills a settings object from JSON in two layers: the build's content file first, then a file of
 * the same name from the folder in ZUBRIK_SETTINGS, read into the same object so that its values
 * win. ReadSettings drives this and reports success if either file was there. Reading problems are
 * logged and swallowed on the way, so the caller learns only found or not found; with neither
 * file, the diagnostics compose and log the reason.
 */
#include "sdk/SettingsAsset.h"

#include "engine/base/Content.h"
#include "engine/base/EnumName.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"
#include "engine/platform/Files.h"
#include "sdk/LogCategory.h"
#include <cstdlib>

// FooAsset gives "Foo", while TrustedTimeSettings stays whole. Without type info the raw typeid
// name stands in, which serves for messages only, since ReadSettings then reads no file.
static std::string AssetName(const std::type_info& type) {
    const TypeInfo* info = FindType(type);
    std::string name(info ? info->ShortName() : std::string_view(type.name()));
    if (name.ends_with("Asset")) name.resize(name.size() - 5);
    return name;
}

SettingsLoadStatus SettingsLoadDiagnostics::TryDiagnoseRuntime(
    const std::type_info* settingsType, std::string& message) {
    if (!settingsType) throw ArgumentNullException("settingsType");
    message =
        AssetName(*settingsType) +
        " settings not found in this build (not in Preloaded Assets or Resources). "
        "Rebuild the project; settings are copied to Preloaded Assets at build time by RuntimeSettingsAssetBuildProcessor.";
    return SettingsLoadStatus::RuntimeNotInBuild;
}

void SettingsLoadDiagnostics::LogLoadFailure(SettingsLoadStatus status, const std::string& message) {
    CoreLogger::Core().ErrorFormat("{0}: {1}", EnumName(status), message);
}

// The values are never logged: some are secret.
static void Overwrite(const std::string& text, const TypeInfo& type, void* settings, const std::string& file) {
    try {
        ReadJson(JsonValue::ParseContent(text), type, settings,
            {.onProblem = [&](std::string_view where, std::string_view problem) {
                CoreLogger::Core().WarnFormat("{0}: {1}: {2}", file, where.empty() ? "all of it" : where, problem);
            }});
    } catch (const std::exception& error) {
        CoreLogger::Core().ErrorFormat("{0} can't be read: {1}", file, error.what());
    }
}

// A file of the folder $ZUBRIK_SETTINGS, where there is one.
static bool ReadLocal(const std::string& file, std::string& text) {
    try {
        return Files::Read(file, text);
    } catch (const Exception& error) {
        CoreLogger::Core().Error(error.Message());
        return false;
    }
}

bool ReadSettings(const std::type_info& type, void* settings) {
    const std::string name = AssetName(type);
    CoreLogger::Core().Info("Loading settings from " + name);
    const TypeInfo* info = FindType(type);
    bool wasFound = false;
    const auto take = [&](const std::string& text, const std::string& file) {
        Overwrite(text, *info, settings, file);
        // Presence counts, not content: a broken file has been logged by Overwrite and still makes
        // the result true.
        wasFound = true;
    };
    std::string text, file = "settings/" + name + ".json";
    if (info && Content::Read(file, text)) take(text, file);
    // An unset or empty variable means no second layer; an empty one would otherwise lead to the
    // root folder.
    if (const char* folder = std::getenv("ZUBRIK_SETTINGS"); info && folder && *folder) {
        file = std::string(folder) + "/" + name + ".json";
        if (ReadLocal(file, text)) take(text, file);
    }
    if (wasFound) return true;
    std::string message;
    // The message goes by reference, so it is filled before the logger's body reads it, whichever
    // argument is evaluated first.
    SettingsLoadDiagnostics::LogLoadFailure(SettingsLoadDiagnostics::TryDiagnoseRuntime(&type, message), message);
    return false;
}
