// What the ledger doesn't see: a level that is lost or left costs one life, a won one none, and a video that was
// watched to its end brings something. A broken promise is logged as an error, on which plays and wanderers fail.
#include "app/services/ads/AdsManager.h"
#include "engine/base/Log.h"
#include "engine/scene/FrameSteps.h"
#include "engine/scene/Run.h"
#include "game/flow/BusSystem.h"
#include "game/flow/lives/LifeSystem.h"
#include "game/level/LevelManager.h"
#include "sdk/ads/AdEvents.h"
#include "tests/play/Ledger.h"

namespace {
// What the player has of all that a video can bring.
struct Wealth {
    int lives = 0, videosPaid = 0;  // the latter begin anew each day
    bool isLevelOver = false;
    std::string lastReports;

    static Wealth Now() {
        const AdsManager* ads = AdsManager::Instance.Get();
        const LifeSystem* service = LifeSystem::Instance.Get();
        return {service ? service->GetCurrentLives() : 0, ads ? ads->TotalShownRVCount() : 0,
            LevelManager::instance && LevelManager::instance->IsGameEnded(), Ledger::Entries(3)};
    }
    bool operator==(const Wealth&) const = default;
};
struct WatchedVideo {
    std::string placement;
    Wealth before;
    int framesLeft = 120;
};

struct AttemptBooks {
    Ref<LifeSystem> service;
    int lives = 0;
    Ref<LevelManager> attempt;
    bool isWon = false, isLost = false, isFree = false;
    int livesPaid = 0;
    std::vector<WatchedVideo> videos;
};
PerRun<AttemptBooks> books;

// A pause takes a life and gives it back; several at once are taken by testers only.
void OnLivesChanged(int lives) {
    const bool isTaken = std::exchange(books->lives, lives) == int64_t(lives) + 1;
    if (!isTaken || Run::Current()->IsPaused() || !LevelManager::instance) return;
    if (++books->livesPaid > 1) LogError("[AttemptBooks] an attempt at a level has cost {0} lives", books->livesPaid);
}

// Tests tell of levels that nobody has played, too.
void OnLevelComplete(bool isWin) {
    if (!LevelManager::instance || !LevelManager::instance->IsGameEnded()) return;
    const LifeSystem* lives = LifeSystem::Instance;
    (isWin ? books->isWon : books->isLost) = true;
    books->isFree = !lives || lives->IsEndlessLives() || !lives->HasLives();
}

void EndAttempt() {
    if (books->isWon && books->livesPaid) LogError("[AttemptBooks] a win has cost a life");
    if (books->isLost && !books->isFree && !books->livesPaid) LogError("[AttemptBooks] a loss has cost no life");
    books->isWon = books->isLost = books->isFree = false;
    books->livesPaid = 0;
}

// Testers have videos of their own; and while one for a life runs, all lives may come back.
void OnVideoClosed(const AdClosedEventAnalyticsInfo& ad) {
    const bool isOfGame = AdsManager::Instance && AdsManager::Instance->IsAdPending();
    const bool isInVain = ad.adTag.ends_with("LifeRewardAds") && LifeSystem::Instance->IsMaxLives();
    if (isOfGame && !isInVain && ad.adReward.value_or(false)) books->videos.push_back({ad.adTag, Wealth::Now()});
}

StartupHook listen(StartupPhase::Earliest, -997, "the books of attempts open", [] {
    BusSystem::OnLevelComplete->Add(&OnLevelComplete);
    RewardedEvents::Instance().onClosed.Add(&OnVideoClosed);
});

FrameStep follow(FramePhase::LastRemoval, 1001, "the books of attempts follow", [] {
    if (LifeSystem* lives = LifeSystem::Instance; lives && books->service != lives) {
        books->service = lives;
        books->lives = lives->GetCurrentLives();
        lives->OnLivesChanged.Add(&OnLivesChanged);
    }
    const Ref<LevelManager> now = *LevelManager::instance;
    if (now != books->attempt) EndAttempt();
    books->attempt = now;
    std::erase_if(books->videos, [](WatchedVideo& video) {
        if (Wealth::Now() != video.before) return true;
        if (--video.framesLeft > 0) return false;
        LogError("[AttemptBooks] the video {0} has brought nothing", video.placement);
        return true;
    });
});
}
