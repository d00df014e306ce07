/*
 * Exercises the live-ops instance layer: the list and its cache, the timing drawn from it, the
 * testers' edits, the retry loop and the run that follows a sign-in. The directory tests sign a
 * player in against a simulated backend, whose answers they hold, refuse or replace, and they
 * count the requests that arrive. The retry and post-auth tests start without a server and drive
 * the code with scripted attempts and modules, so that an outcome can be compared with a short
 * string.
 */
#include "backend/liveops/instances/FeatureInstanceDebugService.h"
#include "backend/liveops/instances/FeatureInstanceModule.h"
#include "backend/liveops/instances/LiveOpsRetry.h"
#include "backend/liveops/instances/PostAuthInitializationHelper.h"
#include "backend/standin/StandInInstances.h"
#include "engine/async/DelayClock.h"
#include "engine/base/LogWatch.h"
#include "feature_instance.pb.h"
#include "tests/backend/SessionTest.h"
#include <doctest/doctest.h>

using namespace Nakama;
using Code = FeatureInstanceError;
namespace wire = nakama::api;

namespace {
struct DirectoryTest : SessionTest {
    DirectoryTest() { SignIn(); }
    FeatureInstanceListOutcome List() { return ResultOf(directory->List()); }
    FeatureInstanceTiming Timing(const char* containerId) {
        FeatureInstanceTiming timing;
        const bool isKnown = directory->TryGetTiming(containerId, timing);
        CHECK(isKnown == timing.isValid);
        return timing;
    }
    std::shared_ptr<IFeatureInstanceService> directory = FeatureInstanceModule::Api();
    StandInInstances& server = backend.Service<StandInInstances>();
};

// A module that writes down what it is told to do.
struct ScriptedModule {
    PostAuthRun Run() {
        const auto step = [this](const std::string& name) {
            // The name is noted before the outcome is chosen, so a failing step is on record too:
            // with failing set to bind, "bind [a b]" is listed and then times out.
            done.push_back(name);
            return failing.empty() || !name.starts_with(failing) ? Task<void>::FromResult()
                                                                 : Task<void>::FromException(TimeoutException("slow"));
        };
        // The container count is fixed at 1, so a run that gets that far goes on to sync. The last
        // callback tells whether the player is still the same.
        return {"Test", "quest", "user-1",
            [this](CancellationToken) { return Task<FeatureInstanceListOutcome>::FromResult(list); },
            [this](const ContainerEntries& entries) { done.push_back("associate " + std::to_string(entries.size())); },
            [step](std::vector<std::string> ids, CancellationToken) { return step("bind [" + Join(ids, " ") + "]"); },
            [step](CancellationToken) { return step("empty"); }, [step](CancellationToken) { return step("sync"); },
            [] { return 1; }, PostAuthModulePolicy(&FeatureInstanceLogger::Service), {},
            [this] { return ++checks < leavesAtCheck; }};
    }
    FeatureInstanceListOutcome list;
    std::string failing;
    // With 1 the player is gone at the first check, with 3 the first two checks pass; 99 is more
    // than a run makes.
    int leavesAtCheck = 99, checks = 0;
    std::vector<std::string> done;
};
}

TEST_CASE("the list is tried twice and then kept until the next sign-in") {
    DirectoryTest game;
    struct Case {
        int refusals, calls;
        bool succeeds;
    };
    for (const Case one : {Case{0, 1, true}, Case{1, 2, true}, Case{2, 2, false}}) {
        // Without this the second case would be answered from the list kept by the first.
        game.directory->InvalidateListCache();
        const int before = game.Count(game.server.list);
        if (one.refusals) game.backend.Refuse(game.server.list, StatusCode::Internal, "", one.refusals);
        CHECK(game.List().IsSuccess() == one.succeeds);
        CHECK(game.Count(game.server.list) - before == one.calls);
        CHECK(game.Timing("pass").isValid == one.succeeds);
    }
    // The two refusals of the last case are used up, so this call succeeds. Holding the pointer
    // also keeps its address from being reused, which makes the comparison after the new sign-in
    // reliable.
    const FeatureInstanceList kept = game.List().Value();
    CHECK(game.Logged("degraded state"));
    CHECK(game.List().Value() == kept);
    Ends(game.api->LogoutAsync());
    Ends(game.api->StartAuthentificationForDevice());
    CHECK(game.List().Value() != kept);
}

