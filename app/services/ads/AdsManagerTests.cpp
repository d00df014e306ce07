#include "app/services/ads/AdsTest.h"
#include "app/services/ads/InterstitialFailsafeRunner.h"
#include "app/services/ads/MavrinAdButtonController.h"
#include "engine/async/MainThread.h"
#include "engine/async/Task.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/DateTime.h"
#include "engine/base/Exceptions.h"
#include "engine/platform/Display.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Time.h"
#include "engine/ui/Button.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/UiTest.h"
#include "game/flow/SoundManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/GamePanel.h"
#include "sdk/DravikServices.h"
#include "sdk/ads/AdQuality.h"
#include <doctest/doctest.h>
#include <thread>

namespace {
using Answer = StandInAds::Answer;
using Failsafe = InterstitialFailsafeRunner;

// Ads that do nothing by themselves: the test reports for them.
struct HandAds final : IAdMediation {
    static std::shared_ptr<HandAds> Install() {
        const auto ads = std::make_shared<HandAds>();
        // The game and the test share this one object, so a test can break it or report through it
        // in the middle of a flow.
        DravikServices::Add<IAdMediation>(ads);
        return ads;
    }
    Task<bool> Initialize(bool) override { return Task<bool>::FromResult(true); }
    bool IsLoaded(AdKind) override { return isLoaded; }
    void Show(AdKind, const std::string&, Callback<void(bool)> onDone) override {
        // Thrown before the report is kept, so a broken show leaves no entry in reports.
        if (isBroken) throw InvalidOperationException("no ad view");
        // Kept in the order of the shows, and also after the ad is over: reports.at(1) is the
        // second ad that was really shown, and it can be called again or much too late.
        reports.push_back(onDone);
    }
    bool isLoaded = true, isBroken = false;
    std::vector<Callback<void(bool)>> reports;
};
}

TEST_CASE("ads: an interstitial is refused, and the refusal told, under each of its rules") {
    AdsTest game;
    // A copy, because the causes below change the live rules and each round must put them back.
    const RemoteValues rules = game.Rules();
    const std::pair<const char*, void (*)()> refusals[] = {
        {"no ads were bought", [] { Preferences::SetInt(AdsManager::NO_ADS_KEY, 1); }},
        {"first day", [] { AdsTest::Rules().MaxSecondsToStartInter = 86400; }},
        {"low level", [] { AdsTest::Rules().MaxLevelToStartInter = GameManager::instance->level + 1; }},
        {"offline", [] { StandIns::SetOnline(false); }},
        {"none loaded", [] { StandIns::Ads().SetHasAds(false); }},
    };
    for (const auto& [reason, cause] : refusals) {
        INFO(std::string(reason));
        cause();
        CHECK_FALSE(game.Ads().TryShowInterstitial("winFS"));
        // Reading also empties the string, so each round has to bring exactly one refusal of its
        // own.
        CHECK(std::exchange(game.done, "") == "-");
        // Everything is put back, whichever cause was at work; otherwise the next refusal could
        // come from the one before it.
        game.Rules() = rules;
        Preferences::DeleteKey(AdsManager::NO_ADS_KEY);
        StandIns::SetOnline(true);
        StandIns::Ads().SetHasAds(true);
    }

    // A video blocks interstitials while it runs and for some seconds afterwards: 4 seconds after
    // its end the answer is still a refusal, while 5.1 seconds are enough for the show below.
    game.Ads().ShowRewardedVideo(nullptr, "coins");
    CHECK_FALSE(game.Ads().TryShowInterstitial("winFS"));
    REQUIRE(game.RunUntilAdIsOver());
    game.TheRun().Frame(4);
    CHECK_FALSE(game.Ads().TryShowInterstitial("winFS"));
    CHECK(std::exchange(game.done, "") == "--");
    game.TheRun().Frame(1.1f);

    game.Ads().totalShownInterstitial = 15;
    REQUIRE(game.Ads().TryShowInterstitial("winFS"));
    CHECK(game.Ads().adBreakCanvas->IsActive());
    CHECK_FALSE(game.Ads().TryShowInterstitial("winFS"));       // without a word: the first one still runs
    AudioMixer::SetVolume("MySFX", -120);       // as some networks leave it
    REQUIRE(game.RunUntilAdIsOver());
    CHECK(game.done == "+");
    CHECK_FALSE(game.Ads().adBreakCanvas->IsActive());
    CHECK(game.Ads().totalShownInterstitial == 16);
    // The member has gone on to 16, but the stored count is expected to be 15, so one can't be
    // read in place of the other.
    CHECK(Preferences::GetInt(AdsManager::SHOWN_INTERS_KEY) == 15);

    // The mixer was turned down to -120 during the ad. A sound that can be heard shortly after its
    // end shows that the volume has been brought back.
    game.Wait(0.3f);
    SoundManager::Play("Popup");
    CHECK(PlayedSounds().back().volume > 0);
    // With the 0.3 seconds above this makes 59.3 since the last interstitial, which is too early;
    // the next 1.1 make 60.4, which is enough.
    game.TheRun().Frame(59);
    CHECK_FALSE(game.Ads().TryShowInterstitial("winFS"));
    game.TheRun().Frame(1.1f);
    CHECK(game.Ads().TryShowInterstitial("winFS"));
}

