/*
 * Checks dates and time spans by building, writing, reading and converting them, and comparing
 * with values written out by hand. Where an expected value depends on the clock or the zone, the
 * case first creates a HeldZone, which replaces both for the whole process until it goes out of
 * scope. DateTime equality looks at ticks alone, so the cases check the kind separately, through
 * Kind() or the written suffix.
 */
#include "engine/base/Callback.h"
#include "engine/base/DateTime.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include <doctest/doctest.h>

namespace {
// Central European time: two hours ahead of UTC from 31 March to 27 October 2024, else one.
struct HeldZone {
    HeldZone() {
        // Both bounds are 01:00 UTC, the moments of the change, so the offset is chosen by UTC and
        // never by local time.
        SetDeviceZone([](int64_t seconds) { return seconds >= 1711846800 && seconds < 1729990800 ? 7200 : 3600; });
        SetDeviceClock([] { return DateTime(2024, 5, 1, 10, 0, 0).Ticks(); });
    }
    // Runs also when an exception leaves the case, so later cases don't inherit the held clock and
    // zone.
    ~HeldZone() {
        SetDeviceZone(nullptr);
        SetDeviceClock(nullptr);
    }
};
}

TEST_CASE("a date is written and read back in its fixed forms") {
    HeldZone zone;
    // 1230000 ticks are 0.123 s, enough to show how each form treats fractions and trailing zeros.
    const DateTime date = DateTime::UtcNow() + TimeSpan(1230000);
    CHECK(date.ToText() == "2024-05-01T10:00:00.1230000Z");
    CHECK(date.ToLocal().ToText() == "2024-05-01T12:00:00.1230000+02:00");
    CHECK(date.As(DateKind::Unspecified).ToText() == "2024-05-01T10:00:00.1230000");
    CHECK(date.ToText("yyyyMMdd") == "20240501");
    CHECK(date.ToText("ddd d.M.yy h:mm tt 'o''clock'\\!") == "Wed 1.5.24 10:00 AM oclock!");
    CHECK(date.ToText("yyyy-MM-ddTHH:mm:ss.fffZ") == "2024-05-01T10:00:00.123Z");
    CHECK(date.ToText("HH:mm:ss.FFFFFFF") == "10:00:00.123");
    // With a fraction of zero, FFF drops the point before it as well.
    CHECK(date.Date().ToText("HH:mm:ss.FFF") == "00:00:00");
    CHECK(Format("{0:yyyy-MM-dd HH:mm:ss} {1}", date, TimeSpan::FromHours(26.5)) == "2024-05-01 10:00:00 1.02:30:00");
    CHECK(TimeSpan::FromSeconds(3725).ToText("hh\\:mm\\:ss") == "01:02:05");
    CHECK((-TimeSpan::FromSeconds(1.5)).ToText() == "-00:00:01.5000000");

    // One moment in four spellings: 12:00 less two hours and 05:30 plus four and a half both give
    // 10:00 UTC.
    for (const char* text : {"2024-05-01T10:00:00.1230000Z", "2024-05-01T10:00:00.123Z",
             "2024-05-01T12:00:00.123+02:00", "2024-05-01 05:30:00.123-0430"}) {
        CAPTURE(text);
        CHECK(DateTime::Parse(text).ToUtc() == date);
    }
    CHECK(DateTime::Parse("2024-05-01T10:00:00Z").Kind() == DateKind::Utc);
    CHECK(DateTime::Parse("2024-05-01T10:00:00+02:00").Kind() == DateKind::Local);
    CHECK(DateTime::Parse("2024-05-01").Kind() == DateKind::Unspecified);
    // The header form has whole seconds, so the 123 ms are taken off before comparing.
    CHECK(DateTime::Parse("Wed, 01 May 2024 10:00:00 GMT") == date.AddMilliseconds(-123));
    CHECK(date.ToText("R") == "Wed, 01 May 2024 10:00:00 GMT");
    // dd insists on two digits, while H also takes one.
    CHECK(DateTime::TryParseExact("1.05.2024 7:03:09", "dd.MM.yyyy H:mm:ss") == std::nullopt);
    CHECK(DateTime::TryParseExact("01.05.2024 7:03:09", "dd.MM.yyyy H:mm:ss") == DateTime(2024, 5, 1, 7, 3, 9));
    CHECK(DateTime::TryParseExact("5/1/2024 7:03:09 PM", "M/d/yyyy h:mm:ss tt") == DateTime(2024, 5, 1, 19, 3, 9));
    // The result is in UTC, 10 - 2 = 8; a local one would show 10 in the held zone.
    CHECK(DateTime::TryParseExact("2024-05-01T10:00:00.12+02:00", "yyyy-MM-dd'T'HH:mm:ss.FFFFFFFzzz")->Hour() == 8);
}

