#pragma once
#include "sdk/PhoneServices.h"
#include "sdk/ads/AdEvents.h"

// Full-screen ads that behave like real ones: they last a while, reward late, are
// closed early, fail, or never answer. One for each run.
class StandInAds final : public IAdMediation, public std::enable_shared_from_this<StandInAds> {
public:
    enum class Answer {
        Watched,                                // to the end: shown, or the reward earned
        Closed,                                 // before its end: no reward
        RewardedLate,                           // reports false at first, then true a moment later
        Fails,                                  // nothing appears
        Silent                                  // appears, and is never heard of again
    };

    // For scripts and testers: what becomes of the next ad; then ads are watched again.
    Answer nextAnswer = Answer::Watched;
    bool isOnScreen = false;                    // the player sees it, and decides when it ends
    double seconds = 0.5;                       // that an ad stays
    double loadSeconds = 0.5;                   // until the next one is ready
    bool answersFromThread = false;             // the callback comes from another thread
    bool hasAds = true;
    void SetHasAds(bool has);                   // tells who waits for one

    Task<bool> Initialize(bool isPersonalised) override;
    bool IsLoaded(AdKind kind) override { return hasAds && isLoaded[int(kind)]; }
    void Show(AdKind kind, const std::string& adTag, Callback<void(bool)> onDone) override;

private:
    static Task<void> Play(
        std::shared_ptr<StandInAds> self, AdKind kind, std::string adTag, Callback<void(bool)> onDone, Answer answer);
    static Task<void> Load(std::shared_ptr<StandInAds> self, AdKind kind);
    static Task<bool> Watch(std::shared_ptr<StandInAds> self, AdKind kind);        // whether to its end
    void RequestNext(AdKind kind);
    void Report(const Callback<void(bool)>& onDone, bool result) const;

    AdEventAnalyticsInfo next[2];
    bool isLoaded[2] = {true, true};
    int shown[2] = {0, 0}, watched[2] = {0, 0};
};
