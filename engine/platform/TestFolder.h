#pragma once
#include "engine/platform/Files.h"
#include <cstdlib>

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
