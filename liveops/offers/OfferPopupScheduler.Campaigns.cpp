#include "liveops/offers/OfferPopupScheduler.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/DateTime.h"
#include "engine/base/EnumName.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "liveops/offers/OfferSurroundings.h"
#include "liveops/offers/endless/EndlessOfferStateStore.h"
#include <algorithm>

// The campaigns of Buy All and of the kits follow the weekday tables.

using Campaigns = OfferPopupStateStore;

namespace {
constexpr OfferPopupKind ScheduledKinds[] = {
    OfferPopupKind::BuyAll, OfferPopupKind::PoLow, OfferPopupKind::PoMid, OfferPopupKind::PoHigh};

struct Window {
    DateTime start;
    int64_t endUnix = 0;
};

int HoursOfWindowThatOpensOn(const DateTime& day, int code, const OfferPopupConfig& config) {
    if (config.HasExplicitWeeklyScheduleForOfferCode(code))
        return config.GetStartDurationHoursForOfferCodeAndDate(code, day);
    return config.GetOfferCodeForDate(day) == code ? config.GetDurationHoursForOfferCode(code) : 0;
}

// The one that opened last, of those that are still open.
std::optional<Window> FindWindow(int code, const DateTime& now, int lookBackDays, const OfferPopupConfig& config) {
    for (int daysAgo = 0; daysAgo < lookBackDays; daysAgo++) {
        const DateTime day = now.Date().AddDays(-daysAgo);
        const int64_t end = day.UnixSeconds() + int64_t(HoursOfWindowThatOpensOn(day, code, config)) * 3600;
        if (now.UnixSeconds() < end) return Window{day, end};
    }
    return std::nullopt;
}
}

// Another campaign forgets what was bought in this one, so a wrong clock must not begin it for a moment.
void OfferPopupScheduler::EnsureScheduledCampaigns(const OfferPopupConfig* config) {
    if (!config || !config->offersEnabled || OfferPopupTime::IsTrustedTimeOnItsWay()) return;
    const DateTime now = OfferPopupTime::OfferUtcNow();
    int64_t longestHours = 0;
    for (OfferPopupKind kind : ScheduledKinds)
        longestHours = std::max<int64_t>(longestHours, config->GetMaxWindowHoursForOfferCode(int(kind)));
    const int lookBackDays = int(std::min<int64_t>(13, (longestHours + 23) / 24)) + 1;
    const SavesTogether saves;                  // a new day begins several
    for (OfferPopupKind kind : ScheduledKinds) EnsureTrackCampaign(kind, now, lookBackDays, *config);
    EndlessOfferEventState event;
    TryGetCurrentEndlessState(config, GameManager::PlayerLevel(), event);
}

void OfferPopupScheduler::EnsureTrackCampaign(
    OfferPopupKind kind, const DateTime& utcNow, int lookBackDays, const OfferPopupConfig& config) {
    const int code = int(kind);
    const OfferCampaignTrack track = OfferPopupKindExtensions::ToCampaignTrack(kind);
    const auto window = config.IsOfferEnabled(code) ? FindWindow(code, utcNow, lookBackDays, config) : std::nullopt;
    if (!window) return Campaigns::ClearCampaign(track);

    const std::string id = Format("sched_{0}_{1}", EnumName(kind), window->start.ToText("yyyyMMddHHmm"));
    const int timer = config.GetTimerDurationSeconds(code);
    int64_t end = window->endUnix;
    if (Campaigns::GetCampaignId(track) == id) {
        if (timer > 0 || end == Campaigns::GetCampaignEndUnixSeconds(track)) return;  // a timed one keeps its first end
    } else if (timer > 0) {
        if (!GameManager::instance || GameManager::PlayerLevel() < config.GetUnlockLevel(code)) return;
        end = std::min(end, utcNow.UnixSeconds() + timer);
    }
    Campaigns::SetCampaign(track, id, end);
}

bool OfferPopupScheduler::TryGetCurrentEndlessState(
    const OfferPopupConfig* config, int playerLevel, EndlessOfferEventState& state) {
    OfferPopupTime::EnsureTrustedServerSyncStarted();
    int64_t now = 0;
    return OfferPopupTime::TryGetLiveOpsUnixNowSeconds(now) &&
           EndlessOfferStateStore::TryGetCurrent(config, now, playerLevel, state);
}

bool OfferPopupScheduler::IsKindEligibleForAutoPopup(const OfferPopupConfig* config, OfferPopupKind kind) {
    const OfferCampaignTrack track = OfferPopupKindExtensions::ToCampaignTrack(kind);
    return config && kind != OfferPopupKind::None && config->IsOfferEnabled(int(kind)) &&
           Campaigns::IsCampaignActive(track) && !Campaigns::IsTrackFullyPurchased(track);
}

// An offer doesn't open by itself with too little on its clock to read it and pay; short ones do until half-time.
static bool IsTimeLeftToBuy(const OfferPopupConfig* config, OfferPopupKind kind) {
    constexpr int64_t enough = 120;  // seconds
    const int timer = config ? config->GetTimerDurationSeconds(int(kind)) : 0;
    return Campaigns::GetRemainingSeconds(OfferPopupKindExtensions::ToCampaignTrack(kind)) >=
           (timer > 0 ? std::min<int64_t>(enough, timer / 2) : enough);
}

// Its next step is paid for later, if ever, and until then there is nothing to take.
static bool IsEndlessOfferWaiting() {
    IAPManager* store = IAPManager::Instance;
    return store && store->HasPendingEndlessPurchase() && !store->CanRetryEndlessPurchase();
}

int OfferPopupScheduler::ActiveCampaignMask(const OfferPopupConfig* config) {
    int mask = 0;
    const auto add = [&](OfferPopupKind kind) {
        if (IsTimeLeftToBuy(config, kind)) mask |= OfferBit(int(kind));
    };
    if (Campaigns::IsCampaignActive(OfferCampaignTrack::Endless) && !IsEndlessOfferWaiting())
        add(OfferPopupKind::Endless);
    for (OfferPopupKind kind : ScheduledKinds)
        if (IsKindEligibleForAutoPopup(config, kind)) add(kind);
    return mask;
}
