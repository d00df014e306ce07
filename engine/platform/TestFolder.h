#pragma once
#include "engine/platform/Files.h"
#include <cstdlib>
#include <sys/fsuid.h>
#include <sys/stat.h>

// A new, empty folder for one test, below $TMPDIR or /tmp; it goes with all that is in it.
struct TestFolder {
    TestFolder() {
        const char* place = std::getenv("TMPDIR");
        path = std::string(place && *place ? place : "/tmp") + "/zubrik-test-XXXXXX";
        mkdtemp(path.data());
    }
    ~TestFolder() { Files::DeleteFolder(path); }
    TestFolder(const TestFolder&) = delete;
    std::string path;
};

// One in which nothing can be made, not even by the superuser, who has no more rights to files than nobody meanwhile.
struct ReadOnlyFolder : TestFolder {
    ReadOnlyFolder() {
        chmod(path.c_str(), 0500);
        user = setfsuid(65534);
    }
    ~ReadOnlyFolder() {
        setfsuid(uid_t(user));
        chmod(path.c_str(), 0700);
    }
    int user;
};
