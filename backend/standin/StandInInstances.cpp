/*
 * Keeps a directory of timed and permanent feature instances in memory and answers the calls that
 * list, schedule, end, group and configure them. The constructor fills in the starting entries and
 * attaches the handlers to the backend. The handlers share one state, which Save and Load turn
 * into JSON and back as a whole. A repeating entry is stored with its first start, and Current()
 * works out from the clock which run is on each time it is asked, so the passing of time changes
 * nothing in the state.
 */
#include "backend/standin/StandInInstances.h"

#include "engine/base/StoredJson.h"
#include "feature_instance.pb.h"
#include <algorithm>
#include <cmath>

RECORD_TABLE(Nakama::StandInInstances::Timed, FIELD(featureId), FIELD(containerId), FIELD(instanceId), FIELD(startUnix),
    FIELD(durationSeconds), FIELD(anticipationSeconds), FIELD(repeats), FIELD(parentContainerId), FIELD(configVersion));
RECORD_TABLE(Nakama::StandInInstances::Permanent, FIELD(featureId), FIELD(containerId));
RECORD_TABLE(Nakama::StandInInstances::Config, FIELD(featureId), FIELD(name), FIELD(description), FIELD(value),
    FIELD(deprecated));
RECORD_TABLE(Nakama::StandInInstances::State, FIELD(timed), FIELD(permanent), FIELD(configs), FIELD(created));

namespace wire = nakama::api;