TEST_CASE("texts that are no dates are refused") {
    // The last text is well formed, but its offset moves it to 04:59:59 UTC in year 10000.
    for (const char* text :
        {"", "soon", "12", "2024-13-01", "2023-02-29", "2024-05-01T25:00:00", "2024-05-01T10:00:00Zulu", "0000-01-01",
            "1/2/3/4", "2024-05-01T10:00:00.", "5/6/2024 13:00 PM", "9999-12-31T23:59:59-05:00"}) {
        CAPTURE(text);
        CHECK_FALSE(DateTime::TryParse(text).has_value());
    }
    CHECK_THROWS_AS(DateTime::Parse("soon"), FormatException);
    CHECK_THROWS_AS(DateTime(2023, 2, 29), ArgumentOutOfRangeException);
    CHECK_THROWS_AS(DateTime().AddDays(-1), ArgumentOutOfRangeException);
}

TEST_CASE("an old text in the form of the player's region is still understood") {
    const DateTime june(2024, 6, 5, 22, 0, 0), may(2024, 5, 6, 22, 0, 0);
    struct Row {
        const char* region;
        const char* text;
        DateTime date;
    };
    // The same digits give 6 May or 5 June depending on the region's order. The Thai year counts
    // from 543 BC: 2567 - 543 = 2024.
    const Row rows[] = {{"en-US", "5/6/2024 10:00:00 PM", may}, {"en-GB", "05/06/2024 22:00:00", june},
        {"de-DE", "05.06.2024 22:00:00", june}, {"tr-TR", "5.06.2024 22:00:00", june},
        {"ja-JP", "2024/06/05 22:00:00", june}, {"ko-KR", "2024. 6. 5. 오후 10:00:00", june},
        {"id-ID", "05/06/2024 22.00.00", june}, {"th-TH", "5/6/2567 22:00:00", june},
        {"vi-VN", "05/06/2024 10:00:00 CH", june}};
    for (const Row& row : rows) {
        CAPTURE(row.text);
        CHECK(DateTime::TryParseRegional(row.text, row.region) == row.date);
    }
    // Neither order fits, as there is no month 13 or 31.
    CHECK_FALSE(DateTime::TryParseRegional("13/31/2024", "en-GB").has_value());
    CHECK_FALSE(DateTime::TryParseIso("05/06/2024 22:00:00").has_value());
}

TEST_CASE("the calendar counts right, also when clocks change") {
    HeldZone zone;
    CHECK(DateTime(1970, 1, 1).Ticks() == DateTime::UnixEpochTicks);
    int wrong = 0;
    for (int64_t day = 0; day < 3652059; day += 5) {                    // up to the end of year 9999
        const DateTime date(day * TimeSpan::TicksPerDay);
        // Adds one for each date that doesn't survive the way through year, month and day, so
        // about 730,000 dates need a single CHECK.
        wrong += DateTime(date.Year(), date.Month(), date.Day()) != date;
    }
    CHECK(wrong == 0);
    CHECK(DateTime(2024, 12, 26).DayOfWeek() == DayOfWeek::Thursday);
    CHECK(DateTime::FromUnixSeconds(-1).UnixSeconds() == -1);
    // Seconds beyond the calendar stop at its first or last whole second instead of throwing or
    // overflowing.
    CHECK(DateTime::FromUnixSeconds(INT64_MIN) == DateTime());
    CHECK(DateTime::FromUnixSeconds(INT64_MAX) == DateTime(9999, 12, 31, 23, 59, 59));
    CHECK(DateTime::UtcNow().ToLocal().UnixSeconds() == DateTime::UtcNow().UnixSeconds());

    const auto utcHour = [](int month, int day, int hour, int minute) {
        return DateTime(2024, month, day, hour, minute, 0, DateKind::Local).ToUtc().Hour();
    };
    CHECK(utcHour(3, 31, 1, 59) == 0);
    CHECK(utcHour(3, 31, 3, 0) == 1);
    // Still summer time: 01:59 less two hours is 23:59 of the day before.
    CHECK(utcHour(10, 27, 1, 59) == 23);
    CHECK(utcHour(10, 27, 2, 30) == 1);         // comes twice: counts as winter time
    CHECK(utcHour(10, 27, 3, 0) == 2);
    for (const int hour : {0, 1}) {             // half past two, and an hour later again
        const DateTime moment(2024, 10, 27, hour, 30, 0, DateKind::Utc);
        CHECK(moment.ToLocal().Hour() == 2);
        // Both moments read 02:30 locally, so the ticks can't tell them apart; ToLocal's result
        // has to remember which one it was.
        CHECK(moment.ToLocal().ToUtc() == moment);
        // In the text the offset tells them apart, +02:00 for the first and +01:00 for the second.
        CHECK(DateTime::Parse(moment.ToLocal().ToText()).ToUtc() == moment);
    }
}
