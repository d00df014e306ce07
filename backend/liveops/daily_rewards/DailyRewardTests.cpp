/*
 * Plays daily-reward scenarios through the public service against a simulated server, including
 * restarts, lost answers, changing players and tester shortcuts. The fixture subscribes to the
 * containers' events and turns them into short texts, which a test reads with Heard() and compares
 * as one string. Server answers can be held, lost or refused, and the disk can fail by field name,
 * so a test can stop a claim at a chosen point. Heard() also empties the list, so an extra call
 * changes what the next one sees.
 */
#include "backend/liveops/daily_rewards/DailyRewardAnalytics.h"
#include "backend/liveops/daily_rewards/DailyRewardRecords.h"
#include "backend/liveops/daily_rewards/DailyRewardsDebugService.h"
#include "backend/liveops/daily_rewards/DailyRewardsModule.h"
#include "backend/standin/StandInDailyRewards.h"
#include "daily_reward.pb.h"
#include "tests/backend/LiveOpsTest.h"
#include <doctest/doctest.h>

using namespace Nakama;
using namespace Nakama::DailyRewards;
namespace wire = nakama::api;

namespace {
struct RewardsTest : LiveOpsTest {
    // Restart() is called in this body because virtual calls made while the base class is being
    // built wouldn't reach the overrides here. The destructor calls End() itself for the same
    // reason.
    RewardsTest() : LiveOpsTest([] { DailyRewardsSettingsAsset::Load()->autoInitializeOnAuth = true; }) { Restart(); }
    ~RewardsTest() override { End(); }
    void OnStarted() override {
        LiveOpsTest::OnStarted();
        rewards = DailyRewardsModule::Api();
        debug = DravikServices::Get<IDailyRewardsDebugService>();
        // A bind replaces the container objects, so their events are subscribed anew when the set
        // changes, not once at the start.
        rewards->onContainersChanged.Add(this, &RewardsTest::Subscribe);
        rewards->onAllSynced.Add(this, &RewardsTest::OnAllSynced);
    }
    // Lets go of both services before the base class ends the game, so that the fixture's shared
    // pointers don't keep them alive.
    void OnEnding() override {
        rewards = nullptr;
        debug = nullptr;
        LiveOpsTest::OnEnding();
    }
    void Subscribe() {
        for (const auto& [id, container] : rewards->Containers()) {
            container->onGoalBecameClaimable.Add(this, &RewardsTest::OnOpen);
            container->onGoalClaimed.Add(this, &RewardsTest::OnClaimed);
            container->onTrackCompleted.Add(this, &RewardsTest::OnCompleted);
            container->onStreakStatusChanged.Add(this, &RewardsTest::OnStreak);
        }
    }
    void OnOpen(const std::string&, const DailyRewardTrackGoal& goal) {
        heard.push_back(Format("open {0}", goal.stepNum));
    }
    void OnClaimed(const std::string&, const DailyRewardTrackGoal& goal) {
        heard.push_back(Format("claimed {0}", goal.stepNum));
    }
    void OnCompleted(const std::string&) { heard.push_back("complete"); }
    void OnStreak(const DailyRewardStreakData& streak) { heard.push_back(EnumName(streak.status)); }
    void OnAllSynced() { syncs++; }

    // The outcome has two layers: a failure means that the call itself didn't work, while a value
    // can still carry success == false, the server's refusal.
    Outcome<DailyRewardClaimResult> Claim(int step, const char* track = "free") {
        return ResultOf(rewards->ClaimAsync(track, step));
    }
    Outcome<bool> Sync() { return ResultOf(rewards->SyncAllAsync()); }
    void Bind(const std::vector<std::string>& ids) { ResultOf(rewards->BindContainerIds(ids)); }
    // Looks at the first track without checks, so the current container must have data, a track
    // and a step of that number.
    bool IsClaimed(int step) { return rewards->CurrentData()->tracks.at(0).FindGoal(step)->IsClaimed(); }
    template <class T> auto Stored() { return ResultOf(DravikServices::Get<IStorageService>()->LoadAsync<T>()); }
    // Asks the storage service and not the rewards service, so it counts the claims in the stored
    // record.
    size_t Pending() { return Stored<PendingDailyRewardClaimsCache>()->claims.size(); }