TEST_CASE("ads: a video answers once and on the main thread, however the ad ends") {
    AdsTest game;
    // Eight rounds in the same game, so anything that one ending leaves behind would spoil the
    // next.
    for (bool fromThread : {false, true})
        for (auto [answer, isEarned] : {std::pair(Answer::Watched, true), {Answer::Closed, false},
                 {Answer::RewardedLate, true}, {Answer::Fails, false}}) {
            StandIns::Ads().nextAnswer = answer;
            StandIns::Ads().answersFromThread = fromThread;
            Time::SetScale(0);                  // as some networks leave it
            // An answer on another thread is written as '?', so the one comparison below catches a
            // wrong thread, a wrong result, a second answer and none at all.
            game.Ads().ShowRewardedVideo(
                [&](bool success) { game.answers += !MainThread::IsCurrent() ? '?'
                                                    : success                ? '+'
                                                                             : '-'; }, "coins");
            game.Wait(2);
            CHECK(std::exchange(game.answers, "") == (isEarned ? "+" : "-"));
            // The scale was set to 0 before the show; if it stayed there, the game would stand
            // still after the ad.
            CHECK(Time::Scale() == 1);
        }
}

TEST_CASE("ads: reports that come twice, too late or from many threads pay once, and never for the next ad") {
    AdsTest game;
    const auto ads = HandAds::Install();
    game.Ads().ShowRewardedVideo(game.Answer(), "coins");
    // Refused before it gets to the network, so it adds no report: the videos shown in this test
    // have the indices 0, 1 and 2.
    game.Ads().ShowRewardedVideo(game.Answer(), "coins");
    CHECK(game.answers == "-");                 // the second, at once
    {
        // The threads are joined at the end of this block, so all six reports are in before the
        // next frame. One of them is a success, and it must win wherever it falls among the five
        // failures.
        std::vector<std::jthread> threads;
        for (int i = 0; i < 6; i++) threads.emplace_back([&, i] { ads->reports.at(0)(i == 3); });
    }
    game.Frame();
    CHECK(game.answers == "-+");

    game.Ads().ShowRewardedVideo(game.Answer(), "coins");
    // The first ad's report comes again while the second is running. It must neither pay for the
    // second nor end it.
    ads->reports.at(0)(true);
    game.Wait(1);
    CHECK(game.Ads().IsAdPending());
    ads->reports.at(1)(false);
    game.Wait(0.6f);
    // A success 0.6 seconds after the failure is too late to turn it: the third sign stays '-',
    // and no fourth is added.
    ads->reports.at(1)(true);
    game.Wait(2.5f);
    CHECK(game.answers == "-+-");
    // Counted from the failed report, 3.1 seconds have gone here and the pause still costs no
    // life; after 3.6 seconds it does again.
    CHECK(game.Ads().ShouldSuppressLifeLossOnPause());
    game.Wait(0.5f);
    CHECK_FALSE(game.Ads().ShouldSuppressLifeLossOnPause());

    game.Ads().ShowRewardedVideo(game.Answer(), "coins");
    // The block is told on another thread and ends the video as a failure, without any report from
    // the network.
    std::jthread([] { AdQuality::ReportBlocked({"rewarded", "unit", "creative"}); }).join();
    game.Wait(0.1f);
    CHECK(game.answers == "-+--");
    game.End();
    // The test still holds the ads, and with them a callback into a game that has ended. Calling
    // it must do no harm.
    ads->reports.at(2)(true);                      // after the game has gone
}