TEST_CASE("a list that was cancelled, or is another player's by now, isn't kept") {
    DirectoryTest game;
    // The answer is held back so that the cancellation or the logout happens while the request is
    // under way.
    game.backend.HoldAnswer(game.server.list);
    const CancellationSource caller;
    const auto listing = game.directory->List(caller.Token());
    REQUIRE(game.WaitsAtServer());
    SUBCASE("cancelled") {
        caller.Cancel();
        CHECK(ResultOf(listing).Error().Code() == Code::Cancelled);
        CHECK(game.Count(game.server.list) == 1);
    }
    SUBCASE("another player") {
        Ends(game.api->LogoutAsync());
        game.backend.Release();
        // The late answer still reaches the caller that asked for it; it just isn't stored.
        CHECK(ResultOf(listing).IsSuccess());
    }
    CHECK_FALSE(game.Timing("pass").isValid);
}

TEST_CASE("a container's times count from the arrival of the list, and its running instance wins") {
    DirectoryTest game;
    // The numbers are the start relative to now and the length, in seconds: this one ended 8000
    // seconds ago, the next has an hour behind it and an hour to go.
    game.server.Schedule("quest", "a", "over", -9000, 1000);
    game.server.Schedule("quest", "a", "now", -3600, 7200);
    game.server.Schedule("quest", "a", "second", -10, 100);
    game.server.Schedule("quest", "b", "later", 500, 100);
    game.List();
    game.Pass(10);
    const FeatureInstanceTiming running = game.Timing("a"), later = game.Timing("b");
    CHECK(running.state == FeatureState::Running);
    CHECK((running.endUtc - running.startUtc).TotalSeconds() == 7200);
    // 3600 seconds were left when the list arrived and 10 have passed since. The relative
    // tolerance allows about 1.8 seconds either way.
    CHECK(running.remaining.TotalSeconds() == doctest::Approx(3590).epsilon(0.0005));
    CHECK(running.HasStarted());
    CHECK_FALSE(running.HasEnded());
    CHECK_FALSE(later.HasStarted());
    // Two seconds are added so that a start reckoned slightly before midnight doesn't show as
    // 23:59 of the day before.
    CHECK(game.Timing("pass").startUtc.AddSeconds(2).ToText("yyyyMMdd HH:mm") == "20260105 00:00");
    CHECK_FALSE(game.Timing("daily").isValid);
}

