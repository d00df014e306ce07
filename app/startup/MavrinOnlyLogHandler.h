#pragma once
struct LogEntry;

// Keeps the game's own lines out of the log of players; those of the SDK and the ad network, and all exceptions,
// pass. With the hub's isDebuggerActive everything does.
class MavrinOnlyLogHandler {
public:
    static void Install();                      // in front of the present handler, once in a run
    static bool ShouldLog(const LogEntry& entry);
};
