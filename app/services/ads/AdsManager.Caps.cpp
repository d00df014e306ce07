#include "app/services/ads/AdsManager.h"
#include "app/startup/InitializeManager.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "game/flow/GameManager.h"
#include "game/flow/PersistentDateTimeUtility.h"
#include <algorithm>

namespace {
constexpr const char* dateKey = "LastRVDate";

struct StoredCounter {
    const char* key;
    int AdsManager::* count;
};
constexpr StoredCounter counters[] = {
    {"ShownBoosterRVCount", &AdsManager::shownBoosterRVCount},
    {"ShownDoubleRewardRVCount", &AdsManager::shownDoubleRewardRVCount},
    {"ShownExtraLifeRVInGameCount", &AdsManager::shownExtraLifeRVInGameRVCount},
    {"ShownExtraLifeRVCount", &AdsManager::shownExtraLifeRVCount},
    {"ShownFailBoosterRVCount", &AdsManager::shownFailBoosterRVCount},
};

int Cap(int RemoteValues::* cap) {
    return InitializeManager::instance ? InitializeManager::instance->remoteValues.*cap : 0;
}
bool HasRoom(int count, int cap) { return cap < 1 || count < cap; }
}

int64_t AdsManager::TimeStampToday() { return DateTime::Now().Date().UnixSeconds(); }

// Not by 24 hours: the day on which the clocks go forward is shorter. A day that lies far ahead was counted by a wrong
// clock, and would keep the videos away for as long; tomorrow can be today's date in the zone that was left.
bool AdsManager::ShouldResetRVCounts() {
    constexpr int64_t day = 86400;
    int64_t lastDay = 0;
    return !PersistentDateTimeUtility::TryLoadUnixSeconds(Preferences::GetText(dateKey), lastDay) ||
           TimeStampToday() > lastDay || lastDay > TimeStampToday() + day;
}

void AdsManager::LoadRVCounts() {
    if (ShouldResetRVCounts()) return ResetRVCounts();
    constexpr int moreThanFitInADay = 10000;    // a damaged count mustn't overflow
    for (const auto& [key, count] : counters) this->*count = std::clamp(Preferences::GetInt(key), 0, moreThanFitInADay);
}

static void SaveDate() {
    Preferences::SetText(dateKey, PersistentDateTimeUtility::FormatUnixSeconds(AdsManager::TimeStampToday()));
}

void AdsManager::SaveRVCounts() {
    for (const auto& [key, count] : counters) Preferences::SetInt(key, this->*count);
    if (!ShouldResetRVCounts()) SaveDate();     // a video that ends after midnight still belongs to the day before
    SaveOrLog();
}

void AdsManager::ResetRVCounts() {
    for (const StoredCounter& counter : counters) this->*counter.count = 0;
    SaveDate();
    SaveRVCounts();
}

int AdsManager::TotalShownRVCount() const {
    int total = 0;
    for (const StoredCounter& counter : counters) total += this->*counter.count;
    return total;
}

bool AdsManager::CanShowAnyRV() const { return HasRoom(TotalShownRVCount(), Cap(&RemoteValues::totalRVCap)); }

// The counter by reference: a new day changes it here.
bool AdsManager::IsBelowCap(const int& counter, int cap) {
    if (ShouldResetRVCounts()) ResetRVCounts();
    return HasRoom(counter, cap) && CanShowAnyRV();
}

bool AdsManager::CanShowBoosterRV() {
    const InitializeManager* hub = InitializeManager::instance;
    if (!hub || !hub->IsBoosterRewardedConfigReady()) return false;
    if (!hub->config.Boolean || !hub->config.ads_enabled || !hub->remoteValues.boosterRV) return false;
    const GameManager* game = GameManager::instance;
    if (!game || game->IsQaReplayActive() || game->level < hub->remoteValues.boosterRVStartLevel) return false;
    return IsBelowCap(shownBoosterRVCount, hub->remoteValues.boosterRVCap);
}

bool AdsManager::MayOffer(bool isOn, int startLevel, bool (AdsManager::*canShow)()) {
    const InitializeManager* hub = InitializeManager::instance;
    const GameManager* game = GameManager::instance;
    AdsManager* ads = Instance;
    return hub && hub->config.Boolean && isOn && game && game->level >= startLevel && ads && (ads->*canShow)();
}

bool AdsManager::CanShowExtraLifeRV() { return IsBelowCap(shownExtraLifeRVCount, Cap(&RemoteValues::extraLifeRVCap)); }
bool AdsManager::CanShowExtraLifeInGameRV() {
    return IsBelowCap(shownExtraLifeRVInGameRVCount, Cap(&RemoteValues::extraLifeRVinGameCap));
}
bool AdsManager::CanShowFailBoosterRV() {
    return IsBelowCap(shownFailBoosterRVCount, Cap(&RemoteValues::failBoosterRVCap));
}
bool AdsManager::CanShowDoubleRewardRV() {
    return IsBelowCap(shownDoubleRewardRVCount, Cap(&RemoteValues::doubleRewardRVCap));
}