TEST_CASE("a state that contradicts its times, or a container of two features, is named in the log once") {
    DirectoryTest game;
    struct Case {
        FeatureState state;
        int startDelta, endDelta;               // seconds since start and end
        const char *feature, *warning;          // of a second instance in the same container
    };
    using enum FeatureState;
    // A positive delta means that the moment has passed. NotStarted with a start 60 seconds ago is
    // within the tolerance, 61 is not. Running with an end 75 seconds ago and Finished with an end
    // 300 seconds ahead are reported with the size of the gap.
    for (const Case& one :
        std::initializer_list<Case>{{Running, 3600, -3600, "quest", ""}, {NotStarted, 60, -9, "quest", ""},
            {NotStarted, 61, -9, "quest",
                "container 'a' is NotStarted but its deltas say otherwise by 61s (startDelta=61s, endDelta=-9s)."},
            {Running, -90, -99, "quest", "by 90s"}, {Running, 900, 75, "quest", "by 75s"},
            {Finished, 900, -300, "quest", "by 300s"}, {Anticipation, 900, 900, "quest", ""},
            {Running, 9, -9, "race", "container 'a' is claimed by both 'quest' and 'race'."}}) {
        CAPTURE(one.warning);
        game.backend.On<wire::FeatureInstanceListReq, wire::FeatureInstanceListResp>(
            game.server.list, [one](auto&, auto& answer, auto&) {
                // Two instances share container a in each case. With quest twice that is in order;
                // only the race case has two features claim it.
                for (const char* feature : {"quest", one.feature}) {
                    wire::FeatureInstance& told = *answer.add_instances();
                    told.set_feature_id(feature);
                    told.set_container_id("a");
                    // The cast relies on both enums using the same numbers.
                    told.set_state(wire::FeatureInstance::FeatureState(one.state));
                    told.mutable_timing_data()->set_start_delta_seconds(one.startDelta);
                    told.mutable_timing_data()->set_end_delta_seconds(one.endDelta);
                }
            });
        // With the new list the warnings may be given again, or one case would silence the next.
        game.directory->InvalidateListCache();
        game.List();
        // Created after the list call, so that it sees only what the timing queries log.
        LogWatch problems;
        game.Timing("a");
        const std::string warned = problems.Take();
        CHECK(Contains(warned, one.warning));
        // Every text contains the empty string, so the check above proves nothing for a case that
        // expects silence.
        CHECK(warned.empty() == std::string_view(one.warning).empty());
        game.Timing("a");
        CHECK(problems.lines == "");
    }
}

TEST_CASE("a timed instance beats a permanent one in either order") {
    const FeatureInstanceContainerEntry timed{"c", "run"}, permanent{"c", "c", true};
    // The third set has two timed entries for the same container, and there the later one wins.
    for (const ContainerEntries& entries :
        {ContainerEntries{timed, permanent}, {permanent, timed}, {{"c", "old"}, timed}}) {
        FeatureInstanceAssociationCacheBase cache;
        cache.UpdateFromList(entries);
        std::string id;
        CHECK(cache.TryGetInstanceId("c", id));
        CHECK(id == "run");
    }
}

TEST_CASE("testers end instances, set parents and keep configurations") {
    DirectoryTest game;
    const auto debug = DravikServices::Get<IFeatureInstanceDebugService>();
    CHECK(ResultOf(debug->DebugSetParentAsync({"a", " "}, "p")).Error().Message() ==
          "containerIds contains a null, empty, or whitespace entry at index 1.");
    CHECK(ResultOf(debug->DebugEndAsync(" ")).Error().Code() == Code::InvalidArgument);
    CHECK(ResultOf(debug->DebugSetParentAsync({"pass"}, "summer")).IsSuccess());
    CHECK(ResultOf(debug->DebugEndAsync("season-1")).IsSuccess());
    const FeatureInstance ended = game.List().Value()->instances.at(0);
    CHECK(ended.state == FeatureState::Finished);
    CHECK(ended.parentContainerId == "summer");

    const FeatureInstanceConfig stored =
        *ResultOf(debug->UpsertConfigAsync({.featureId = "quest", .value = "{}"})).Value();
    CHECK(stored.value == "{}");
    CHECK(ResultOf(debug->DeleteConfigAsync(stored.id)).IsSuccess());
    CHECK(ResultOf(debug->DeleteConfigAsync(stored.id)).Error().Code() == Code::RequestFailed);
}

