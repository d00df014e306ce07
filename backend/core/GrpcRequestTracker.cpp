#include "backend/core/GrpcRequestTracker.h"

#include "backend/core/NakamaLogger.h"
#include "engine/base/EnumName.h"
#include "engine/base/Text.h"
#include "engine/scene/Time.h"
#include "engine/ui/DebugWindow.h"
#include "nakama.pb.h"
#include "sdk/AppServices.h"
#include "sdk/util/Extensions.h"

namespace wire = nakama::api;

namespace Nakama {

int64_t GrpcRequestTracker::GetMessageSize(const Message& message) { return int64_t(message.ByteSizeLong()) + 5; }

CallStatus GrpcRequestTracker::MapToCallStatus(StatusCode status) {
    if (status < StatusCode::OK || status > StatusCode::Unauthenticated) throw ArgumentOutOfRangeException("status");
    return status == StatusCode::OK        ? CallStatus::Success
           : status == StatusCode::Unknown ? CallStatus::Unknown
                                           : CallStatus::Failure;
}

// What the server is told about the player.
static void TrackObParams(const wire::OBParams& params) {
    std::string custom;
    for (const auto& [key, value] :
        std::map<std::string, std::string>(params.custom_params().begin(), params.custom_params().end()))
        custom += (custom.empty() ? "[" : ", [") + key + ", " + value + "]";
    NakamaLogger::Tracking().Info(
        "ObParams: AppVersion=" + params.app_version() + ", BundleId=" + params.bundle_id() +
        ", Platform=" + params.platform() + ", UserId=" + params.user_id() + ", DvkVersion=" + params.dvk_version() +
        ", AdvertisingId=" + params.advertising_id() + ", AdjustAdId=" + params.adjust_ad_id() +
        ", DeveloperDeviceId=" + params.developer_device_id() + ", DeviceManufacturer=" + params.device_manufacturer() +
        ", DeviceModel=" + params.device_model() + ", Locale=" + params.locale() +
        ", SessionId=" + params.session_id() + ", " +
        Format("AppOpenCount={0}, GamesCount={1}, SessionsCount={2}, ", params.app_open_count(), params.games_count(),
            params.sessions_count()) +
        Format("BestScore={0}, Level={1}, WinRate={2}, ", params.best_score(), params.level(), params.win_rate()) +
        Format("ActivityDaysCount={0}, DaysSinceInstall={1}, ", params.activity_days_count(),
            params.days_since_install()) +
        Format("LastActiveSince={0}, ", params.last_active_since()) + "CustomParams=[" + custom + "]");
}

static void TrackObParamsOf(const Message& request) {
    if (auto* init = dynamic_cast<const wire::OnSessionInitReq*>(&request); init && init->has_ob_params())
        TrackObParams(init->ob_params());
    if (auto* list = dynamic_cast<const wire::FeatureInstanceListReq*>(&request); list && list->has_ob_params())
        TrackObParams(list->ob_params());
}

struct GrpcRequestTracker::Tracked {
    int64_t id = 0;
    std::string method;
    double start = Time::RealSinceStart();
    std::shared_ptr<INakamaProfiler> profiler;
    bool isTraced = false;

