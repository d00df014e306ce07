#pragma once
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

template <class Signature> class Callback;

// A length of time in ticks of 100 ns.
class TimeSpan {
public:
    static constexpr int64_t TicksPerMillisecond = 10'000, TicksPerSecond = 10'000'000;
    static constexpr int64_t TicksPerMinute = 60 * TicksPerSecond, TicksPerHour = 60 * TicksPerMinute,
                             TicksPerDay = 24 * TicksPerHour;

    constexpr TimeSpan() = default;
    constexpr explicit TimeSpan(int64_t ticks) : ticks(ticks) {}
    static TimeSpan FromDays(double days) { return FromTicks(days * TicksPerDay); }
    static TimeSpan FromHours(double hours) { return FromTicks(hours * TicksPerHour); }
    static TimeSpan FromMinutes(double minutes) { return FromTicks(minutes * TicksPerMinute); }
    static TimeSpan FromSeconds(double seconds) { return FromTicks(seconds * TicksPerSecond); }
    static TimeSpan FromMilliseconds(double milliseconds) { return FromTicks(milliseconds * TicksPerMillisecond); }

    constexpr int64_t Ticks() const { return ticks; }
    constexpr int Days() const { return int(ticks / TicksPerDay); }  // whole days, and what is left beside them
    constexpr int Hours() const { return int(ticks / TicksPerHour % 24); }
    constexpr int Minutes() const { return int(ticks / TicksPerMinute % 60); }
    constexpr int Seconds() const { return int(ticks / TicksPerSecond % 60); }
    constexpr int Milliseconds() const { return int(ticks / TicksPerMillisecond % 1000); }
    constexpr double TotalDays() const { return double(ticks) / TicksPerDay; }  // all of it in one unit
    constexpr double TotalHours() const { return double(ticks) / TicksPerHour; }
    constexpr double TotalMinutes() const { return double(ticks) / TicksPerMinute; }
    constexpr double TotalSeconds() const { return double(ticks) / TicksPerSecond; }
    constexpr double TotalMilliseconds() const { return double(ticks) / TicksPerMillisecond; }

    std::string ToText(std::string_view pattern = "") const;  // "1.02:03:04.5", or a pattern such as "hh\\:mm"
    constexpr TimeSpan operator-() const { return TimeSpan(-ticks); }
    constexpr TimeSpan operator+(TimeSpan other) const { return TimeSpan(ticks + other.ticks); }
    constexpr TimeSpan operator-(TimeSpan other) const { return TimeSpan(ticks - other.ticks); }
    auto operator<=>(const TimeSpan&) const = default;

private:
    static TimeSpan FromTicks(double ticks);  // throws when too long
    int64_t ticks = 0;
};

enum class DateKind : uint8_t { Unspecified, Utc, Local };
enum class DayOfWeek : uint8_t { Sunday, Monday, Tuesday, Wednesday, Thursday, Friday, Saturday };

// A date and time from year 1 to 9999 in ticks of 100 ns. The kind only says how to convert and
// write it; comparing looks at the ticks alone. A result outside these years throws.
class DateTime {
public:
    static constexpr int64_t UnixEpochTicks = 621'355'968'000'000'000;

    constexpr DateTime() = default;  // the first moment of year 1
    explicit DateTime(int64_t ticks, DateKind kind = DateKind::Unspecified);
    DateTime(int year, int month, int day, int hour = 0, int minute = 0, int second = 0,
        DateKind kind = DateKind::Unspecified);
    static DateTime UtcNow();  // of the device clock
    static DateTime Now();  // the same in the device's zone
    static DateTime FromUnixSeconds(int64_t seconds);
    static DateTime FromUnixMilliseconds(int64_t milliseconds);

    int64_t Ticks() const { return ticks; }
    DateKind Kind() const { return kind; }
    int64_t UnixSeconds() const;  // of a local one too; whole, rounded down
    int64_t UnixMilliseconds() const;
    int Year() const { return Parts().year; }
    int Month() const { return Parts().month; }
    int Day() const { return Parts().day; }
    int Hour() const { return TimeOfDay().Hours(); }
    int Minute() const { return TimeOfDay().Minutes(); }
    int Second() const { return TimeOfDay().Seconds(); }
    int Millisecond() const { return TimeOfDay().Milliseconds(); }
    ::DayOfWeek DayOfWeek() const { return ::DayOfWeek((ticks / TimeSpan::TicksPerDay + 1) % 7); }
    DateTime Date() const { return DateTime(ticks - ticks % TimeSpan::TicksPerDay, kind); }
    TimeSpan TimeOfDay() const { return TimeSpan(ticks % TimeSpan::TicksPerDay); }

    DateTime AddDays(double days) const { return *this + TimeSpan::FromDays(days); }
    DateTime AddHours(double hours) const { return *this + TimeSpan::FromHours(hours); }
    DateTime AddMinutes(double minutes) const { return *this + TimeSpan::FromMinutes(minutes); }
    DateTime AddSeconds(double seconds) const { return *this + TimeSpan::FromSeconds(seconds); }
    DateTime AddMilliseconds(double milliseconds) const { return *this + TimeSpan::FromMilliseconds(milliseconds); }

    DateTime ToUtc() const;  // one without a kind counts as local; one from ToLocal gives back its own moment
    DateTime ToLocal() const;  // one without a kind counts as UTC
    DateTime As(DateKind newKind) const { return DateTime(ticks, newKind); }  // another label, the same ticks

    // Without a pattern the ISO form with seven digits and the kind: "2024-05-01T10:00:00.0000000Z".
    // Patterns: yyyy MM MMM dd ddd HH hh mm ss fff FFF tt K zzz 'text', such as "yyyyMMdd".
    std::string ToText(std::string_view pattern = "O") const;
    static DateTime Parse(std::string_view text);  // TryParse, or throws FormatException
    // Reads ISO, "05/31/2024 10:00 PM" and the dates of HTTP headers.
    static std::optional<DateTime> TryParse(std::string_view text);
    // Keeps the written kind; an offset makes it local.
    static std::optional<DateTime> TryParseIso(std::string_view text);
    static std::optional<DateTime> TryParseExact(std::string_view text, std::string_view pattern);
    // As people of that region write it ("de-DE": 31.5.2024 22:00); none also for an unknown region.
    static std::optional<DateTime> TryParseRegional(std::string_view text, std::string_view region);

    DateTime operator+(TimeSpan span) const;
    DateTime operator-(TimeSpan span) const { return *this + -span; }
    TimeSpan operator-(const DateTime& other) const { return TimeSpan(ticks - other.ticks); }
    bool operator==(const DateTime& other) const { return ticks == other.ticks; }
    auto operator<=>(const DateTime& other) const { return ticks <=> other.ticks; }

private:
    struct Calendar {
        int year, month, day;
    };
    Calendar Parts() const;
    int64_t LocalOffset() const;  // east of UTC
    int64_t ticks = 0;
    DateKind kind = DateKind::Unspecified;
    bool isFirst = false;  // of two local times that are the same, for the clocks are set back after it
};

// The device's clock and zone. Tests and scripted runs hold both; none gives the real one back.
void SetDeviceClock(Callback<int64_t()> utcTicks);
void SetDeviceZone(Callback<int(int64_t unixSeconds)> secondsEastOfUtc);
