#pragma once
#include "engine/base/DateTime.h"
#include <cstdio>
#include <memory>
#include <mutex>
#include <vector>

struct AnalyticsConfig;

// The Tracker's folder: one file that takes events, and closed ones that wait for the sender. From any thread;
// what the disk refuses throws IOException or UnauthorizedAccessException.
class EventFiles {
public:
    struct Closed {
        std::string path;
        DateTime lastWrite;                     // UTC
    };

    explicit EventFiles(std::string folder) : folder(std::move(folder)) {}

    void FindEarlierOnes();                     // what other runs have left waits first, the oldest in front
    void Append(std::string event, const AnalyticsConfig& limits);
    void Flush();
    void CloseCurrent();
    std::vector<Closed> TakeClosed();
    void PutBack(Closed file);

private:
    void OpenNew();
    void FlushWriter();
    void CloseWriter();

    const std::string folder;
    std::mutex CurrentFileLock;                 // for all below
    std::unique_ptr<std::FILE, int (*)(std::FILE*)> writer{nullptr, &std::fclose};
    std::string unflushed;                      // whole lines, so that a kill cuts none in two
    Closed current;
    int64_t currentFileTimeStamp = 0;           // Unix seconds of its creation
    int currentFileEventCount = 0, unflushedEventCount = 0;
    int64_t fileSequence = 0;
    std::vector<Closed> eventFilesToSend;
};
