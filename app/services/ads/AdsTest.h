#pragma once
#include "app/services/ads/AdsManager.h"
#include "app/startup/InitializeManager.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "sdk/standin/StandInAds.h"
#include "sdk/standin/StandIns.h"
#include "tests/play/TestGame.h"

// For tests: a game whose player is due for an interstitial, and all that it tells of their ends.
class AdsTest : public TestGame {
public:
    explicit AdsTest(std::string level = "") : TestGame({.level = level}) {
        RunUntil(level.empty() ? "scene MainMenu" : "scene SampleScene", 5);
        Rules().MaxSecondsToStartInter = 0;
        Rules().MaxLevelToStartInter = 1;
        TheRun().Frame(31);                     // the SDK spares the first half minute
        BusSystem::OnInterstitialDone->Add(this, &AdsTest::OnDone);
    }
    ~AdsTest() { End(); }

    static AdsManager& Ads() { return *AdsManager::Instance.Get(); }
    static RemoteValues& Rules() { return InitializeManager::instance->remoteValues; }
    Callback<void(bool)> Answer() {
        return [this](bool success) { answers += success ? '+' : '-'; };
    }
    bool RunUntilAdIsOver(float seconds = 5) {
        return RunUntil([] { return !Ads().IsAdPending(); }, seconds);
    }

    std::string done, answers;                  // + and −: from the bus; to the callbacks of Answer

private:
    void OnDone(bool success) { done += success ? '+' : '-'; }
};
