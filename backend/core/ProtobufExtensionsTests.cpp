/*
 * Checks the conversions by sending data through a struct and comparing what comes out, mostly as
 * JSON text. That text can be compared literally because fields are written in order of their
 * names. The cases cover JSON, the bytes wrapper and the game's own values.
 */
#include "backend/core/ProtobufExtensions.h"

#include <doctest/doctest.h>
#include <google/protobuf/struct.pb.h>

using namespace Nakama;
using google::protobuf::Struct;

TEST_CASE("JSON travels as a struct and comes back") {
    Struct data;
    // The last number is 2^53 + 1, which a 64-bit fraction can't hold; it comes back as
    // 9007199254740992.0.
    ProtobufExtensions::StructFromJson(R"({"a":[1,"x",null,true],"b":{"c":0.5},"d":9007199254740993})", data);
    CHECK(data.fields().at("a").list_value().values_size() == 4);
    CHECK(ProtobufExtensions::JObjectFromStruct(data).ToText() ==
          R"({"a":[1.0,"x",null,true],"b":{"c":0.5},"d":9007199254740992.0})");
    CHECK(JsonValue::Parse(ProtobufExtensions::JsonFromStruct(data))["b"]["c"].AsDouble() == 0.5);
    // data still holds the fields from above, so this also shows that bad text empties it.
    for (const char* text : {"", "[1]", "{"}) {
        ProtobufExtensions::StructFromJson(text, data);
        CHECK(ProtobufExtensions::JsonFromStruct(data) == "{}");
    }
}

TEST_CASE("bytes travel in a wrapper of their own, and only that counts as one") {
    // The length is given because the text begins with a zero byte, where a plain literal would
    // end.
    const std::string bytes("\0\1", 2);
    Struct data, all;
    ProtobufExtensions::WrapBytes(bytes, data);
    CHECK(ProtobufExtensions::TryUnwrapBytes(data) == bytes);
    *(*all.mutable_fields())["icon"].mutable_struct_value() = data;
    CHECK(ProtobufExtensions::JObjectFromStruct(all).ToText() == R"({"icon":"AAE="})");
    // In turn: a second field, a number in place of text, two texts of three characters, and the
    // form used in addresses.
    for (const char* other : {R"({"@nakamabytes":"AAE=","more":1})", R"({"@nakamabytes":5})",
             R"({"@nakamabytes":"???"})", R"({"@nakamabytes":"abc"})", R"({"@nakamabytes":"ab-_"})"}) {
        ProtobufExtensions::StructFromJson(other, data);
        CHECK_FALSE(ProtobufExtensions::TryUnwrapBytes(data));
    }
}

TEST_CASE("the game's own values travel as a struct and come back, bytes included") {
    enum class Mood { Calm, Wild };
    // 0.5f is exact in binary, so it is still equal after widening to double.
    const AnyValue::Dict sent{{"bytes", AnyValue::Bytes{"\1\2"}}, {"mood", Mood::Wild}, {"level", 7}, {"none", nullptr},
        {"list", AnyValue::List{true, "x", AnyValue::Dict{{"deep", 0.5f}}}}};
    Struct data;
    ProtobufExtensions::StructFromDict(sent, data);
    CHECK(ProtobufExtensions::JObjectFromStruct(data).ToText() ==
          R"({"bytes":"AQI=","level":7.0,"list":[true,"x",{"deep":0.5}],"mood":"Wild","none":null})");
    // Holds because sent already stores 7 as a fraction and Mood::Wild as the text "Wild".
    CHECK(ProtobufExtensions::DictFromStruct(data) == sent);

    const Struct made = data;                   // what has that form already is taken as it is
    ProtobufExtensions::StructFromDict({{"all", made}, {"level", made.fields().at("level")}}, data);
    CHECK(data.fields().at("all").struct_value().fields_size() == 5);
    CHECK(ProtobufExtensions::JObjectFromStruct(data)["level"].AsDouble() == 7);
}