    TimeSpan Elapsed() const { return TimeSpan::FromSeconds(Time::RealSinceStart() - start); }
    void End(int64_t responseBytes, TimeSpan elapsed, CallStatus end, const std::string& error) const {
        if (profiler) profiler->TrackRequestEnd(id, responseBytes, elapsed, end, error);
    }
    void OnEnd(int64_t responseBytes, StatusCode status, const std::string& error) const {
        const TimeSpan elapsed = Elapsed();
        End(responseBytes, elapsed, MapToCallStatus(status), error);
        if (!isTraced) return;
        const double ms = elapsed.TotalMilliseconds();
        if (status == StatusCode::OK)
            NakamaLogger::Tracking().InfoFormat(
                "[{0}] Request completed: {1} (duration: {2:F2}ms, response size: {3} bytes)", id, method, ms,
                responseBytes);
        else if (status == StatusCode::Cancelled || status == StatusCode::DeadlineExceeded ||
                 status == StatusCode::Unavailable)
            NakamaLogger::Tracking().WarnFormat("[{0}] Request failed (transient): {1} - {2}: {3} (duration: {4:F2}ms)",
                id, method, EnumName(status), error, ms);
        else
            NakamaLogger::Tracking().ErrorFormat(
                "[{0}] Request failed: {1} - {2}: {3} (duration: {4:F2}ms)", id, method, EnumName(status), error, ms);
    }
};

AsyncUnaryCall GrpcRequestTracker::AsyncUnary(UnaryCall call, const CallStage& next) {
    const auto tracked = std::make_shared<Tracked>();
    tracked->id = ++lastId;
    tracked->method = call.method;
    tracked->profiler = profiler;
    tracked->isTraced = enableTraceLogs;
    const int64_t size = GetMessageSize(*call.request);
    if (profiler) profiler->TrackRequestStart(tracked->id, call.method, size);
    if (enableTraceLogs) {
        NakamaLogger::Tracking().InfoFormat(
            "[{0}] Request started: {1} (size: {2} bytes)", tracked->id, call.method, size);
        TrackObParamsOf(*call.request);
    }
    try {
        AsyncUnaryCall running = next(std::move(call));
        running.response = Watch(running.response, tracked);
        return running;
    } catch (const std::exception& error) {
        const TimeSpan elapsed = tracked->Elapsed();
        tracked->End(0, elapsed, CallStatus::Broken, error.what());
        if (enableTraceLogs)
            NakamaLogger::Tracking().ErrorFormat("[{0}] Request failed: {1} - {2} (duration: {3:F2}ms)", tracked->id,
                tracked->method, error.what(), elapsed.TotalMilliseconds());
        throw;
    }
}

Task<std::shared_ptr<const Message>> GrpcRequestTracker::Watch(
    Task<std::shared_ptr<const Message>> response, std::shared_ptr<Tracked> call) {
    try {
        const std::shared_ptr<const Message> answer = co_await response;
        call->OnEnd(GetMessageSize(*answer), StatusCode::OK, "");
        co_return answer;
    } catch (const RpcException& refusal) {
        call->OnEnd(0, refusal.Code(), refusal.Message());
        throw;
    } catch (const std::exception& error) {
        call->OnEnd(0, StatusCode::Unknown, error.what());
        throw;
    }
}

// ---- The profiler

NakamaProfiler::NakamaProfiler(std::shared_ptr<IAppLifecycleService> lifecycleService)
    : lifecycle(std::move(lifecycleService)) {
    if (!lifecycle) throw ArgumentNullException("lifecycleService");
}

void NakamaProfiler::Dispose() {
    isDisposed = true;
    Stop();
}
void NakamaProfiler::Start() {
    Stop();
    if (isDisposed) return;
    lifecycle->lateUpdated.Add(shared_from_this(), &NakamaProfiler::OnLateUpdate);
}
void NakamaProfiler::Stop() { lifecycle->lateUpdated.Remove(shared_from_this(), &NakamaProfiler::OnLateUpdate); }

void NakamaProfiler::TrackRequestStart(int64_t id, const std::string& method, int64_t requestBytes) {
    auto record = std::make_shared<CallRecord>();
    record->id = id;
    record->methodName = method;
    record->requestBytes = requestBytes;
    record->startTime = DateTime::UtcNow();
    requests.emplace(id, std::move(record));
}

void NakamaProfiler::TrackRequestEnd(
    int64_t id, int64_t responseBytes, TimeSpan duration, CallStatus status, const std::string& errorMessage) {
    const auto found = requests.find(id);
    if (found == requests.end()) return;
    CallRecord& record = *found->second;
    record.responseBytes = responseBytes;
    record.elapsed = duration;
    record.errorMessage = errorMessage;
    record.status = status;
    record.state = CallState::Completed;
}

static const char* ColorOf(const CallRecord& record) {
    if (record.state == CallState::Pending) return "#00FFFF";
    if (record.status != CallStatus::Success) return "#FF0000";
    return record.ElapsedTime().TotalMilliseconds() > 500 ? "#FFEB04" : "#00FF00";
}

void NakamaProfiler::OnLateUpdate(float) {
    for (auto next = requests.begin(); next != requests.end();) {
        const auto [id, record] = *next++;
        RequestFrameData row;
        const bool isKnown = requestsFrameData.TryGetValue(id, row);
        if (!isKnown) displayLogs.push_back(record);
        if (!isKnown || row.state != record->state) {
            const auto shortened = [](const std::string& text) {
                return BlittableString128(IsBlank(text) ? "" : StringExtensions::TruncateToBytes(text, 125));
            };
            row = {id, shortened(record->methodName), shortened(record->errorMessage), record->state, record->status,
                int(record->ElapsedTime().TotalMilliseconds()), record->requestBytes, record->responseBytes};
            requestsFrameData.Add(id, row);
        }
        if (record->state == CallState::Pending) continue;
        requests.erase(id);
        requestsFrameData.Remove(id);
    }
    while (displayLogs.size() > 50) displayLogs.pop_front();

    if (!showsOverlay || !DebugWindow::Begin("Nakama Profiler")) return;
    DebugWindow::Text("ID  Method  State  Time  In/Out");
    for (auto record = displayLogs.rbegin(); record != displayLogs.rend(); ++record)
        DebugWindow::Text(Format("<color={0}>{1}</color>", ColorOf(**record), Describe(**record)));
    DebugWindow::End();
}

static std::string SizeText(int64_t bytes) {
    if (bytes == 0) return "-";
    return bytes < 1024 ? Format("{0} B", bytes) : Format("{0:F1} KB", double(bytes) / 1024);
}

std::string NakamaProfiler::Describe(const CallRecord& record) {
    const bool isPending = record.state == CallState::Pending;
    const std::string line = Format("{0}  {1}  {2}  {3}  {4} / {5}", record.id, record.ShortMethodName(),
        isPending                              ? "..."
        : record.status == CallStatus::Success ? "OK"
                                               : "ERR",
        isPending ? "-" : Format("{0:F0}ms", record.ElapsedTime().TotalMilliseconds()), SizeText(record.requestBytes),
        SizeText(record.responseBytes));
    return record.errorMessage.empty() ? line : line + "\n         " + record.errorMessage;
}

}
