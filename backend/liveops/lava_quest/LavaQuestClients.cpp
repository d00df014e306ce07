/*
 * Talks to the quest's gRPC service: builds each request, traces it to the log, sends it as the
 * signed-in user and maps the answer to the package's own types. Both clients, the normal one and
 * the testers' one, go through the same Ask, which takes the mapping as a function. The mappers
 * throw on an epic failure or an enum number outside the known range, so such an answer never
 * reaches the caller as data. An answer without data is not an error and becomes a null pointer.
 */
#include "backend/liveops/lava_quest/LavaQuestClients.h"

#include "backend/accounts/WireMapping.h"
#include "backend/core/GrpcClient.h"
#include "backend/core/WireRecords.h"
#include "backend/liveops/lava_quest/LavaQuestFeature.h"
#include "engine/async/Worker.h"
#include "ruvo_dazar.pb.h"
#include <google/protobuf/util/json_util.h>

namespace Nakama::LavaQuest {

// ---- From and to the wire

// The number itself; both sides know those from 0 to the last one.
static int Known(int number, int last, const char* typeName) {
    // Protobuf keeps enum numbers it doesn't know, so a newer server can send one. Casting it
    // unchecked would give an enum value that no switch or comparison expects. With last = 4, the
    // numbers 0 to 4 pass while 5 and -1 throw.
    if (number < 0 || number > last)
        throw InvalidOperationException(Format("Unknown {0} value: {1}.", typeName, number));
    return number;
}

static void ThrowIfEpicFailure(bool isFailure) {
    // Comes as a flag inside an otherwise successful answer, so the call's gRPC status doesn't
    // show it and each mapper has to ask.
    if (isFailure) throw InvalidOperationException("Server returned an epic failure for the Lava Quest request.");
}

// The state is a separate argument because on the wire it belongs to the data around the run, not
// to the run.
static LavaQuestRunPtr MapRun(const wire::LavaQuestRun& run, wire::LavaQuestRunStatus state) {
    const auto mapped = std::make_shared<LavaQuestRun>();
    mapped->runId = run.run_id();
    mapped->currentStep = run.current_step();
    mapped->resurrectCount = run.resurrect_count();
    mapped->prize = ToMap(run.prize());
    mapped->survivorsPerStep.assign(run.survivors_per_step().begin(), run.survivors_per_step().end());
    // The cast takes the number over unchanged, so the local enum must keep the wire's numbering.
    mapped->SetState(LavaQuestRunState(Known(state, wire::LavaQuestRunStatus_MAX, "LavaQuestRunStatus")));
    // Has to come after the step and the survivors per step are filled in; the current number of
    // survivors isn't set from the wire here.
    mapped->RefreshSurvivors();
    return mapped;
}

static LavaQuestInfo MapInfo(const wire::LavaQuestInfo& info) {
    LavaQuestInfo mapped{.totalLevels = info.total_levels(), .totalParticipants = info.total_participants()};
    mapped.prize = ToMap(info.prize());
    mapped.tags = ToMap(info.tags());
    if (info.has_current_cycle_timing()) mapped.currentCycleTiming = FromWire(info.current_cycle_timing());
    // Left unset when the server sends none. For the failure config below that matters: the cycle
    // gate treats a missing config as one that blocks after a loss, but a config with max_failures
    // 0 as one that doesn't.
    if (info.has_resurrect_settings())
        mapped.resurrectSettings = LavaQuestResurrectSettings{info.resurrect_settings().max_resurrect()};
    if (info.has_failure_config())
        mapped.failureConfig = {info.failure_config().max_failures(), info.failure_config().failure_cooldown_seconds()};
    return mapped;
}

// Works for each answer type with epic_failure and data, which sync, start and the debug calls
// share. The failure is checked first, so data that come along with one are dropped.
template <class Answer> static LavaQuestDataPtr MapData(const Answer& answer) {
    ThrowIfEpicFailure(answer.epic_failure());
    if (!answer.has_data()) return nullptr;
    const wire::LavaQuestData& data = answer.data();
    const auto mapped = std::make_shared<LavaQuestData>();
    // The state is read just when there is a run; without one it is ignored, whatever its number.
    if (data.has_run()) mapped->run = MapRun(data.run(), data.state());
    if (data.has_cooldown()) mapped->cooldown = FromWire(data.cooldown());
    mapped->startedCount = data.started_count();
    if (data.has_info()) mapped->info = MapInfo(data.info());
    return mapped;
}

static ILavaQuestClient::Configs MapConfigs(const wire::LavaQuestGetConfigsResp& answer) {
    ILavaQuestClient::Configs configs;
    // Containers that the server leaves out are missing from the map too, so a caller can't count
    // on an entry for each id it asked for.
    for (const auto& [containerId, config] : answer.configs()) configs[containerId] = {config.cycle_duration_secs()};
    return configs;
}

static LavaQuestClientSyncResult MapSyncResult(const wire::LavaQuestSyncResp& answer) {
    // Mapped before the status is looked at, so an epic failure is reported as such even if the
    // status number is unknown as well.
    const LavaQuestDataPtr data = MapData(answer);
    return {LavaQuestSyncStatus(Known(answer.status(), wire::LavaQuestSyncStatus_MAX, "LavaQuestSyncStatus")), data};
}

static LavaQuestStartResult MapStartResult(const wire::LavaQuestStartResp& answer) {
    using enum LavaQuestStartStatus;
    // A table rather than a cast, because the local enum also has RunInProgress, which the device
    // itself gives when it blocks a start. The position is the wire's number: 3 gives
    // RequiresSync. The order must follow the wire, and a new status goes at the end.
    constexpr LavaQuestStartStatus byWireNumber[] = {Ok, BlockedUnclaimedPrize, Cooldown, RequiresSync, AlreadyClaimed};
    const LavaQuestDataPtr data = MapData(answer);
    // The table's length sets the limit, so 5 throws instead of reading past the end.
    return {byWireNumber[Known(answer.status(), int(std::size(byWireNumber)) - 1, "LavaQuestStartStatus")], data};
}

static void ToProtoSyncSnapshot(const LavaQuestLocalRunSnapshot& snapshot, wire::LavaQuestRunState& state) {
    state.set_run_id(snapshot.runId);
    state.set_current_step(snapshot.currentStep);
    state.set_resurrect_count(snapshot.resurrectCount);
    state.set_updated_at_unix(snapshot.updatedAtUnix);
    // Checked on the way out too: a state that the wire has no number for throws here rather than
    // being sent.
    state.set_run_status(
        wire::LavaQuestRunStatus(Known(int(snapshot.runStatus), wire::LavaQuestRunStatus_MAX, "LavaQuestRunState")));
}

// ---- The calls

// On a worker: the first text of a message takes longer than a frame has.
static void TraceOutgoing(const char* method, const Message& request) {
    // The request is a local of the calling method and may be gone by the time the worker runs, so
    // the worker gets its own copy. New gives an empty message of the same concrete type, and the
    // shared pointer owns it.
    const std::shared_ptr<Message> copy(request.New());
    copy->MergeFrom(request);
    Worker::Start([method, copy] {
        google::protobuf::util::JsonPrintOptions options;
        // Without this, fields at their default are left out, and a step of 0 would look like a
        // missing one.
        options.always_print_primitive_fields = true;
        std::string json;
        // A request that can't be printed costs just its log text; the call itself goes on.
        if (!google::protobuf::util::MessageToJsonString(*copy, &json, options).ok()) json = "?";
        LavaQuestRpcTrace::Log(Format("{0} request={1}", method, json));
    });
}

namespace {
template <class Interface> class QuestClient : public GrpcClient<Interface> {
public:
    // Keeps the bare pointer, so the name must outlive the client; both callers pass literals.
    explicit QuestClient(const char* name) : GrpcClient<Interface>("nakama.api.LavaQuest"), name(name) {}
    void Initialize(const std::shared_ptr<INakamaServer>& newServer) override {
        // The base goes first, so the log line appears just when it hasn't thrown.
        GrpcClient<Interface>::Initialize(newServer);
        LavaQuestLogger::Service().InfoFormat("{0} initialized", name);
    }

protected:
    template <class Reply, class Mapped>
    Task<Mapped> Ask(
        const char* method, const Message& request, CancellationToken token, Mapped (*map)(const Reply&)) const {
        // Before sending, so the log has the request even when the call then fails.
        TraceOutgoing(method, request);
        // Reply and Mapped are deduced from the mapping function, so passing a different mapper is
        // all it takes to change the result's type.
        return this->template SendAsUser<Reply>(method, request, std::move(token), map);
    }

private:
    const char* name;
};

class GrpcLavaQuestClient final : public QuestClient<ILavaQuestClient> {
public:
    GrpcLavaQuestClient() : QuestClient("GrpcLavaQuestClient") {}
    Task<Configs> GetConfigsAsync(std::vector<std::string> containerIds, CancellationToken token) override {
        wire::LavaQuestGetConfigsReq request;
        for (const std::string& id : containerIds) request.add_container_ids(id);
        return Ask("LavaQuestGetConfigs", request, token, &MapConfigs);
    }
    Task<LavaQuestClientSyncResult> SyncAsync(
        std::string containerId, std::optional<LavaQuestLocalRunSnapshot> snapshot, CancellationToken token) override {
        // Filling in the snapshot can throw on an unknown state. The wrapper turns that into a
        // failed task, so a caller has one place to handle errors.
        return FailingAsTask([&] {
            auto request = RequestFor<wire::LavaQuestSyncReq>(containerId);
            // Without a snapshot the field stays unset, which the server can tell apart from a
            // snapshot of zeros.
            if (snapshot) ToProtoSyncSnapshot(*snapshot, *request.mutable_state());
            return Ask("LavaQuestSync", request, token, &MapSyncResult);
        });
    }
    Task<LavaQuestStartResult> StartAsync(std::string containerId, CancellationToken token) override {
        return Ask("LavaQuestStart", RequestFor<wire::LavaQuestStartReq>(containerId), token, &MapStartResult);
    }
};

class GrpcLavaQuestDebugClient final : public QuestClient<ILavaQuestDebugClient> {
public:
    GrpcLavaQuestDebugClient() : QuestClient("GrpcLavaQuestDebugClient") {}
    Task<LavaQuestDataPtr> SetSurvivorsAsync(
        std::string containerId, std::vector<int> survivorsPerStep, CancellationToken token) override {
        auto request = RequestFor<wire::LavaQuestSetSurvivorsDebugReq>(containerId);
        for (const int survivors : survivorsPerStep) request.add_num_survivors_per_step(survivors);
        // A template has no single address, so the answer type must be spelled out here, and it
        // must be the one that belongs to this call.
        return Ask("LavaQuestSetSurvivorsDebug", request, token, &MapData<wire::LavaQuestSetSurvivorsDebugResp>);
    }
    Task<LavaQuestDataPtr> ResetRunAsync(std::string containerId, CancellationToken token) override {
        return Ask("LavaQuestResetRunDebug", RequestFor<wire::LavaQuestResetRunDebugReq>(containerId), token,
            &MapData<wire::LavaQuestResetRunDebugResp>);
    }
    Task<LavaQuestDataPtr> ClearRunAsync(std::string containerId, CancellationToken token) override {
        return Ask("LavaQuestClearRunDebug", RequestFor<wire::LavaQuestClearRunDebugReq>(containerId), token,
            &MapData<wire::LavaQuestClearRunDebugResp>);
    }
};
}

// Returns the client not yet initialized; it needs Initialize with a server before its first call.
std::shared_ptr<ILavaQuestClient> MakeLavaQuestClient() { return std::make_shared<GrpcLavaQuestClient>(); }
std::shared_ptr<ILavaQuestDebugClient> MakeLavaQuestDebugClient() {
    return std::make_shared<GrpcLavaQuestDebugClient>();
}

}
