/*
 * Keeps one quest run for each user and container and answers the calls that sync, start and debug
 * it. Apart from GetConfigs, calls pass through On, which looks up the run, lets a handler change
 * it and then writes the result into the answer with Tell. Clients play on their own and push
 * their progress; Sync takes it over if it is ahead of what is stored. Runs aren't ended by a
 * timer: Sync and Start call Expire to find out whether a run's cycle is over.
 */
#include "backend/standin/StandInQuest.h"

#include "engine/base/StoredJson.h"
#include "ruvo_dazar.pb.h"
#include <algorithm>

RECORD_TABLE(Nakama::StandInQuest::Run, FIELD(state), FIELD(id), FIELD(cycle), FIELD(step), FIELD(resurrects),
    FIELD(lostAtUnix), FIELD(survivors));

namespace wire = nakama::api;

namespace Nakama {

using enum StandInQuest::State;

static StandInServiceOf<StandInQuest> entry("quest");

// ---- What a player is told

static void TellTiming(int64_t sinceStart, int seconds, wire::TimingData& timing) {
    timing.set_start_delta_seconds(int(sinceStart));
    timing.set_end_delta_seconds(int(sinceStart - seconds));
}

static void TellRules(const StandInQuest::Rules& rules, int64_t now, wire::LavaQuestInfo& info) {
    // Unix time 0 was midnight UTC, so the remainder is the number of seconds since the last
    // midnight.
    TellTiming(now % StandInQuest::cycleSeconds, StandInQuest::cycleSeconds, *info.mutable_current_cycle_timing());
    info.set_total_levels(int(rules.survivors.size()));
    info.set_total_participants(rules.survivors.empty() ? 0 : rules.survivors.front());
    (*info.mutable_prize())["coins"] = rules.prizeCoins;
    info.mutable_resurrect_settings()->set_max_resurrect(rules.maxResurrect);
    info.mutable_failure_config()->set_max_failures(rules.maxFailures);
    info.mutable_failure_config()->set_failure_cooldown_seconds(rules.cooldownSeconds);
}

static void Tell(
    const StandInQuest::Run& run, const StandInQuest::Rules& rules, int64_t now, wire::LavaQuestData& data) {
    TellRules(rules, now, *data.mutable_info());
    data.set_started_count(run.id);
    // The cast goes by number, and TakeOver casts back the same way, so the order of State must
    // match that of the wire enum.
    data.set_state(wire::LavaQuestRunStatus(run.state));
    // Without a run the answer has only the rules, the count of starts and the state.
    if (run.state == NotJoined) return;
    wire::LavaQuestRun& told = *data.mutable_run();
    told.set_run_id(run.id);
    told.set_current_step(run.step);
    told.set_resurrect_count(run.resurrects);
    *told.mutable_prize() = data.info().prize();
    for (const int survivors : run.survivors) told.add_survivors_per_step(survivors);
    if (run.state != Lost) return;
    // Tells one survivor fewer at the step where the run was lost: at step 1 of 100, 50, 20 it
    // tells 100, 49, 20. The stored run isn't changed, a step beyond the list is left alone, and
    // the count can't drop below 0.
    if (run.step < told.survivors_per_step_size())
        told.set_survivors_per_step(run.step, std::max(run.survivors[run.step], 1) - 1);
    // Ends at the same second at which Start stops refusing for the cooldown.
    if (now < run.lostAtUnix + rules.cooldownSeconds)
        TellTiming(now - run.lostAtUnix, rules.cooldownSeconds, *data.mutable_cooldown());
}

// ---- The service

StandInQuest::StandInQuest(StandInBackend& backend) : backend(backend) {
    AddSync();
    AddStart();
    AddDebugCalls();
    backend.On<wire::LavaQuestGetConfigsReq, wire::LavaQuestGetConfigsResp>(
        Method("GetConfigs"), [this](auto& request, auto& answer, auto& call) {
            for (const std::string& id : request.container_ids())
                (*answer.mutable_configs())[id].set_cycle_duration_secs(cycleSeconds);
            // Without any ids in the request, the containers in which the caller has a run are
            // told instead.
            if (!request.container_ids().empty()) return;
            for (const auto& [id, run] : runs[call.userId])
                (*answer.mutable_configs())[id].set_cycle_duration_secs(cycleSeconds);
        });
}

JsonValue StandInQuest::Save() const { return ToStoredJson(runs); }
void StandInQuest::Load(const JsonValue& json) { runs = FromStoredJson<decltype(runs)>(json); }

// handler(request, answer, run); the answer then gets the run as its data.
template <class Request, class Answer, class Handler> void StandInQuest::On(const char* name, Handler handler) {
    backend.On<Request, Answer>(Method(name), [this, handler](const Request& request, Answer& answer, auto& call) {
        // When Handle fails the call, the function passed to it doesn't run, so not even an empty
        // run is created.
        quirks.Handle(answer, [&] {
            Run& run = runs[call.userId][request.container_id()];
            handler(request, answer, run);
            // Comes after the handler, so the answer shows the run as changed.
            Tell(run, rules, Now(), *answer.mutable_data());
        });
    });
}

void StandInQuest::Begin(Run& run) const {
    // The right side is built from the old run before it is assigned, so the id counts on while
    // step, resurrects and loss time go back to 0. The survivors are copied, so later changes to
    // the rules don't reach a run that has begun.
    run = {.state = Running, .id = run.id + 1, .cycle = int(Now() / cycleSeconds), .survivors = rules.survivors};
}

// A won run stays until its prize is claimed, however old it is. The id is kept, so the next Begin
// counts on from it.
bool StandInQuest::Expire(Run& run) const {
    if (run.state == NotJoined || run.state == Won || run.cycle >= Now() / cycleSeconds) return false;
    run.state = NotJoined;
    return true;
}

// A run only goes forward: a push that is behind, as a delayed one is, changes nothing.
static void TakeOver(const wire::LavaQuestRunState& pushed, int64_t now, StandInQuest::Run& run) {
    const auto state = StandInQuest::State(pushed.run_status());
    // Compared from left to right: claimed beats won, won beats any progress, then more
    // resurrects, a higher step, and last a loss at the same step. So a loss at step 2 replaces
    // running at step 2, and running again with one more resurrect replaces the loss.
    const auto advance = [](StandInQuest::State state, int resurrects, int step) {
        return std::tuple(state == Claimed, state == Won, resurrects, step, state == Lost);
    };
    if (state == NotJoined || pushed.current_step() < 0) return;
    if (advance(state, pushed.resurrect_count(), pushed.current_step()) <= advance(run.state, run.resurrects, run.step))
        return;
    run.state = state;
    run.step = pushed.current_step();
    run.resurrects = pushed.resurrect_count();
    // Kept between 0 and now, so a client whose clock is ahead can't lengthen its cooldown.
    if (state == Lost) run.lostAtUnix = std::clamp<int64_t>(pushed.updated_at_unix(), 0, now);
}

void StandInQuest::AddSync() {
    On<wire::LavaQuestSyncReq, wire::LavaQuestSyncResp>("Sync", [this](auto& request, auto& answer, Run& run) {
        // The id outlives an expired or cleared run, so a match alone isn't enough; the run must
        // also be joined.
        const bool isThisRun = request.has_state() && request.state().run_id() == run.id && run.state != NotJoined;
        // Has to come before Expire: a win pushed after midnight then turns the run into a won
        // one, which Expire leaves alone.
        if (isThisRun) TakeOver(request.state(), Now(), run);
        // Expire stands first in the condition so that it runs whatever was pushed. It returns
        // true just once, so if the same push is repeated it gets the stale run id instead.
        if (Expire(run) && isThisRun) answer.set_status(wire::RUVO_DAZAR_SYNC_STALE_CYCLE);
        else if (request.has_state() && !isThisRun) answer.set_status(wire::RUVO_DAZAR_SYNC_STALE_RUN_ID);
    });
}

// A start that is repeated, because its answer was lost, gets the same untouched run.
void StandInQuest::AddStart() {
    On<wire::LavaQuestStartReq, wire::LavaQuestStartResp>("Start", [this](auto&, auto& answer, Run& run) {
        // Done first, so that a run lost or claimed in an earlier cycle no longer blocks a new
        // one.
        Expire(run);
        if (run.state == Won) answer.set_status(wire::RUVO_DAZAR_START_BLOCKED_UNCLAIMED_PRIZE);
        else if (run.state == Claimed) answer.set_status(wire::RUVO_DAZAR_START_BLOCKED_ALREADY_CLAIMED);
        else if (run.state == Lost && (rules.maxFailures != 0 || Now() < run.lostAtUnix + rules.cooldownSeconds))
            answer.set_status(wire::RUVO_DAZAR_START_BLOCKED_COOLDOWN);
        else if (run.state != Running) Begin(run);
        else if (run.step > 0 || run.resurrects > 0) answer.set_status(wire::RUVO_DAZAR_START_BLOCKED_REQUIRES_SYNC);
    });
}

void StandInQuest::AddDebugCalls() {
    On<wire::LavaQuestSetSurvivorsDebugReq, wire::LavaQuestSetSurvivorsDebugResp>(
        "SetSurvivorsDebug", [](auto& request, auto&, Run& run) {
            // Changes this run only; the next Begin takes the survivors from the rules again.
            run.survivors.assign(request.num_survivors_per_step().begin(), request.num_survivors_per_step().end());
        });
    On<wire::LavaQuestClearRunDebugReq, wire::LavaQuestClearRunDebugResp>(
        "ClearRunDebug", [](auto&, auto&, Run& run) { run.state = NotJoined; });
    // Begins a new run whatever the state of the old one, even if its prize is unclaimed.
    On<wire::LavaQuestResetRunDebugReq, wire::LavaQuestResetRunDebugResp>(
        "ResetRunDebug", [this](auto&, auto&, Run& run) { Begin(run); });
}

}
