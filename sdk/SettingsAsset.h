#pragma once
#include "engine/base/PerRun.h"
#include <memory>
#include <string>
#include <typeinfo>

enum class SettingsLoadStatus { Ok, MissingFile, EmptyIdentifier, UnresolvableType, LoadFailed, RuntimeNotInBuild };

// Says why settings are missing.
struct SettingsLoadDiagnostics {
    static SettingsLoadStatus TryDiagnoseRuntime(const std::type_info* settingsType, std::string& message);
    static void LogLoadFailure(SettingsLoadStatus status, const std::string& message);
};

bool ReadSettings(const std::type_info& type, void* settings);

// Base of a package's settings, read once per run from content/settings/NAME.json; NAME is the type's
// name without "Asset" at its end. Keys, tokens and addresses that must not be in the repository come
// from a file of the same name in the folder that the environment variable ZUBRIK_SETTINGS names.
template <class T> struct SettingsAsset {
    static std::shared_ptr<T> Load() {          // or none, when there is no such file
        if (!*cachedSettings) {
            auto settings = std::make_shared<T>();
            if (ReadSettings(typeid(T), settings.get())) *cachedSettings = settings;
        }
        return *cachedSettings;
    }
    static void ClearCache() { cachedSettings = nullptr; }

private:
    static inline PerRun<std::shared_ptr<T>> cachedSettings;
};
