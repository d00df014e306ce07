#include "engine/base/DateTime.h"

#include "engine/base/Callback.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include <algorithm>
#include <chrono>
#include <cmath>
#include <ctime>
#include <mutex>

static constexpr int64_t lastTick = 3'155'378'975'999'999'999;
static constexpr std::string_view monthNames[] = {"January", "February", "March", "April", "May", "June", "July",
    "August", "September", "October", "November", "December"};
static constexpr std::string_view dayNames[] = {
    "Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"};

// ---- the device's clock and zone

static Callback<int64_t()>& Clock() {
    static auto& clock = *new Callback<int64_t()>;
    return clock;
}
static Callback<int(int64_t)>& Zone() {
    static auto& zone = *new Callback<int(int64_t)>;
    return zone;
}
static constinit std::mutex deviceLock;         // other threads ask for the time while one run follows another
template <class Source> static Source Present(const Source& source) {
    std::lock_guard guard(deviceLock);
    return source;
}
void SetDeviceClock(Callback<int64_t()> utcTicks) {
    std::lock_guard guard(deviceLock);
    Clock() = std::move(utcTicks);
}
void SetDeviceZone(Callback<int(int64_t)> secondsEastOfUtc) {
    std::lock_guard guard(deviceLock);
    Zone() = std::move(secondsEastOfUtc);
}

static int64_t OffsetAt(int64_t utcTicks) {
    const int64_t seconds = (utcTicks - DateTime::UnixEpochTicks) / TimeSpan::TicksPerSecond;
    if (const auto zone = Present(Zone())) return zone(seconds) * TimeSpan::TicksPerSecond;
    const std::time_t time = seconds;
    std::tm parts{};
    return localtime_r(&time, &parts) ? parts.tm_gmtoff * TimeSpan::TicksPerSecond : 0;
}

// A time that comes twice, or never, when clocks change counts as winter time, unless it is known to be the first.
int64_t DateTime::LocalOffset() const {
    const int64_t before = OffsetAt(ticks - TimeSpan::TicksPerDay), after = OffsetAt(ticks + TimeSpan::TicksPerDay);
    const bool isBefore = OffsetAt(ticks - before) == before, isAfter = OffsetAt(ticks - after) == after;
    if (isBefore != isAfter) return isBefore ? before : after;
    return isBefore && isFirst ? std::max(before, after) : std::min(before, after);
}

static int64_t Within(int64_t ticks) { return std::clamp<int64_t>(ticks, 0, lastTick); }

// ---- counting

TimeSpan TimeSpan::FromTicks(double ticks) {
    if (!(std::abs(ticks) < 0x1p63)) throw ArgumentOutOfRangeException("value", "The time span is too long.");
    return TimeSpan(int64_t(ticks));
}

static bool IsLeap(int year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }
static int DaysInMonth(int year, int month) { return month == 2 ? 28 + IsLeap(year) : 30 + (month + (month > 7)) % 2; }

// Days since the first day of year 1; years begin in March, so that the leap day comes last.
static int64_t DaysOf(int year, int month, int day) {
    const int from = month > 2 ? year : year - 1;
    return from * 365LL + from / 4 - from / 100 + from / 400 + (153 * (month + (month > 2 ? -3 : 9)) + 2) / 5 + day -
           1 - 306;
}

DateTime::Calendar DateTime::Parts() const {
    const int64_t days = ticks / TimeSpan::TicksPerDay + 306;
    const int64_t era = days / 146097, inEra = days % 146097;
    const int64_t yearOfEra = (inEra - inEra / 1460 + inEra / 36524 - inEra / 146096) / 365;
    const int64_t dayOfYear = inEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
    const int64_t month = (5 * dayOfYear + 2) / 153;
    return {int(era * 400 + yearOfEra + (month >= 10)), int(month < 10 ? month + 3 : month - 9),
        int(dayOfYear - (153 * month + 2) / 5 + 1)};
}

