/*
 * Takes events from the game's side, stores them through EventFiles and sends closed files to the
 * gateway in the background. TrackEvent filters by name and appends; a periodic timer calls
 * BatchSender::Tick, which closes the current file, takes the waiting ones and sends a few at a
 * time. The answer decides a file's fate: success deletes it, a 400 reports and deletes it, and
 * other failures put it back and slow the passes down. EventFiles is what both sides share, and
 * its lock lets them work from different threads. Initialise must come before the first event.
 */
#include "sdk/analytics/Tracker.h"

#include "engine/async/Worker.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/PerRun.h"
#include "engine/base/Text.h"
#include "engine/platform/Files.h"
#include "sdk/Dravik.h"
#include "sdk/PlatformUtils.h"
#include "sdk/analytics/AnalyticsApi.h"
#include "sdk/analytics/AnalyticsConfig.h"
#include "sdk/analytics/AnalyticsLogger.h"
#include "sdk/analytics/EventFiles.h"
#include "sdk/analytics/KelEvent.h"
#include "sdk/util/Extensions.h"
#include <algorithm>

namespace {
constexpr const char* tag = "Tracker";
constexpr int MAX_SUSPEND_SENDING_COUNT = 16;
// After days without a network hundreds of files wait. All at once they would crowd a slow one until none got through
// in time, and then begin anew.
constexpr int MostFilesUnderWay = 6;

// From any thread.
void Report(const std::exception_ptr& error) {
    // The exception is thrown again just to sort it by type: failures of the disk become plain
    // error lines, everything else goes to the SDK's exception log.
    DravikMainThreadExecutor::Execute([error] {
        try {
            std::rethrow_exception(error);
        } catch (const IOException& fault) {
            AnalyticsLogger::WrappedLogError(tag, fault.what());
        } catch (const UnauthorizedAccessException& fault) {
            AnalyticsLogger::WrappedLogError(tag, fault.what());
        } catch (...) {
            Dravik::LogException(error);
        }
    });
}

// Keeps a failed step from stopping those after it: if closing the current file throws, the files
// closed earlier are still sent.
void Guarded(const auto& step) try { step(); } catch (...) {
    Report(std::current_exception());
}

void DeleteFile(const std::string& path) {
    Guarded([&] { Files::Delete(path); });
}

// What the timer's thread works with. Each initialisation makes a new one over the same files.
class BatchSender : public std::enable_shared_from_this<BatchSender> {
public:
    BatchSender(std::shared_ptr<EventFiles> files, int lifeTimeInDays, bool hasGateway)
        : files(std::move(files)),
          bundleId(PlatformUtils::BundleId()),
          lifeTimeInDays(lifeTimeInDays),
          hasGateway(hasGateway) {}

    void Tick() try {
        // With suspendSending at 0 a pass runs on each tick; at 4, three ticks return here and the
        // fourth sends.
        if (++currentSendingCount < suspendSending) return;
        currentSendingCount = 0;
        SendEvents();
    } catch (...) {
        DravikMainThreadExecutor::Execute(
            [error = std::current_exception()] { AnalyticsLogger::WrappedCustomLogException(tag, error); });
    }

private:
    void SendEvents() {
        // Closing on each pass sends fresh events without waiting for the file to reach its
        // limits. Without a gateway a pass only removes files that are too old, so every 16th tick
        // is enough.
        if (hasGateway) Guarded([this] { files->CloseCurrent(); });
        else suspendSending = MAX_SUSPEND_SENDING_COUNT;
        const DateTime now = DateTime::UtcNow();
        // TakeClosed empties the list, so a file that is neither deleted nor sent in this pass has
        // to be put back.
        for (const EventFiles::Closed& file : files->TakeClosed()) {
            // Age counts from the last write, and the check comes first, so an outdated file goes
            // even if it was never sent.
            if ((now - file.lastWrite).TotalDays() > lifeTimeInDays) DeleteFile(file.path);
            else if (hasGateway && filesUnderWay < MostFilesUnderWay) Guarded([&] { Send(file); });
            else files->PutBack(file);
        }
    }

    void Send(const EventFiles::Closed& file) {
        const std::vector<std::string> events = Split(Files::Read(file.path), "\n", true);
        if (events.empty()) return;
        filesUnderWay++;
        // The callback holds the sender itself, so an answer that arrives after a new Initialise
        // still finds a living object.
        AnalyticsApi::SendEvents(
            events, bundleId, [self = shared_from_this(), file, events](bool succeeded, std::optional<int> status) {
                self->filesUnderWay--;
                if (succeeded) {
                    self->suspendSending = 0;
                    DeleteFile(file.path);
                } else if (status == 400) {
                    // The same content would be refused again, so the file is not put back, and
                    // the pace of the passes stays as it is.
                    KelRejectedEventFileHandler::HandleBadRequest(file.path, events);
                } else {
                    self->BackOff();
                    self->files->PutBack(file);
                }
            });
    }

