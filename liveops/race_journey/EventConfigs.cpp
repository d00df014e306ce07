/*
 * Lists which fields of the race and journey settings a record can carry, and gives the journey
 * its lookups and fallback values. The lookups accept any stage number. PopulateDefaults repairs a
 * loaded journey config in place, so it belongs between loading and use.
 */
#include "liveops/race_journey/EventConfigs.h"
#include "app/startup/remote/EventRecords.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include <tuple>

RECORD_TABLE(GlimraRace::GlimraRaceConfig, FIELD(isActive), FIELD(minWin), FIELD(maxWin), FIELD(totalParticipants),
    FIELD(rewardAmount), FIELD(eventDuration), FIELD(failureCooldownDuration), FIELD(totalLevels), FIELD(unlockLevel),
    FIELD(returnToMenu));
RECORD_TABLE(RemoteGlimraJourneyStatus, FIELD(isActive), FIELD(unlockLevel));
RECORD_TABLE(RemoteGlimraJourneyConfig, FIELD(jsonGlimraJourneyConfig));

RECORD_TABLE(GlimraJourney::RewardItem, FIELD(coins), FIELD(boosterType), FIELD(boosterAmount));
RECORD_TABLE(GlimraJourney::StageRewardConfig, FIELD(lowReward), FIELD(midReward), FIELD(highReward));
RECORD_TABLE(GlimraJourney::GlimraJourneyConfig, FIELD(isActive), FIELD(unlockLevel), FIELD(eventDurationMinutes),
    FIELD(stageRequiredWins), FIELD(probHigh), FIELD(probMid), FIELD(probLow), FIELD(maxHighCards), FIELD(maxMidCards),
    FIELD(maxLowCards), FIELD(stageRewards), FIELD(introPopupLevelInterval), FIELD(introPopupDailyCap));

namespace GlimraJourney {

int BoosterPlace(std::string_view boosterType) {
    constexpr std::pair<const char*, const char*> names[] = {
        {"ExtraSlot", "extra_slot"}, {"MoveBlockedBucket", "move_blocked"}, {"FillABucket", "fill_a_bucket"}};
    // The first spelling must match whole, the second may sit inside a longer name, both in any
    // case: "extraslot" gives 0, "my_fill_a_bucket" gives 2. The order of the names is the place
    // in the bar.
    for (int place = 0; place < 3; place++)
        if (EqualsIgnoringCase(boosterType, names[place].first) ||
            ContainsIgnoringCase(boosterType, names[place].second))
            return place;
    return -1;
}

int GlimraJourneyConfig::GetRequiredWinsForStage(int stage) const {
    // With 4, 7, 10, stage 2 needs 10 wins, and stage 3 or −1 falls back to 4.
    return stage >= 0 && stage < TotalStages() ? stageRequiredWins[size_t(stage)] : 4;
}
StageRewardConfig GlimraJourneyConfig::GetStageReward(int stage) const {
    return stage >= 0 && stage < int(stageRewards.size()) ? stageRewards[size_t(stage)] : StageRewardConfig();
}

void GlimraJourneyConfig::PopulateDefaults() {
    // A fresh config carries the header's initial values, so those are written in one place only.
    const GlimraJourneyConfig defaults;
    const auto atLeast1 = [](int& value, int standard) {
        if (value < 1) value = standard;
    };
    if (stageRequiredWins.empty()) stageRequiredWins = defaults.stageRequiredWins;
    atLeast1(eventDurationMinutes, defaults.eventDurationMinutes);
    // Weights are replaced only as a set. With 0, 0, 5 the zeros stay, as a single positive weight
    // is enough to draw by.
    if (probHigh <= 0 && probMid <= 0 && probLow <= 0) {
        probHigh = defaults.probHigh;
        probMid = defaults.probMid;
        probLow = defaults.probLow;
    }
    atLeast1(maxHighCards, defaults.maxHighCards);
    atLeast1(maxMidCards, defaults.maxMidCards);
    atLeast1(maxLowCards, defaults.maxLowCards);
    atLeast1(introPopupLevelInterval, defaults.introPopupLevelInterval);
    atLeast1(introPopupDailyCap, defaults.introPopupDailyCap);
    // The header leaves this list empty, so its fallback stands here: three stages, matching the
    // three default win counts.
    if (stageRewards.empty())
        for (auto [low, mid, high] :
            {std::tuple(200, 300, 500), std::tuple(400, 600, 1000), std::tuple(600, 1000, 1500)})
            stageRewards.push_back({{.coins = low}, {.coins = mid}, {.coins = high}});
}
}
