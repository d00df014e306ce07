/*
 * Turns the server's snapshot of a season into what the pass works with: a tier table, a token
 * balance, whether the premium track is open and what cap of lives it brings. Nothing is kept
 * between calls. BuildTiers takes running totals from ReadRequirement and rewards from
 * ConvertRewards, which asks TryMapReward about a key. The cap of lives is no reward in that table
 * and is read from the first premium milestone by itself.
 */
#include "liveops/season_pass/server/ServerPassData.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include <algorithm>

namespace GlimraPass::ServerPassData {

using Nakama::BattlePass::AmountOf;

static constexpr const char* MaxLivesRewardKey = "max_lives";

static std::optional<int> NumberOf(const Tags& tags, const std::string& key) {
    // Text that is no number counts as a missing tag.
    if (int number; tags.contains(key) && TryParseInt(Trim(tags.at(key)), number)) return number;
    return std::nullopt;
}

int ReadBalance(const Data& data, const std::string& key) { return std::max(AmountOf(data.balance, key), 0); }
bool HasPositiveTag(const Tags& tags, const std::string& key) { return NumberOf(tags, key).value_or(0) > 0; }

void ReadPositiveTag(const Tags& tags, const std::string& key, int& destination) {
    if (const std::optional<int> number = NumberOf(tags, key)) destination = std::max(*number, 0);
}

// ---- tiers

std::vector<PassTierData> BuildTiers(const Data& data) {
    int capacity = 0;
    for (const char* id : {FreeTrackId, PremiumTrackId})
        if (const auto* track = data.FindTrack(id)) capacity = std::max(capacity, int(track->milestones.size()));

    std::vector<PassTierData> tiers;
    for (int number = 1, previous = 0; number <= capacity; number++) {
        const Milestone* free = data.FindMilestone(FreeTrackId, number);
        const Milestone* premium = data.FindMilestone(PremiumTrackId, number);
        // The premium track sets the total only where the free one has no such milestone. A total
        // below the previous one is raised to it, so 20 after 25 costs 0 and never less.
        const int cumulative = ReadRequirement(free ? free : premium, TokenBalanceKey, previous);
        tiers.push_back({number, number, cumulative - previous, free ? ConvertRewards(free->rewards) : PassRewards(),
            premium ? ConvertRewards(premium->rewards) : PassRewards()});
        previous = cumulative;
    }
    return tiers;
}

int ReadRequirement(const Milestone* milestone, const std::string& key, int fallback) {
    if (!milestone || !milestone->requirements.contains(key)) return fallback;
    return std::max(milestone->requirements.at(key), fallback);
}

PassRewards ConvertRewards(const Amounts& rewards) {
    PassRewards converted;
    // An amount of 0 or less is dropped before its key is looked up, so it brings no warning.
    for (const auto& [key, amount] : rewards)
        if (PassRewardType type; amount > 0 && TryMapReward(key, type)) converted.push_back({type, amount});
    return converted;
}

bool TryMapReward(const std::string& key, PassRewardType& type) {
    using enum PassRewardType;
    static constexpr std::pair<std::string_view, PassRewardType> types[] = {{"coin", Coin}, {"extra_slot", AddSlot},
        {"move_blocked_bucket", MoveBlockBox}, {"fill_bucket", FillABox}, {"endless_lives_minutes", EndlessLives},
        {"chest", Chest}};
    type = None;
    for (const auto& [name, known] : types)
        if (name == key) type = known;
    // The cap of lives is a known key without a type: it fails the mapping like a stranger, but
    // silently.
    if (type == None && key != MaxLivesRewardKey)
        LogWarning("[GlimraPass] Unsupported Sorvan reward key '{0}' was ignored.", key);
    return type != None;
}

// ---- the premium track

bool IsPremiumOpen(const Data& data) {
    const auto* track = data.FindTrack(PremiumTrackId);
    return track && !track->locked;
}

bool IsTierOneClaimed(const Data& data) {
    const Milestone* first = data.FindMilestone(PremiumTrackId, 1);
    return first && first->IsClaimed();
}

std::optional<int> ReadPremiumMaxLives(const Data& data) {
    const Milestone* first = data.FindMilestone(PremiumTrackId, 1);
    const int lives = first ? AmountOf(first->rewards, MaxLivesRewardKey) : 0;
    return lives > 0 ? std::optional(lives) : std::nullopt;
}

std::optional<int> ResolveMaxLivesForSnapshot(const Data& data, bool seasonActive, bool locallyClaimed) {
    const bool isRaised = seasonActive && IsPremiumOpen(data) && (locallyClaimed || IsTierOneClaimed(data));
    // None comes back only when the cap should be raised and the milestone names no lives; a
    // closed track or an unclaimed tier gives 5.
    return isRaised ? ReadPremiumMaxLives(data) : DefaultMaxLives;
}

bool IsFullyReset(const Data& data) {
    for (const auto& [id, track] : data.tracks)
        for (const auto& [number, milestone] : track.milestones)
            if (milestone.IsClaimed()) return false;
    // A snapshot without tracks has no claims either, so it mustn't pass for one that was reset.
    return ReadBalance(data, TokenBalanceKey) == 0 && !data.tracks.empty() && !IsPremiumOpen(data);
}

}
