/*
 * Finds the rules in use, deals the rewards in mixed order and remembers the picks in two
 * preferences, a date and a count. PrizeTaken writes both, and IsTodayPrizeTaken compares the date
 * with today's in UTC, so the next card is due at midnight UTC.
 */
#include "liveops/foundation/daily_bonus/DailyBonusConfig.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/AddCount.h"
#include "engine/base/Random.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/OfferPopupTime.h"

RECORD_TABLE(DailyBonusConfig, FIELD(isEnabled), FIELD(unlockLevel), FIELD(gridSize), FIELD(isRevealAll),
    FIELD(rewards), FIELD(isReroll), FIELD(popupPriority));

static std::string Today() { return OfferPopupTime::OfferUtcNow().ToText("yyyy-MM-dd"); }

const DailyBonusConfig* DailyBonusConfig::InUse() {
    return InitializeManager::instance ? InitializeManager::instance->dailyBonus.get() : nullptr;
}

std::vector<std::string> DailyBonusConfig::Deal() const {
    constexpr int fixedSeed = 1837837;
    // Without isReroll the seed is the same each time, so the same rewards lie in the same order
    // at each opening.
    SeededRandom chance(isReroll ? Random::Range(0, INT32_MAX) : fixedSeed);
    std::vector<std::string> codes = rewards;
    // Shuffles from the back: with nine codes, n runs from 9 down to 2, and the code at n - 1
    // changes places with a drawn one.
    for (int n = int(codes.size()); n > 1; n--) std::swap(codes[size_t(chance.Next(n))], codes[size_t(n - 1)]);
    return codes;
}

bool DailyBonusConfig::IsLockedByLevel() const {
    return !GameManager::instance || GameManager::instance->level < unlockLevel;
}

int DailyBonusConfig::ParticipateCount() { return Preferences::GetInt(PARTICIPATE_COUNT_SAVE_NAME); }
std::string DailyBonusConfig::LastPrizeDate() { return Preferences::GetText(LAST_PRIZE_DATE_SAVE_NAME); }

bool DailyBonusConfig::IsTodayPrizeTaken() {
    int64_t now;
    return OfferPopupTime::TryGetTrustedUnixNowSeconds(now) && LastPrizeDate() == Today();
}

void DailyBonusConfig::PrizeTaken() {
    Preferences::SetText(LAST_PRIZE_DATE_SAVE_NAME, Today());
    Preferences::SetInt(PARTICIPATE_COUNT_SAVE_NAME, AddCount(ParticipateCount(), 1));
    Preferences::Save();
}

void DailyBonusConfig::DEBUG_ClearPrizeTaken() {
    Preferences::DeleteKey(LAST_PRIZE_DATE_SAVE_NAME);
    Preferences::Save();
}
