#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

namespace GlimraPass {

// Whether the premium track of the loaded season is bought. The purchase service delivers to it. One for the run.
class PassPurchaseManager : public Component {
public:
    static PerRun<Ref<PassPurchaseManager>> instance;
    static constexpr int PremiumLives = 8;
    static bool HasPremium() { return instance && instance->IsPurchased(); }
    static bool GetPurchasedForSeason(int season);
    static bool PersistPurchasedForSeason(int season);  // false for no season

    bool IsPurchased() const { return isPurchased; }
    int LoadedSeasonIndex() const { return loadedSeasonIndex; }  // −1 while the season isn't known
    void LoadSeason(int season);  // a purchase that waits in the store may be delivered within this call
    void OnSeasonChanged(int season) { LoadSeason(season); }
    bool TrySetPurchased(const std::string& placement);  // false without a season: the purchase has to wait
    void SetPurchased(const std::string& placement) { TrySetPurchased(placement); }
    static void RaiseMaxLives();  // the track's first tier does, until the season ends
    void RefreshPremiumItems();
    void RefreshNotification();
    void ApplySorvanEntitlement();  // the server says that it is bought; nothing outside the server-backed mode

    // For testers.
    void DebugPurchase() { TrySetPurchased("battle_pass"); }
    void DebugResetPurchase();

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnStart() override;
    void OnDisable() override;

private:
    void OpenPremiumTrack();

    bool isPurchased = false;
    int loadedSeasonIndex = -1;
};

struct GlimraPassPackVisibility {
    static bool ShouldShowGlimraPassPack();  // in the game's shop; asking may itself record the first unlock
};

}