    void BackOff() {
        int ticks = suspendSending;
        // Failures in a row give 2, 4, 8, 16 and then stay at 16; one success sets it back to 0.
        // If another thread changes the value in between, the exchange fails, loads the new value
        // into ticks and doubles that.
        while (!suspendSending.compare_exchange_weak(ticks, std::clamp(2 * ticks, 2, MAX_SUSPEND_SENDING_COUNT))) {
        }
    }

    const std::shared_ptr<EventFiles> files;
    const std::string bundleId;
    const int lifeTimeInDays;
    const bool hasGateway;
    std::atomic<int> currentSendingCount = 0;   // ticks since the last pass
    std::atomic<int> suspendSending = 0;        // ticks that a pass waits for
    std::atomic<int> filesUnderWay = 0;
};

struct Tracking {
    AnalyticsConfig config;
    std::vector<std::string> enabledEvents;
    std::shared_ptr<EventFiles> files;          // none until it is initialised
    std::shared_ptr<BatchSender> sender;
    PeriodicTimer sendEventsTimer;
};
PerRun<Tracking> tracking;
}

std::string Tracker::SaveFolder() { return Files::SaveFolder() + "/MavrinAnalyticsSDK/"; }

void Tracker::Initialise(const AnalyticsConfig& config, const std::string& proxyServer, const std::string& gatewayUrl) {
    tracking->config = config;
    tracking->enabledEvents = config.EnabledEvents();
    AnalyticsApi::SetAnalyticsGatewayUrl(gatewayUrl);
    AnalyticsApi::SetProxyServer(proxyServer);
    // Made once and kept by later initialisations, as a second search of the folder would list
    // waiting files twice. It also has to precede the first Append, or the file being written
    // would be taken for a closed one.
    if (!tracking->files) {
        tracking->files = std::make_shared<EventFiles>(SaveFolder());
        Guarded([] { tracking->files->FindEarlierOnes(); });
    }
    // It must be owned by a shared_ptr, because Send calls shared_from_this.
    tracking->sender = std::make_shared<BatchSender>(tracking->files, config.eventLifeTimeInDays, !gatewayUrl.empty());
    Start();
}

void Tracker::Start() {
    if (!tracking->sender) return;
    // Replaces the former timer. After Stop, Start goes on with the same sender and its counts.
    // The interval is at least one second.
    tracking->sendEventsTimer = PeriodicTimer(
        std::max(tracking->config.waitIntervalSeconds, 1), [sender = tracking->sender] { sender->Tick(); });
}

void Tracker::Stop() { tracking->sendEventsTimer.Stop(); }

void Tracker::TrackEvent(const KelEvent& event) { TrackEventOptimized(event); }

void Tracker::TrackEventOptimized(const PersistableAnalyticsEvent& event) {
    const std::string name = event.GetName();
    if (!tracking->files)
        return AnalyticsLogger::WrappedLogError(
            tag, "Can't track event: " + name + " because the Tracker is not initialised");
    // An empty list of enabled events lets every name through.
    if (!tracking->enabledEvents.empty() && !std::ranges::count(tracking->enabledEvents, name))
        return AnalyticsLogger::WrappedLog(tag, "Event ignored: " + name);
    // A refusal by the disk is reported, not thrown at whoever raised the event.
    Guarded([&] { tracking->files->Append(event.ToJson(), tracking->config); });
}

void Tracker::FlushPendingEvents() {
    if (tracking->files) Guarded([] { tracking->files->Flush(); });
}

void KelRejectedEventFileHandler::HandleBadRequest(const std::string& path, const std::vector<std::string>& events) {
    DravikMainThreadExecutor::Execute([path, events] { HandleBadRequestOnMainThread(path, events); });
}

void KelRejectedEventFileHandler::HandleBadRequestOnMainThread(
    const std::string& path, const std::vector<std::string>& events) {
    // Each line should be a whole JSON object, so one that does not end in a brace was probably
    // cut off.
    const bool isTruncationLikely =
        std::ranges::any_of(events, [](const std::string& line) { return !line.ends_with('}'); });
    AnalyticsLogger::WrappedLogError(tag,
        Format(
            "KEL rejected the event file (total={0} truncation_likely={1}). Please check the events console for more information.",
            events.size(), isTruncationLikely));
    DeleteFile(path);
}
