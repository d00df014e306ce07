#include "app/startup/StartupDiagnostics.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/TestFolder.h"
#include "engine/scene/Run.h"
#include <doctest/doctest.h>

static RunOptions At(DateTime time, std::string folder = "") {
    return {.firstScene = "", .saveFolder = std::move(folder), .isHeadless = true, .startTicks = time.Ticks()};
}

static std::vector<std::string> Log() { return Split(Preferences::GetText("Zubrik_StartupDiagnostics_v1"), "\n"); }

TEST_CASE("the breadcrumbs of this start and the one before are kept") {
    const TestFolder folder;
    for (int start = 1; start <= 3; start++) {
        Run run(At(DateTime(2024, 5, start, 10, 0, 0), folder.path));
        StartupDiagnostics::BeginSession();
        for (int i = 0; i < 40; i++) StartupDiagnostics::Record("step " + std::to_string(i), "a|b\n", start);
        StartupDiagnostics::SetSessionOutcome("first");
        StartupDiagnostics::SetSessionOutcome("start " + std::to_string(start));
        run.Kill();                             // each was saved at once
    }
    Run run(At(DateTime(2024, 5, 4, 10, 0, 0), folder.path));
    const auto log = Log();
    REQUIRE(log.size() == 64);
    CHECK(log[0] == "SESSION | started 2024-05-02T10:00:00.0000000+00:00");
    CHECK(log[1] == "SESSION OUTCOME | start 2");
    CHECK(log[2] == "2024-05-02T10:00:00.0000000+00:00 | step 10 | a/b  | 2.00s");
    CHECK(log[33] == "SESSION OUTCOME | start 3");
    CHECK(StartupDiagnostics::GetReport().starts_with(
        "Zubrik startup report (current and previous sessions)\nApp 1.4.0 | "));
    CHECK(Contains(StartupDiagnostics::GetReport(), "step 39"));
}

TEST_CASE("a log of older games counts as one session") {
    Run run(At(DateTime(2024, 5, 1, 10, 0, 0)));
    Preferences::SetText("Zubrik_StartupDiagnostics_v1", "old line\n\nanother");
    StartupDiagnostics::Record("", "done", -1);
    const auto log = Log();
    REQUIRE(log.size() == 4);
    CHECK(log[0] == "SESSION | previous legacy history");
    CHECK(log[3] == "2024-05-01T10:00:00.0000000+00:00 | unspecified | done | 0.00s");
}
