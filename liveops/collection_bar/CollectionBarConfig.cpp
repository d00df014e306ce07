/*
 * Lists the fields of the collection bar's records in tables and works out how many tokens a won
 * level pays. A mission entry for the level's difficulty decides first; the plain amounts per
 * difficulty serve where no such entry gives a positive reward. PopulateDefaults swaps a
 * configuration in place for the built-in one and carries three of its old values across.
 */
#include "liveops/collection_bar/CollectionBarConfig.h"

#include "app/startup/remote/EventRecords.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"

RECORD_TABLE(RemoteCollectionBarStatus, FIELD(isActive), FIELD(unlockLevel));
RECORD_TABLE(RemoteCollectionBarConfig, FIELD(jsonCollectionBarConfig));
RECORD_TABLE(CollectionBar::CollectionBarMissionConfigData, FIELD(missionIndex), FIELD(type), FIELD(tokenReward),
    FIELD(eventType));
RECORD_TABLE(CollectionBar::CollectionBarMilestoneConfigData, FIELD(milestoneIndex), FIELD(tokensRequired),
    FIELD(coins), FIELD(lives), FIELD(booster1), FIELD(booster2), FIELD(booster3), FIELD(isGrandPrize));
RECORD_TABLE(CollectionBar::CollectionBarConfig, FIELD(isActive), FIELD(unlockLevel), FIELD(weekdayEventEnabled),
    FIELD(weekendEventEnabled), FIELD(fixedDurationEnabled), FIELD(weekdayDurationDays), FIELD(weekendDurationDays),
    FIELD(fixedDurationDays), FIELD(tokensEasyLevel), FIELD(tokensHardLevel), FIELD(tokensVeryHardLevel),
    FIELD(missions), FIELD(milestones));

namespace CollectionBar {

void CollectionBarConfig::PopulateDefaults() {
    // Set aside first, because the assignment below overwrites every field and three of them must
    // survive it.
    const CollectionBarConfig mine = std::move(*this);
    const CollectionBarConfig* builtIn = LoadAsset<CollectionBarConfig>("CollectionBarDefaults");
    *this = builtIn ? *builtIn : CollectionBarConfig();
    isActive = mine.isActive;
    unlockLevel = mine.unlockLevel;
    fixedDurationDays = mine.fixedDurationDays;
}

int CollectionBarConfig::GetTokensForWinMission(int difficulty) const {
    // Only 2 and 3 have names of their own, so medium (1) counts as easy. An entry with a reward
    // of 0 is passed over: a "WIN_HARD" of 0 ends in tokensHardLevel, 8 by default.
    const char* kind = difficulty == 3 ? "WIN_VERY_HARD" : difficulty == 2 ? "WIN_HARD" : "WIN_EASY";
    for (const CollectionBarMissionConfigData& mission : missions)
        if (EqualsIgnoringCase(mission.type, kind) && mission.tokenReward > 0) return mission.tokenReward;
    return GetTokensForDifficulty(difficulty);
}
int CollectionBarConfig::GetTokensForDifficulty(int difficulty) const {
    return difficulty == 3 ? tokensVeryHardLevel : difficulty == 2 ? tokensHardLevel : tokensEasyLevel;
}
int CollectionBarConfig::GetTokensForDifficulty(std::string_view difficulty) const {
    // " Very_Hard " and "very_hard" become the same name. An unknown name pays as easy.
    const std::string name = ToLower(Trim(difficulty));
    for (const char* veryHard : {"very_hard", "veryhard", "vh", "super_hard", "superhard"})
        if (name == veryHard) return tokensVeryHardLevel;
    return name == "hard" || name == "h" ? tokensHardLevel : tokensEasyLevel;
}

}
