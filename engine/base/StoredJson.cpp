#include "engine/base/StoredJson.h"

#include "engine/base/DateTime.h"
#include "engine/base/FieldAccess.h"
#include "engine/base/Format.h"
#include "engine/base/Json.h"
#include "engine/base/Text.h"
#include <cmath>
#include <limits>

static const TypeInfo& RequiredTable(const ValueType& type) {
    if (const TypeInfo* table = TableOf(type)) return *table;
    throw JsonSerializationException(ReadableName(*type.type) + " has no table of fields.");
}

static const MemberInfo* FindIgnoringCase(const TypeInfo& table, std::string_view name) {
    for (const MemberInfo& member : table.members)
        if (EqualsIgnoringCase(member.name, name)) return &member;
    return table.Base() ? FindIgnoringCase(*table.Base(), name) : nullptr;
}

const MemberInfo* FindStoredMember(const TypeInfo& table, std::string_view name) {
    const MemberInfo* member = table.Find(name);
    return member ? member : FindIgnoringCase(table, name);
}

// ---- writing

static JsonValue WriteNumber(const ValueType& type, const void* field) {
    const bool isFloat = type.kind == ValueKind::Float;
    const double number = isFloat ? *static_cast<const float*>(field) : *static_cast<const double*>(field);
    if (std::isnan(number)) return "NaN";
    if (std::isinf(number)) return number > 0 ? "Infinity" : "-Infinity";
    return isFloat ? NumberIn(WriteJson(type, field)).AsDouble() : number;      // 0.1f stays 0.1
}

static JsonValue WriteEntries(const ValueType& type, const void* container, StoredScope scope) {
    JsonValue json = type.kind == ValueKind::Map ? JsonValue::Object() : JsonValue::List();
    type.container->forEach(container, [&](const void* key, const void* value) {
        JsonValue written = WriteStoredJson(*type.element, value, scope);
        if (json.IsList()) {
            json.Add(std::move(written));
            return;
        }
        const JsonValue name = WriteStoredJson(*type.container->key, key);
        json.ChangeMembers().push_back({name.IsText() ? name.AsText() : name.ToText(), std::move(written)});
    });
    return json;
}

JsonValue WriteStoredJson(const TypeInfo& table, const void* record, StoredScope scope) {
    JsonValue json = table.Base() ? WriteStoredJson(*table.Base(), record, scope) : JsonValue::Object();
    for (const MemberInfo& member : table.members) {
        if (member.isLocal && scope == StoredScope::Remote) continue;
        if (member.compute)
            json.Set(member.name, WriteStoredJson(*member.computedType, member.compute(record).get(), scope));
        else if (member.type)
            json.Set(
                member.name, WriteStoredJson(*member.type, static_cast<const char*>(record) + member.offset, scope));
    }
    return json;
}

JsonValue WriteStoredJson(const ValueType& type, const void* value, StoredScope scope) {
    switch (type.kind) {
        case ValueKind::Enumeration: {
            const int64_t number = LoadInteger(value, type);
            return type.enumerators ? EnumeratorName(type.enumerators(), number) : std::to_string(number);
        }
        case ValueKind::Float:
        case ValueKind::Double: return WriteNumber(type, value);
        case ValueKind::Text: return *static_cast<const std::string*>(value);
        case ValueKind::List: {
            JsonValue list = JsonValue::List();
            for (int i = 0; i < type.count(value); i++)
                list.Add(WriteStoredJson(*type.element, type.at(const_cast<void*>(value), i), scope));
            return list;
        }
        case ValueKind::Map:
        case ValueKind::Set: return WriteEntries(type, value, scope);
        case ValueKind::Optional:
        case ValueKind::Shared: {
            const void* held = type.container->held(value);
            return held ? WriteStoredJson(*type.element, held, scope) : JsonValue();
        }
        case ValueKind::Record: return WriteStoredJson(RequiredTable(type), value, scope);
        default: return JsonValue::Parse(WriteJson(type, value));       // the same in both forms
    }
}

// ---- reading

[[noreturn]] static void ThrowUnexpected(const JsonValue& json, const char* wanted) {
    static constexpr const char* tokens[] = {
        "Null", "Boolean", "Integer", "Float", "String", "StartArray", "StartObject"};
    throw JsonSerializationException(
        Format("Unexpected token type '{0}' when parsing {1}.", tokens[int(json.GetKind())], wanted));
}

[[noreturn]] static void ThrowUnfit(const JsonValue& json, const std::string& typeName) {
    throw JsonSerializationException(
        Format("Error converting value '{0}' to type '{1}'.", json.IsText() ? json.AsText() : json.ToText(), typeName),
        std::make_exception_ptr(FormatException("The value is of another form, or too large.")));
}