    std::shared_ptr<IDailyRewardsService> rewards;
    std::shared_ptr<IDailyRewardsDebugService> debug;
    StandInDailyRewards& server = backend.Service<StandInDailyRewards>();
    int syncs = 0;
};

struct Analytics final : IDailyRewardEventTracker {
    void OnDailyRewardImpression(const DailyRewardImpressionEvent& event) override { shown.push_back(event); }
    std::vector<DailyRewardImpressionEvent> shown;
};
}

TEST_CASE("a streak grows day by day, stops after a gap, and is resurrected or forfeited") {
    RewardsTest game;
    // Before Enter() there is no data to claim from, so the call is turned away.
    CHECK(game.Claim(1).Error().Code() == DailyRewardError::NotReady);
    game.Enter();
    CHECK(game.Heard() == "");
    CHECK(game.syncs == 1);
    CHECK(game.Problems() == "");
    // 99 days in seconds, more than the test moves the clock ahead.
    game.backend.tokenSeconds = 99 * 86400;
    // Day 1 is the day of the start, with an offset of zero; day 4 moves the clock by three days.
    const auto comeOnDay = [&](int day) {
        game.backend.clockOffset = TimeSpan::FromDays(day - 1);
        game.Sync();
    };
    CHECK(game.Claim(1).Value().success);
    comeOnDay(2);
    // Day 3 is missed. The sync on day 2 gave "open 2", this one gives "Stopped", and the
    // resurrection adds "Running, open 3".
    comeOnDay(4);
    CHECK(ResultOf(game.rewards->ResurrectAsync()).Value().success);
    CHECK(game.Heard() == "claimed 1, open 2, Stopped, Running, open 3");
    // Steps 2 and 3 are both open by now, so one call claims two steps and returns their rewards
    // together.
    CHECK(ResultOf(game.rewards->ClaimAllPendingRewardsAsync()).Value().rewards ==
          Amounts{{"coin", 100}, {"extra_slot", 1}});
    CHECK(game.Heard() == "claimed 2, claimed 3");
    // A running streak can't be forfeited: the call works but reports no success. Once day 5 is
    // missed, the same call starts a new streak of length 1.
    CHECK_FALSE(ResultOf(game.rewards->ForfeitAsync()).Value().success);
    comeOnDay(6);
    CHECK(ResultOf(game.rewards->ForfeitAsync("daily")).Value().data->streak->streakLength == 1);
    // With the request refused, the container still has to give its cycle length of 86400 seconds,
    // one day.
    game.backend.Refuse("DailyReward/DailyRewardGetConfigs", StatusCode::PermissionDenied);
    CHECK(ResultOf(game.rewards->GetContainer("daily")->GetConfigsAsync()).Value().cycleDurationSecs == 86400);
}

TEST_CASE("what a step was and what it is now decides its events") {
    RewardsTest game;
    game.Enter();
    int status = 0, streak = 0;
    // The lambda holds status and streak by reference, so each answer carries the values set last.
    // The step number stays unset, which protobuf reads as 0, hence "open 0".
    game.backend.On<wire::DailyRewardSyncReq, wire::DailyRewardSyncResp>(
        game.server.sync, [&](auto&, auto& answer, auto&) {
            answer.mutable_data()->mutable_streak()->set_status(wire::DailyRewardStreakStatus(streak));
            wire::DailyRewardTrack& track = *answer.mutable_data()->add_tracks();
            track.add_steps()->set_status(wire::DailyRewardTrackGoal::DailyRewardTrackGoalStatus(status));
        });
    // Rows are the status before, columns the status after. The track has a single step, so
    // claiming it also completes the track. In the last row the step was claimed already, and no
    // later status gives an event.
    const char* events[3][4] = {
        {"", "open 0", "claimed 0, complete", ""}, {"", "", "claimed 0, complete", ""}, {"", "", "", ""}};
    for (int before = 0; before < 3; before++)
        for (int after = 0; after < 4; after++) {  // the last is unknown to this build
            status = before;
            game.Sync();
            // Drops the events of getting to the first status, so that the check sees the second
            // change alone.
            game.Heard();
            status = after;
            game.Sync();
            CHECK(game.Heard() == events[before][after]);
        }
    // The loop ended with status 3, which MapGoalStatus turns into NotReached.
    CHECK(game.rewards->CurrentData()->tracks[0].steps[0].status == DailyRewardTrackGoalStatus::NotReached);
    // 7 is no known streak status either and is mapped to NotStarted, which is a change and so
    // gives an event.
    streak = 7;
    game.Sync();
    CHECK(game.Heard() == "NotStarted");
}

