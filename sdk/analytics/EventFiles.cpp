#include "sdk/analytics/EventFiles.h"

#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/platform/Files.h"
#include "sdk/analytics/AnalyticsConfig.h"
#include <algorithm>
#include <cstring>

namespace {
constexpr int FLUSH_BATCH_SIZE = 10;
constexpr size_t EVENT_FILE_STREAM_BUFFER_CHARS = 65536;

IOException Failure(const std::string& path) { return IOException(path + ": " + std::strerror(errno)); }
}

void EventFiles::FindEarlierOnes() {
    Files::MakeFolder(folder);
    std::vector<FileInfo> found = Files::List(folder);
    std::ranges::stable_sort(found, {}, [](const FileInfo& file) { return file.changed.Ticks(); });
    for (const FileInfo& file : found)
        if (!file.isFolder && !file.name.starts_with('.')) PutBack({folder + file.name, file.changed});
}

void EventFiles::Append(std::string event, const AnalyticsConfig& limits) {
    std::erase(event, '\n');
    if (event.empty()) return;
    const DateTime now = DateTime::UtcNow();
    const std::lock_guard lock(CurrentFileLock);
    if (currentFileEventCount >= limits.maxNumberOfEventsPerFile ||
        now.UnixSeconds() - currentFileTimeStamp >= limits.fileIntervalInSeconds)
        CloseWriter();
    if (!writer) OpenNew();
    unflushed += event + '\n';
    current.lastWrite = now;
    currentFileEventCount++;
    if (++unflushedEventCount >= FLUSH_BATCH_SIZE || unflushed.size() >= EVENT_FILE_STREAM_BUFFER_CHARS) FlushWriter();
}

void EventFiles::Flush() {
    const std::lock_guard lock(CurrentFileLock);
    FlushWriter();
}

void EventFiles::CloseCurrent() {
    const std::lock_guard lock(CurrentFileLock);
    CloseWriter();
}

std::vector<EventFiles::Closed> EventFiles::TakeClosed() {
    const std::lock_guard lock(CurrentFileLock);
    return std::exchange(eventFilesToSend, {});
}

void EventFiles::PutBack(Closed file) {
    const std::lock_guard lock(CurrentFileLock);
    eventFilesToSend.push_back(std::move(file));
}

// A clock that was set back must not lead to a file of an earlier run.
void EventFiles::OpenNew() {
    const DateTime now = DateTime::UtcNow();
    do current.path = Format("{0}events_{1}_{2}.json", folder, now.UnixMilliseconds(), ++fileSequence);
    while (Files::Exists(current.path));
    writer.reset(std::fopen(current.path.c_str(), "wb"));
    if (!writer) throw Failure(current.path);
    currentFileTimeStamp = now.UnixSeconds();
    currentFileEventCount = 0;
}

void EventFiles::FlushWriter() {
    if (std::exchange(unflushedEventCount, 0) == 0) return;
    const std::string lines = std::exchange(unflushed, {});
    if (std::fwrite(lines.data(), 1, lines.size(), writer.get()) != lines.size() || std::fflush(writer.get()) != 0)
        throw Failure(current.path);
}

void EventFiles::CloseWriter() {
    if (!writer) return;
    FlushWriter();
    writer.reset();
    eventFilesToSend.push_back(current);
}
