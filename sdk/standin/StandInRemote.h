#pragma once
#include "sdk/PhoneServices.h"

// Delivers the records of a file: an object with one record for each class name, as it is or as a list of
// one row. With "offline": true beside them, the run has no network.
//     { "AdFrequencyConfiguration": { "maxGamesBetweenInterstitialAds": 5 }, "RemoteShop": { "jsonShop": { … } } }
class StandInRemote final : public IRemoteConfiguration {
public:
    // Which file the next runs take: one of content/remote by its name, or any by its path.
    static void Choose(std::string file);
    static const std::string& Chosen();

    StandInRemote();                            // reads the chosen file
    bool SaysOffline() const { return saysOffline; }
    Task<std::map<std::string, std::string>> Fetch() override;

    bool isReachable = true;
    bool tellsTime = false;                     // by the device's clock, where the records have none
    double answerSeconds = 0;                   // real time

private:
    std::map<std::string, std::string> items;
    bool saysOffline = false;
};