namespace {
struct DateParts {
    int year = 1, month = 1, day = 1, hour = 0, minute = 0, second = 0;
    int64_t fraction = 0;                       // ticks
    bool AreValid() const {
        return year >= 1 && year <= 9999 && month >= 1 && month <= 12 && day >= 1 && day <= DaysInMonth(year, month) &&
               hour >= 0 && hour < 24 && minute >= 0 && minute < 60 && second >= 0 && second < 60;
    }
    // The hour was one of twelve: 1 for the morning, 2 for the afternoon, 0 when nothing was said.
    bool TakeHalf(int half) {
        if (!half) return true;
        if (hour < 1 || hour > 12) return false;
        hour = hour % 12 + (half == 2 ? 12 : 0);
        return true;
    }
    int64_t Ticks() const {
        return DaysOf(year, month, day) * TimeSpan::TicksPerDay + hour * TimeSpan::TicksPerHour +
               minute * TimeSpan::TicksPerMinute + second * TimeSpan::TicksPerSecond + fraction;
    }
};
}

DateTime::DateTime(int64_t ticks, DateKind kind) : ticks(ticks), kind(kind) {
    if (ticks < 0 || ticks > lastTick)
        throw ArgumentOutOfRangeException("ticks", "The date is outside the years 1 to 9999.");
}
DateTime::DateTime(int year, int month, int day, int hour, int minute, int second, DateKind kind) : kind(kind) {
    const DateParts parts{year, month, day, hour, minute, second};
    if (!parts.AreValid()) throw ArgumentOutOfRangeException("date", "There is no such date or time.");
    ticks = parts.Ticks();
}

DateTime DateTime::UtcNow() {
    if (const auto clock = Present(Clock())) return DateTime(Within(clock()), DateKind::Utc);
    const auto since1970 = std::chrono::system_clock::now().time_since_epoch();
    return DateTime(
        UnixEpochTicks + std::chrono::duration_cast<std::chrono::nanoseconds>(since1970).count() / 100, DateKind::Utc);
}
DateTime DateTime::Now() { return UtcNow().ToLocal(); }

// Saves and servers hold these numbers: what no date can be is the nearest one, so that no start ends there.
static DateTime FromUnix(int64_t count, int64_t ticksEach) {
    const int64_t first = -DateTime::UnixEpochTicks / ticksEach,
                  last = (lastTick - DateTime::UnixEpochTicks) / ticksEach;
    return DateTime(DateTime::UnixEpochTicks + std::clamp(count, first, last) * ticksEach, DateKind::Utc);
}
DateTime DateTime::FromUnixSeconds(int64_t seconds) { return FromUnix(seconds, TimeSpan::TicksPerSecond); }
DateTime DateTime::FromUnixMilliseconds(int64_t milliseconds) {
    return FromUnix(milliseconds, TimeSpan::TicksPerMillisecond);
}

static int64_t SinceUnixEpoch(const DateTime& date, int64_t unit) {
    const int64_t ticks = date.Kind() == DateKind::Local ? date.ToUtc().Ticks() : date.Ticks();
    return ticks / unit - DateTime::UnixEpochTicks / unit;
}
int64_t DateTime::UnixSeconds() const { return SinceUnixEpoch(*this, TimeSpan::TicksPerSecond); }
int64_t DateTime::UnixMilliseconds() const { return SinceUnixEpoch(*this, TimeSpan::TicksPerMillisecond); }

DateTime DateTime::operator+(TimeSpan span) const {
    int64_t sum = 0;
    return DateTime(__builtin_add_overflow(ticks, span.Ticks(), &sum) ? -1 : sum, kind);
}

DateTime DateTime::ToUtc() const {
    return kind == DateKind::Utc ? *this : DateTime(Within(ticks - LocalOffset()), DateKind::Utc);
}
DateTime DateTime::ToLocal() const {
    if (kind == DateKind::Local) return *this;
    DateTime local(Within(ticks + OffsetAt(ticks)), DateKind::Local);
    local.isFirst = local.LocalOffset() < OffsetAt(ticks);
    return local;
}

