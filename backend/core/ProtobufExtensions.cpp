/*
 * Converts free-form data between JSON, the game's own AnyValue and protobuf's Struct and Value.
 * Each direction is a pair of functions that call each other, one for a whole object and one for a
 * single value, so nesting is followed to its end by recursion. The functions that fill a Struct
 * clear it first, so a used one can be passed in again. Bytes are the special case: WrapBytes and
 * TryUnwrapBytes must agree on the wrapper's exact shape, and both ways out of a Value test for it
 * before treating a struct as ordinary.
 */
#include "backend/core/ProtobufExtensions.h"

#include "backend/core/NakamaLogger.h"
#include "engine/base/Exceptions.h"
#include "engine/platform/Crypto.h"
#include <google/protobuf/struct.pb.h>
#include <map>

using google::protobuf::Struct;
using google::protobuf::Value;

namespace Nakama {

static constexpr const char* bytesKey = "@nakamabytes";

void ProtobufExtensions::StructFromJson(const std::string& json, Struct& result) {
    // Comes before any check, so that empty or broken text leaves an empty struct and not the
    // previous content.
    result.Clear();
    if (json.empty()) return;
    try {
        const JsonValue object = JsonValue::Parse(json);
        // Valid JSON such as [1] ends here too: the exception is caught below and logged like a
        // syntax error.
        if (!object.IsObject()) throw FormatException("it is no JSON object");
        StructFromJObject(object, result);
    } catch (const std::exception& error) {
        NakamaLogger::Server().Error(std::string("Failed to parse JSON to cloud data: ") + error.what());
    }
}

std::string ProtobufExtensions::JsonFromStruct(const Struct& data) {
    return data.fields().empty() ? "{}" : JObjectFromStruct(data).ToText(true);
}

void ProtobufExtensions::StructFromJObject(const JsonValue& object, Struct& result) {
    result.Clear();
    // Should a name occur twice, the later value replaces the earlier one.
    for (const JsonMember& member : object.Members())
        ValueFromJToken(member.value, (*result.mutable_fields())[member.key]);
}

void ProtobufExtensions::ValueFromJToken(const JsonValue& token, Value& result) {
    switch (token.GetKind()) {
        // The empty braces give the enumeration's zero, its null value. Setting it matters, as it
        // marks the kind as null; otherwise the value would have no kind at all.
        case JsonValue::Kind::Null: result.set_null_value({}); break;
        case JsonValue::Kind::Bool: result.set_bool_value(token.AsBool()); break;
        case JsonValue::Kind::Integer:
        case JsonValue::Kind::Fraction: result.set_number_value(token.AsDouble()); break;
        case JsonValue::Kind::Text: result.set_string_value(token.AsText()); break;
        case JsonValue::Kind::Object: StructFromJObject(token, *result.mutable_struct_value()); break;
        case JsonValue::Kind::List:
            // Also creates the list, so that an empty one stays a list, and drops items that a
            // reused value still had.
            result.mutable_list_value()->clear_values();
            for (const JsonValue& item : token.Items())
                ValueFromJToken(item, *result.mutable_list_value()->add_values());
    }
}

// The map of a struct has no order of its own; by name, the same data gives the same text.
JsonValue ProtobufExtensions::JObjectFromStruct(const Struct& data) {
    // Holds views and pointers into data, which therefore has to stay unchanged until the loop
    // below is done.
    std::map<std::string_view, const Value*> fields;
    for (const auto& [name, value] : data.fields()) fields[name] = &value;
    JsonValue object = JsonValue::Object();
    for (const auto& [name, value] : fields)
        object.ChangeMembers().push_back({std::string(name), JTokenFromValue(*value)});
    return object;
}

// A value without a kind becomes null, just like an explicit null.
JsonValue ProtobufExtensions::JTokenFromValue(const Value& value) {
    switch (value.kind_case()) {
        case Value::kNumberValue: return value.number_value();
        case Value::kStringValue: return value.string_value();
        case Value::kBoolValue: return value.bool_value();
        case Value::kStructValue:
            // This way is not reversible: read back from JSON, the Base64 text is an ordinary
            // string and no longer bytes.
            if (const auto bytes = TryUnwrapBytes(value.struct_value())) return Crypto::Base64(*bytes);
            return JObjectFromStruct(value.struct_value());
        case Value::kListValue: {
            JsonValue list = JsonValue::List();
            for (const Value& item : value.list_value().values()) list.Add(JTokenFromValue(item));
            return list;
        }
        case Value::kNullValue:
        case Value::KIND_NOT_SET: break;
    }
    return nullptr;
}

// ---- The game's own values

AnyValue::AnyValue(const Value& made) : value(std::make_shared<const Value>(made)) {}
// Packs the struct into a Value so that one alternative serves both forms. Copies of an AnyValue
// share this message, and comparison goes by its address: two made separately from equal data are
// not equal.
AnyValue::AnyValue(const Struct& made) {
    const auto holder = std::make_shared<Value>();
    *holder->mutable_struct_value() = made;
    value = Made(holder);
}

void ProtobufExtensions::StructFromDict(const AnyValue::Dict& dictionary, Struct& result) {
    result.Clear();
    for (const auto& [name, value] : dictionary) ValueFromObject(value, (*result.mutable_fields())[name]);
}

// As answers only for the kind that is held, so at most one branch fits; an empty AnyValue falls
// through to null. A ready message is copied over the result whole, without another conversion.
void ProtobufExtensions::ValueFromObject(const AnyValue& object, Value& result) {
    if (const auto* flag = object.As<bool>()) result.set_bool_value(*flag);
    else if (const auto* number = object.As<double>()) result.set_number_value(*number);
    else if (const auto* text = object.As<std::string>()) result.set_string_value(*text);
    else if (const auto* data = object.As<AnyValue::Bytes>()) WrapBytes(data->bytes, *result.mutable_struct_value());
    else if (const auto* entries = object.As<AnyValue::Dict>())
        StructFromDict(*entries, *result.mutable_struct_value());
    else if (const auto* items = object.As<AnyValue::List>()) {
        result.mutable_list_value()->clear_values();
        for (const AnyValue& item : *items) ValueFromObject(item, *result.mutable_list_value()->add_values());
    } else if (const auto* made = object.As<AnyValue::Made>()) result = **made;
    else result.set_null_value({});
}

// Only nested values are tested for the wrapper. If data itself is one, it comes back as a
// dictionary with the single entry "@nakamabytes".
AnyValue::Dict ProtobufExtensions::DictFromStruct(const Struct& data) {
    AnyValue::Dict dictionary;
    for (const auto& [name, value] : data.fields()) dictionary[name] = ObjectFromValue(value);
    return dictionary;
}

// Never gives back the server's own form: what was sent as a ready message returns as plain
// numbers, texts, lists and dictionaries.
AnyValue ProtobufExtensions::ObjectFromValue(const Value& value) {
    switch (value.kind_case()) {
        case Value::kNumberValue: return value.number_value();
        case Value::kStringValue: return value.string_value();
        case Value::kBoolValue: return value.bool_value();
        case Value::kStructValue:
            if (auto bytes = TryUnwrapBytes(value.struct_value())) return AnyValue::Bytes{std::move(*bytes)};
            return DictFromStruct(value.struct_value());
        case Value::kListValue: {
            AnyValue::List list;
            for (const Value& item : value.list_value().values()) list.push_back(ObjectFromValue(item));
            return list;
        }
        case Value::kNullValue:
        case Value::KIND_NOT_SET: break;
    }
    return nullptr;
}

// ---- Bytes

void ProtobufExtensions::WrapBytes(std::string_view bytes, Struct& result) {
    // The wrapper must hold exactly one field, or TryUnwrapBytes takes it for an ordinary struct.
    result.Clear();
    (*result.mutable_fields())[bytesKey].set_string_value(Crypto::Base64(bytes));
}

std::optional<std::string> ProtobufExtensions::TryUnwrapBytes(const Struct& data) {
    // Also makes it valid to read the first field below, which an empty struct doesn't have.
    if (data.fields_size() != 1) return std::nullopt;
    const auto& [name, value] = *data.fields().begin();
    if (name != bytesKey || value.kind_case() != Value::kStringValue) return std::nullopt;
    const std::string& text = value.string_value();
    // Base64 with its padding comes in groups of four, so "abc" is refused for its length. "ab-_"
    // has the right length but is refused for its last two characters.
    if (text.size() % 4 || text.find_first_of("-_") != text.npos)
        return std::nullopt;      // the form of addresses isn't meant
    return Crypto::FromBase64(text);
}

}
