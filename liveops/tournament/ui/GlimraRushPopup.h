#pragma once
#include "liveops/tournament/GlimraRushManager.h"

namespace GlimraRush {

class GlimraRushLadder;
class GlimraRushLeaderboardRow;
class GlimraRushMilestoneRow;

// The running tournament: the ladder, the next milestone, the leaderboard and the time left. The bar catches up on what
// the player hasn't seen yet, one milestone after the other.
class GlimraRushPopup : public Component {
public:
    void Initialize();
    void RefreshUI(bool isInitial);
    void OnCloseClicked();  // leads to the milestones that wait to be claimed
    void OnInfoClicked();
    void OnProgressRewardsClicked();
    static void AutoClaimMilestones();

    // Set in the scene file.
    Ref<GlimraRushLadder> ladder;
    Ref<GlimraRushMilestoneRow> milestoneRow;
    Ref<ScrollView> scrollView;
    Ref<RectTransform> leaderboardContent;
    Ref<GlimraRushLeaderboardRow> playerRow;
    Ref<GlimraRushLeaderboardRow> hiddenPlayerRow;  // at the list's foot, while the player's own row is further down
    Ref<Label> eventTimerText;
    float ghostRowOverlapOffset = 0;

protected:
    void OnWake() override;
    void OnPause(bool isPaused) override;
    void OnDisable() override;

private:
    void OnTimerUpdate(int seconds);
    void OnRushDataUpdated(const GlimraRushData& data);
    void OnLanguageChanged();
    void OnScrolled(Vector2) { UpdateGhostRow(); }
    void UpdateLeaderboardUI(bool isInitial);
    void FillRows();
    void UpdateGhostRow();
    void UpdateProgressUI();
    void PlayMilestoneReward(int milestoneIndex);

    std::vector<Ref<GlimraRushLeaderboardRow>> leaderboardRows;  // of the bots, best first; made as they are needed
    std::vector<GlimraRushPlayer> displayedLeaderboard;
};

}
