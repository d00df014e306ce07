#pragma once
#include "engine/base/Callback.h"
#include "liveops/season_pass/PassRewardTable.h"
#include <optional>

namespace GlimraPass {

// Names the receipt of one tier on one track; none for what can't have one.
struct PassRewardReceiptScope {
    static std::optional<std::string> Finished(int season, const std::string& trackId, int tier);
    static std::optional<std::string> Current(const std::string& trackId, int tier);
};

// Pays a tier once, whether it is claimed during its season or after it.
class PassFinishedRewardDelivery {
public:
    // True: the player has it, now or from before.
    static bool TryGrant(int season, int tier, bool isPremium, const PassRewards& rewards);  // of an ended season
    static bool TryGrantLive(
        int season, int tier, bool isPremium, const PassRewards& rewards, const Callback<void()>& grant);
    static bool CanDeliver(const PassRewards& rewards, bool requiresPremiumLifeUpgrade);  // its services are there
    // Asking again won't help.
    static bool NeedsReview(int season, int tier, bool isPremium, const PassRewards& rewards);

    // The payment itself, with no receipt.
    static void GrantRewards(int tier, bool isPremium, const PassRewards& rewards, std::optional<int> endedSeason = {});
};

}