TEST_CASE("a claim stays in the journal until its outcome is seen, and is reported once") {
    RewardsTest game;
    game.Enter();
    // A refusal is an outcome too, so the claim doesn't stay in the journal.
    CHECK_FALSE(game.Claim(5).Value().success);
    CHECK(game.Pending() == 0);
    // Without the answer the game can't tell whether the claim took effect. It stays noted, and no
    // event is given yet.
    game.backend.LoseAnswer(game.server.claim);
    CHECK(game.Claim(1).Error().Code() == DailyRewardError::RequestFailed);
    CHECK(game.Pending() == 1);
    CHECK(game.Heard() == "");
    // doctest runs the whole test again for each innermost subcase, so the empty one stands for
    // going on with nothing changed.
    SUBCASE("with the old data") {}
    SUBCASE("without") { Ends(game.debug->ClearLocalCacheAsync("daily")); }
    SUBCASE("though the journal can't be read at first") {
        Ends(game.debug->ClearLocalCacheAsync("daily"));
        game.Pass(0.1);
        game.disk->unreadable = "StepNum";
        game.KillAndEnter();
        // While the journal can't be read, a new claim fails and the open one isn't reported. Both
        // wait until the disk can be read again.
        CHECK(game.Claim(2).IsFailure());
        CHECK(game.Heard() == "");
        game.disk->unreadable = "";
        SUBCASE("") {}
        SUBCASE("and then all rewards are claimed at once") { ResultOf(game.rewards->ClaimAllPendingRewardsAsync()); }
    }
    game.Pass(0.1);
    game.KillAndEnter();
    CHECK(game.Heard() == "claimed 1");
    // Step 1 is known as claimed by now. Losing the answer to a repeated claim must therefore end
    // with an empty journal and without a second report.
    game.backend.LoseAnswer(game.server.claim);
    game.Claim(1);
    game.KillAndEnter();
    CHECK(game.Pending() == 0);
    CHECK(game.Heard() == "");
}

TEST_CASE("a claim in a track's next round is reported, though the game still shows the last one") {
    RewardsTest game;
    // With one step the track is complete after day 1, and on day 2 its next round offers step 1
    // again.
    game.server.usualTracks["free"].resize(1);
    game.Enter();
    game.backend.tokenSeconds = 99 * 86400;
    game.Claim(1);
    // No sync follows the change of day, so the game's data still shows step 1 as claimed when the
    // next claim goes out.
    game.backend.clockOffset = TimeSpan::FromDays(1);
    SUBCASE("") { CHECK(game.Claim(1).Value().success); }
    SUBCASE("and its answer is lost") {
        game.backend.LoseAnswer(game.server.claim);
        CHECK(game.Claim(1).IsFailure());
        game.Sync();
    }
    SUBCASE("and an older answer follows it") {
        // The forfeit is asked before the claim but answered after it. Its older state must
        // neither undo the claim nor cause a third report.
        game.backend.HoldAnswer("DailyReward/DailyRewardForfeit");
        const auto asking = game.rewards->ForfeitAsync();
        REQUIRE(game.WaitsAtServer());
        CHECK(game.Claim(1).Value().success);
        game.backend.Release();
        Ends(asking);
        game.Sync();
    }
    // The step was claimed in this round already. Across both days it is reported exactly twice,
    // once for each round.
    CHECK_FALSE(game.Claim(1).Value().success);
    CHECK(game.Heard() == "claimed 1, complete, claimed 1, complete");
    CHECK(game.Pending() == 0);
}

TEST_CASE("a claim that can't be noted isn't sent") {
    RewardsTest game;
    game.Enter();
    // The claim has to be noted before it is sent. If the note can't be written, the call fails
    // and the server sees no request, since a lost answer could not be followed up after a
    // restart.
    game.disk->unwritable = "StepNum";
    CHECK(game.Claim(1).IsFailure());
    CHECK(game.Count(game.server.claim) == 0);
}

TEST_CASE("the answer to a replaced container is reported by its successor") {
    RewardsTest game;
    game.Enter();
    game.backend.HoldAnswer(game.server.claim);
    const auto claiming = game.rewards->ClaimAsync("free", 1);
    REQUIRE(game.WaitsAtServer());
    const auto again = game.rewards->ClaimAsync("free", 1);
    REQUIRE(game.WaitsAtServer(2));
    // Binding the same id again puts a new container in place while both claims still wait for the
    // old one.
    game.Bind({"daily"});
    game.backend.Release();
    CHECK(ResultOf(claiming).Value().success);
    CHECK_FALSE(ResultOf(again).Value().success);
    // The two claims are equal and the journal keeps equal claims once, hence 1 and not 2. The
    // next sync shows the step as claimed, and the new container then reports it and clears the
    // entry.
    CHECK(game.Pending() == 1);
    game.Sync();
    CHECK(game.Heard() == "claimed 1");
    CHECK(game.Pending() == 0);
}

