#pragma once
#include "engine/async/Task.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "liveops/season_pass/PassRewardTable.h"

namespace GlimraPass {

// Plays the pass on the server's seasons: drives the bridge, and is asked by the pass at each win, claim and purchase.
// No start of the game switches it on, and while it is off every answer is that of the local pass. It lasts for the
// run.
//
// Where the server's season isn't at hand the pass goes on by itself, and the next snapshot reports what happened.
class PassServerMode : public Component {
public:
    static void SwitchOn();  // before the menu first opens, and then at every start
    static bool IsOn() { return bool(instance); }
    static void OnSeasonAboutToInitialize();  // the remote settings are applied

    static std::optional<int> CountWin(int level, int difficulty);  // its tokens; none: the local pass gives them
    static bool MayClaim(int tier, bool isPremium);
    // Only when the reward is saved: a claim that the server knows of is never paid again.
    static void ReportClaim(int tier, bool isPremium);
    static std::optional<int> PremiumMaxLives();  // none: as in the local pass
    static bool TryBuyPremium();  // false: the local pass sells it

protected:
    void OnFrame() override;

private:
    static PerRun<Ref<PassServerMode>> instance;
    static bool FollowsServer();

    void Connect();
    Task<void> OnLogout();
    void ReportNewTokens();
    void OpenPaidTrack();

    std::optional<PassConfig> localConfig;  // as it was before the server's; none until the pass has begun
    int reportedTokens = 0;
    Task<void> unlock;
    double nextPaidTrackAt = 0;  // unscaled seconds
};

}
