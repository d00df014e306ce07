/*
 * Checks how saved dates and the start-up report survive old formats and restarts. At fixes the
 * clock of a headless run, so expected dates and times can be written out in full. The report
 * tests read the raw preference through Log and compare it line by line.
 */
#include "app/startup/PersistentDateTimeUtility.h"
#include "app/startup/StartupDiagnostics.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/TestFolder.h"
#include "engine/scene/Run.h"
#include <doctest/doctest.h>

static RunOptions At(DateTime time, std::string folder = "") {
    return {.firstScene = "", .saveFolder = std::move(folder), .isHeadless = true, .startTicks = time.Ticks()};
}

TEST_CASE("old regional dates are read in the likeliest way") {
    Run run(At(DateTime(2024, 6, 5, 12, 0, 0)));
    DateTime result;
    // Starts out true, so that the check below proves that the call wrote to it.
    bool wasLegacy = true;
    CHECK(PersistentDateTimeUtility::TryLoadUtc("2024-05-01T10:00:00.0000000Z", result, wasLegacy));
    CHECK_FALSE(wasLegacy);
    CHECK(PersistentDateTimeUtility::FormatUtc(result) == "2024-05-01T10:00:00.0000000Z");

    // This can mean 5 June or 6 May, and the clock stands at noon on 5 June. The local reading
    // takes the former, the UTC reading the latter.
    CHECK(PersistentDateTimeUtility::TryLoadLocal("05/06/2024 10:00:00", result, wasLegacy));
    CHECK(wasLegacy);
    CHECK(result == DateTime(2024, 6, 5, 10, 0, 0));        // a life that is growing back: today
    CHECK(PersistentDateTimeUtility::TryLoadUtc("05/06/2024 10:00:00", result, wasLegacy));
    CHECK(result == DateTime(2024, 5, 6, 10, 0, 0));        // an installation: the earliest
    // As 5 June this would lie one second after the run's clock, so 6 May is left.
    CHECK(PersistentDateTimeUtility::TryLoadUtc("06/05/2024 12:00:01", result, wasLegacy));
    CHECK(result == DateTime(2024, 5, 6, 12, 0, 1));        // never in the future while there is another reading

    CHECK_FALSE(PersistentDateTimeUtility::TryLoadUtc("yesterday", result, wasLegacy));
    CHECK_FALSE(wasLegacy);
    CHECK(result == DateTime());
    int64_t seconds = 1;
    CHECK(PersistentDateTimeUtility::TryLoadUnixSeconds(" 1700000000 ", seconds));
    CHECK(seconds == 1700000000);
    // Subtracting 1700000000 from the smallest int64 would overflow, so the loaded value has to
    // lie high enough for the difference to stay negative.
    CHECK(PersistentDateTimeUtility::TryLoadUnixSeconds("-9223372036854775808", seconds));
    CHECK(seconds - 1700000000 < 0);            // a damaged one lies far back, and not ahead
    CHECK_FALSE(PersistentDateTimeUtility::TryLoadUnixSeconds("1.7e9", seconds));
    CHECK(seconds == 0);
}

static std::vector<std::string> Log() { return Split(Preferences::GetText("Zubrik_StartupDiagnostics_v1"), "\n"); }

TEST_CASE("the breadcrumbs of this start and the one before are kept") {
    const TestFolder folder;
    for (int start = 1; start <= 3; start++) {
        Run run(At(DateTime(2024, 5, start, 10, 0, 0), folder.path));
        StartupDiagnostics::BeginSession();
        // The bar and the line break would split an entry, so they are expected back as a slash
        // and a space.
        for (int i = 0; i < 40; i++) StartupDiagnostics::Record("step " + std::to_string(i), "a|b\n", start);
        StartupDiagnostics::SetSessionOutcome("first");
        // The second outcome replaces the first; the log keeps one such line for each session.
        StartupDiagnostics::SetSessionOutcome("start " + std::to_string(start));
        run.Kill();                             // each was saved at once
    }
    Run run(At(DateTime(2024, 5, 4, 10, 0, 0), folder.path));
    const auto log = Log();
    // Two sessions of 32 lines: the heading, the outcome and the last 30 of 40 steps. So the first
    // kept step is number 10, and the session of 1 May is gone.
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
    // A heading, the two old lines without the blank one between them, and the new entry.
    REQUIRE(log.size() == 4);
    CHECK(log[0] == "SESSION | previous legacy history");
    // An empty stage gets a name, and a negative time is written as zero.
    CHECK(log[3] == "2024-05-01T10:00:00.0000000+00:00 | unspecified | done | 0.00s");
}