TEST_CASE("an answer from before a claim doesn't have it reported a second time") {
    RewardsTest game;
    game.Enter();
    // Holds either kind of task, as the two subcases start calls with different results.
    AnyTask asking;
    SUBCASE("to a sync") {
        game.backend.HoldAnswer(game.server.sync);
        asking = game.rewards->SyncAllAsync();
    }
    SUBCASE("to another action") {
        game.backend.HoldAnswer("DailyReward/DailyRewardForfeit");
        asking = game.rewards->ForfeitAsync();
    }
    REQUIRE(game.WaitsAtServer());
    // The claim overtakes the held answer, which dates from before it. If that answer reset the
    // step, the following sync would look like a new claim and be reported again.
    CHECK(game.Claim(1).Value().success);
    game.backend.Release();
    Ends(asking);
    CHECK(game.IsClaimed(1));
    game.Sync();
    CHECK(game.Heard() == "claimed 1");
}

TEST_CASE("rewards whose claim-all had no answer are reported after a start without the stored data") {
    RewardsTest game;
    game.Enter();
    game.backend.LoseAnswer("DailyReward/DailyRewardClaimAllPendingRewards");
    CHECK(ResultOf(game.rewards->ClaimAllPendingRewardsAsync()).IsFailure());
    game.Pass(0.1);
    // With the stored data unreadable there is no earlier status to compare the first sync with,
    // so the report can't come from such a comparison.
    game.disk->unreadable = "DataByContainerId";
    game.KillAndEnter();
    CHECK(game.Heard() == "claimed 1");
}

TEST_CASE("a round of syncs that a new bind overtakes isn't announced") {
    RewardsTest game;
    game.Enter();
    // Enter() has already announced one round, so the count starts again here.
    game.syncs = 0;
    game.backend.HoldAnswer(game.server.sync);
    const auto syncing = game.rewards->SyncAllAsync();
    REQUIRE(game.WaitsAtServer());
    game.Bind({"other"});
    game.backend.Release();
    // Being overtaken is no error: the round succeeds, but with false.
    CHECK((ResultOf(syncing).IsSuccess() && !syncing.Result().Value()));
    CHECK(game.syncs == 0);
}

TEST_CASE("a sync is tried twice without data and once with, and never takes them away") {
    RewardsTest game;
    // Two failures use up both attempts of the first sync, so the container stays without data.
    game.server.epicFailures = 2;
    game.Enter();
    CHECK(game.Count(game.server.sync) == 2);
    CHECK_FALSE(game.rewards->IsInitialized());
    game.server.answersWithoutData = 1;
    CHECK(game.Sync().Value());
    const DailyRewardDataPtr data = game.rewards->CurrentData();
    game.server.answersWithoutData = 1;
    CHECK(game.Sync().Value());
    // Two attempts at the start, two for the first empty answer, and one for the second, when data
    // was there: 2 + 2 + 1 = 5. The same data object stays in place.
    CHECK(game.Count(game.server.sync) == 5);
    CHECK(game.rewards->CurrentData() == data);

    game.Kill();
    // After the kill the game isn't entered again, so the container is bound by hand and synced
    // alone.
    game.Bind({"daily"});
    CHECK(ResultOf(game.rewards->GetContainer("daily")->SyncAsync()).Value()->streak->streakLength == 1);
}

