#pragma once
#include "backend/identity/IdentityService.h"
#include "sdk/PackageRegistry.h"

namespace Nakama {

// How the platform's sign-in is set up: content/settings/IdentitySettings.json.
struct IdentitySettingsAsset : SettingsAsset<IdentitySettingsAsset> {
    static constexpr int CurrentSchemaVersion = 2;
    int settingsSchemaVersion = CurrentSchemaVersion;
    bool googlePlayProfileDialogOnLaunch = true;
    std::string googleSignInWebClientId;
    GoogleSignInTokenMode googleSignInTokenMode = GoogleSignInTokenMode::IdToken;
};

// The first package to start: it registers IIdentityService, which stays for the run. It adds itself to the registry.
class IdentityPackage final : public IPackage, public IPackageDomainReloadListener {
public:
    static constexpr int BootPriority = -2147483647;
    static void RegisterAuthProvider(UserAuthProviderPtr provider);  // before the packages start
    static std::shared_ptr<IIdentityService> IdentityService();

    std::string Name() const override { return "io.mavrin.identity"; }
    std::string DisplayName() const override { return "Mavrin Identity"; }
    PackageVersion Version() const override { return {0, 4, 4}; }
    int Priority() const override { return BootPriority; }
    void Initialize() override;
    void ResetForDomainReload() override;
};

}
