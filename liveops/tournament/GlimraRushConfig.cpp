#include "liveops/tournament/GlimraRushConfig.h"
#include "app/startup/remote/EventRecords.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"

RECORD_TABLE(RemoteGlimraRushAB, FIELD(isGroupB));
RECORD_TABLE(RemoteGlimraRushConfig, FIELD(jsonGlimraRushConfig));
RECORD_TABLE(GlimraRush::MilestoneData, FIELD(milestoneIndex), FIELD(tokensRequired), FIELD(coins), FIELD(booster1),
    FIELD(booster2), FIELD(booster3), FIELD(lives));
RECORD_TABLE(GlimraRush::LeaderboardRewardData, FIELD(minRank), FIELD(maxRank), FIELD(coins), FIELD(booster1),
    FIELD(booster2), FIELD(booster3), FIELD(lives));
RECORD_TABLE(GlimraRush::GlimraRushConfig, FIELD(isActive), FIELD(unlockLevel), FIELD(eventDuration),
    FIELD(cooldownDuration), FIELD(multipliers), FIELD(baseTokensPerWin), FIELD(milestones), FIELD(leaderboardRewards),
    FIELD(botNames));

namespace GlimraRush {

static const GlimraRushConfig& BuiltIn() {
    static const GlimraRushConfig none;
    const GlimraRushConfig* builtIn = LoadAsset<GlimraRushConfig>("GlimraRushDefaults");
    return builtIn ? *builtIn : none;
}

void GlimraRushConfig::PopulateDefaults() {
    milestones = BuiltIn().milestones;
    botNames = BuiltIn().botNames;
    PopulateDefaultLeaderboardRewards();
}
void GlimraRushConfig::PopulateDefaultLeaderboardRewards() { leaderboardRewards = BuiltIn().leaderboardRewards; }

}