TEST_CASE("calls find their container, or say why they can't") {
    RewardsTest game;
    game.server.tracksByContainer["b"] = {{"free", {{}}}, {"gold", {{}}}};
    game.Enter();
    // The list has an empty id and a duplicate. Container "b" is bound but not synced yet, so its
    // track "gold" can't be found.
    game.Bind({"daily", "", "b", "daily"});
    CHECK_THROWS_WITH(game.Claim(1, "gold"), "Track 'gold' not found in any synced container.");
    game.Sync();
    game.rewards->GetContainer("b")->autoSyncAfterAction = true;
    const int syncs = game.Count(game.server.sync);
    CHECK(game.Claim(1, "gold").Value().success);
    // One more request and not two: the container that was acted on syncs, the other doesn't.
    CHECK(game.Count(game.server.sync) == syncs + 1);
    // Both containers have a track "free", so the track no longer points to one container. Calls
    // without a track fail too unless they name a container that is bound.
    CHECK_THROWS_AS(game.Claim(1), AmbiguousContainerException);
    CHECK_THROWS_AS(ResultOf(game.rewards->ForfeitAsync()), InvalidOperationException);
    CHECK_THROWS_AS(ResultOf(game.rewards->ForfeitAsync("c")), KeyNotFoundException);

    game.Bind({"c", "d"});
    // Two failures are enough to fail the round, and the service doesn't count as initialized.
    game.server.epicFailures = 2;
    CHECK(game.Sync().IsFailure());
    CHECK_FALSE(game.rewards->IsInitialized());
}

TEST_CASE("a container that is no longer bound leaves both records, and no instance at all empties the data") {
    RewardsTest game;
    game.Enter();
    // The refused call leaves the claim in the journal, so both records have an entry for "daily"
    // to be removed.
    game.backend.Refuse(game.server.claim, StatusCode::Unavailable);
    game.Claim(1);
    SUBCASE("another container") { game.instances.state.permanent[0].containerId = "other"; }
    SUBCASE("another container, and a full disk") {
        game.instances.state.permanent[0].containerId = "other";
        game.Pass(0.1);
        // A journal that can't be written must not keep the new container from being bound. The
        // entry is removed on a later start, once writing works again.
        game.disk->unwritable = "Claims";
        game.KillAndEnter();
        CHECK(game.rewards->Containers().Contains("other"));
        game.disk->unwritable = "";
    }
    SUBCASE("none") { game.instances.state.permanent.clear(); }
    game.KillAndEnter();
    game.Kill();
    CHECK_FALSE(game.Stored<DailyRewardDataCache>()->dataByContainerId.contains("daily"));
    // With no instance at all the data is emptied but the claim is kept, hence 1; with another
    // container in its place the claim goes too.
    CHECK(game.Pending() == (game.instances.state.permanent.empty() ? 1 : 0));
}

TEST_CASE("two players in turn each have their own rewards, and a sync that outlasts its player tells nobody") {
    RewardsTest game;
    game.Enter();
    game.BecomePlayer("ada@example.com");
    game.Claim(1);
    game.BecomePlayer("bob@example.com", false);
    CHECK_FALSE(game.IsClaimed(1));
    game.BecomePlayer("ada@example.com");
    CHECK(game.IsClaimed(1));
    // Coming back shows the claim from the stored record or the server but doesn't report it
    // again.
    CHECK(game.Heard() == "claimed 1");

    game.backend.HoldAnswer(game.server.sync);
    const auto syncing = game.rewards->SyncAllAsync();
    REQUIRE(game.WaitsAtServer());
    // The logout happens while the sync still waits, so its answer arrives with nobody signed in.
    // The round ends with false and leaves no containers behind.
    Ends(game.api->LogoutAsync());
    game.syncs = 0;
    game.backend.Release();
    CHECK((ResultOf(syncing).IsSuccess() && !syncing.Result().Value()));
    CHECK(game.syncs == 0);
    CHECK(game.rewards->Containers().empty());
}

TEST_CASE("the periodic sync runs as one loop, through failures, until the shutdown") {
    RewardsTest game;
    game.Enter();
    CHECK_THROWS_AS(game.rewards->EnablePeriodicSync(0), ArgumentOutOfRangeException);
    // Each call replaces the loop before it. The huge interval has to be accepted, and the
    // repeated one must not add a second loop.
    for (const float seconds : {1e30f, 2.0f, 2.0f}) game.rewards->EnablePeriodicSync(seconds);
    game.server.epicFailures = 1;
    game.Pass(5);
    // One sync from Enter() and two from the loop, after 2 and 4 of the 5 seconds. The first of
    // those fails, and the loop goes on.
    CHECK(game.Count(game.server.sync) == 1 + 2);
    ResultOf(DailyRewardsModule::Shutdown());
    // A bind after the shutdown has no effect.
    game.Bind({"daily"});
    CHECK_FALSE(game.rewards->IsPeriodicSyncActive());
    CHECK(game.rewards->Containers().empty());
}

