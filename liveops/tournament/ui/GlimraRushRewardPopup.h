#pragma once
#include "liveops/tournament/GlimraRushManager.h"

namespace GlimraRush {

// Hands over the reward of the final rank, with the milestones that were left. Beside a GiftBox. It pays once the
// rewards have flown off; closed before that, it has paid nothing and they can still be claimed.
class GlimraRushRewardPopup : public Component {
public:
    void Initialize();
    virtual bool IsLeaderboardClaim() const { return true; }
    void ShowClaimStatus(const std::string& text);  // instead of the subtitle; the English text is its key
    static void RefreshCoins();

protected:
    void OnWake() override;
    void OnDisable() override;

    virtual void UpdateLocalizedTexts();
    virtual EventReward Reward() const;
    virtual void ExecuteClaimAndClose();
    void FailClaimUnavailable();
    void CloseRewardView();
    Task<void> ClaimSorvanAndClose(bool leaderboard);

private:
    void Redraw();
    void OnDataUpdate(const GlimraRushData&) { Redraw(); }
    void OnClaimClicked();
    void ShowClaimError(const std::string& text);  // and closes shortly after
    void FailClaim(const std::string& text);
    Routine CloseShortly();

    // The server-backed mode pays first and shows it afterwards: GlimraRushRewardPopup.Server.cpp
    void QueueSorvanClaim();
    Routine WaitForDelivery(std::string containerId, int cycleId);
    void FlyOffAndClose();

    bool _claimInFlight = false, _claimErrorShown = false;
    std::string _claimStatusMessage;
    int _claimGeneration = 0;  // rises whenever it is hidden
};

// The same for the milestones reached in a running season, without the box.
class GlimraRushPersonalProgressPopup : public GlimraRushRewardPopup {
public:
    bool IsLeaderboardClaim() const override { return false; }

protected:
    void UpdateLocalizedTexts() override;
    EventReward Reward() const override;
    void ExecuteClaimAndClose() override;
};

}
