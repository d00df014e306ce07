#include "backend/identity/IdentityPackage.h"

#include "backend/identity/DeviceBridge.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Files.h"
#include "engine/scene/Run.h"
#include "sdk/AppServices.h"
#include "sdk/Blackboard.h"
#include "sdk/DravikServices.h"

using namespace Nakama;
RECORD_TABLE(IdentitySettingsAsset, FIELD(settingsSchemaVersion), FIELD(googlePlayProfileDialogOnLaunch),
    FIELD(googleSignInWebClientId), FIELD(googleSignInTokenMode));

namespace Nakama {

static PerRun<std::shared_ptr<IIdentityService>> identityService;
static PerRun<std::vector<UserAuthProviderPtr>> customProviders;

void IdentityPackage::RegisterAuthProvider(UserAuthProviderPtr provider) {
    if (!provider) throw ArgumentNullException("provider");
    customProviders->push_back(std::move(provider));
}

std::shared_ptr<IIdentityService> IdentityPackage::IdentityService() {
    if (!*identityService) identityService = DravikServices::Get<IIdentityService>();
    return *identityService;
}

static void ApplyGoogleSignInSettings() {
    const std::shared_ptr<IdentitySettingsAsset> settings = IdentitySettingsAsset::Load();
    if (!settings) return;
    GoogleSignInAuthConfig::WebClientId() = settings->googleSignInWebClientId;
    GoogleSignInAuthConfig::TokenMode() = settings->googleSignInTokenMode;
}

void IdentityPackage::Initialize() {
    ApplyGoogleSignInSettings();
    if (!DravikServices::IsRegistered<IDeviceBridge>())
        DravikServices::Add<IDeviceBridge>(std::make_shared<FileDeviceBridge>(Files::SaveFolder()));
    const auto keychain = DravikServices::Get<IKeychainService>();
    identityService = std::make_shared<Nakama::IdentityService>(
        std::make_shared<UserAuthProviderSelector>(*customProviders), keychain);
    DravikServices::Add<IIdentityService>(*identityService);
    // So reports and purchases name the player as their account does.
    Blackboard::SetLive("userId", [] { return JsonValue(IdentityService()->GetMavrinId()); });
}

void IdentityPackage::ResetForDomainReload() {
    customProviders->clear();
    identityService.Get().reset();
}

static StartupHook registerPackage(StartupPhase::Earliest, -850, "identity package", [] {
    const auto registry = DravikServices::TryGet<IPackageRegistry>();
    if (registry && !registry->TryGetPackage<IdentityPackage>())
        registry->AddPackage(std::make_shared<IdentityPackage>());
});

}
