#pragma once
#include <string>

// The disk as this process meets it below one folder: at a chosen write the process is killed, or the disk is full.
// It stands between the program, its libraries included, and the system. The store's books and the server's files are
// other people's disks: they never fail.
class DiskFaults {
public:
    enum class Kind {
        None,
        Kill,                                   // the system ends the process when half of the write is done
        Fail,                                   // this one write or sync fails, after half of it
        Full,                                   // and all that follow
        Last,                                   // and the next one is the process's end
    };
    static void Begin(const std::string& folder, Kind kind, int write);     // counted from 1 and from now
    static int End();                           // gives the number of writes since then
    static void SkipSyncs();                    // for the run: what is written outlives the process without them
};
