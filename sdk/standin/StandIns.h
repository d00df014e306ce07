#pragma once
#include "sdk/AppServices.h"
#include "sdk/PhoneServices.h"

class StandInStore;
class StandInAds;
class StandInAdPlugin;
class StandInRemote;

// A network state that somebody sets.
class StandInConnectivity final : public IConnectivityService {
public:
    NetworkState CurrentState() const override { return state; }
    void StartMonitoring() override {}
    void StopMonitoring() override {}
    void SetState(NetworkState newState);

private:
    NetworkState state = NetworkState::Connected;
};

// Asks the player on a card of the game's own, or nobody: then the consent is the one that is set here.
class StandInPrivacyScreen final : public IPrivacyScreen {
public:
    PrivacyRegion Region() override { return region; }
    Task<PrivacyConsent> Show(PrivacyConsent present) override;

    bool asksPlayer = false;
    PrivacyRegion region = {.countryCode = "NL"};
    PrivacyConsent answer = {.ads = true, .analytics = true};
    double seconds = 0;                         // that the player takes
};

// What stands in for the phone in this run, to be scripted. Throws where a real service took the place.
class StandIns {
public:
    static void Register();                     // for each service that nobody registered
    static bool AreComplete();                  // no real service took a place
    static StandInStore& Store();
    static StandInAds& Ads();
    static StandInAdPlugin& AdPlugin();
    static StandInRemote& Remote();
    static StandInPrivacyScreen& Privacy();
    static void SetOnline(bool isOnline);       // network, store, ads and remote configuration together
    static bool IsOnline();
};