TEST_CASE("ads: a video that isn't loaded is waited for, but not for ever, nor in the background") {
    AdsTest game;
    StandIns::Ads().SetHasAds(false);
    game.Ads().ShowRewardedVideo(game.Answer(), "coins");
    CHECK(game.Ads().adBreakCanvas->IsActive());
    // The test case is run again from its top for each subcase, so each starts with a new game and
    // a video that is being waited for.
    SUBCASE("it comes") {
        game.Wait(2);
        StandIns::Ads().SetHasAds(true);
        REQUIRE(game.RunUntilAdIsOver());
        CHECK(game.answers == "+");
    }
    SUBCASE("it never comes") {
        // The wait is still on after 59 seconds and over within 4 more, which puts its end at
        // about a minute.
        CHECK_FALSE(game.RunUntilAdIsOver(59));
        REQUIRE(game.RunUntilAdIsOver(4));
        CHECK(game.answers == "-");
    }
    SUBCASE("the player leaves") {
        game.TheRun().Pause(true);
        // Checked without a frame in between: the pause itself has to give the answer, as no
        // frames may follow in the background.
        CHECK(game.answers == "-");
    }
    SUBCASE("a tester's mock stands in") {
        // The network still has no ad here; the mocked result alone lets the video go ahead.
        AdsManager::debugOverrideAvailabilityCheck = true;
        AdsManager::debugMockedAvailabilityResult = true;
        REQUIRE(game.RunUntilAdIsOver());
        CHECK(game.answers == "+");
    }
    // Reached after each subcase: however the wait ends, the canvas that covered the game must be
    // gone.
    CHECK_FALSE(game.Ads().adBreakCanvas->IsActive());
}

TEST_CASE("ads: a network that breaks when it should show its ad ends the wait, and the next ad may come") {
    AdsTest game;
    const auto ads = HandAds::Install();
    ads->isBroken = true;
    for (bool isLoaded : {true, false}) {       // at once, or after a wait for the ad
        ads->isLoaded = isLoaded;
        game.Ads().ShowRewardedVideo(game.Answer(), "coins");
        // In the second round this ends the wait, so that the network breaks inside the waiting
        // and not inside the call above. Both ways must answer '-'.
        ads->isLoaded = true;
        REQUIRE(game.RunUntilAdIsOver(2));
    }
    CHECK(game.answers == "--");
    // Longer than the pause that interstitials keep after a video, so the next one isn't refused
    // for that.
    game.TheRun().Frame(6);
    // Accepted although the network is still broken: the call says that the show has begun, and
    // its failure follows on the bus.
    REQUIRE(game.Ads().TryShowInterstitial("winFS"));
    REQUIRE(game.RunUntilAdIsOver(2));
    CHECK(game.done == "-");
}

TEST_CASE("ads: a video that is never heard of again keeps the next one away until a tap shows that it has gone") {
    AdsTest game;
    StandIns::Ads().nextAnswer = Answer::Silent;
    game.Ads().ShowRewardedVideo(game.Answer(), "coins");
    // Time alone doesn't free the manager, as a long video may still be playing. The tap below
    // reaches the scene, which it couldn't do under an ad, and the end follows within 11 seconds.
    game.Wait(200);
    CHECK(game.Ads().IsAdPending());
    UiTest::Tap(Display::Size() * 0.5f);
    REQUIRE(game.RunUntilAdIsOver(11));
    CHECK(game.answers == "-");
    StandIns::Ads().nextAnswer = Answer::Watched;
    // The given-up video must leave nothing behind that blocks this one or answers for it.
    game.Ads().ShowRewardedVideo(game.Answer(), "coins");
    REQUIRE(game.RunUntilAdIsOver(60));
    CHECK(game.answers == "-+");
}

