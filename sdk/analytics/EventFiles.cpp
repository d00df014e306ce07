/*
 * Stores events as lines in files and keeps the list of closed files that wait to be sent. Append
 * gathers lines in memory, FlushWriter moves them to the current file, and CloseWriter puts that
 * file on the list, from which TakeClosed hands everything over at once. The private methods
 * expect the caller to hold the lock. Public ones throw a refusal by the disk as their last step,
 * when the state is already consistent.
 */
#include "sdk/analytics/EventFiles.h"

#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/platform/Files.h"
#include "sdk/analytics/AnalyticsConfig.h"
#include <algorithm>
#include <unistd.h>

namespace {
constexpr int FLUSH_BATCH_SIZE = 10;
constexpr size_t EVENT_FILE_STREAM_BUFFER_CHARS = 65536;
constexpr size_t MostThatWaits = 16 * EVENT_FILE_STREAM_BUFFER_CHARS;   // for a disk that is full for long
}

void EventFiles::FindEarlierOnes() {
    Files::MakeFolder(folder);
    std::vector<FileInfo> found = Files::List(folder);
    std::ranges::stable_sort(found, {}, [](const FileInfo& file) { return file.changed.Ticks(); });
    for (const FileInfo& file : found)
        if (!file.isFolder && !file.name.starts_with('.')) PutBack({folder + file.name, file.changed});
}

void EventFiles::Append(std::string event, const AnalyticsConfig& limits) {
    // A line break ends an event in the file, so none may remain inside one.
    std::erase(event, '\n');
    if (event.empty()) return;
    const DateTime now = DateTime::UtcNow();
    const std::lock_guard lock(CurrentFileLock);
    // Before the first file the time stamp is 0, so this is true, but CloseWriter does nothing
    // while no file is open.
    if (currentFileEventCount >= limits.maxNumberOfEventsPerFile ||
        now.UnixSeconds() - currentFileTimeStamp >= limits.fileIntervalInSeconds)
        CloseWriter();
    if (!isOpen) OpenNew();
    unflushed += event + '\n';
    current.lastWrite = now;
    currentFileEventCount++;
    if (++unflushedEventCount >= FLUSH_BATCH_SIZE || unflushed.size() >= EVENT_FILE_STREAM_BUFFER_CHARS) FlushWriter();
    ThrowNewRefusal();
}

void EventFiles::Flush() {
    const std::lock_guard lock(CurrentFileLock);
    FlushWriter();
    ThrowNewRefusal();
}

void EventFiles::CloseCurrent() {
    const std::lock_guard lock(CurrentFileLock);
    CloseWriter();
    ThrowNewRefusal();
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
    isOpen = true;
    flushedLength = 0;
    currentFileTimeStamp = now.UnixSeconds();
    currentFileEventCount = 0;
}

// What the disk refuses waits in memory. Half a line in the file would cost all the others.
bool EventFiles::FlushWriter() {
    unflushedEventCount = 0;
    if (unflushed.empty() || !isOpen) return isOpen;
    try {
        Files::Append(current.path, unflushed);
    } catch (const Exception& error) {
        // Cuts off what a failed write may have left behind. If that fails too, the file is given
        // up, and the next Append opens another for the lines still in memory.
        if (Files::Exists(current.path) && truncate(current.path.c_str(), flushedLength) != 0) isOpen = false;
        // Drops the older half up to the end of a line, so that what remains starts with a whole
        // event.
        if (unflushed.size() > MostThatWaits) unflushed.erase(0, unflushed.find('\n', unflushed.size() / 2) + 1);
        if (!std::exchange(isRefused, true)) newRefusal = error.Message();
        return false;
    }
    flushedLength += off_t(unflushed.size());
    unflushed.clear();
    isRefused = false;
    return true;
}

void EventFiles::CloseWriter() {
    // If the flush is refused the file stays off the list, as its last lines are still in memory.
    if (!isOpen || !FlushWriter()) return;
    isOpen = false;
    eventFilesToSend.push_back(current);
}

void EventFiles::ThrowNewRefusal() {
    if (!newRefusal.empty()) throw IOException(std::exchange(newRefusal, {}));
}