TEST_CASE("a call is repeated while that can help and its caller still wants it") {
    AccountTest game({.hasServer = false});
    struct Case {
        std::string attempts;  // v: a value, u: an unusable one, t: transient failure, r: refusal, c: t while cancelled
        double cancelledAfter;
        std::string outcome;
        double seconds;
    };
    // In the first case the pause before the second attempt is 1 s plus 73 ms; in the second case
    // 2 s plus 146 ms follow, which makes 3.219 s. In the fifth the pause is cut short at 0.5 s. A
    // cancellation due at 99 s comes too late to matter.
    for (const Case& one : std::initializer_list<Case>{{"tv", 99, "value", 1.073},
             {"ttt", 99, "RequestFailed: slow", 3.219}, {"u", 99, "RequestFailed: Ask returned an invalid result.", 0},
             {"r", 99, "RequestFailed: no", 0}, {"t", 0.5, "Cancelled", 0.5}, {"c", 99, "Cancelled: Given up.", 0}}) {
        CAPTURE(one.attempts);
        const CancellationSource caller(one.cancelledAfter);
        size_t made = 0;
        const auto attempt = [&](CancellationToken) {
            // An attempt too many makes at() throw instead of reading past the script, and the
            // count checked below still shows it.
            const char next = one.attempts.at(made++);
            if (next == 'c') caller.Cancel();
            if (next == 'r') throw InvalidOperationException("no");
            if (next == 't' || next == 'c') throw TimeoutException("slow");
            return Task<int>::FromResult(next == 'v');
        };
        const auto delay = [](int index) {
            return LiveOpsRetry::BackOffDelay(index, TimeSpan::FromSeconds(1), TimeSpan::FromSeconds(8));
        };
        const double start = DelayClock::Now();
        const auto result = ResultOf(LiveOpsRetry::ExecuteAsync<int, Code>(
            attempt, [](int value) { return value > 0; }, {3, "Given up.", "Ask", delay, &LiveOpsRetry::IsTransient},
            caller.Token()));
        CHECK((result.IsSuccess() ? "value" : EnumName(result.Error().Code()) + ": " + result.Error().Message())
                .starts_with(one.outcome));
        CHECK(made == one.attempts.size());
        CHECK(std::abs(DelayClock::Now() - start - one.seconds) < 0.15);
    }
}

TEST_CASE("after a sign-in a module binds and syncs, as far as the list and the player allow") {
    AccountTest game({.hasServer = false});
    const FeatureInstanceList none = std::make_shared<FeatureInstanceListResult>();
    // Only containers a and b come out of this for quest: the instance without a container and the
    // one of the other feature are passed over, and b is from the result's second list.
    const FeatureInstanceList some = std::make_shared<FeatureInstanceListResult>(
        FeatureInstanceListResult{{{.featureId = "quest", .containerId = "a"}, {.featureId = "quest"},
                                      {.featureId = "other", .containerId = "x"}},
            {{"quest", "b"}}});
    // An RPC failure under RequestFailed can be recovered from, so below it skips the binding but
    // not the sync.
    const Error refused(Code::RequestFailed, std::make_exception_ptr(RpcException({StatusCode::Internal})));
    // The fields are the list, the step that fails and the check at which the player leaves. The
    // checks come before listing, after listing, before binding and after it, so leaving at 3 has
    // updated the associations but bound nothing.
    const std::pair<ScriptedModule, std::string> cases[] = {
        {{some}, "associate 2, bind [a b], sync"},
        {{none}, "associate 0, bind [], empty"},
        {{none, "bind"}, "associate 0, bind []"},
        {{some, "bind"}, "associate 2, bind [a b]"},
        {{refused}, "sync"},
        {{some, "", 1}, ""},
        {{some, "", 2}, ""},
        {{some, "", 3}, "associate 2"},
        {{some, "", 4}, "associate 2, bind [a b]"},
    };
    // Copies, since a run changes the module's record and the cases are const.
    for (auto [module, expected] : cases) {
        ResultOf(PostAuthInitializationHelper::RunAsync(module.Run()));
        CHECK(Join(module.done, ", ") == expected);
    }
    // This error carries no exception to judge, so the run throws instead of skipping.
    ScriptedModule notReady{Code::NotReady};
    CHECK_THROWS_AS(ResultOf(PostAuthInitializationHelper::RunAsync(notReady.Run())), InvalidOperationException);
}