// ---- writing

static void AppendDigits(std::string& text, int64_t number, int count) {
    std::string digits = std::to_string(number);
    if (int(digits.size()) < count) text.append(size_t(count) - digits.size(), '0');
    text += digits;
}

static void AppendFraction(std::string& text, int64_t ticks, int count, bool onlyWhatCounts) {
    std::string digits;
    AppendDigits(digits, ticks % TimeSpan::TicksPerSecond, 7);
    digits.resize(size_t(std::min(count, 7)));
    if (onlyWhatCounts) {
        digits.erase(digits.find_last_not_of('0') + 1);
        if (digits.empty() && text.ends_with('.')) text.pop_back();
    }
    text += digits;
}

namespace {
// One piece of a pattern: a letter repeated, or a literal text.
struct PatternPiece {
    char letter = 0;                            // 0 for a literal
    int count = 0;
    std::string_view literal;
};
}
static PatternPiece NextPiece(std::string_view& pattern, std::string_view letters) {
    PatternPiece piece;
    const char first = pattern[0];
    size_t length = 1;
    if (first == '\'' || first == '"') {
        length = std::min(pattern.find(first, 1), pattern.size() - 1) + 1;
        piece.literal = pattern.substr(1, length - 2);
    } else if (first == '\\' && pattern.size() > 1) {
        length = 2;
        piece.literal = pattern.substr(1, 1);
    } else if (letters.find(first) != letters.npos) {
        length = std::min(pattern.find_first_not_of(first), pattern.size());
        piece.letter = first;
        piece.count = int(length);
    } else piece.literal = pattern.substr(0, 1);
    pattern.remove_prefix(length);
    return piece;
}

static constexpr std::string_view dateLetters = "yMdHhmsfFtKz";
static std::string_view FullPattern(std::string_view pattern) {
    if (pattern == "O" || pattern == "o") return "yyyy-MM-ddTHH:mm:ss.fffffffK";
    if (pattern == "s") return "yyyy-MM-ddTHH:mm:ss";
    if (pattern == "R" || pattern == "r") return "ddd, dd MMM yyyy HH:mm:ss 'GMT'";
    return pattern.empty() ? "MM/dd/yyyy HH:mm:ss" : pattern;
}

static void AppendOffset(std::string& text, int64_t offset, int count) {
    const int64_t minutes = offset / TimeSpan::TicksPerMinute;
    text += minutes < 0 ? '-' : '+';
    AppendDigits(text, std::abs(minutes) / 60, count == 1 ? 1 : 2);
    if (count < 3) return;
    text += ':';
    AppendDigits(text, std::abs(minutes) % 60, 2);
}

std::string DateTime::ToText(std::string_view pattern) const {
    std::string text;
    const Calendar date = Parts();
    pattern = FullPattern(pattern);
    while (!pattern.empty()) {
        const PatternPiece piece = NextPiece(pattern, dateLetters);
        const int count = piece.count;
        switch (piece.letter) {
            case 'y': AppendDigits(text, count > 2 ? date.year : date.year % 100, count); break;
            case 'M':
                if (count > 2)
                    text += count == 3 ? monthNames[date.month - 1].substr(0, 3) : monthNames[date.month - 1];
                else AppendDigits(text, date.month, count);
                break;
            case 'd':
                if (count > 2)
                    text += count == 3 ? dayNames[int(DayOfWeek())].substr(0, 3) : dayNames[int(DayOfWeek())];
                else AppendDigits(text, date.day, count);
                break;
            case 'H': AppendDigits(text, Hour(), count); break;
            case 'h': AppendDigits(text, (Hour() + 11) % 12 + 1, count); break;
            case 'm': AppendDigits(text, Minute(), count); break;
            case 's': AppendDigits(text, Second(), count); break;
            case 'f':
            case 'F': AppendFraction(text, ticks, count, piece.letter == 'F'); break;
            case 't': text += std::string_view(Hour() < 12 ? "AM" : "PM").substr(0, size_t(std::min(count, 2))); break;
            case 'K':
                if (kind == DateKind::Utc) text += 'Z';
                else if (kind == DateKind::Local) AppendOffset(text, LocalOffset(), 3);
                break;
            case 'z': AppendOffset(text, kind == DateKind::Utc ? 0 : LocalOffset(), count); break;
            default: text += piece.literal;
        }
    }
    return text;
}

