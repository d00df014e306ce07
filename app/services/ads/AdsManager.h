#pragma once
#include "engine/base/Callback.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// Shows the publisher's full-screen ads where the settings allow them. One for the run.
class AdsManager : public Component {
public:
    static PerRun<Ref<AdsManager>> Instance;

    bool NoAds = false;                         // bought
    bool isAdPending = false;                   // one is being shown
    int totalShownInterstitial = 0;

    bool TryShowInterstitial(const std::string& type);  // BusSystem::OnInterstitialDone tells when it is over
    void ShowRewardedVideo(
        Callback<void(bool)> onDone, const std::string& placement);  // whether it was seen to the end
    bool CanShowDoubleRewardRV() const { return true; }  // unbuilt: daily caps
    bool CanShowExtraLifeRV() const { return true; }  // unbuilt
    bool ShouldSuppressLifeLossOnPause() const;  // the player left for an ad

protected:
    void OnWake() override;

private:
    double lastClosed = -100;  // real seconds
};
