#define DOCTEST_CONFIG_IMPLEMENT
#include "engine/base/Content.h"
#include "engine/base/DateTime.h"
#include "engine/base/JsonValue.h"
#include "engine/base/Log.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

namespace doctest {
String InWords(const DateTime& value) { return value.ToText().c_str(); }
String InWords(const JsonValue& value) { return value.ToText().c_str(); }
String InWords(const TimeSpan& value) { return value.ToText().c_str(); }
}

int main(int count, char** words) {
    const LogHandler log = EachWarningOnce(CurrentLogHandler());
    SetLogHandler([log](const LogEntry& entry) {            // the game's everyday lines would hide what fails
        if (entry.level >= LogLevel::Warning) log(entry);
    });
    Content::AddFolder("tests/content");        // before any test has read texts: they are kept for the process
    return doctest::Context(count, words).run();
}