TEST_CASE("ads: the failsafe gives up an interstitial that isn't seen, and lets none in until its next run") {
    AdsTest game;
    const auto ads = HandAds::Install();
    int timeouts = 0;
    const auto show = [&] {
        return Failsafe::ShowRoutine(GameManager::instance, "winFS", game.Answer(), 3, [&] { timeouts++; });
    };
    const Routine first = show();
    game.Wait(1.2f);
    // The count goes from 1.2 to 1.3 seconds here, well below the limit of 3; the 2 seconds after
    // it bring it to 3.3 and the ad is given up.
    game.TheRun().Frame(20);                    // a stall counts as a tenth of a second
    CHECK(game.answers == "");
    game.Wait(2);
    CHECK(game.answers == "-");
    CHECK(timeouts == 1);
    CHECK_FALSE(first.IsRunning());

    ads->reports.at(0)(true);
    game.Frame();
    // More than a minute, so the refusal isn't owed to the gap between interstitials. It comes
    // from the time-out, and in that state the bus is told nothing.
    game.TheRun().Frame(61);
    CHECK_FALSE(game.Ads().TryShowInterstitial("exitFS"));
    CHECK(game.done == "");

    // The first of the two lifts the block of the time-out and shows its ad; the second finds it
    // running and is told '-' at once.
    show();
    show();
    CHECK(game.answers == "--");                // one at a time
    game.Wait(1.2f);
    game.TheRun().Focus(false);                 // the ad is in front
    // Without the focus no time is counted, so the ad stays at 1.2 of its 3 seconds and its report
    // can still arrive as a success.
    game.Wait(5);
    ads->reports.at(1)(true);
    game.Frame();
    CHECK(game.answers == "--+");
    CHECK(timeouts == 1);
}

TEST_CASE("ads: a silent interstitial is given up, also when the screen that asked for it has gone") {
    AdsTest game;
    StandIns::Ads().nextAnswer = Answer::Silent;
    const Routine wait = Failsafe::ShowRoutine(GameManager::instance, "winFS", game.Answer());
    game.Wait(1.2f);
    REQUIRE(game.Ads().IsInterstitialActuallyShowing());
    // Ends only the waiting of the screen. The ad is still watched, but its end has nobody left to
    // tell, which is why answers is empty at the end.
    wait.Stop();
    AdClosedEventAnalyticsInfo closed;
    // A closing with the tag of another ad must not count as the end of this one.
    closed.adTag = "another";
    InterstitialEvents::Instance().onClosed(closed);
    CHECK(game.Ads().IsInterstitialActuallyShowing());
    closed.adTag = "winFS";
    InterstitialEvents::Instance().onClosed(closed);
    // In steps of 0.1 because more than that isn't counted for a frame. 940 frames make 94 seconds
    // since the closing, one short of the 95 after which the ad is given up.
    for (int i = 0; i < 940; i++) game.TheRun().Frame(0.1f);
    CHECK(game.Ads().IsAdPending());
    CHECK(game.RunUntilAdIsOver(2));
    CHECK(game.answers == "");
}

TEST_CASE("ads: an interstitial that has gone without a word holds nobody who taps") {
    AdsTest game;
    StandIns::Ads().nextAnswer = Answer::Silent;
    Failsafe::ShowRoutine(GameManager::instance, "winFS", game.Answer());
    // The first tap falls within the 2 seconds that an ad is given to appear and is ignored; the
    // second comes about 2 seconds later and frees the player a frame after it.
    for (const std::string expected : {"", "-"}) {          // the first tap may have been on its way as the ad came
        game.Wait(2);
        REQUIRE(game.Ads().IsInterstitialActuallyShowing());
        UiTest::Tap(Display::Size() * 0.5f);
        game.Wait(0.1f);
        CHECK(game.answers == expected);
    }
    CHECK_FALSE(game.Ads().IsAdPending());
}