TEST_CASE("a new day begins at the end of the cycle, or of one of those that follow it") {
    // The first number is the seconds since the cycle's end, negative before it. At 90000 one
    // further cycle of 86400 has passed and 3600 seconds of the next, so 86400 - 3600 = 82800
    // remain. Half a second less is still the same day, and a cycle length of 0 gives no new day.
    for (const auto& [sinceEnd, untilNewDay] : {std::pair{-3600, 3600}, {7200, 79200}, {0, 86400}, {90000, 82800}}) {
        const CycleTiming timing{0, sinceEnd};
        CHECK(IDailyRewardsService::IsNewDay(timing, 86400, untilNewDay));
        CHECK_FALSE(
            IDailyRewardsService::IsNewDay(timing, 86400, DateTime(), DateTime().AddSeconds(untilNewDay - 0.5)));
        CHECK_FALSE(IDailyRewardsService::IsNewDay(timing, 0, untilNewDay));
    }
    // The end is 2147483648 seconds ahead, one more than INT_MAX, so it isn't reached. Negating
    // INT_MIN as an int would overflow.
    CHECK_FALSE(IDailyRewardsService::IsNewDay(CycleTiming{0, INT_MIN}, 86400, INT_MAX));
    CHECK(IDailyRewardsService::IsNewDay(CycleTiming{0, -10}, 86400, DateTime(), DateTime(2026, 1, 1)));
}

TEST_CASE("testers move a track by as many steps as it needs") {
    RewardsTest game;
    game.Enter();
    const auto stepAfter = [](const DailyRewardsDebugService::Changed& change) {
        return ResultOf(change).Value()->tracks.at(0).currentStep;
    };
    CHECK(stepAfter(game.debug->ForceClaimAsync("free")) == 2);
    // The track is at step 2, so this advances by 3; completing it from step 5 of 7 then advances
    // by 2.
    CHECK(stepAfter(game.debug->SetCurrentStepAsync("free", 5)) == 5);
    CHECK(ResultOf(game.debug->SetCurrentStepAsync("free", 5)).Error().Code() == DailyRewardError::InvalidArgument);
    CHECK(stepAfter(game.debug->ForceCompleteTrackAsync("free")) == 7);
    CHECK(ResultOf(game.debug->ForceCompleteTrackAsync("free")).Error().Message() ==
          "Track 'free' is already complete (currentStep=7, totalSteps=7).");
    CHECK(stepAfter(game.debug->ResetContainerAsync("daily")) == 1);
    game.Heard();
    // The server has no such status, so the client fails the call without sending it.
    CHECK(ResultOf(game.debug->SetStreakStatusAsync("daily", DailyRewardStreakStatus::NotStarted)).IsFailure());
    Ends(game.debug->SetStreakStatusAsync("daily", DailyRewardStreakStatus::Stopped));
    CHECK(game.Heard() == "Stopped");

    game.server.epicFailures = 1;
    game.Claim(1);
    Ends(game.debug->ClearLocalCacheIncludingPendingClaimsAsync("daily"));
    CHECK(game.Pending() == 0);
    // The container has lost its data with the cache, so the debug service turns the call away
    // before it reaches the server.
    CHECK(ResultOf(game.debug->ForceAdvanceAsync("daily", 1)).Error().Code() == DailyRewardError::NotReady);
}

TEST_CASE("an impression tells the streak and each track") {
    RewardsTest game;
    const auto analytics = std::make_shared<Analytics>();
    DravikServices::Get<IDailyRewardTrackerRegistry>()->Register(analytics);
    const auto impressions = DravikServices::Get<IDailyRewardsImpressionApi>();
    game.Enter();
    game.Claim(1);
    // The spaces around both texts must be gone in the event.
    impressions->TrackDailyRewardImpression(" shop ", " automatic");
    game.Bind({"daily", "unsynced"});
    // Neither call gives an event: the first names no container while two are bound, the second
    // names one without data.
    impressions->TrackDailyRewardImpression("", "");
    impressions->TrackDailyRewardImpression("unsynced", "", "");
    REQUIRE(analytics->shown.size() == 1);
    std::string told;
    for (const auto& [key, value] : analytics->shown[0].attributes) told += key + "=" + value + " ";
    // The order of the attributes is part of the check. The claim counts as a completed reward
    // while the current step is still 1.
    CHECK(
        told ==
        "name=daily_reward impression_trigger_type=automatic placement=shop participation_count=1 feature_instance_id=daily streak_length=1 "
        R"(tracks=[{"track_id":"free","participation_count":1,"current_step":1,"track_length":7,"completed_rewards":1}] )");
}
