#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/LogWatch.h"
#include "engine/base/Math.h"
#include <doctest/doctest.h>
#include <limits>

TEST_CASE("numbers in texts follow their patterns") {
    CHECK(Format("{0}/{1} {0}", 3, "five") == "3/five 3");
    CHECK(Format("{{{0}}}", true) == "{True}");
    CHECK(Format("{0}", std::numeric_limits<int64_t>::min()) == "-9223372036854775808");
    CHECK(Format("{0}", std::numeric_limits<uint64_t>::max()) == "18446744073709551615");
    struct Row {
        const char* pattern;
        double value;
        const char* text;
    };
    const Row rows[] = {{"{0:F1}", 0.25, "0.3"}, {"{0:F1}", 99.96, "100.0"}, {"{0:F0}", 2.5, "3"},
        {"{0:F2}", -0.001, "0.00"}, {"{0:F}", 1, "1.00"}, {"{0:N0}", 1234567.5, "1,234,568"},
        {"{0:N1}", -999.96, "-1,000.0"}, {"{0:N0}", 999, "999"}, {"{0:0.##}", 1.5, "1.5"}, {"{0:0.##}", 2, "2"},
        {"{0:0.0}", 2, "2.0"}, {"{0:00.0}", 7.25, "07.3"}, {"{0:#,0}", 12345, "12,345"},
        {"{0:0.###}", 0.12345, "0.123"}, {"{0}", 1.5, "1.5"}, {"{0}", 1e15, "1000000000000000"},
        {"{0}", 0.00001, "0.00001"}, {"{0}", -0.1, "-0.1"}};
    for (const Row& row : rows) {
        CAPTURE(row.pattern);
        CHECK(Format(row.pattern, row.value) == row.text);
    }
    CHECK(Format("{0:D2}:{1:00}", 7, 5) == "07:05");
    CHECK(Format("{0:D3}", -7) == "-007");
    CHECK(Format("{0:N0}", 1234567890123456789) == "1,234,567,890,123,456,789");
    CHECK(Format("{0:F2}", 12) == "12.00");
    CHECK(Format("{0:x2}{1:X}", 10, 255) == "0aFF");
    CHECK(Format("{0}", 0.1f) == "0.1");
    CHECK(NumberText(0.1f + 0.2f) == "0.3");
    CHECK(NumberText(0.1 + 0.2) == "0.30000000000000004");
}

TEST_CASE("a bad text pattern is reported, so that the caller can take its fallback") {
    for (const char* pattern : {"{1}", "{0", "0}", "{}", "{x}", "{0:D2", "{0:Q}", "{-1}", "{0:0.0.0}", "{0:F99}"}) {
        CAPTURE(pattern);
        CHECK_THROWS_AS(Format(pattern, 5), FormatException);
    }
    CHECK_THROWS_AS(Format("{0:D2}", 1.5), FormatException);
    const LogWatch log(LogLevel::Debug);
    LogInfo("{9} stands as it is", 1);
    CHECK(log.lines == "{9} stands as it is\n");
}

TEST_CASE("an error tells its type, its message and what caused it") {
    const auto inner = std::make_exception_ptr(IOException("disk full"));
    const auto outer = std::make_exception_ptr(InvalidOperationException("can't save", inner));
    CHECK(Describe(outer) == "InvalidOperationException: can't save");
    CHECK(DescribeFully(outer) == "InvalidOperationException: can't save; caused by IOException: disk full");
    CHECK(TypeNameOfError(std::make_exception_ptr(std::out_of_range("x"))) == "out_of_range");
    CHECK(std::string(AggregateException({inner, outer}).what()).find("(IOException: disk full)") != std::string::npos);
    CHECK(std::string(ArgumentNullException("level").Parameter()) == "level");
}

TEST_CASE("halves round to the even number, and angles survive the way there and back") {
    CHECK(RoundToInt(0.5f) == 0);
    CHECK(RoundToInt(1.5f) == 2);
    CHECK(RoundToInt(-2.5f) == -2);
    CHECK(RoundToInt(1e20f) == std::numeric_limits<int>::max());
    CHECK(Approximately(1, 1.0000005f));
    CHECK_FALSE(Approximately(1, 1.000002f));
    CHECK_FALSE(Approximately(0, 1e-30f));
    CHECK(Clamp(5, 3, 1) == 1);
    for (Vector3 angles :
        {Vector3(10, 20, 30), Vector3(350, 200, 90), Vector3(0, 0, 0), Vector3(90, 45, 0), Vector3(270, 45, 0)}) {
        const Vector3 back = EulerAngles(Euler(angles));
        for (int axis = 0; axis < 3; axis++) CHECK(back[axis] == doctest::Approx(angles[axis]).epsilon(0.001));
    }
    const Vector3 up = Euler(90, 0, 0) * Vector3(0, 0, 1);      // about x, forward turns to down
    CHECK(up.y == doctest::Approx(-1));
}
