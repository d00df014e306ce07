#include "sdk/standin/StandIns.h"

#include "engine/async/Task.h"
#include "engine/base/Exceptions.h"
#include "engine/platform/Files.h"
#include "engine/scene/Assets.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Popup.h"
#include "engine/ui/Switch.h"
#include "sdk/DravikServices.h"
#include "sdk/standin/FileKeychain.h"
#include "sdk/standin/PackedFiles.h"
#include "sdk/standin/StandInAdPlugin.h"
#include "sdk/standin/StandInAds.h"
#include "sdk/standin/StandInRemote.h"
#include "sdk/standin/StandInStore.h"

void StandInConnectivity::SetState(NetworkState newState) {
    if (state == newState) return;
    state = newState;
    onConnectivityChanged(state);
}

static Task<PrivacyConsent> AskOnCard(const Template* form, PrivacyConsent consent) {
    const Ref<Object> screen = form->Create();
    const Ref<Popup> card = screen->GetInChildren<Popup>(true);
    const Ref<Switch> ads = screen->Find("Privacy/Card/Rows/Ads/Switch")->Get<Switch>(),
                      analytics = screen->Find("Privacy/Card/Rows/Analytics/Switch")->Get<Switch>();
    ads->Set(consent.ads);
    analytics->Set(consent.analytics);
    card->Open();
    while (card && card->IsOpen()) {            // a change of scene takes it away: then what was last seen counts
        consent = {.ads = ads->isOn, .analytics = analytics->isOn};
        co_await NextFrame();
    }
    if (screen) Tweens::DelayedCall(0.3f, [screen] { screen->Destroy(); }).SetUnscaled().SetTarget(screen);
    co_return consent;
}

Task<PrivacyConsent> StandInPrivacyScreen::Show(PrivacyConsent present) {
    if (const Template* form = asksPlayer ? LoadAsset<Template>("StandIns/Privacy") : nullptr) {
        auto chosen = AskOnCard(form, present);
        co_return co_await chosen;
    }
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
    AddIfMissing<Mavrin::YELT::IYeltPlugin>(std::make_shared<StandInAdPlugin>());
    AddIfMissing<IPrivacyScreen>(std::make_shared<StandInPrivacyScreen>());
    if (remote->SaysOffline()) SetOnline(false);
}

template <class T, class Interface> static T* Find() {
    return dynamic_cast<T*>(DravikServices::TryGet<Interface>().get());
}
template <class T, class Interface> static T& Get() {
    if (T* standIn = Find<T, Interface>()) return *standIn;
    throw InvalidOperationException("A real service stands in the place of this stand-in.");
}
StandInStore& StandIns::Store() { return Get<StandInStore, IStore>(); }
StandInAds& StandIns::Ads() { return Get<StandInAds, IAdMediation>(); }
StandInAdPlugin& StandIns::AdPlugin() { return Get<StandInAdPlugin, Mavrin::YELT::IYeltPlugin>(); }
StandInRemote& StandIns::Remote() { return Get<StandInRemote, IRemoteConfiguration>(); }
StandInPrivacyScreen& StandIns::Privacy() { return Get<StandInPrivacyScreen, IPrivacyScreen>(); }

bool StandIns::AreComplete() {
    return Find<StandInStore, IStore>() && Find<StandInAds, IAdMediation>() &&
           Find<StandInRemote, IRemoteConfiguration>() && Find<StandInPrivacyScreen, IPrivacyScreen>() &&
           Find<StandInConnectivity, IConnectivityService>();
}

void StandIns::SetOnline(bool isOnline) {
    if (auto* remote = Find<StandInRemote, IRemoteConfiguration>()) remote->isReachable = isOnline;
    if (auto* store = Find<StandInStore, IStore>()) store->isReachable = isOnline;
    if (auto* ads = Find<StandInAds, IAdMediation>()) ads->SetHasAds(isOnline);
    if (auto* network = Find<StandInConnectivity, IConnectivityService>())
        network->SetState(isOnline ? NetworkState::Connected : NetworkState::Disconnected);
}

bool StandIns::IsOnline() {
    return DravikServices::Get<IConnectivityService>()->CurrentState() == NetworkState::Connected;
}
