/*
 * A file size limit of zero makes writes fail for one scope.
 */
#pragma once
#include <csignal>
#include <sys/resource.h>

// No file can be written while it lives.
struct FullDisk {
    FullDisk() {
        getrlimit(RLIMIT_FSIZE, &before);
        const rlimit nothing{0, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &nothing);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &before);
        std::signal(SIGXFSZ, handler);
    }
    rlimit before;
    // Runs before the constructor's body: unhandled, SIGXFSZ would end the process.
    void (*handler)(int) = std::signal(SIGXFSZ, SIG_IGN);
};
