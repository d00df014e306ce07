#pragma once
#include "engine/platform/Files.h"
#include <cstdlib>

// A new, empty folder for one test; it goes with all that is in it.
struct TestFolder {
    TestFolder() {
        char name[] = "/tmp/zubrik-test-XXXXXX";
        path = mkdtemp(name);
    }
    ~TestFolder() { Files::DeleteFolder(path); }
    TestFolder(const TestFolder&) = delete;
    std::string path;
};
