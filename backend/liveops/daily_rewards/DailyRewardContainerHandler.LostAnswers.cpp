// A claim whose answer was lost: it stands in the journal until the server's data show it, and then the game is told.
#include "backend/liveops/daily_rewards/DailyRewardContainerHandler.h"

namespace Nakama::DailyRewards {

// The claim enters reportedClaims before subscribers run and leaves the journal after them, so if
// the app ends in between, the entry can still bring the report later.
void DailyRewardContainerHandler::ReportClaimed(const std::string& trackId, const DailyRewardTrackGoal& goal) {
    if (isShutDown) return;  // by a subscriber of this very update
    reportedClaims.push_back({containerId, trackId, goal.stepNum});
    onGoalClaimed(trackId, goal);
    RemovePendingClaim({containerId, trackId, goal.stepNum});
}

void DailyRewardContainerHandler::RecoverPendingClaims(const DailyRewardData& newData) {
    // A copy, because ReportClaimed erases from the journal's own list during the loop.
    const std::vector<PendingClaim> claims = pendingCache->claims;
    for (const PendingClaim& claim : claims) {
        const DailyRewardTrack* track = claim.containerId == containerId ? newData.FindTrack(claim.trackId) : nullptr;
        const DailyRewardTrackGoal* goal = track ? track->FindGoal(claim.stepNum) : nullptr;
        // Entries of other containers, and steps that the data lack or show unclaimed, stay in the
        // journal.
        if (!goal || !goal->IsClaimed()) continue;
        DailyRewardsLogger::Claims().InfoFormat(
            "Recovering pending reward: container={0} track={1} step={2}", containerId, claim.trackId, claim.stepNum);
        ReportClaimed(claim.trackId, *goal);
    }
}

void DailyRewardContainerHandler::RemovePendingClaim(const PendingClaim& claim) {
    // An entry may also stand in the stored journal that is still unread; noted in settled, it is
    // left out when Merge brings the two together.
    if (pendingCache.Stored().IsUnread()) pendingCache->settled.push_back(claim);
    if (std::erase(pendingCache->claims, claim)) pendingCache.Stored().RequestFlush();
}

void DailyRewardContainerHandler::ClearAllPendingClaimsForContainer(const DailyRewardData& unreported) {
    if (IsReplaced()) return;
    // With the default, empty data no step shows as claimed, so all of this container's entries
    // go.
    if (std::erase_if(pendingCache->claims, [&](const PendingClaim& claim) {
            return claim.containerId == containerId && !unreported.ShowsClaimed(claim.trackId, claim.stepNum);
        }))
        pendingCache.Stored().RequestFlush();
}

}