TEST_CASE("ads: a video that never appears holds nobody who taps, and one that comes late is seen to its end") {
    AdsTest game;
    const auto ads = HandAds::Install();
    for (const bool comesLate : {false, true}) {
        game.Ads().ShowRewardedVideo(game.Answer(), "coins");
        game.Wait(4);
        UiTest::Tap(Display::Size() * 0.5f);
        game.Wait(5);
        AdShownEventAnalyticsInfo shown;
        shown.adTag = "coins";
        // Comes 5 seconds after the tap. Without it the video is given up by the last check; with
        // it the video stays pending until its report.
        if (comesLate) RewardedEvents::Instance().onShowSuccess(shown);
        game.Wait(6);
        CHECK(game.Ads().IsAdPending() == comesLate);
    }
    ads->reports.at(1)(true);
    game.Frame();
    CHECK(game.answers == "-+");
}

TEST_CASE("ads: a screen that goes in the middle of an interstitial leads nowhere any more") {
    AdsTest game;
    StandIns::Ads().nextAnswer = Answer::Silent;
    Routine wait = Failsafe::ShowRoutine(GameManager::instance, "exitFS", game.Answer());
    game.Wait(1.2f);
    Failsafe::Abandon(wait);
    // Dropping the ad tells the owner nothing, and the manager is free at once, without a frame in
    // between.
    CHECK(game.answers == "");
    CHECK_FALSE(game.Ads().IsAdPending());
}

TEST_CASE("ads: an interstitial that never answers keeps nobody in a level that they leave") {
    AdsTest game("Level_1");
    const auto ads = HandAds::Install();
    UIManager::Hud()->ExitPanelConfirmButton();
    REQUIRE(game.RunUntil("scene MainMenu", 5));
    // One ad was shown and its report was never called, so the way to the menu was opened by
    // giving it up.
    CHECK(ads->reports.size() == 1);

    GameManager::instance->OpenScene("SampleScene");
    REQUIRE(game.RunUntil("playing", 10));
    UIManager::Hud()->ExitPanelConfirmButton();
    CHECK(game.RunUntil("scene MainMenu", 0.5f));       // after a time-out none is tried
}

TEST_CASE("ads: daily caps count each kind and all together, outlive a restart and end at midnight") {
    AdsTest game;
    game.Rules().extraLifeRVCap = 2;
    game.Rules().totalRVCap = 3;
    const auto isOffered = [&](int startLevel) {
        return AdsManager::MayOffer(true, startLevel, &AdsManager::CanShowExtraLifeRV);
    };
    CHECK(isOffered(GameManager::instance->level));
    CHECK_FALSE(isOffered(GameManager::instance->level + 1));
    // Two of two for this kind, but two of three in all, so another kind is still allowed. One
    // more of a third kind fills the total and closes that one too.
    game.Ads().shownExtraLifeRVCount = 2;
    CHECK_FALSE(game.Ads().CanShowExtraLifeRV());
    CHECK(game.Ads().CanShowDoubleRewardRV());
    game.Ads().shownFailBoosterRVCount = 1;
    CHECK_FALSE(game.Ads().CanShowDoubleRewardRV());
    game.Ads().SaveRVCounts();

    game.Kill();
    REQUIRE(game.RunUntil("scene MainMenu", 5));
    CHECK(game.Ads().TotalShownRVCount() == 3);
    game.Rules().extraLifeRVCap = 2;
    SetDeviceZone([](int64_t) { return 10 * 3600; });
    CHECK(game.Ads().TotalShownRVCount() == 3);
    // 14:00 in UTC is 24:00 in a zone ten hours ahead, so the new day has just begun for the
    // player.
    Time::SetDeviceUtc(DateTime::UtcNow().Date().AddHours(14));         // the player's midnight, not Greenwich's
    // Counted after midnight on top of yesterday's numbers. Saving must start the new day at 0 and
    // not carry the old sum over.
    game.Ads().shownExtraLifeRVCount++;         // one that was begun before it
    game.Ads().SaveRVCounts();
    CHECK(game.Ads().CanShowExtraLifeRV());
    CHECK(game.Ads().TotalShownRVCount() == 0);

    // A day is only 23 hours long when the clocks go forward, so a whole day's difference can't be
    // asked for. A stored date one day ahead is left alone, but one that is 30 days ahead would
    // otherwise hold the caps for a month.
    Preferences::SetText("LastRVDate", std::to_string(AdsManager::TimeStampToday() - 23 * 3600));
    CHECK(AdsManager::ShouldResetRVCounts());   // the clocks went forward
    Preferences::SetText("LastRVDate", std::to_string(AdsManager::TimeStampToday() + 24 * 3600));
    CHECK_FALSE(AdsManager::ShouldResetRVCounts());
    Preferences::SetText("LastRVDate", std::to_string(AdsManager::TimeStampToday() + 30 * 24 * 3600));
    CHECK(AdsManager::ShouldResetRVCounts());   // the clock was a month ahead
}