static JsonValue EnumeratorFor(const std::string& text, const ValueType& type) {
    const std::string_view name = Trim(text);
    int value = 0;
    if (type.enumerators && FindEnumerator(type.enumerators(), name, true, value)) return value;
    if (type.findAlias && type.findAlias(name, value)) return value;
    if (int64_t number = 0; TryParseInt(name, number)) return number;
    if (type.defaultEnumerator) return type.defaultEnumerator();
    for (int lowest = 0; type.enumerators && lowest < 160; lowest++)
        if (EnumeratorName(type.enumerators(), lowest) != std::to_string(lowest)) return lowest;
    return 0;
}

static void ReadInteger(const JsonValue& json, const ValueType& type, void* field) {
    const bool isEnumeration = type.kind == ValueKind::Enumeration;
    if (!json.IsNull() && !json.IsNumber() && !json.IsText()) ThrowUnexpected(json, isEnumeration ? "enum" : "number");
    const JsonValue number = json.IsNull()    ? JsonValue(0)
                             : !json.IsText() ? json
                             : isEnumeration  ? EnumeratorFor(json.AsText(), type)
                                              : NumberIn(json.AsText());
    if (!StoreInteger(number, type, field))
        ThrowUnfit(json,
            isEnumeration ? ReadableName(*type.type) : Format("{0}Int{1}", type.isSigned ? "" : "U", type.size * 8));
}

static double ReadNumber(const JsonValue& json) {
    if (json.IsNumber()) return json.AsDouble();
    if (!json.IsText()) ThrowUnexpected(json, "number");
    if (json.AsText() == "NaN") return std::numeric_limits<double>::quiet_NaN();
    if (json.AsText() == "Infinity") return INFINITY;
    if (json.AsText() == "-Infinity") return -INFINITY;
    const JsonValue number = NumberIn(json.AsText());
    if (number.IsNull()) ThrowUnfit(json, "Double");
    return number.AsDouble();
}

static void ReadList(const JsonValue& json, const ValueType& type, void* list, StoredCollections collections) {
    if (!json.IsList() && !json.IsNull()) ThrowUnexpected(json, "list");
    if (json.IsNull() || collections == StoredCollections::Replace) type.resize(list, 0);
    const int first = type.count(list);
    type.resize(list, first + json.Count());
    for (int i = 0; i < json.Count(); i++)
        ReadStoredJson(json[i], *type.element, type.at(list, first + i), collections);
}

static void ReadEntries(const JsonValue& json, const ValueType& type, void* container, StoredCollections collections) {
    const bool isMap = type.kind == ValueKind::Map;
    if (!json.IsNull() && !(isMap ? json.IsObject() : json.IsList())) ThrowUnexpected(json, isMap ? "map" : "set");
    const ContainerAccess& access = *type.container;
    if (json.IsNull() || collections == StoredCollections::Replace) access.clear(container);
    for (const JsonValue& item : json.Items())
        access.add(container, [&](void* key) { ReadStoredJson(item, *access.key, key, collections); });
    for (const JsonMember& entry : json.Members()) {
        void* value = access.add(container, [&](void* key) { ReadStoredJson(entry.key, *access.key, key); });
        ReadStoredJson(entry.value, *type.element, value, collections);
    }
}

static void ReadPlainly(const JsonValue& json, const ValueType& type, void* value) {
    ReadJson(json, type, value, {.onProblem = [&](std::string_view, std::string_view problem) {
        throw JsonSerializationException(Format("The value '{0}' {1}.", json.ToText(), problem));
    }});
}

void ReadStoredJson(const JsonValue& json, const TypeInfo& table, void* record, StoredCollections collections) {
    if (!json.IsObject()) ThrowUnexpected(json, "object");
    for (const JsonMember& entry : json.Members())
        if (const MemberInfo* member = FindStoredMember(table, entry.key); member && member->type)
            ReadStoredJson(entry.value, *member->type, static_cast<char*>(record) + member->offset, collections);
}

void ReadStoredJson(const JsonValue& json, const ValueType& type, void* value, StoredCollections collections) {
    switch (type.kind) {
        case ValueKind::Integer:
        case ValueKind::Enumeration: return ReadInteger(json, type, value);
        case ValueKind::Float: *static_cast<float*>(value) = float(ReadNumber(json)); return;
        case ValueKind::Double: *static_cast<double*>(value) = ReadNumber(json); return;
        case ValueKind::List: return ReadList(json, type, value, collections);
        case ValueKind::Map:
        case ValueKind::Set: return ReadEntries(json, type, value, collections);
        case ValueKind::Optional:
        case ValueKind::Shared:
            if (json.IsNull()) return type.container->clear(value);
            return ReadStoredJson(json, *type.element, type.container->add(value, nullptr), collections);
        case ValueKind::Record:
            if (!json.IsNull()) ReadStoredJson(json, RequiredTable(type), value, collections);
            return;
        case ValueKind::Converted: return type.read(json, value);
        default: return ReadPlainly(json, type, value);
    }
}
