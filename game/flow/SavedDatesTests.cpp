/*
 * Checks how stored times are read back: round-trip UTC text, older regional dates whose day and
 * month can be swapped, and plain Unix seconds. The run gets a fixed clock, 5 June 2024 at noon,
 * because which reading is likeliest depends on now.
 */
#include "engine/scene/Run.h"
#include "game/flow/PersistentDateTimeUtility.h"
#include <doctest/doctest.h>

TEST_CASE("old regional dates are read in the likeliest way") {
    Run run({.firstScene = "", .isHeadless = true, .startTicks = DateTime(2024, 6, 5, 12, 0, 0).Ticks()});
    DateTime result;
    bool wasLegacy = true;
    CHECK(PersistentDateTimeUtility::TryLoadUtc("2024-05-01T10:00:00.0000000Z", result, wasLegacy));
    CHECK_FALSE(wasLegacy);
    CHECK(PersistentDateTimeUtility::FormatUtc(result) == "2024-05-01T10:00:00.0000000Z");

    // The text means 5 June or 6 May, both before noon on the clock's day, so only the kind of
    // load decides between them.
    CHECK(PersistentDateTimeUtility::TryLoadLocal("05/06/2024 10:00:00", result, wasLegacy));
    CHECK(wasLegacy);
    CHECK(result == DateTime(2024, 6, 5, 10, 0, 0));        // a life that is growing back: today
    CHECK(PersistentDateTimeUtility::TryLoadUtc("05/06/2024 10:00:00", result, wasLegacy));
    CHECK(result == DateTime(2024, 5, 6, 10, 0, 0));        // an installation: the earliest
    CHECK(PersistentDateTimeUtility::TryLoadUtc("06/05/2024 12:00:01", result, wasLegacy));
    CHECK(result == DateTime(2024, 5, 6, 12, 0, 1));        // never in the future while there is another reading

    // The result still holds 6 May from the read before, so this also proves that a failed read
    // overwrites it.
    CHECK_FALSE(PersistentDateTimeUtility::TryLoadUtc("yesterday", result, wasLegacy));
    CHECK_FALSE(wasLegacy);
    CHECK(result == DateTime());
    int64_t seconds = 1;
    CHECK(PersistentDateTimeUtility::TryLoadUnixSeconds(" 1700000000 ", seconds));
    CHECK(seconds == 1700000000);
    CHECK(PersistentDateTimeUtility::TryLoadUnixSeconds("-9223372036854775808", seconds));
    CHECK(seconds - 1700000000 < 0);            // a damaged one lies far back, and not ahead
    CHECK_FALSE(PersistentDateTimeUtility::TryLoadUnixSeconds("1.7e9", seconds));
    CHECK(seconds == 0);
}
