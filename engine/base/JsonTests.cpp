/*
 * Pins down how records and loose JSON values turn into text and back, using small local types
 * with their field tables beside them. The record tests start from one full text or a newly built
 * record, read or change it, and mostly compare the result with exact text, so key order, number
 * spelling and escapes are part of what is checked. The later tests work on JsonValue directly,
 * without a type table. Each test builds its own values and depends on no other.
 */
#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"
#include <doctest/doctest.h>

namespace {
enum class Fruit : int8_t { Apple, Pear = 7, Rotten = -1 };
struct Basket {
    int row = 0;
    Fruit fruit = Fruit::Pear;
    bool isFull = true;
    std::vector<Vector2Int> cells;
};
struct Market {
    std::string name;
    int64_t coins = 0;
    uint64_t seed = 0;
    uint8_t small = 1;
    float speed = 1.5f;
    double exact = 0;
    Vector3 place{0};
    Color color;
    Basket first;
    std::vector<Basket> baskets;
    std::vector<std::string> notes;
};
}
RECORD_TABLE(Basket, FIELD(row), FIELD(fruit), FIELD(isFull), FIELD(cells));
// The second argument of FIELD_AS is the key used in the text, so color is read and written as
// "Colour".
RECORD_TABLE(Market, FIELD(name), FIELD(coins), FIELD(seed), FIELD(small), FIELD(speed), FIELD(exact), FIELD(place),
    FIELD_AS(color, "Colour"), FIELD(first), FIELD(baskets), FIELD(notes));

// The numbers sit at limits: coins is -(2^53 + 1), which a double can't hold, seed is the highest
// uint64_t and small the highest uint8_t. ToJson has to give this text letter for letter.
static const char* const fullMarket =
    R"({"name":"A \"b\"\n\u0001é","coins":-9007199254740993,"seed":18446744073709551615,"small":255,"speed":0.1,"exact":100000,)"
    R"("place":{"x":1,"y":-2.5,"z":0},"Colour":{"r":1,"g":0.5,"b":0,"a":1},"first":{"row":3,"fruit":-1,"isFull":false,"cells":[]},)"
    R"("baskets":[{"row":0,"fruit":7,"isFull":true,"cells":[{"x":4,"y":2}]}],"notes":["",""]})";

TEST_CASE("a plain record keeps its JSON text over writing and reading") {
    const Market market = *FromJson<Market>(fullMarket);
    CHECK(market.name == "A \"b\"\n\x01é");
    CHECK(market.coins == -9007199254740993);
    CHECK(market.seed == 18446744073709551615u);
    CHECK(market.first.fruit == Fruit::Rotten);
    CHECK(market.baskets[0].cells[0] == Vector2Int(4, 2));
    CHECK(ToJson(market) == fullMarket);
    CHECK(ToJson(*FromJson<Market>(ToJson(market, true))) == fullMarket);
    CHECK(
        ToJson(Basket{.cells = {{1, 2}}}, true) ==
        "{\n    \"row\": 0,\n    \"fruit\": 7,\n    \"isFull\": true,\n    \"cells\": [\n        {\n            \"x\": 1,\n            \"y\": 2\n        }\n    ]\n}");
    CHECK(ToJson(std::vector<int>{1, 2}) == "[1,2]");
}

TEST_CASE("reading overwrites what the text names and leaves the rest") {
    Market market = *FromJson<Market>(fullMarket);
    // Quoted numbers are accepted for number fields, null empties a list, and a number out of
    // range leaves its field alone.
    FromJsonOverwrite(
        R"({"first":{"row":9},"unknown":[1],"baskets":[{"row":1},{}],"notes":null,"coins":"12","speed":"0.5","small":256})",
        market);
    CHECK(market.first.row == 9);
    CHECK(market.first.fruit == Fruit::Rotten);         // in place
    CHECK(market.baskets.size() == 2);
    CHECK(market.baskets[0].fruit == Fruit::Pear);      // from the constructor
    CHECK(market.baskets[0].cells.empty());
    CHECK(market.notes.empty());
    CHECK(market.coins == 12);
    CHECK(market.speed == 0.5f);
    CHECK(market.small == 255);                         // 256 doesn't fit
    CHECK(market.name == "A \"b\"\n\x01é");

    const std::string before = ToJson(market);
    // The text breaks off after naming coins, so coins would be 1 instead of 12 below if fields
    // were written before the whole text was parsed.
    CHECK_THROWS_AS(FromJsonOverwrite(R"({"coins":1,"first":{)", market), FormatException);
    FromJsonOverwrite("", market);
    CHECK(ToJson(market) == before);
    CHECK_FALSE(FromJson<Market>(" \n").has_value());
    CHECK_FALSE(FromJson<Market>("null").has_value());
    CHECK_THROWS_AS(FromJson<Market>("[]"), FormatException);
}

