#define DOCTEST_CONFIG_IMPLEMENT
#include "engine/base/Content.h"
#include "engine/base/Log.h"
#include <doctest/doctest.h>

int main(int count, char** words) {
    const LogHandler log = CurrentLogHandler();             // the game's everyday lines would hide what fails
    SetLogHandler([log](const LogEntry& entry) {
        if (entry.level >= LogLevel::Warning) log(entry);
    });
    Content::AddFolder("tests/content");        // before any test has read texts: they are kept for the process
    return doctest::Context(count, words).run();
}