TEST_CASE("ads: a clock that was ahead at the installation doesn't keep interstitials away for as long") {
    AdsTest game;
    Preferences::SetText(AdsManager::INSTALL_TIME_KEY, DateTime::UtcNow().AddDays(300).ToText());
    Preferences::Save();
    game.Kill();
    REQUIRE(game.RunUntil("scene MainMenu", 5));
    // The level is lowered but the time since the installation isn't, so that rule refuses the
    // first try. Two days later it has to be satisfied, and not after 300.
    game.Rules().MaxLevelToStartInter = 1;
    game.TheRun().Frame(31);
    CHECK_FALSE(game.Ads().TryShowInterstitial("winFS"));
    Time::SetDeviceUtc(DateTime::UtcNow().AddDays(2));
    CHECK(game.Ads().TryShowInterstitial("winFS"));
}

TEST_CASE("ads: losses bring an interstitial always, or at the listed counts") {
    // With loseFS off the list alone decides: 5 is in it and 3 isn't.
    const RemoteValues always, listed{.loseFS = false, .showLoseFSAtLose = {2, 5}};
    CHECK(LoseInterstitialPolicy::ShouldAttemptLoseFs(3, &always));
    CHECK(LoseInterstitialPolicy::ShouldAttemptLoseFs(5, &listed));
    CHECK_FALSE(LoseInterstitialPolicy::ShouldAttemptLoseFs(3, &listed));
    CHECK_FALSE(LoseInterstitialPolicy::ShouldAttemptLoseFs(2, nullptr));
}

TEST_CASE("ads: a video's button follows the ads, spins its own circle and reports its placement") {
    AdsTest game;
    Object* popup = Object::Create("EGPZeroHealth");
    Object* other = Object::Create("Pay", popup);
    other->AddComponent<Button>();
    // This circle comes first in the tree and has the right name, but it lies below another
    // button, so the search has to pass it by.
    Object* othersCircle = Object::Create("LoadingCircle", other);
    Button* button = Object::Create("WatchRV", popup)->AddComponent<Button>();
    Object* circle = Object::Create("loadingCircle", popup);
    Button* owner = popup->AddComponent<Button>();
    MavrinAdButtonController::AttachToAdButtons(owner);
    // Attaching twice must leave one controller. The popup is a button as well, but its name isn't
    // that of an ad button, so it gets none.
    MavrinAdButtonController::AttachToAdButtons(owner);
    CHECK(popup->GetAllInChildren<MavrinAdButtonController>().size() == 1);
    CHECK(game.Print("reported rv_trigger rewarded_type") == "WatchLifeRewardAds");
    CHECK(button->interactable);
    CHECK_FALSE(circle->IsActive());
    CHECK(othersCircle->IsActive());

    game.Ads().ShowRewardedVideo(nullptr, "life");
    game.Wait(0.1f);
    CHECK_FALSE(button->interactable);
    CHECK(circle->IsActive());
    game.Wait(2);
    CHECK(button->interactable);
    CHECK_FALSE(circle->IsActive());
    StandIns::Ads().SetHasAds(false);
    // No frame has passed since the ads went, so the button follows the event and not the poll of
    // once a second.
    CHECK_FALSE(button->interactable);
}

TEST_CASE("ads: a badge that doesn't fit into its area takes its second place") {
    Run run({.firstScene = "", .isHeadless = true});
    Object* canvas = Object::Create("Canvas")->AddComponent<Canvas>()->object;
    const Object* area = LoadAsset<Template>("Test/BesideTheNotch")->Create(canvas);
    run.Frame(0.02f);
    run.Frame(0.02f);
    // The first child is the badge and the second marks the place that it has to take.
    CHECK(area->Child(0)->Position() == area->Child(1)->Position());
}
