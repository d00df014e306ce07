#pragma once
#include "engine/base/JsonValue.h"
#include <optional>

namespace google::protobuf { class Struct; class Value; }

namespace Nakama {

// Free-form data between JSON and the server's own form. Numbers travel as 64-bit fractions, so whole ones
// beyond 2^53 lose digits. Bytes have no form there: they go as a struct with one field, "@nakamabytes".
struct ProtobufExtensions {
    static void StructFromJson(const std::string& json, google::protobuf::Struct& result);  // bad text is logged and gives an empty one
    static std::string JsonFromStruct(const google::protobuf::Struct& data);                // indented
    static void StructFromJObject(const JsonValue& object, google::protobuf::Struct& result);
    static JsonValue JObjectFromStruct(const google::protobuf::Struct& data);               // wrapped bytes come as their Base64 text
    static void ValueFromJToken(const JsonValue& token, google::protobuf::Value& result);
    static JsonValue JTokenFromValue(const google::protobuf::Value& value);

    static void WrapBytes(std::string_view bytes, google::protobuf::Struct& result);
    static std::optional<std::string> TryUnwrapBytes(const google::protobuf::Struct& data); // none: it is an ordinary struct
};

}
