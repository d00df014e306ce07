/*
 * Answers questions about one set of battle pass data: which milestones have a status, which comes
 * next, what a balance reaches and what stands in the way of a claim. The functions keep no state
 * and change nothing; missing data, tracks or milestones come back as null, an empty result or a
 * reason in words. Both sides of a token check go through TokenGate, so price and balance are read
 * for the same key. The searches for the lowest and highest milestone rely on std::map walking its
 * keys in ascending order.
 */
#include "backend/liveops/battle_pass/BattlePassData.h"

#include "engine/base/Format.h"
#include "engine/base/Text.h"

namespace Nakama::BattlePass {

// The pointer leads into the map itself, so it holds until that entry is erased or the map is
// gone.
template <class Map, class Key> static const typename Map::mapped_type* Find(const Map& map, const Key& key) {
    const auto found = map.find(key);
    return found == map.end() ? nullptr : &found->second;
}

int AmountOf(const Amounts& amounts, const std::string& key) {
    const int* amount = Find(amounts, key);
    return amount ? *amount : 0;
}

const BattlePassTrackData* BattlePassData::FindTrack(const std::string& trackId) const {
    return trackId.empty() ? nullptr : Find(tracks, trackId);
}

const BattlePassMilestoneData* BattlePassData::FindMilestone(const std::string& trackId, int milestoneNum) const {
    const BattlePassTrackData* track = FindTrack(trackId);
    return track ? Find(track->milestones, milestoneNum) : nullptr;
}

std::string BattlePassDiscardedUnlock::ToString() const {
    return "BattlePassDiscardedUnlock(container=" + containerId + ", track=" + trackId + ", instance=" + instanceId +
           ")";
}

// A lone requirement is the gate whatever its name: gems 5 alone gives gems, while gems 5 with
// gold 2 has no gate and gives null.
static const Amounts::value_type* TokenGate(const Amounts& requirements) {
    for (const auto& requirement : requirements)
        if (requirements.size() == 1 || EqualsIgnoringCase(requirement.first, "tokens")) return &requirement;
    return nullptr;
}

int BattlePassDataInspection::GetTokenRequirementThreshold(const Amounts& requirements) {
    const auto* gate = TokenGate(requirements);
    return gate ? gate->second : 0;
}

int BattlePassDataInspection::GetBalanceForRequirementKey(const Amounts& balance, const Amounts& requirements) {
    const auto* gate = TokenGate(requirements);
    // Without a gate this and the threshold are both 0, so a check of balance against threshold
    // passes.
    return gate ? AmountOf(balance, gate->first) : 0;
}

std::vector<BattlePassMilestoneEntry> BattlePassDataInspection::GetMilestonesByStatus(
    const BattlePassData* data, const std::string& trackId, BattlePassMilestoneStatus status) {
    std::vector<BattlePassMilestoneEntry> found;
    if (!data) return found;
    for (const auto& [id, track] : data->tracks) {
        if (!trackId.empty() && id != trackId) continue;
        for (const auto& [number, milestone] : track.milestones)
            if (milestone.status == status) found.push_back({id, number, milestone});
    }
    return found;
}

std::optional<int> BattlePassDataInspection::GetNextUnclaimedMilestone(
    const std::string& trackId, const BattlePassData* data) {
    // Ascending numbers make the first hit the lowest one. The track's lock plays no part here.
    if (const BattlePassTrackData* track = data ? data->FindTrack(trackId) : nullptr)
        for (const auto& [number, milestone] : track->milestones)
            if (!milestone.IsClaimed()) return number;
    return std::nullopt;
}

std::optional<int> BattlePassDataInspection::GetHighestSatisfiedMilestoneByTokens(
    const std::string& trackId, const Amounts& balance, const BattlePassData* data) {
    std::optional<int> highest;
    // Each match overwrites the one before: with 25 tokens and milestones 1, 2, 3 at 10, 20, 30
    // the answer is 2. Claimed milestones count as well.
    if (const BattlePassTrackData* track = data ? data->FindTrack(trackId) : nullptr)
        for (const auto& [number, milestone] : track->milestones)
            if (GetBalanceForRequirementKey(balance, milestone.requirements) >=
                GetTokenRequirementThreshold(milestone.requirements))
                highest = number;
    return highest;
}

std::vector<std::string> BattlePassDataInspection::ListBlockingReasonsForClaim(
    const std::string& trackId, int milestoneNum, const BattlePassData* data) {
    if (!data) return {"No battle pass data."};
    const BattlePassTrackData* track = data->FindTrack(trackId);
    if (!track) return {"Unknown track."};
    std::vector<std::string> reasons;
    // From here the reasons add up, so a locked track can also report a claimed milestone or a low
    // balance.
    if (track->locked) reasons.push_back("Track is locked.");
    const BattlePassMilestoneData* milestone = data->FindMilestone(trackId, milestoneNum);
    if (!milestone) {
        reasons.push_back("Unknown milestone.");
        return reasons;
    }
    if (milestone->IsClaimed()) reasons.push_back("Milestone already claimed.");
    const int balance = GetBalanceForRequirementKey(data->balance, milestone->requirements);
    const int required = GetTokenRequirementThreshold(milestone->requirements);
    if (balance < required)
        reasons.push_back(Format("Insufficient tokens (balance {0}, required {1}).", balance, required));
    // When nothing is left unclaimed, value_or makes both numbers equal and no reason is added.
    // Asking for 3 with 1 claimed and 2 unclaimed names 2.
    if (const int earliest = GetNextUnclaimedMilestone(trackId, data).value_or(milestoneNum); earliest < milestoneNum)
        reasons.push_back(
            Format("Earlier milestone {0} is still unclaimed (heuristic; server rules may differ).", earliest));
    return reasons;
}

}
