// How timer, progression and premium flag take what the bridge brings. While the mode is off they take nothing.
#include "engine/platform/Preferences.h"
#include "game/level/LevelData.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassScreens.h"
#include "liveops/season_pass/PassSeasonUnclaimedLedger.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/server/PassSeasonTimingSave.h"
#include "liveops/season_pass/server/PassServerMode.h"
#include "liveops/season_pass/server/SorvanBattlePassBridge.h"

namespace GlimraPass {

namespace {
using Bridge = SorvanBattlePassBridge;
constexpr const char* BoundSeasonKey = "GlimraPass_SorvanSeasonIndex";

// Empty when the season isn't one of the server's.
PassSeasonTimingSave::Record TimingOf(int season) {
    PassSeasonTimingSave::Record record;
    if (PassServerMode::IsOn()) PassSeasonTimingSave::TryLoad(season, record);
    return record;
}

// The server tells how long a season still lasts, which is kept by the device's clock. That may be wrong.
int64_t ByTrueClock(int64_t deviceSeconds) {
    int64_t now = 0;
    if (deviceSeconds <= 0 || !OfferPopupTime::TryGetTrustedUnixNowSeconds(now)) return deviceSeconds;
    return deviceSeconds + now - DateTime::UtcNow().UnixSeconds();
}
}

// ---- seasons

int PassTimer::BoundSeason() { return PassServerMode::IsOn() ? PassStore::GetInt(BoundSeasonKey, -1) : -1; }
int64_t PassTimer::ServerStartOf(int season) { return ByTrueClock(TimingOf(season).startUtcSeconds); }
int64_t PassTimer::ServerEndOf(int season) { return ByTrueClock(TimingOf(season).endUtcSeconds); }
std::string PassTimer::SorvanInstanceId() const { return TimingOf(BoundSeason()).backendInstanceId; }

// The pass only moves on: to a season that runs or is announced, and begins later than the one it has.
bool PassTimer::IsHistoricalSorvanInstance(const std::string& instanceId, int64_t start, bool isRunning) const {
    if (!PassServerMode::IsOn() || instanceId.empty()) return true;
    if (instanceId == SorvanInstanceId()) return false;
    return start <= TimingOf(BoundSeason()).startUtcSeconds ||
           (!isRunning && ByTrueClock(start) <= GetCurrentTimestamp());
}

// The server's first season takes over the one that is under way, with its tokens and claims.
bool PassTimer::BindSorvanInstance(const std::string& instanceId) {
    Bridge::Timing timing;
    if (!PassServerMode::IsOn() || !Bridge::TryGetTiming(timing) || !timing.isValid) return false;
    const bool movesOn = !SorvanInstanceId().empty() && SorvanInstanceId() != instanceId;
    const int season = std::max({BoundSeason(), currentSeasonIndex, 0}) + movesOn;
    {
        SavesTogether together;
        if (!PassSeasonTimingSave::Save(season, instanceId, Bridge::ActiveContainerId(), timing.startUtc.UnixSeconds(),
                timing.endUtc.UnixSeconds()) &&
            (season == BoundSeason() || TimingOf(season).backendInstanceId != instanceId))
            return false;
        PassStore::SetInt(BoundSeasonKey, season);
        Preferences::Save();
    }
    UpdateSeasonState(false, std::exchange(hasExpiredInPlay, false));  // then the player has heard of the end
    isSeasonExpired = IsCurrentSeasonExpired();
    LoadCurrentSeasonStateIfNeeded();
    return true;
}

// ---- tokens

bool PassProgression::MergeSorvanTokens(int cloudTokens) {
    if (!PassServerMode::IsOn() || loadedSeasonIndex < 0 || cloudTokens <= totalTokens) return false;
    AddTokens(cloudTokens - totalTokens);
    ClearPendingTokenGain();  // they were won, and shown, on another device
    return true;
}

bool PassProgression::HasStableReceiptAwardConfig(int season, const std::string& instanceId) const {
    return season == loadedSeasonIndex && !instanceId.empty() && TimingOf(season).backendInstanceId == instanceId &&
           Bridge::HasCompleteReceiptAwardConfig();
}

bool PassProgression::TryApplyLevelWinReceipt(const Bridge::Receipt& receipt, int season, bool defersUntilOnboarding) {
    if (!HasStableReceiptAwardConfig(season, receipt.pass.instanceId)) return false;
    if (!receipt.won || !passConfig->IsUnlocked(receipt.completedLevel)) return true;
    LevelData::Difficulty difficulty{};
    const int tokens = ParseEnum(receipt.difficulty, difficulty) ? Bridge::GetTokensForDifficulty(int(difficulty)) : 0;
    if (defersUntilOnboarding) QueueDeferredTokensFromFirstUnlockWin(tokens);
    else AddTokens(tokens);
    return true;
}

// ---- the premium track

void PassPurchaseManager::ApplySorvanEntitlement() {
    if (PassServerMode::IsOn() && !isPurchased && PersistPurchasedForSeason(loadedSeasonIndex)) OpenPremiumTrack();
}

}
