#include "sdk/standin/StandIns.h"

#include "engine/async/Task.h"
#include "engine/base/Exceptions.h"
#include "engine/platform/Files.h"
#include "sdk/DravikServices.h"
#include "sdk/standin/FileKeychain.h"
#include "sdk/standin/PackedFiles.h"
#include "sdk/standin/StandInAds.h"
#include "sdk/standin/StandInRemote.h"
#include "sdk/standin/StandInStore.h"

void StandInConnectivity::SetState(NetworkState newState) {
    if (state == newState) return;
    state = newState;
    onConnectivityChanged(state);
}

Task<PrivacyConsent> StandInPrivacyScreen::Show(PrivacyConsent) {
    auto thinking = Delay(seconds);
    co_await thinking;
    co_return answer;
}

template <class Interface> static void AddIfMissing(const std::shared_ptr<Interface>& standIn) {
    if (!DravikServices::IsRegistered<Interface>()) DravikServices::Add<Interface>(standIn);
}

void StandIns::Register() {
    const std::string& folder = Files::SaveFolder();
    const auto remote = std::make_shared<StandInRemote>();
    AddIfMissing<IRemoteConfiguration>(remote);
    AddIfMissing<IConnectivityService>(std::make_shared<StandInConnectivity>());
    AddIfMissing<IKeychainService>(std::make_shared<FileKeychain>(folder));
    AddIfMissing<ICompressedFileSystem>(std::make_shared<PackedFiles>(DravikServices::Get<IKeychainService>()));
    AddIfMissing<IStore>(std::make_shared<StandInStore>(folder));
    AddIfMissing<IAdMediation>(std::make_shared<StandInAds>());
    AddIfMissing<IPrivacyScreen>(std::make_shared<StandInPrivacyScreen>());
    if (remote->SaysOffline()) SetOnline(false);
}

template <class T, class Interface> static T* Find() { return dynamic_cast<T*>(DravikServices::TryGet<Interface>().get()); }
template <class T, class Interface> static T& Get() {
    if (T* standIn = Find<T, Interface>()) return *standIn;
    throw InvalidOperationException("A real service stands in the place of this stand-in.");
}
StandInStore& StandIns::Store() { return Get<StandInStore, IStore>(); }
StandInAds& StandIns::Ads() { return Get<StandInAds, IAdMediation>(); }
StandInRemote& StandIns::Remote() { return Get<StandInRemote, IRemoteConfiguration>(); }
StandInPrivacyScreen& StandIns::Privacy() { return Get<StandInPrivacyScreen, IPrivacyScreen>(); }

bool StandIns::AreComplete() {
    return Find<StandInStore, IStore>() && Find<StandInAds, IAdMediation>() && Find<StandInRemote, IRemoteConfiguration>() && Find<StandInPrivacyScreen, IPrivacyScreen>() && Find<StandInConnectivity, IConnectivityService>();
}

void StandIns::SetOnline(bool isOnline) {
    if (auto* remote = Find<StandInRemote, IRemoteConfiguration>()) remote->isReachable = isOnline;
    if (auto* store = Find<StandInStore, IStore>()) store->isReachable = isOnline;
    if (auto* ads = Find<StandInAds, IAdMediation>()) ads->SetHasAds(isOnline);
    if (auto* network = Find<StandInConnectivity, IConnectivityService>()) network->SetState(isOnline ? NetworkState::Connected : NetworkState::Disconnected);
}

bool StandIns::IsOnline() { return DravikServices::Get<IConnectivityService>()->CurrentState() == NetworkState::Connected; }