std::string TimeSpan::ToText(std::string_view pattern) const {
    const TimeSpan size(ticks < 0 ? -ticks : ticks);
    std::string text;
    if (pattern.empty()) {
        if (ticks < 0) text += '-';
        if (size.Days()) text += std::to_string(size.Days()) + '.';
        pattern = "hh:mm:ss";
        if (ticks % TicksPerSecond) pattern = "hh:mm:ss.fffffff";
    }
    while (!pattern.empty()) {
        const PatternPiece piece = NextPiece(pattern, "dhmsfF");
        switch (piece.letter) {
            case 'd': AppendDigits(text, size.Days(), piece.count); break;
            case 'h': AppendDigits(text, size.Hours(), piece.count); break;
            case 'm': AppendDigits(text, size.Minutes(), piece.count); break;
            case 's': AppendDigits(text, size.Seconds(), piece.count); break;
            case 'f':
            case 'F': AppendFraction(text, size.ticks, piece.count, piece.letter == 'F'); break;
            default: text += piece.literal;
        }
    }
    return text;
}

FormatArgument::FormatArgument(const DateTime& value)
    : kind(Kind::Date), dateKind(uint8_t(value.Kind())), integer(value.Ticks()) {}
FormatArgument::FormatArgument(const TimeSpan& value) : kind(Kind::TimeSpan), integer(value.Ticks()) {}

// ---- reading

namespace {
class DateScanner {
public:
    explicit DateScanner(std::string_view text) : rest(Trim(text)) {}

    bool IsAtEnd() const { return rest.empty(); }
    char Peek() const { return rest.empty() ? 0 : rest[0]; }
    bool Take(std::string_view word) {
        if (!StartsWithIgnoringCase(rest, word)) return false;
        rest.remove_prefix(word.size());
        return true;
    }
    void SkipBlanks() {
        while (Take(" ")) {
        }
    }

    // The digits that follow, at least one; -1 when there are none.
    int Number(int most = 9) {
        int value = 0;
        for (digits = 0; digits < most && Peek() >= '0' && Peek() <= '9'; digits++) {
            value = value * 10 + (rest[0] - '0');
            rest.remove_prefix(1);
        }
        return digits ? value : -1;
    }
    int digits = 0;                             // of the last number

    int64_t Fraction() {                        // ticks; digits beyond the seventh don't count
        int64_t ticks = Number(7);
        for (int i = digits; i < 7; i++) ticks *= 10;
        while (Peek() >= '0' && Peek() <= '9') rest.remove_prefix(1);
        return ticks;
    }
    int MonthName() {                           // 1 to 12, or 0
        for (int month = 0; month < 12; month++)
            if (Take(monthNames[month]) || Take(monthNames[month].substr(0, 3))) return month + 1;
        return 0;
    }
    bool DayName() {
        return std::any_of(std::begin(dayNames), std::end(dayNames),
            [&](std::string_view name) { return Take(name) || Take(name.substr(0, 3)); });
    }
    // "Z", "+03:00" or "-0300"; false when what stands there is none of them.
    bool Offset(std::optional<int64_t>& ticks) {
        if (Take("Z") || Take("GMT") || Take("UTC")) ticks = 0;
        else if (Peek() == '+' || Peek() == '-') {
            const int sign = Peek() == '-' ? -1 : 1;
            rest.remove_prefix(1);
            const int hours = Number(2);
            Take(":");
            const int minutes = IsAtEnd() ? 0 : Number(2);
            if (hours < 0 || hours > 14 || minutes < 0 || minutes > 59) return false;
            ticks = sign * (hours * TimeSpan::TicksPerHour + minutes * TimeSpan::TicksPerMinute);
        }
        return true;
    }

