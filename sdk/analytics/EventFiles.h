#pragma once
#include "engine/base/DateTime.h"
#include <mutex>
#include <string>
#include <sys/types.h>
#include <vector>

struct AnalyticsConfig;

// The Tracker's folder: one file that takes events, and closed ones that wait for the sender. From any thread;
// what the disk refuses throws IOException or UnauthorizedAccessException. Events that it refuses wait in memory, and
// only the first refusal throws.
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
    bool FlushWriter();  // false: the disk has refused
    void CloseWriter();
    void ThrowNewRefusal();

    const std::string folder;
    std::mutex CurrentFileLock;                 // for all below
    std::string unflushed;                      // whole lines, so that a kill cuts none in two
    Closed current;
    bool isOpen = false;
    off_t flushedLength = 0;                    // of the current file
    bool isRefused = false;                     // the last write
    std::string newRefusal;
    int64_t currentFileTimeStamp = 0;           // Unix seconds of its creation
    int currentFileEventCount = 0, unflushedEventCount = 0;
    int64_t fileSequence = 0;
    std::vector<Closed> eventFilesToSend;
};
