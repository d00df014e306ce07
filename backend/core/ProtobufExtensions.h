#pragma once
#include "engine/base/EnumName.h"
#include "engine/base/JsonValue.h"
#include <map>
#include <memory>
#include <optional>
#include <variant>

namespace google::protobuf {
class Struct;
class Value;
}

namespace Nakama {

// A value of free-form data that the game puts together itself: what JSON has, bytes, and what is in the server's own
// form already. Numbers become fractions, and an enumeration goes by its name. A single character is none of these.
class AnyValue {
public:
    struct Bytes {
        std::string bytes;
        bool operator==(const Bytes&) const = default;
    };
    using List = std::vector<AnyValue>;
    using Dict = std::map<std::string, AnyValue>;

    AnyValue(decltype(nullptr) = nullptr) {}
    AnyValue(bool flag) : value(flag) {}
    AnyValue(std::string text) : value(std::move(text)) {}
    AnyValue(const char* text) : value(std::string(text)) {}
    AnyValue(Bytes bytes) : value(std::move(bytes)) {}
    AnyValue(List items) : value(std::move(items)) {}
    AnyValue(Dict entries) : value(std::move(entries)) {}
    AnyValue(const google::protobuf::Value& made);
    AnyValue(const google::protobuf::Struct& made);
    AnyValue(char) = delete;
    template <class T>
        requires std::is_arithmetic_v<T>
    AnyValue(T number) : value(double(number)) {}
    template <class T>
        requires std::is_enum_v<T>
    AnyValue(T enumerator) : value(EnumName(enumerator)) {}

    template <class T> const T* As() const { return std::get_if<T>(&value); }  // none when it is of another kind
    bool IsNull() const { return value.index() == 0; }
    bool operator==(const AnyValue&) const = default;

private:
    using Made = std::shared_ptr<const google::protobuf::Value>;
    friend struct ProtobufExtensions;
    std::variant<std::monostate, bool, double, std::string, Bytes, List, Dict, Made> value;
};

// Free-form data between JSON or the game's own values and the server's own form. Numbers travel as 64-bit fractions,
// so whole ones beyond 2^53 lose digits. Bytes have no form there: they go as a struct with one field, "@nakamabytes".
struct ProtobufExtensions {
    // Bad text is logged and gives an empty one.
    static void StructFromJson(const std::string& json, google::protobuf::Struct& result);
    static std::string JsonFromStruct(const google::protobuf::Struct& data);  // indented
    static void StructFromJObject(const JsonValue& object, google::protobuf::Struct& result);
    // Wrapped bytes come as their Base64 text.
    static JsonValue JObjectFromStruct(const google::protobuf::Struct& data);
    static void ValueFromJToken(const JsonValue& token, google::protobuf::Value& result);
    static JsonValue JTokenFromValue(const google::protobuf::Value& value);

    static void StructFromDict(const AnyValue::Dict& dictionary, google::protobuf::Struct& result);
    static AnyValue::Dict DictFromStruct(const google::protobuf::Struct& data);  // wrapped bytes come as bytes
    static void ValueFromObject(const AnyValue& object, google::protobuf::Value& result);
    static AnyValue ObjectFromValue(const google::protobuf::Value& value);

    static void WrapBytes(std::string_view bytes, google::protobuf::Struct& result);
    // None: it is an ordinary struct.
    static std::optional<std::string> TryUnwrapBytes(const google::protobuf::Struct& data);
};

}
