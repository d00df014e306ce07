#include "app/services/ads/AdsManager.h"
#include "engine/async/MainThread.h"
#include "engine/async/Worker.h"
#include "sdk/standin/StandInAds.h"
#include "sdk/standin/StandIns.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

TEST_CASE("a video's reward is given on the main thread, whichever the ad answers from") {
    TestGame game;
    REQUIRE(game.RunUntil("scene MainMenu", 5));
    StandIns::Ads().answersFromThread = true;
    int rewards = 0;
    AdsManager::Instance->ShowRewardedVideo(
        [&](bool wasSeen) { rewards += wasSeen && MainThread::IsCurrent() ? 1 : 100; }, "coins");
    game.Wait(1);
    REQUIRE(Worker::WaitUntilIdle(5));
    game.Wait(0.1f);
    CHECK(rewards == 1);
    CHECK_FALSE(AdsManager::Instance->isAdPending);
}
