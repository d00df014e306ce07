/*
 * Finds tracks and steps by searching their lists in order, answers whether a step is claimed, and
 * words the exception for a track name that several containers share.
 */
#include "backend/liveops/daily_rewards/DailyRewardData.h"

#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include <algorithm>

namespace Nakama::DailyRewards {

// The pointer leads into steps, so it holds only while that list lives unchanged. Of several steps
// with one number the first is found.
const DailyRewardTrackGoal* DailyRewardTrack::FindGoal(int stepNum) const {
    const auto found = std::ranges::find(steps, stepNum, &DailyRewardTrackGoal::stepNum);
    return found == steps.end() ? nullptr : &*found;
}

bool DailyRewardTrack::IsComplete() const {
    // all_of is true for an empty list, so a track without steps has to be ruled out first.
    return !steps.empty() && std::ranges::all_of(steps, &DailyRewardTrackGoal::IsClaimed);
}

const DailyRewardTrack* DailyRewardData::FindTrack(const std::string& trackId) const {
    const auto found = std::ranges::find(tracks, trackId, &DailyRewardTrack::trackId);
    return found == tracks.end() ? nullptr : &*found;
}

bool DailyRewardData::ShowsClaimed(const std::string& trackId, int stepNum) const {
    const DailyRewardTrack* track = FindTrack(trackId);
    const DailyRewardTrackGoal* goal = track ? track->FindGoal(stepNum) : nullptr;
    // An unknown track or step counts as not claimed.
    return goal && goal->IsClaimed();
}

static std::string FormatMessage(const std::string& trackId, const std::vector<std::string>& containerIds) {
    // Also guards containerIds[0] below.
    if (containerIds.size() < 2) throw ArgumentException("At least two container IDs are required.", "containerIds");
    return Format(
        "Track '{0}' exists in multiple containers: [{1}]. IDailyRewardsService.ClaimAsync cannot infer the target container automatically. Pass an explicit containerId: use GetContainer(\"{2}\").ClaimAsync(\"{0}\", stepNum) instead of ClaimAsync(\"{0}\", stepNum).",
        trackId, Join(containerIds, ", "), containerIds[0]);
}

// The base is built before the members, so FormatMessage reads both arguments before they are
// moved from.
AmbiguousContainerException::AmbiguousContainerException(std::string trackId, std::vector<std::string> containerIds)
    : InvalidOperationException(FormatMessage(trackId, containerIds)),
      trackId(std::move(trackId)),
      containerIds(std::move(containerIds)) {}

}
