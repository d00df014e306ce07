#pragma once
#include "engine/base/Log.h"

// For tests: takes the lines of the log from a level on while it exists.
class LogWatch {
public:
    explicit LogWatch(LogLevel from = LogLevel::Warning)
        : before(SetLogHandler([this, from](const LogEntry& entry) {
              if (entry.level >= from) lines += entry.Text() + "\n";
          })) {}
    ~LogWatch() { SetLogHandler(before); }
    LogWatch(const LogWatch&) = delete;
    bool Has(std::string_view part) const { return lines.find(part) != lines.npos; }
    std::string Take() { return std::exchange(lines, ""); }
    std::string lines;                          // each with its end

private:
    LogHandler before;
};
