#pragma once
#include "engine/async/Routine.h"
#include "engine/base/PerRun.h"
#include "liveops/season_pass/PassSaves.h"
#include "liveops/season_pass/ui/PassItem.h"

class Particles;
class ProgressBar;

namespace GlimraPass {

// The row of one tier: its two tiles, the line with its number, and a veil until it is reached.
class PassLayerItem : public Component {
public:
    void Setup(int tier, bool isReached, bool freeClaimed, bool premiumClaimed, const PassTierData& data);
    void SetCompleted(bool isReached);
    void RestoreClaimState(bool freeClaimed, bool premiumClaimed);
    void SetFreeClaimed(bool claimed) { isFreeClaimed = claimed; }
    void SetPremiumClaimed(bool claimed) { isPremiumClaimed = claimed; }

    int TierNumber() const { return tierNumber; }
    bool IsTierUnlocked() const { return isTierUnlocked; }
    bool IsFreeClaimed() const { return isFreeClaimed; }
    bool IsPremiumClaimed() const { return isPremiumClaimed; }
    bool HasOverlay() const { return bool(overlayImage); }

    // Set in the template.
    Ref<Object> overlayImage, middleFillBar, tierBgUnlocked, tierBgLocked;
    Ref<PassItemBase> freeItem, premiumItem;
    const PassRewardTypeSprites* rewardTypeSprites = nullptr;

private:
    void UpdateMiddle();

    int tierNumber = 0;
    bool isTierUnlocked = false, isFreeClaimed = false, isPremiumClaimed = false;
};

// The list of tiers on the pass's screen: builds the rows, keeps them in step with the tokens and records their claims.
class PassLayerSpawner : public Component {
public:
    static PerRun<Ref<PassLayerSpawner>> instance;  // from the screen's first opening

    void Build(bool scrollToFirstClaimable);
    void RefreshAll();
    void ReloadClaimState();
    void RefreshNotification();
    bool TryClaimTier(int tier, bool claimPremium);
    bool TryClaimFirstClaimable();
    void ForceTierFreeVisualUnclaimed(int tier);

    PassLayerItem* GetLayer(int tier) const;  // none without such a row
    int GetFirstClaimableTier() const;
    int GetUnclaimedCount() const;
    float GetCurrentTierFill() const;
    bool IsTier1SkippedForLateJoiner() const;
    void CelebratePremium();  // the track that was just bought opens before the player's eyes

    // Set in the template.
    const Template* layerTemplate = nullptr;
    Ref<PassLayerItem> existingLayer1, existingLayer2;
    Ref<Object> contentParent, yellowLayerObject, bottomLayer;
    Ref<ScrollView> shopScrollRect;
    Ref<ProgressBar> progressBar;  // on the marker
    Ref<Label> progressText;
    Ref<Particles> confetti;

protected:
    void OnWake() override { instance = this; }

private:
    void LoadClaims();
    PassLayerItem* RowFor(int tier);
    void SetupLayer(PassLayerItem* row, int tier, const PassTierData& data);
    bool IsReached(int tier) const;
    void UpdateYellowLayerPosition();
    Routine ScrollToFirstClaimableNextFrame();
    void OnFreeItemClaimed(int tier);
    void OnPremiumItemClaimed(int tier);
    void AfterClaim(int tier, bool isPremium);

    int loadedSeasonIndex = -1;
    std::vector<Ref<PassLayerItem>> allLayers;
    std::vector<Ref<Object>> spawnedObjects;
    PassNumberSet freeClaimedTiers, premiumClaimedTiers;
};

}
