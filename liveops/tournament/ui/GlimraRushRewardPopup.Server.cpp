// Claim, when the tournament is the server's. However it goes, the screen closes; the bridge finishes what is left.
#include "liveops/tournament/ui/GlimraRushRewardPopup.h"
#include "engine/base/Log.h"
#include "engine/scene/Need.h"
#include "engine/scene/Time.h"
#include "liveops/foundation/ui/GiftBox.h"
#include "liveops/tournament/server/SorvanRushBridge.h"
#include <algorithm>

namespace GlimraRush {

constexpr double MostSecondsOfDelivery = 8, SecondsOfSlowClaim = 20;

static std::shared_ptr<SorvanRushBridge> FindBridge() {
    return GlimraRushManager::instance ? GlimraRushManager::instance->Sorvan : nullptr;
}
static SorvanRushRewardLedger& Ledger() { return *GlimraRushManager::instance->SorvanRewards; }

void GlimraRushRewardPopup::FlyOffAndClose() {
    Need<GiftBox>(this).FloatAway([this] { CloseRewardView(); });
}

void GlimraRushRewardPopup::QueueSorvanClaim() {
    if (Ledger().ReviewCount() > 0) return FailClaim("A reward is being checked. Closing shortly.");
    const auto bridge = FindBridge();
    const auto owed = Ledger().GetLeaderboardForClaim(bridge->ContainerId(), false);
    switch (bridge->QueueClaimIntent(IsLeaderboardClaim())) {
        case ClaimIntent::NotReady: return FailClaim("Reward data is not ready. Closing shortly.");
        case ClaimIntent::NeedsReview: return FailClaim("Reward needs review. Closing shortly.");
        case ClaimIntent::Granted: return FlyOffAndClose();
        case ClaimIntent::AwaitsServer:
        case ClaimIntent::Queued:
            if (!IsLeaderboardClaim()) return CloseRewardView();
            WaitForDelivery(owed ? owed->containerId : bridge->ContainerId(), owed ? owed->cycleId : bridge->CycleId());
    }
}

// For the final rank, and the milestones that the same press has asked for.
Routine GlimraRushRewardPopup::WaitForDelivery(std::string containerId, int cycleId) {
    const auto bridge = FindBridge();
    RushRewards covered = Ledger().GetPending(false);
    std::erase_if(covered, [&](const RushPendingReward& one) {
        return !one.CanBeginLocalDelivery() || !bridge->IsReceiptAuthorized(one);
    });
    const auto isDelivered = [](const RushPendingReward& one) {
        return Ledger().IsMilestoneDelivered(one.containerId, one.cycleId, one.milestoneId);
    };
    const double deadline = Time::RealSinceStart() + MostSecondsOfDelivery;
    while (FindBridge() == bridge && Time::RealSinceStart() < deadline) {
        if (Ledger().IsLeaderboardDelivered(containerId, cycleId) && std::ranges::all_of(covered, isDelivered))
            co_return FlyOffAndClose();
        if (Ledger().ReviewCount() > 0) break;
        co_await UnscaledSeconds(0.25f);
    }
    CloseRewardView();
}

// It goes on when the screen is closed.
Task<void> GlimraRushRewardPopup::ClaimSorvanAndClose(bool leaderboard) {
    const int generation = _claimGeneration;
    const auto bridge = FindBridge();
    if (!bridge) co_return FailClaimUnavailable();
    auto claiming = bridge->ClaimAsync(leaderboard);
    auto firstOfBoth = WhenAny(claiming, Delay(SecondsOfSlowClaim));
    co_await firstOfBoth;
    if (!claiming.IsCompleted() && generation == _claimGeneration) {
        ShowClaimError("Reward is still being checked. Closing shortly.");
        Need<GiftBox>(this).AllowClaim();
    }
    const bool isClaimed = co_await claiming;
    if (generation != _claimGeneration) {
        if (isClaimed) RefreshCoins();
    } else if (isClaimed) {
        _claimErrorShown = false;
        FlyOffAndClose();
    } else {
        UpdateLocalizedTexts();
        FailClaim(FindBridge() && Ledger().ReviewCount() > 0 ? "Reward needs review. Contact support. Closing shortly."
                                                             : "Reward not confirmed. Closing shortly; retry later.");
    }
}

}