    std::string_view rest;
};
}

static std::optional<DateTime> Finish(const DateParts& parts, std::optional<int64_t> offset) {
    if (!parts.AreValid()) return std::nullopt;
    const int64_t ticks = parts.Ticks();
    if (!offset) return DateTime(ticks);
    const int64_t utc = ticks - *offset;
    if (utc < 0 || utc > lastTick) return std::nullopt;
    return DateTime(utc, DateKind::Utc);
}

namespace {
// How a region writes dates, for texts that older builds stored in the form of the player's region.
struct Region {
    std::string_view name;
    const char* order;                          // of the three numbers; a number of four digits is always the year
    std::string_view morning = "AM", afternoon = "PM";
    int firstYear = 0;                          // the region's year 0
};
}
static constexpr Region regions[] = {{"", "MDY"}, {"en-US", "MDY"}, {"tr-TR", "DMY", "ÖÖ", "ÖS"}, {"en-GB", "DMY"},
    {"de-DE", "DMY"}, {"fr-FR", "DMY"}, {"es-ES", "DMY", "a. m.", "p. m."}, {"pt-BR", "DMY"}, {"ru-RU", "DMY"},
    {"ja-JP", "YMD", "午前", "午後"}, {"ko-KR", "YMD", "오전", "오후"}, {"hi-IN", "DMY", "पूर्वाह्न", "अपराह्न"},
    {"it-IT", "DMY"}, {"pl-PL", "DMY"}, {"nl-NL", "DMY"}, {"id-ID", "DMY"}, {"vi-VN", "DMY", "SA", "CH"},
    {"th-TH", "DMY", "AM", "PM", -543}};

// Three numbers, or two and a month's name.
static bool ReadDate(DateScanner& scan, const Region& region, DateParts& parts) {
    if (scan.DayName()) scan.Take(",");
    int numbers[3] = {}, year = -1;             // the place of a number that can only be the year
    bool hasMonth = false, isMonthFirst = false;
    for (int i = 0; i < 3; i++) {
        scan.SkipBlanks();
        if (const int month = hasMonth ? 0 : scan.MonthName()) {
            numbers[i] = month;
            hasMonth = true;
            isMonthFirst = i == 0;
        } else if ((numbers[i] = scan.Number(4)) < 0) return false;
        else if (scan.digits == 4) year = i;
        if (i == 2) break;
        scan.Take(",");
        if (!scan.Take("/") && !scan.Take("-") && !scan.Take(".") && scan.Peek() != ' ') return false;
    }
    std::string_view order = region.order;
    if (year == 0) order = "YMD";
    else if (hasMonth) order = isMonthFirst ? "MDY" : "DMY";
    else if (year == 2 && order == "YMD") order = "MDY";
    else if (year == 1) return false;
    parts.year = numbers[order.find('Y')];
    parts.month = numbers[order.find('M')];
    parts.day = numbers[order.find('D')];
    if (year < 0) parts.year += parts.year < 50 ? 2000 : 1900;
    else if (region.firstYear && parts.year > 2400) parts.year += region.firstYear;
    return true;
}

static bool ReadTime(DateScanner& scan, const Region& region, DateParts& parts, std::optional<int64_t>& offset) {
    int half = 0;                               // as for TakeHalf; some regions write it before the time
    const auto readHalf = [&] {
        scan.SkipBlanks();
        if (scan.Take(region.morning) || scan.Take("AM")) half = 1;
        else if (scan.Take(region.afternoon) || scan.Take("PM")) half = 2;
        scan.SkipBlanks();
    };
    readHalf();
    if (scan.IsAtEnd()) return true;
    parts.hour = scan.Number(2);
    if (!scan.Take(":") && !scan.Take(".")) return false;
    parts.minute = scan.Number(2);
    if (scan.Take(":") || scan.Take(".")) parts.second = scan.Number(2);
    if (scan.Take(".") && (parts.fraction = scan.Fraction()) < 0) return false;
    if (!half) readHalf();
    return parts.TakeHalf(half) && scan.Offset(offset);
}

