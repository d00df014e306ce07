/*
 * Pins down the edge cases of the text helpers: empty parts when splitting, case that is ignored
 * for a to z alone, letters beyond ASCII when counting and cutting, and the texts that pass as
 * whole numbers.
 */
#include "engine/base/Text.h"
#include <doctest/doctest.h>

TEST_CASE("texts are cut, joined and compared letter by letter") {
    CHECK(Trim(" \t a b\r\n") == "a b");
    CHECK(IsBlank(" \n"));
    CHECK(Split("a,,b,", ",") == std::vector<std::string>{"a", "", "b", ""});
    CHECK(Split("a,,b,", ",", true) == std::vector<std::string>{"a", "b"});
    CHECK(Split("", ",").size() == 1);
    CHECK(Join({"a", "b"}, "; ") == "a; b");
    CHECK(Replace("aaa", "a", "ab") == "ababab");
    CHECK(EqualsIgnoringCase("Glimra", "gLIMRA"));
    CHECK_FALSE(EqualsIgnoringCase("ö", "Ö"));
    CHECK(CompareIgnoringCase("a_", "aB") > 0);            // as capitals, "_" comes after "B"
    CHECK(ContainsIgnoringCase("Request TIMED out", "timed OUT"));
    CHECK(EndsWithIgnoringCase("photo.PNG", ".png"));
    // In UTF-16 units this is 1 + 1 + 1 + 2, as the emoji needs a surrogate pair.
    CHECK(LengthInUtf16("aé한😀") == 5);
    CHECK(CountLetters("aé한😀") == 4);
    // Two units would end within the emoji's pair, so it is left out whole.
    CHECK(CutToUtf16("a😀b", 2) == "a");
    CHECK(CutToUtf16("a😀b", 3) == "a😀");
}

TEST_CASE("a number in a text counts only when nothing else stands there") {
    int number = 7;
    CHECK(TryParseInt(" +12 ", number));
    CHECK(number == 12);
    for (const char* text : {"", "+", "+-1", "1e3", "1 2", "99999999999", "0x1"})
        CHECK_FALSE(TryParseInt(text, number));
    CHECK(number == 12);
    double fraction = 0;
    CHECK(TryParseNumber("-1.5e2", fraction));
    CHECK(fraction == -150);
}
