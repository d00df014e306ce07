#include "engine/base/StoredJson.h"

#include "engine/base/DateTime.h"
#include "engine/base/Json.h"
#include <doctest/doctest.h>
#include <map>
#include <set>

namespace StoredSamples {
enum class Fruit { Apple = 1, Pear = 2 };
enum class Shop { Street, Market, Other };
constexpr Shop DefaultEnumerator(Shop) { return Shop::Other; }
bool FindAlias(std::string_view name, Shop& shop) { return name == "Bazaar" && (shop = Shop::Market, true); }

struct Minutes {
    static JsonValue WriteJson(TimeSpan span) { return int(span.TotalMinutes()); }
    static TimeSpan ReadJson(const JsonValue& json) { return TimeSpan::FromMinutes(json.AsInt()); }
};
struct Label {
    std::optional<std::string> text;
};
struct Basket {
    int64_t version = 0;
    std::map<std::string, int> counts;
    std::map<Fruit, std::shared_ptr<Label>> labels;
    std::set<int> shelves;
    std::vector<int> sizes{1};
    std::optional<Fruit> best;
    Shop shop = Shop::Street;
    DateTime bought;
    TimeSpan keeps;
    uint8_t small = 3;
    float weight = 0.1f;
    bool IsEmpty() const { return counts.empty(); }
};
}
RECORD_TABLE(StoredSamples::Label, FIELD(text));
RECORD_TABLE(StoredSamples::Basket, LOCAL_FIELD(version, "_version"), FIELD(counts), FIELD(labels), FIELD(shelves),
    FIELD(sizes), FIELD(best), FIELD(shop), FIELD(bought), FIELD_WITH(keeps, "minutes", StoredSamples::Minutes),
    FIELD(small), FIELD(weight), COMPUTED(IsEmpty, "IsEmpty"));
using namespace StoredSamples;

static Basket Read(const char* text) { return FromStoredJson<Basket>(JsonValue::Parse(text)); }

TEST_CASE("maps, sets, optionals, dates and shared records come back from both forms") {
    Basket basket{.version = 4,
        .counts = {{"b", 2}, {"a", 1}},
        .shelves = {9, 3},
        .sizes = {5},
        .best = Fruit::Pear,
        .bought = DateTime(2026, 5, 1, 10, 0, 0, DateKind::Utc),
        .keeps = TimeSpan::FromHours(1)};
    basket.labels = {{Fruit::Apple, std::make_shared<Label>(Label{""})}, {Fruit::Pear, std::make_shared<Label>()},
        {Fruit(7), nullptr}};
    const std::string remote =
        R"({"counts":{"a":1,"b":2},"labels":{"Apple":{"text":""},"Pear":{"text":null},"7":null},"shelves":[3,9],"sizes":[5],)"
        R"("best":"Pear","shop":"Street","bought":"2026-05-01T10:00:00.0000000Z","minutes":60,"small":3,"weight":0.1,"IsEmpty":false})";
    CHECK(ToStoredJson(basket, StoredScope::Remote).ToText() == remote);
    CHECK(ToStoredJson(basket).ToText() == R"({"_version":4,)" + remote.substr(1));

    Basket replaced{.counts = {{"old", 1}}};
    ReadStoredJson(ToStoredJson(basket), ValueTypeOf<Basket>(), &replaced, StoredCollections::Replace);
    CHECK(ToStoredJson(replaced) == ToStoredJson(basket));
    CHECK(FromStoredJson<Basket>(ToStoredJson(basket)).sizes == std::vector{1, 5});
    CHECK(ToStoredJson(*FromJson<Basket>(ToJson(basket))) == ToStoredJson(basket));
}

TEST_CASE("the stored form reads what it can mean, and fails on the rest") {
    CHECK(Read(R"({"BEST":"pEAR"})").best == Fruit::Pear);
    CHECK(Read(R"({"best":"Plum"})").best == Fruit::Apple);
    CHECK(Read(R"({"best":"42"})").best == Fruit(42));
    CHECK(Read(R"({"best":2.0})").best == Fruit::Pear);
    CHECK(Read(R"({"shop":"Moon"})").shop == Shop::Other);
    CHECK(Read(R"({"shop":"Bazaar"})").shop == Shop::Market);
    CHECK(Read(R"({"small":null,"IsEmpty":7,"unknown":[]})").small == 0);
    CHECK(Read(R"({"small":"12"})").small == 12);
    CHECK(Read(R"({"small":2.5})").small == 2);
    CHECK_THROWS_WITH(Read(R"({"small":true})"), "Unexpected token type 'Boolean' when parsing number.");
    CHECK_THROWS_WITH(Read(R"({"shop":[]})"), "Unexpected token type 'StartArray' when parsing enum.");
    CHECK_THROWS_WITH(Read(R"({"small":256})"), "Error converting value '256' to type 'UInt8'.");
    for (const char* text :
        {R"({"small":"many"})", R"({"weight":{}})", R"({"bought":"soon"})", R"({"counts":[1]})", "[]"})
        CHECK_THROWS_AS(Read(text), JsonSerializationException);
}
