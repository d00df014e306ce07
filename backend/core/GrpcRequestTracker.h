#pragma once
#include "backend/core/NakamaServer.h"
#include "engine/base/DateTime.h"
#include "sdk/util/ProfilerValues.h"
#include <deque>

class IAppLifecycleService;

namespace Nakama {

enum class CallState { Pending, Completed };
enum class CallStatus { Success, Failure, Unknown, Broken };       // Broken: it was never sent

// Told of every call, for testers.
class INakamaProfiler {
public:
    virtual ~INakamaProfiler() = default;
    virtual void ShowDebugOverlay(bool show) = 0;
    virtual void Start() = 0;
    virtual void Stop() = 0;
    virtual void TrackRequestStart(int64_t id, const std::string& method, int64_t requestBytes) = 0;
    virtual void TrackRequestEnd(
        int64_t id, int64_t responseBytes, TimeSpan duration, CallStatus status, const std::string& errorMessage) = 0;
};

// Numbers every call, measures it, and writes what becomes of it to the log when that is switched on.
class GrpcRequestTracker final : public IInterceptor {
public:
    GrpcRequestTracker(std::shared_ptr<INakamaProfiler> profiler, bool enableTraceLogs)
        : profiler(std::move(profiler)), enableTraceLogs(enableTraceLogs) {}
    void Start() override {
        if (profiler) profiler->Start();
    }
    void Stop() override {
        if (profiler) profiler->Stop();
    }
    AsyncUnaryCall AsyncUnary(UnaryCall call, const CallStage& next) override;

    static CallStatus MapToCallStatus(StatusCode status);
    static int64_t GetMessageSize(const Message& message);      // on the wire, with gRPC's five bytes before it

private:
    struct Tracked;
    static Task<std::shared_ptr<const Message>> Watch(
        Task<std::shared_ptr<const Message>> response, std::shared_ptr<Tracked> call);
    std::shared_ptr<INakamaProfiler> profiler;
    bool enableTraceLogs;
    int64_t lastId = 0;                         // calls are numbered from 1
};

// One call as the profiler shows it.
struct CallRecord {
    int64_t id = 0;
    std::string methodName;
    CallState state = CallState::Pending;
    CallStatus status = CallStatus::Success;
    std::optional<TimeSpan> elapsed;            // none while it runs
    int64_t requestBytes = 0, responseBytes = 0;
    std::string errorMessage;
    DateTime startTime;
    TimeSpan ElapsedTime() const { return elapsed ? *elapsed : DateTime::UtcNow() - startTime; }
    std::string ShortMethodName() const { return methodName.substr(methodName.rfind('/') + 1); }
};

// Keeps the last calls and lists them in the developers' window. No start-up path makes one.
class NakamaProfiler final : public INakamaProfiler,
                             public IDisposable,
                             public std::enable_shared_from_this<NakamaProfiler> {
public:
    struct RequestFrameData {
        int64_t id = 0;
        BlittableString128 method, error;
        CallState state = CallState::Pending;
        CallStatus status = CallStatus::Success;
        int elapsedMs = 0;
        int64_t requestBytes = 0, responseBytes = 0;
    };
    explicit NakamaProfiler(std::shared_ptr<IAppLifecycleService> lifecycleService);
    void ShowDebugOverlay(bool show) override { showsOverlay = show; }
    void Dispose() override;                    // for good: it never starts again
    void Start() override;
    void Stop() override;
    void TrackRequestStart(int64_t id, const std::string& method, int64_t requestBytes) override;
    void TrackRequestEnd(int64_t id, int64_t responseBytes, TimeSpan duration, CallStatus status,
        const std::string& errorMessage) override;

    ProfilerFrameData<int64_t, RequestFrameData> requestsFrameData{512};
    const std::deque<std::shared_ptr<CallRecord>>& DisplayLogs() const {  // the last 50, oldest first
        return displayLogs;
    }
    static std::string Describe(const CallRecord& record);      // "7  Echo  OK  12ms  5 B / 16 B"

private:
    void OnLateUpdate(float seconds);
    std::shared_ptr<IAppLifecycleService> lifecycle;
    std::map<int64_t, std::shared_ptr<CallRecord>> requests;
    std::deque<std::shared_ptr<CallRecord>> displayLogs;
    bool showsOverlay = true, isDisposed = false;
};

}
