#include "liveops/offers/OfferPopupStateStore.h"
#include "engine/base/EnumName.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Run.h"
#include "game/flow/PersistentDateTimeUtility.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/endless/EndlessOfferStateStore.h"

using Track = OfferCampaignTrack;

PerRun<Event<>> OfferPopupStateStore::OnStateChanged;

static PerRun<std::optional<EndlessOfferEventState>> _endlessSnapshot;
static PerRun<bool> _endlessSnapshotLoaded;

// The first to hear of a change, so that no button reads the old snapshot.
static StartupHook followEndlessOffer(StartupPhase::Earliest, 20, "offer campaigns",
    [] { EndlessOfferStateStore::Changed->Add(&OfferPopupStateStore::RefreshEndlessSnapshot); });

static std::vector<std::string> ProductsOf(Track track) {
    switch (track) {
        case Track::BuyAll: return {std::begin(OfferIapIds::BuyAllProductIds), std::end(OfferIapIds::BuyAllProductIds)};
        case Track::PoLow: return {OfferIapIds::PoLow};
        case Track::PoMid: return {OfferIapIds::PoMid};
        case Track::PoHigh: return {OfferIapIds::PoHigh};
        default: return {};
    }
}

static void SaveAndTell() {
    SaveOrLog();
    OfferPopupStateStore::OnStateChanged->Raise();
}

std::string OfferPopupStateStore::CampaignIdKey(Track track) {
    return Format("OfferPopup_CampId_{0}", EnumName(track));
}
std::string OfferPopupStateStore::CampaignEndKey(Track track) {
    return Format("OfferPopup_CampEndUnix_{0}", EnumName(track));
}
std::string OfferPopupStateStore::CampaignGenKey(Track track) {
    return Format("OfferPopup_CampGen_{0}", EnumName(track));
}
std::string OfferPopupStateStore::BoughtKey(Track track, const std::string& productId) {
    return Format("OfferPopup_Bought_{0}_{1}", EnumName(track), productId);
}
int64_t OfferPopupStateStore::UnixNow() { return OfferPopupTime::OfferUnixNowSeconds(); }

const EndlessOfferEventState* OfferPopupStateStore::GetEndlessSnapshot() {
    if (!*_endlessSnapshotLoaded) RefreshEndlessSnapshot();
    return *_endlessSnapshot ? &**_endlessSnapshot : nullptr;
}

void OfferPopupStateStore::RefreshEndlessSnapshot() {
    _endlessSnapshotLoaded = true;
    if (!EndlessOfferStateStore::TryLoad(_endlessSnapshot.Get().emplace())) _endlessSnapshot.Get().reset();
}

// ---- campaigns

bool OfferPopupStateStore::IsCampaignActive(Track track) {
    if (track != Track::Endless) return !GetCampaignId(track).empty() && GetRemainingSeconds(track) > 0;
    const EndlessOfferEventState* event = GetEndlessSnapshot();
    int64_t now = 0;
    return OfferPopupTime::TryGetLiveOpsUnixNowSeconds(now) && EndlessOfferStateStore::IsActiveAt(event, now) &&
           !event->IsComplete();
}

std::string OfferPopupStateStore::GetCampaignId(Track track) {
    if (track != Track::Endless) return Preferences::GetText(CampaignIdKey(track));
    return GetEndlessSnapshot() ? GetEndlessSnapshot()->eventId : "";
}

int64_t OfferPopupStateStore::GetCampaignEndUnixSeconds(Track track) {
    if (track == Track::Endless) return GetEndlessSnapshot() ? GetEndlessSnapshot()->endUnix : 0;
    int64_t end = 0;
    PersistentDateTimeUtility::TryLoadUnixSeconds(Preferences::GetText(CampaignEndKey(track)), end);
    return end;
}

int64_t OfferPopupStateStore::GetRemainingSeconds(Track track) {
    int64_t now = 0;
    if (track != Track::Endless) now = UnixNow();
    else if (!OfferPopupTime::TryGetLiveOpsUnixNowSeconds(now)) return 0;
    const int64_t end = GetCampaignEndUnixSeconds(track);
    return end > 0 && end > now ? end - now : 0;
}

void OfferPopupStateStore::SetCampaign(Track track, const std::string& campaignId, int64_t endUnixSeconds) {
    if (campaignId.empty()) return LogWarning("[OfferPopupStateStore] campaignId boş, atlanıyor.");
    if (Preferences::GetText(CampaignIdKey(track)) != campaignId) ClearPurchasedFlagsForTrack(track);
    Preferences::SetText(CampaignIdKey(track), campaignId);
    Preferences::SetText(CampaignEndKey(track), PersistentDateTimeUtility::FormatUnixSeconds(endUnixSeconds));
    SaveAndTell();
}

void OfferPopupStateStore::ClearCampaign(Track track) {
    if (track == Track::Endless) return;
    if (!Preferences::HasKey(CampaignIdKey(track)) && !Preferences::HasKey(CampaignEndKey(track))) return;
    Preferences::DeleteKey(CampaignIdKey(track));
    Preferences::DeleteKey(CampaignEndKey(track));
    SaveAndTell();
}

void OfferPopupStateStore::StartCampaignIfNeeded(Track track, int durationHours) {
    if (track == Track::Endless || IsCampaignActive(track)) return;
    const int generation = Preferences::GetInt(CampaignGenKey(track)) + 1;
    Preferences::SetInt(CampaignGenKey(track), generation);
    const int64_t now = UnixNow(), hours = durationHours < 1 ? 24 : durationHours;
    SetCampaign(track, Format("{0}_g{1}_{2}", EnumName(track), generation, now), now + hours * 3600);
}

// ---- purchases

bool OfferPopupStateStore::TryGetTrack(const std::string& productId, Track& track) {
    track = OfferPopupKindExtensions::ToCampaignTrack(OfferIapProductKindHelper::TryGetKindFromProductId(productId));
    return track != Track::Unknown;
}

bool OfferPopupStateStore::IsPurchasedThisCampaign(const std::string& productId) {
    Track track;
    return TryGetTrack(productId, track) && IsCampaignActive(track) &&
           Preferences::GetText(BoughtKey(track, productId)) == GetCampaignId(track);
}

static void Mark(Track track, const std::vector<std::string>& products) {
    if (!OfferPopupStateStore::IsCampaignActive(track)) return;
    for (const std::string& productId : products)
        Preferences::SetText(
            OfferPopupStateStore::BoughtKey(track, productId), OfferPopupStateStore::GetCampaignId(track));
    SaveAndTell();
}

void OfferPopupStateStore::MarkPurchased(const std::string& productId) {
    if (Track track; TryGetTrack(productId, track)) Mark(track, {productId});
}

void OfferPopupStateStore::MarkBuyAllMasterComplete() { Mark(Track::BuyAll, ProductsOf(Track::BuyAll)); }

bool OfferPopupStateStore::IsTrackFullyPurchased(Track track) {
    const std::vector<std::string> products = ProductsOf(track);
    return !products.empty() && std::ranges::all_of(products, &IsPurchasedThisCampaign);
}

bool OfferPopupStateStore::HasAnyPurchaseInTrack(Track track) {
    return std::ranges::any_of(ProductsOf(track), &IsPurchasedThisCampaign);
}

void OfferPopupStateStore::ClearPurchasedFlagsForTrack(Track track) {
    for (const std::string& productId : ProductsOf(track)) Preferences::DeleteKey(BoughtKey(track, productId));
}
