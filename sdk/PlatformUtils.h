#pragma once
#include "engine/fwd.h"
#include <map>

enum class RuntimePlatform { Android, IPhonePlayer };
enum class InstallMode { Unknown, Store, DeveloperBuild };

// The app as the phone knows it; from the settings, without which the values are empty.
class PlatformUtils {
public:
    static const std::string& Version();        // of the app
    static const std::string& BundleId();
    static std::string PlatformString() { return "android"; }
    static RuntimePlatform Platform();          // Android, unless a test pretends otherwise for its run
    static void PretendPlatform(RuntimePlatform platform);
    static bool IsIPhone() { return Platform() == RuntimePlatform::IPhonePlayer; }
    static ::InstallMode InstallMode() { return ::InstallMode::Store; }
};

// Facts about player, device and sessions as texts, collected from all who know some.
class DvkParamsBridge {
public:
    using Params = std::map<std::string, std::string>;
    static void AddProvider(Params (*provider)());          // asked each time, on the main thread; for this run
    static Task<Params> GetDvkParamsAsync();
};