TEST_CASE("a content file's wrong values are named with their place") {
    std::string problems;
    std::string others;
    Market market;
    const JsonReading reading{.onProblem = [&](std::string_view where, std::string_view problem) {
        problems += std::string(where) + ": " + std::string(problem) + "\n";
    }};
    // A vector may come as a list and a colour as hexadecimal text: "#ff0080" gives r = 1 and g =
    // 0. Problems are expected in the order of the text.
    ReadJson(
        JsonValue::ParseContent(
            R"({"baskets": [{}, {"rwo": 1, "isFull": "x"}], "place": [1, 2, 3], "Colour": "#ff0080", /* left */ "first": {"row": [],}, })"),
        *FindType("Market"), &market, reading);
    CHECK(
        problems ==
        "baskets[1].rwo: unknown field of Basket\nbaskets[1].isFull: should be true or false\nfirst.row: should be a whole number\n");
    CHECK(market.place == Vector3(1, 2, 3));
    CHECK(market.color.g == 0);
    CHECK(market.color.r == 1);
}

TEST_CASE("a record can be written as its changes alone") {
    Market market, original;
    CHECK(ToJsonChanges(market, original) == "{}");
    // Moves speed by one float step, to about 1.5000001. The text expected below has no speed, so
    // such a tiny difference must not count as a change.
    market.speed += 1e-7f;
    market.coins = 5;
    // The second basket equals a new one but still has to appear as {}, or the list would lose an
    // entry.
    market.baskets = {Basket{.cells = {{0, 1}}}, Basket{}};
    CHECK(ToJsonChanges(market, original) == R"({"coins":5,"baskets":[{"cells":[{"x":0,"y":1}]},{}]})");
}

TEST_CASE("any JSON keeps its order, its nulls and its kinds of numbers") {
    const char* text =
        R"({"b":1,"a":[1.0,1e5,-0,12345678901234567890123,null,true,""],"":{},"c":"\ud83d\ude00\u00e9"})";
    JsonValue value = JsonValue::Parse(text);
    CHECK(value.ToText() == R"({"b":1,"a":[1.0,1e5,-0,12345678901234567890123,null,true,""],"":{},"c":"😀é"})");
    CHECK(value["a"][1].AsInt() == 100000);
    CHECK(value["a"][9]["x"].AsInt(7) == 7);
    // Too large for int64_t, so the parser keeps its digits as a Fraction and AsInt64 gives the
    // fallback.
    CHECK(value["a"][3].AsInt64(-1) == -1);
    CHECK(value.Find("nothing") == nullptr);
    CHECK(value["a"][4].IsNull());
    CHECK(JsonValue(2.0).ToText() == "2.0");
    CHECK(JsonValue(1) != JsonValue(1.0));

    JsonValue copy = value;
    copy.Set("b", "text");
    // Set returns the stored value, not the outer object, so "y" lands inside "d".
    copy.Set("d", JsonValue::Object({{"x", 1}})).Set("y", 2);
    copy.Remove("a");
    CHECK(copy.ToText() == R"({"b":"text","":{},"c":"😀é","d":{"x":1,"y":2}})");
    CHECK(value["b"].AsInt() == 1);
    // Add on an object drops its members and makes it a list.
    copy.Add(1);
    CHECK(copy.ToText() == "[1]");
    CHECK(JsonValue::Parse(R"({"a":1,"b":2})") == JsonValue::Parse(R"({"b":2,"a":1})"));
}

TEST_CASE("a faulty JSON text is refused with its line and column") {
    for (const char* text : {"", "{", "[1,]", "[1 2]", "{\"a\" 1}", "{a:1}", "01", "1.", "-", "+1", "tru", "nulls",
             "\"a", "\"\\x\"", "\"\\u12g4\"", "\"a\nb\"", "[1]//", "{}{}", "/", "[", "[\"\\"}) {
        CAPTURE(text);
        CHECK_THROWS_AS(JsonValue::Parse(text), FormatException);
    }
    CHECK_THROWS_AS(JsonValue::ParseContent("[1] /* open"), FormatException);
    // The depth limit has to stop this long before the recursion uses up the stack.
    CHECK_THROWS_AS(JsonValue::Parse(std::string(100000, '[')), FormatException);
    CHECK_THROWS_WITH(
        JsonValue::ParseContent("// note\n{\n  \"a\": x }"), "JSON, line 3, column 8: a value was expected");
    CHECK(JsonValue::ParseContent("[1, // one\n 2, /* two */]//").ToText() == "[1,2]");
}
