#pragma once
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "liveops/offers/OfferPopupKind.h"
#include <string>

struct EndlessOfferEventState;

// The running campaign of each offer, and what the player has bought in it: a new campaign forgets the purchases.
// The endless track mirrors the saved endless event and goes by trusted time only; the others are kept here and
// fall back to the device's clock.
class OfferPopupStateStore {
public:
    static PerRun<Event<>> OnStateChanged;  // of the four stored tracks

    static bool IsCampaignActive(OfferCampaignTrack track);
    static std::string GetCampaignId(OfferCampaignTrack track);
    static int64_t GetCampaignEndUnixSeconds(OfferCampaignTrack track);
    static int64_t GetRemainingSeconds(OfferCampaignTrack track);
    static void SetCampaign(OfferCampaignTrack track, const std::string& campaignId, int64_t endUnixSeconds);
    static void ClearCampaign(OfferCampaignTrack track);
    static void StartCampaignIfNeeded(OfferCampaignTrack track, int durationHours);

    static bool TryGetTrack(const std::string& productId, OfferCampaignTrack& track);
    static bool IsPurchasedThisCampaign(const std::string& productId);
    static void MarkPurchased(const std::string& productId);  // outside a campaign nothing is noted
    static void MarkBuyAllMasterComplete();
    static bool IsTrackFullyPurchased(OfferCampaignTrack track);  // Buy All: only with the master's mark
    static bool HasAnyPurchaseInTrack(OfferCampaignTrack track);
    static void ClearPurchasedFlagsForTrack(OfferCampaignTrack track);  // doesn't save

    static const EndlessOfferEventState* GetEndlessSnapshot();  // none: nothing readable is saved
    static void RefreshEndlessSnapshot();

    static std::string CampaignIdKey(OfferCampaignTrack track);
    static std::string CampaignEndKey(OfferCampaignTrack track);
    static std::string CampaignGenKey(OfferCampaignTrack track);
    static std::string BoughtKey(OfferCampaignTrack track, const std::string& productId);
    static int64_t UnixNow();
};
