/*
 * Decides whether an older install's season and prizes equal the server's, and carries over its
 * claims, first unlock time and onboarding flag. The season and prize checks compare with the
 * captured legacy config and fail while its flag is unset. Claimed tiers travel as sets that are
 * united with the stored ones, so repeating a merge changes nothing. Old values are read through
 * Preferences and results are written through PassStore; the old keys stay as they are.
 */
#include "liveops/season_pass/server/PassLegacyUpgradeMigration.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "game/flow/PersistentDateTimeUtility.h"
#include "liveops/season_pass/PassSaves.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/server/PassSeasonTimingSave.h"
#include "liveops/season_pass/server/SorvanBattlePassBridge.h"
#include <algorithm>

namespace GlimraPass {

namespace {
using Migration = PassLegacyUpgradeMigration;

PerRun<bool> _diagnosticLogged;

// Sorts by text, so "10:1" comes before "2:5". That is enough, since the result is only compared
// with others built the same way.
std::string JoinSorted(std::vector<std::string> entries, const char* separator) {
    std::ranges::sort(entries);
    return Join(entries, separator);
}

// The set is taken by value because the stored tiers are added to it, and MergeClaims must still
// return the source's alone. Stored "1,3" with {2,3} becomes "1,2,3"; with no tiers the key isn't
// written.
void AddToStored(const std::string& key, Migration::Tiers tiers) {
    Migration::AddTiers(tiers, PassStore::GetString(key));
    std::vector<std::string> numbers;
    for (int tier : tiers) numbers.push_back(std::to_string(tier));
    if (!numbers.empty()) PassStore::SetString(key, Join(numbers, ","));
}
}

PerRun<Migration::LegacyConfig> Migration::legacy;

// ---- the same season?

bool Migration::TryGetLegacySeasonBounds(
    int runStart, int firstDurationDays, int durationDays, int season, int64_t& start, int64_t& end) {
    constexpr int64_t Day = 86400;
    start = end = 0;
    if (runStart <= 0 || firstDurationDays <= 0 || durationDays <= 0 || season < 0) return false;
    // With a first season of 10 days and later ones of 30, season 2 ends 10 + 2 * 30 = 70 days
    // after the run's start and begins at day 40. Season 0 starts with the run, as its length is
    // its own.
    end = runStart + (firstDurationDays + season * int64_t(durationDays)) * Day;
    start = season == 0 ? runStart : end - durationDays * Day;
    return start < end;
}

bool Migration::HasEquivalentTiming(const std::string& instanceId, int sourceSeason, int64_t& activeEnd) {
    using Bridge = SorvanBattlePassBridge;
    activeEnd = 0;
    int64_t start = 0, end = 0;
    Bridge::Timing timing;
    if (!legacy->_captured ||
        !TryGetLegacySeasonBounds(
            legacy->_firstRunStartTimestamp, legacy->_firstDuration, legacy->_duration, sourceSeason, start, end) ||
        !Bridge::TryGetTiming(timing) || !timing.isValid || Bridge::ActiveBackendInstanceId() != instanceId)
        return false;
    // Set before the comparison, so it holds the server's end even when the result is false
    // through a mismatch.
    activeEnd = timing.endUtc.UnixSeconds();
    // The larger of the two differences decides: 2 and 2 seconds pass, 0 and 3 don't.
    return std::max(std::abs(start - timing.startUtc.UnixSeconds()), std::abs(end - activeEnd)) <=
           PassSeasonTimingSave::ToleranceSeconds;
}

bool Migration::HasEquivalentConfig(const PassConfig* active) {
    // A missing config or table is refused before the signatures are compared, so two absent
    // tables don't count as equal.
    return legacy->_captured && active && active->unlockLevel == legacy->_unlockLevel && active->rewardTable &&
           BuildRewardTableSignature(active->rewardTable) == legacy->_rewardTableSignature;
}

// Tier 1 with 5 levels, 10 tokens, a free reward of type 2 and amount 50 and no premium one gives
// "T|1|5|10|F|2:50|P|". Tiers are sorted as well, so only a change of content alters the
// signature.
std::string Migration::BuildRewardTableSignature(const PassRewardTable* table) {
    if (!table) return "";
    std::vector<std::string> entries;
    for (const PassTierData& tier : table->tiers)
        entries.push_back(Format("T|{0}|{1}|{2}|F|{3}|P|{4}", tier.tierNumber, tier.levelsRequired, tier.tokensRequired,
            BuildRewardListSignature(tier.freeRewards), BuildRewardListSignature(tier.premiumRewards)));
    return JoinSorted(entries, ";");
}

std::string Migration::BuildRewardListSignature(const PassRewards& rewards) {
    std::vector<std::string> entries;
    for (const PassRewardEntry& reward : rewards) entries.push_back(Format("{0}:{1}", int(reward.type), reward.amount));
    return JoinSorted(entries, ",");
}

bool Migration::TryGetLegacySeasonIndex(bool hasSavedIndex, int savedIndex, int& index) {
    // A saved negative index counts as no index, and both give -1.
    index = hasSavedIndex && savedIndex >= 0 ? savedIndex : -1;
    return index >= 0;
}

// ---- claims

bool Migration::HasClaimedLegacyRewards(const std::string& free, const std::string& premium, int highestClaimedTier) {
    return highestClaimedTier >= 1 || !IsBlank(free) || !IsBlank(premium);
}

void Migration::AddTiers(Tiers& tiers, const std::string& text) {
    // Adds to what the set already holds. "3,x,0,3" adds just 3: pieces that aren't positive
    // numbers are passed over.
    for (const std::string& piece : Split(text, ","))
        if (int tier; TryParseInt(Trim(piece), tier) && tier > 0) tiers.insert(tier);
}

bool Migration::ContainsTier(const std::string& text, int tier) {
    // Compares whole numbers, so "12" doesn't count as tier 1 or tier 2.
    return std::ranges::any_of(Split(text, ","), [tier](const std::string& piece) {
        int number = 0;
        return TryParseInt(Trim(piece), number) && number == tier;
    });
}

Migration::Tiers Migration::MergeClaims(
    const std::string& destinationPrefix, const std::string& sourceKey, int destinationSeason) {
    Tiers source;
    const std::string text = Preferences::GetText(sourceKey);
    // Without legacy claims the destination key stays untouched.
    if (IsBlank(text)) return source;
    AddTiers(source, text);
    AddToStored(destinationPrefix + std::to_string(destinationSeason), source);
    return source;
}

void Migration::SaveLegacyClaimSuppression(int season, const std::string& trackId, const Tiers& imported) {
    if (season >= 0 && !trackId.empty() && !imported.empty())
        AddToStored(Format("{0}{1}_{2}", ClaimSuppressionPrefix, season, trackId), imported);
}

// ---- the first unlock

bool Migration::IsValidTimestamp(int64_t timestamp) {
    return timestamp >= 1 && timestamp <= PassSeasonTimingSave::MaxValidUnixSeconds;
}

int64_t Migration::ReadValidTimestamp(const std::string& text) {
    int64_t seconds = 0;
    return PersistentDateTimeUtility::TryLoadUnixSeconds(text, seconds) && IsValidTimestamp(seconds) ? seconds : 0;
}

bool Migration::IsTimestampValidForSeason(int64_t timestamp, int64_t activeSeasonEnd) {
    return IsValidTimestamp(timestamp) && timestamp <= activeSeasonEnd;
}

int64_t Migration::SelectEarliestValidTimestamp(int64_t legacyTimestamp, int64_t scoped) {
    // Returns 0 when neither time is valid. Of 500 and 700 the result is 500, whichever side it
    // came from.
    if (!IsValidTimestamp(scoped)) return IsValidTimestamp(legacyTimestamp) ? legacyTimestamp : 0;
    return IsValidTimestamp(legacyTimestamp) ? std::min(legacyTimestamp, scoped) : scoped;
}

bool Migration::TryMapFirstUnlockSeasonIndex(
    bool hasLegacyIndex, int legacyIndex, int source, int destination, int& mapped) {
    // Source 3 and destination 7 turn a legacy index of 3 into 7. Another legacy index belongs to
    // a different season and gives -1.
    mapped = hasLegacyIndex && source >= 0 && destination >= 0 && legacyIndex == source ? destination : -1;
    return mapped >= 0;
}

// Older installs wrote the plain keys, the pass writes through its scope.
void Migration::MigrateFirstUnlockAndOnboardingState(int source, int destination, int64_t activeSeasonEnd) {
    const int64_t plain = ReadValidTimestamp(Preferences::GetText(FirstUnlockTimestampKey));
    const int64_t scoped = ReadValidTimestamp(PassStore::GetString(FirstUnlockTimestampKey));
    // A plain time after the active season's end is passed on as 0 and can't win against the
    // scoped one.
    const bool plainCounts = IsTimestampValidForSeason(plain, activeSeasonEnd);
    const int64_t chosen = SelectEarliestValidTimestamp(plainCounts ? plain : 0, scoped);
    if (chosen > 0 && chosen != scoped) PassStore::SetString(FirstUnlockTimestampKey, std::to_string(chosen));

    // The index follows its timestamp: it is copied only if the plain time was chosen, and an
    // index already in the scope is kept.
    if (int mapped = -1; plainCounts && chosen == plain && !PassStore::HasKey(FirstUnlockSeasonIndexKey) &&
                         TryMapFirstUnlockSeasonIndex(Preferences::HasKey(FirstUnlockSeasonIndexKey),
                             Preferences::GetInt(FirstUnlockSeasonIndexKey), source, destination, mapped))
        PassStore::SetInt(FirstUnlockSeasonIndexKey, mapped);
    if (ShouldCopyOnboardingShown(PassStore::GetInt(OnboardingShownKey), Preferences::GetInt(OnboardingShownKey)))
        PassStore::SetInt(OnboardingShownKey, 1);
    if (PassTimer::instance) PassTimer::instance->RefreshFirstUnlockStateAfterLegacyMigration();
}

void Migration::LogSkip(const std::string& reason) {
    // The exchange sets the flag and returns its old value, so a second reason isn't logged, even
    // if it differs.
    if (!std::exchange(*_diagnosticLogged, true))
        LogWarning("[GlimraPass] Legacy pass migration skipped: {0}. Legacy data was preserved.", reason);
}

}