namespace Nakama {

static StandInServiceOf<StandInInstances> entry("instances");

// The prefix holds both the service and the start of the method's name: "DebugEnd" becomes
// "FeatureInstanceService/FeatureInstanceDebugEnd".
static std::string Method(const char* name) { return std::string("FeatureInstanceService/FeatureInstance") + name; }

StandInInstances::StandInInstances(StandInBackend& backend) : backend(backend) {
    // A Monday at midnight UTC. Runs of 28 days counted from it begin on Mondays too, and those of
    // one day at midnight UTC.
    const int64_t firstMonday = DateTime(2026, 1, 5, 0, 0, 0, DateKind::Utc).UnixSeconds();
    state.timed.push_back({"battle_pass", "pass", "season", firstMonday, 28 * 86400, 0, true});
    state.timed.push_back({"streak_tournament", "tournament", "day", firstMonday, 86400, 0, true});
    state.permanent.push_back({"daily_rewards", "daily"});
    state.permanent.push_back({"ruvo_dazar", "quest"});
    AddList();
    AddSchedules();
    AddConfigs();
}

JsonValue StandInInstances::Save() const { return ToStoredJson(state); }
// Replaces the whole state, the constructor's starting entries included.
void StandInInstances::Load(const JsonValue& json) { state = FromStoredJson<State>(json); }

// A negative startsIn puts the start in the past, so the instance may already be running or over.
// It doesn't repeat and has no anticipation time.
void StandInInstances::Schedule(
    std::string featureId, std::string containerId, std::string instanceId, int startsIn, int durationSeconds) {
    state.timed.push_back(
        {featureId, containerId, instanceId, backend.Now().UnixSeconds() + startsIn, durationSeconds});
}

// Returns copies in the order of state.timed, one for each entry; DebugEnd relies on that to get
// from a copy back to its entry.
std::vector<StandInInstances::Timed> StandInInstances::Current() const {
    std::vector<Timed> current = state.timed;
    for (Timed& timed : current) {
        // One that doesn't repeat keeps its start and its plain id. The check for a duration below
        // 1 also keeps the division below from dividing by zero.
        if (!timed.repeats || timed.durationSeconds < 1) continue;
        // Rounds down rather than towards zero, so that the run found contains the present even
        // before the first start. With runs of 86400 seconds, 200000 seconds after the start, this
        // gives 2: the run began at 172800 and its id ends in "-3".
        const auto runsBefore =
            int64_t(std::floor(double(backend.Now().UnixSeconds() - timed.startUnix) / timed.durationSeconds));
        timed.startUnix += runsBefore * timed.durationSeconds;
        timed.instanceId += "-" + std::to_string(runsBefore + 1);
    }
    return current;
}

static void Tell(const StandInInstances::Timed& timed, int64_t now, wire::FeatureInstance& told) {
    // Both count from the event to now, so they are negative while it lies ahead. An hour into a
    // day's run they are 3600 and -82800.
    const int64_t sinceStart = now - timed.startUnix, sinceEnd = sinceStart - timed.durationSeconds;
    told.set_feature_id(timed.featureId);
    told.set_instance_id(timed.instanceId);
    told.set_container_id(timed.containerId);
    told.set_parent_container_id(timed.parentContainerId);
    told.set_config_version(timed.configVersion);
    told.set_anticipation_secs(timed.anticipationSeconds);
    told.mutable_timing_data()->set_start_delta_seconds(int(sinceStart));
    told.mutable_timing_data()->set_end_delta_seconds(int(sinceEnd));
    // The end is tested first, so an instance of no length is finished at once. One that is
    // further off than its anticipation time gets no state set.
    if (sinceEnd >= 0) told.set_state(told.FINISHED);
    else if (sinceStart >= 0) told.set_state(told.RUNNING);
    else if (-sinceStart <= timed.anticipationSeconds) told.set_state(told.ANTICIPATION);
}

void StandInInstances::AddList() {
    backend.On<wire::FeatureInstanceListReq, wire::FeatureInstanceListResp>(list, [this](auto&, auto& answer, auto&) {
        for (const Timed& timed : Current()) Tell(timed, backend.Now().UnixSeconds(), *answer.add_instances());
        for (const Permanent& permanent : state.permanent) {
            wire::PermanentInstance& told = *answer.add_permanent_instances();
            told.set_feature_id(permanent.featureId);
            told.set_container_id(permanent.containerId);
        }
    });
}

void StandInInstances::AddSchedules() {
    backend.On<wire::FeatureInstanceDebugScheduleContainerReq, wire::FeatureInstanceDebugScheduleContainerResp>(
        Method("DebugScheduleContainer"), [this](auto& request, auto& answer, auto&) {
            // The count is shared with the configurations' generated ids and is saved with the
            // state, so numbering goes on after a load.
            const std::string number = std::to_string(++state.created);
            Schedule(request.feature_id(), "container-" + number, "instance-" + number, request.start_in_secs(),
                request.duration_secs());
            answer.set_container_id(state.timed.back().containerId);
            answer.add_instance_ids(state.timed.back().instanceId);
        });
    backend.On<wire::FeatureInstanceDebugEndReq, wire::FeatureInstanceDebugEndResp>(
        Method("DebugEnd"), [this](auto& request, auto&, auto&) {
            // The request names a run as the list tells it, such as "season-3", and state.timed
            // holds only "season"; hence the search among the present runs.
            const std::vector<Timed> current = Current();
            const auto found = std::ranges::find(current, request.instance_id(), &Timed::instanceId);
            if (found == current.end()) throw RpcException({StatusCode::NotFound, "No such instance."});
            // Positions in both lists agree, so this overwrites the stored entry with its present
            // run, numbered id included.
            Timed& ended = state.timed[found - current.begin()] = *found;
            // Otherwise Current() would move the entry on to a later run and put a second number
            // behind its id.
            ended.repeats = false;
            // One that hasn't started is moved to start now, which keeps the duration from going
            // negative. It gets a duration of 0 and is told as finished.
            ended.startUnix = std::min(ended.startUnix, backend.Now().UnixSeconds());
            ended.durationSeconds = int(backend.Now().UnixSeconds() - ended.startUnix);
        });
    backend.On<wire::FeatureInstanceDebugSetParentReq, wire::FeatureInstanceDebugSetParentResp>(
        Method("DebugSetParent"), [this](auto& request, auto&, auto&) {
            // Changes the timed instances whose container is named, several if they share it.
            // Container ids that match none are passed over without an error.
            for (Timed& timed : state.timed)
                for (const std::string& id : request.container_ids())
                    if (id == timed.containerId) timed.parentContainerId = request.parent_container_id();
        });
}

static void Tell(const std::string& id, const StandInInstances::Config& config, wire::FeatureInstanceConfig& told) {
    told.set_id(id);
    told.set_feature_id(config.featureId);
    told.set_name(config.name);
    told.set_description(config.description);
    told.set_value(config.value);
    told.set_deprecated(config.deprecated);
}

void StandInInstances::AddConfigs() {
    backend.On<wire::FeatureInstanceGetConfigsReq, wire::FeatureInstanceGetConfigsResp>(
        Method("GetConfigs"), [this](auto& request, auto& answer, auto&) {
            for (const auto& [id, config] : state.configs)
                if (config.featureId == request.feature_id()) Tell(id, config, *answer.add_configs());
        });
    backend.On<wire::FeatureInstanceUpsertConfigReq, wire::FeatureInstanceUpsertConfigResp>(
        Method("UpsertConfig"), [this](auto& request, auto& answer, auto&) {
            const wire::FeatureInstanceConfig& sent = request.config();
            // Only a configuration sent without an id uses up a number. One sent with an id
            // replaces what is stored under it, or is added.
            const std::string id = sent.id().empty() ? "config-" + std::to_string(++state.created) : sent.id();
            // The record is replaced as a whole, so a field the caller left out goes back to its
            // default instead of keeping its old value.
            state.configs[id] = {sent.feature_id(), sent.name(), sent.description(), sent.value(), sent.deprecated()};
            Tell(id, state.configs[id], *answer.mutable_config());
        });
    backend.On<wire::FeatureInstanceDeleteConfigReq, wire::FeatureInstanceDeleteConfigResp>(
        Method("DeleteConfig"), [this](auto& request, auto&, auto&) {
            // erase returns how many entries it removed, so 0 means that the id was unknown.
            if (!state.configs.erase(request.config_id()))
                throw RpcException({StatusCode::NotFound, "No such configuration."});
        });
}

}
