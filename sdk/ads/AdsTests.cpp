#include "engine/async/MainThread.h"
#include "engine/async/Worker.h"
#include "sdk/Dravik.h"
#include "sdk/SdkTest.h"
#include "sdk/analytics/AnalyticsEvents.h"
#include <atomic>
#include <doctest/doctest.h>

using Answer = StandInAds::Answer;

static std::string events;                      // what the ad events told
static void OnShown(const AdShownEventAnalyticsInfo& info) { events += "shown " + info.adTag + " "; }
static void OnFailed(const AdShowFailedEventAnalyticsInfo& info) { events += "failed " + info.adTag + " "; }
static void OnClosed(const AdClosedEventAnalyticsInfo& info) {
    // A report without adReward counts as closed.
    events += std::string(info.adReward.value_or(false) ? "rewarded " : "closed ") + info.adTag + " ";
}

TEST_CASE("a rewarded video pays once when it was watched, and never when it wasn't") {
    struct {
        Answer answer;
        const char *results, *events;
    } const cases[] = {
        {Answer::Watched, "yes ", "shown coins rewarded coins "},
        {Answer::Closed, "no ", "shown coins closed coins "},
        {Answer::RewardedLate, "no yes ", "shown coins rewarded coins "},
        {Answer::Fails, "no ", "failed coins "},
        {Answer::Silent, "", "shown coins "},
    };
    for (const auto& [answer, results, expectedEvents] : cases) {
        // Each case has its own run and with it new ad events, so the handlers must be added
        // again.
        SdkTest game;
        game.Pass(0.2);
        events.clear();
        RewardedEvents::Instance().onShowSuccess.Add(&OnShown);
        RewardedEvents::Instance().onShowFailed.Add(&OnFailed);
        RewardedEvents::Instance().onClosed.Add(&OnClosed);
        StandIns::Ads().nextAnswer = answer;
        std::string told;
        Dravik::ShowRewardedVideo([&](bool isEarned) { told += isEarned ? "yes " : "no "; }, "coins");
        CHECK(told.empty());                    // never inside the call
        game.Pass(5);
        // A late reward is told twice, first no and then yes; a silent ad tells nothing within
        // these 5 s.
        CHECK(told == results);
        CHECK(events == expectedEvents);
        CHECK(Dravik::IsRewardedVideoAvailable());          // the next one is ready
    }
}

static std::string loaded;
static void OnLoaded(bool isLoaded) { loaded += isLoaded ? "ready " : "gone "; }

TEST_CASE("a video's button learns when one is ready, and without a network there is none") {
    SdkTest game;
    game.Pass(0.2);
    loaded.clear();
    Dravik::SubscribeOnRewardedVideoLoaded(&OnLoaded);
    Dravik::ShowRewardedVideo([](bool) {}, "life");
    game.Pass(0.3);
    CHECK_FALSE(Dravik::IsRewardedVideoAvailable());
    game.Pass(2);
    CHECK(loaded == "gone ready ");
    StandIns::SetOnline(false);
    CHECK_FALSE(Dravik::IsRewardedVideoAvailable());
    std::string told;
    Dravik::ShowRewardedVideo([&](bool isEarned) { told += isEarned ? "yes" : "no"; }, "life");
    game.Pass(2);
    CHECK(told == "no");
    // Unsubscribed before the network is back, so a later ready can't reach the string.
    Dravik::UnSubscribeOnRewardedVideoLoaded(&OnLoaded);
    StandIns::SetOnline(true);
    CHECK(loaded == "gone ready gone ");
}

TEST_CASE("an ad may answer from another thread") {
    SdkTest game;
    game.Pass(0.2);
    StandIns::Ads().answersFromThread = true;
    // Atomic, as the callback runs on another thread: 1 means earned and off the main thread, -1
    // any other answer, 0 no call.
    std::atomic<int> answer = 0;
    Dravik::ShowRewardedVideo([&](bool isEarned) { answer = isEarned && !MainThread::IsCurrent() ? 1 : -1; }, "coins");
    game.Pass(2);
    // The callback writes to a local, so the workers must be done before it is read and goes out
    // of scope.
    REQUIRE(Worker::WaitUntilIdle(5));
    CHECK(answer == 1);
}

TEST_CASE("interstitials keep their pace, and a premium player sees none") {
    SdkTest game;
    game.Pass(0.2);
    int shown = 0, refused = 0;
    const auto show = [&](bool ignoreConditions) {
        Dravik::ShowInterstitial([&](bool wasShown) { (wasShown ? shown : refused)++; }, ignoreConditions, "winFS");
        game.Pass(2);
    };
    show(false);
    CHECK(refused == 1);                        // too early for the first
    // With the 2 s inside show and the 0.2 s at the start, 32.2 s will have run, more than the
    // default of 30 in AdFrequencyConfiguration.
    game.Pass(30);
    show(false);
    CHECK(shown == 1);
    show(false);
    CHECK(refused == 2);                        // too soon after the last
    // Three games reach the default of maxGamesBetweenInterstitialAds, though only about 4 s have
    // passed since the last ad.
    for (int i = 0; i < 3; i++) Dravik::OnGameFinished({});
    CHECK(Dravik::AreInterstitialDisplayConditionsMet());   // enough games have passed instead
    show(true);
    CHECK(shown == 2);

    Dravik::EnablePremium();
    // Killed, not closed: nothing is saved on the way out, so premium must have been saved by
    // EnablePremium itself.
    game.KillAndRestart();
    game.Pass(60);
    CHECK(Dravik::IsPremiumOrHasOngoingSubscriptions());
    // The wait of 60 s and the ignored conditions rule out the pace, which leaves premium as the
    // reason that nothing is shown.
    show(true);
    CHECK(shown == 2);
}