static std::optional<DateTime> ParseLoosely(std::string_view text, const Region& region) {
    DateScanner scan(text);
    DateParts parts;
    std::optional<int64_t> offset;
    if (!ReadDate(scan, region, parts)) return std::nullopt;
    if (!scan.Take(",") && !scan.Take("T")) scan.Take(".");
    if (!ReadTime(scan, region, parts, offset) || !scan.IsAtEnd()) return std::nullopt;
    return Finish(parts, offset);
}

std::optional<DateTime> DateTime::TryParseRegional(std::string_view text, std::string_view region) {
    for (const Region& known : regions)
        if (known.name == region) return ParseLoosely(text, known);
    return std::nullopt;
}

std::optional<DateTime> DateTime::TryParseIso(std::string_view text) {
    text = Trim(text);
    if (text.size() < 10 || text[4] != '-' || text[7] != '-') return std::nullopt;
    std::optional<DateTime> date = ParseLoosely(text, regions[0]);
    const bool hasOffset = date && date->Kind() == DateKind::Utc && text.back() != 'Z' && text.back() != 'z';
    return hasOffset ? date->ToLocal() : date;
}

std::optional<DateTime> DateTime::TryParse(std::string_view text) {
    const std::optional<DateTime> date = TryParseIso(text);
    return date ? date : ParseLoosely(text, regions[0]);
}

DateTime DateTime::Parse(std::string_view text) {
    if (const std::optional<DateTime> date = TryParse(text)) return *date;
    throw FormatException("Not a date: " + std::string(text));
}

std::optional<DateTime> DateTime::TryParseExact(std::string_view text, std::string_view pattern) {
    DateScanner scan(text);
    DateParts parts;
    std::optional<int64_t> offset;
    int half = 0;
    pattern = FullPattern(pattern);
    while (!pattern.empty()) {
        const PatternPiece piece = NextPiece(pattern, dateLetters);
        const auto number = [&](int& part) {  // "d" takes one or two digits, "dd" exactly two
            part = scan.Number(piece.letter == 'y' ? std::max(piece.count, 2) : 2);
            return part >= 0 && (piece.count == 1 || scan.digits == piece.count);
        };
        bool isRight = true;
        switch (piece.letter) {
            case 'y':
                isRight = number(parts.year);
                if (piece.count <= 2) parts.year += parts.year < 50 ? 2000 : 1900;
                break;
            case 'M': isRight = piece.count > 2 ? (parts.month = scan.MonthName()) > 0 : number(parts.month); break;
            case 'd': isRight = piece.count > 2 ? scan.DayName() : number(parts.day); break;
            case 'H':
            case 'h': isRight = number(parts.hour); break;
            case 'm': isRight = number(parts.minute); break;
            case 's': isRight = number(parts.second); break;
            case 'f': isRight = (parts.fraction = scan.Fraction()) >= 0 && scan.digits == piece.count; break;
            case 'F': parts.fraction = std::max<int64_t>(scan.Fraction(), 0); break;
            case 't': isRight = (half = scan.Take("AM") ? 1 : scan.Take("PM") ? 2 : 0) > 0; break;
            case 'z': isRight = scan.Offset(offset) && offset; break;
            case 'K': isRight = scan.Offset(offset); break;
            default:
                if (piece.literal == "." && !pattern.empty() && pattern[0] == 'F') scan.Take(".");
                else isRight = scan.Take(piece.literal);
        }
        if (!isRight) return std::nullopt;
    }
    return parts.TakeHalf(half) && scan.IsAtEnd() ? Finish(parts, offset) : std::nullopt;
}
