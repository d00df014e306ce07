#include "engine/base/Json.h"

#include "engine/base/DateTime.h"
#include "engine/base/Exceptions.h"
#include "engine/base/FieldAccess.h"
#include "engine/base/JsonWriter.h"
#include "engine/base/Log.h"
#include <algorithm>
#include <atomic>
#include <charconv>
#include <cmath>

const TypeInfo* TableOf(const ValueType& type) {
    std::atomic_ref<const TypeInfo*> known(type.table);
    const TypeInfo* table = known.load(std::memory_order_relaxed);
    if (!table) {
        table = FindType(*type.type);
        if (!table) LogError("{0} has no table of fields, so it can't be read or written", type.type->name());
        known.store(table, std::memory_order_relaxed);
    }
    return table;
}

// Vectors and colours: their numbers by name.
static std::string_view PartsOf(ValueKind kind) {
    switch (kind) {
        case ValueKind::Vector2:
        case ValueKind::Vector2Int: return "xy";
        case ValueKind::Vector3: return "xyz";
        case ValueKind::Vector4:
        case ValueKind::Quaternion: return "xyzw";
        case ValueKind::Color: return "rgba";
        default: return "";
    }
}

int64_t LoadInteger(const void* field, const ValueType& type) {
    switch (type.size) {
        case 1: return type.isSigned ? *static_cast<const int8_t*>(field) : *static_cast<const uint8_t*>(field);
        case 2: return type.isSigned ? *static_cast<const int16_t*>(field) : *static_cast<const uint16_t*>(field);
        case 4:
            return type.isSigned ? *static_cast<const int32_t*>(field) : int64_t(*static_cast<const uint32_t*>(field));
        default: return *static_cast<const int64_t*>(field);
    }
}

bool StoreInteger(const JsonValue& source, const ValueType& type, void* field) {
    const bool isHuge = type.size == 8 && !type.isSigned;
    // A number that 64 bits can't hold gives the fallback, which two different ones reveal.
    const auto get = [&](int fallback) {
        return isHuge ? int64_t(source.AsUInt64(uint64_t(fallback))) : source.AsInt64(fallback);
    };
    const int64_t number = get(0);
    const int64_t high = type.size == 8 ? INT64_MAX : (int64_t(1) << (type.size * 8 - type.isSigned)) - 1;
    const bool fits = isHuge || (number <= high && number >= (type.isSigned ? -high - 1 : 0));
    if (!fits || number != get(1)) return false;
    switch (type.size) {
        case 1: *static_cast<int8_t*>(field) = int8_t(number); break;
        case 2: *static_cast<int16_t*>(field) = int16_t(number); break;
        case 4: *static_cast<int32_t*>(field) = int32_t(number); break;
        default: *static_cast<int64_t*>(field) = number;
    }
    return true;
}

JsonValue NumberIn(std::string_view text) {
    try {
        JsonValue number = JsonValue::Parse(text);
        if (number.IsNumber()) return number;
    } catch (const FormatException&) {
    }
    return {};
}

// ---- reading

// Where a problem lies: one link per field or item, so that no text is made before there is a problem.
struct Place {
    const Place* outside = nullptr;
    std::string_view field;
    int item = -1;

    std::string Text() const {
        std::string text = outside ? outside->Text() : "";
        if (item >= 0) return text + "[" + std::to_string(item) + "]";
        if (!text.empty() && !field.empty()) text += '.';
        return text + std::string(field);
    }
};

namespace {
class JsonFieldReader {
public:
    explicit JsonFieldReader(const JsonReading& reading) : reading(reading) {}

    void Read(const JsonValue& value, const ValueType& type, void* field, const Place& place) {
        switch (type.kind) {
            case ValueKind::Bool:
                if (value.GetKind() == JsonValue::Kind::Bool) *static_cast<bool*>(field) = value.AsBool();
                else if (value.IsNumber()) *static_cast<bool*>(field) = value.AsDouble() != 0;
                else Refuse(value, "true or false", place);
                break;
            case ValueKind::Integer:
            case ValueKind::Enumeration: ReadInteger(value, type, field, place); break;
            case ValueKind::Float: ReadNumber(value, static_cast<float*>(field), place); break;
            case ValueKind::Double: ReadNumber(value, static_cast<double*>(field), place); break;
            case ValueKind::Text:
                if (value.IsText() || value.IsNull()) *static_cast<std::string*>(field) = value.AsText();
                else if (value.IsList() || value.IsObject()) Refuse(value, "a text", place);
                else *static_cast<std::string*>(field) = value.ToText();
                break;
            case ValueKind::List: ReadList(value, type, field, place); break;
            case ValueKind::Set: ReadSet(value, type, field, place); break;
            case ValueKind::Map: ReadMap(value, type, field, place); break;
            case ValueKind::Optional:
            case ValueKind::Shared:
                if (value.IsNull()) type.container->clear(field);
                else Read(value, *type.element, type.container->add(field, nullptr), place);
                break;
            case ValueKind::Date:
                if (const auto date = DateTime::TryParseIso(value.AsText())) *static_cast<DateTime*>(field) = *date;
                else Refuse(value, "a date", place);
                break;
            case ValueKind::Json: *static_cast<JsonValue*>(field) = value; break;
            case ValueKind::Converted: ReadConverted(value, type, field, place); break;
            case ValueKind::Record:
                if (const TypeInfo* table = TableOf(type)) ReadRecord(value, *table, field, place);
                break;
            case ValueKind::Reference:
            case ValueKind::Asset:
            case ValueKind::Event:
                if (reading.readOther) reading.readOther(value, type, field);
                break;
            default: ReadParts(value, type, field, place);
        }
    }

    void ReadRecord(const JsonValue& value, const TypeInfo& table, void* record, const Place& place) {
        if (!value.IsObject()) return Refuse(value, "an object", place);
        const MemberInfo* next = table.members.data();                  // keys mostly come in order of declaration
        for (const JsonMember& entry : value.Members()) {
            const bool isNext = next && next->name && entry.key == next->name;
            const MemberInfo* member = isNext ? next : table.Find(entry.key);
            if (member && member->compute) continue;
            if (!member || !member->type) {
                if (reading.onProblem) Report("unknown field of " + std::string(table.name), {&place, entry.key});
                continue;
            }
            Read(entry.value, *member->type, static_cast<char*>(record) + member->offset, {&place, entry.key});
            next = member + 1;                  // each table ends with an empty member
        }
    }

private:
    void Report(std::string_view problem, const Place& place) const { reading.onProblem(place.Text(), problem); }
    void Refuse(const JsonValue& value, const char* wanted, const Place& place) const {
        if (reading.onProblem && !value.IsNull()) Report(std::string("should be ") + wanted, place);
    }

    void ReadInteger(const JsonValue& value, const ValueType& type, void* field, const Place& place) {
        int enumerator = 0;                     // hand-written files may name it
        const bool isNamed =
            type.enumerators && value.IsText() && FindEnumerator(type.enumerators(), value.AsText(), false, enumerator);
        const JsonValue digits = isNamed          ? JsonValue(enumerator)
                                 : value.IsText() ? NumberIn(value.AsText())
                                                  : JsonValue(int64_t(value.AsBool()));
        const JsonValue& source = value.IsNumber() ? value : digits;
        if (!source.IsNumber() || value.IsNull() || value.IsList() || value.IsObject())
            return Refuse(value, "a whole number", place);
        if (!StoreInteger(source, type, field)) Refuse(value, "a smaller number", place);
    }

    template <class Number> void ReadNumber(const JsonValue& value, Number* field, const Place& place) {
        const JsonValue digits = value.IsText() ? NumberIn(value.AsText()) : JsonValue();
        const JsonValue& source = value.IsText() ? digits : value;
        if (source.IsNumber()) *field = Number(source.AsDouble());
        else Refuse(value, "a number", place);
    }

    void ReadSet(const JsonValue& value, const ValueType& type, void* set, const Place& place) {
        if (!value.IsList() && !value.IsNull()) return Refuse(value, "a list", place);
        type.container->clear(set);
        for (int i = 0; i < value.Count(); i++)
            type.container->add(set, [&](void* key) { Read(value[i], *type.element, key, {&place, {}, i}); });
    }

    void ReadMap(const JsonValue& value, const ValueType& type, void* map, const Place& place) {
        if (!value.IsObject() && !value.IsNull()) return Refuse(value, "an object", place);
        type.container->clear(map);
        for (const JsonMember& entry : value.Members()) {
            const Place inner{&place, entry.key};
            void* added =
                type.container->add(map, [&](void* key) { Read(entry.key, *type.container->key, key, inner); });
            Read(entry.value, *type.element, added, inner);
        }
    }

    void ReadConverted(const JsonValue& value, const ValueType& type, void* field, const Place& place) {
        try {
            type.read(value, field);
        } catch (const Exception& error) {
            if (reading.onProblem) Report(error.Message(), place);
        }
    }

    void ReadList(const JsonValue& value, const ValueType& type, void* list, const Place& place) {
        if (!value.IsList() && !value.IsNull()) return Refuse(value, "a list", place);
        type.resize(list, 0);                   // so that all items start from their constructor
        type.resize(list, value.Count());
        for (int i = 0; i < value.Count(); i++) Read(value[i], *type.element, type.at(list, i), {&place, {}, i});
    }

    // {"x": 1, "y": 2}, or [1, 2] as it is written by hand; colours also as "#ff8800" or "#ff880080".
    void ReadParts(const JsonValue& value, const ValueType& type, void* field, const Place& place) {
        const std::string_view parts = PartsOf(type.kind);
        if (type.kind == ValueKind::Color && value.IsText())
            return ReadColor(value.AsText(), static_cast<float*>(field), place);
        if (!value.IsObject() && value.Count() < int(parts.size()) - (type.kind == ValueKind::Color))
            return Refuse(value, "a list or object of numbers", place);
        for (size_t i = 0; i < parts.size(); i++) {
            const JsonValue& part = value.IsObject() ? value[parts.substr(i, 1)] : value[int(i)];
            if (part.IsNull()) continue;
            if (type.kind == ValueKind::Vector2Int) static_cast<int*>(field)[i] = part.AsInt();
            else ReadNumber(part, static_cast<float*>(field) + i, place);
        }
    }
    void ReadColor(std::string_view text, float* parts, const Place& place) {
        if (Color named; !text.starts_with('#') && findNamedColor && findNamedColor(text, named)) {
            std::copy_n(&named.r, 4, parts);
            return;
        }
        uint32_t bits = 0;
        const bool hasAlpha = text.size() == 9;
        if ((!hasAlpha && text.size() != 7) || text[0] != '#' ||
            std::from_chars(text.data() + 1, text.data() + text.size(), bits, 16).ptr != text.data() + text.size())
            return Refuse(true, "a colour such as #ff8800", place);
        if (!hasAlpha) bits = bits << 8 | 255;
        for (int i = 0; i < 4; i++) parts[i] = float(bits >> (24 - 8 * i) & 255) / 255;
    }

    const JsonReading& reading;
};
}

bool (*findNamedColor)(std::string_view name, Color& color) = nullptr;

void ReadJson(const JsonValue& value, const ValueType& type, void* field, const JsonReading& reading) {
    JsonFieldReader(reading).Read(value, type, field, {});
}
void ReadJson(const JsonValue& object, const TypeInfo& type, void* record, const JsonReading& reading) {
    JsonFieldReader(reading).ReadRecord(object, type, record, {});
}

bool ReadJsonText(std::string_view text, const ValueType& type, void* value) {
    if (text.find_first_not_of(" \t\r\n") == text.npos) return false;
    const JsonValue json = JsonValue::Parse(text);
    if (json.IsNull()) return false;
    if (type.kind == ValueKind::Record && !json.IsObject()) throw FormatException("JSON: an object was expected");
    ReadJson(json, type, value);
    return true;
}

// ---- comparing

static bool HasText(const ValueType& type) {                // references belong to scenes, not to texts
    const ValueKind kind = type.element ? type.element->kind : type.kind;
    return kind != ValueKind::Reference && kind != ValueKind::Asset && kind != ValueKind::Event;
}

static bool IsSame(const ValueType& type, const void* a, const void* b);

static bool AreMembersSame(const TypeInfo& table, const void* a, const void* b) {
    const TypeInfo* base = table.Base();
    return (!base || AreMembersSame(*base, a, b)) &&
           std::all_of(table.members.begin(), table.members.end(), [&](const MemberInfo& member) {
               return !member.type || IsSame(*member.type, static_cast<const char*>(a) + member.offset,
                                          static_cast<const char*>(b) + member.offset);
           });
}

template <class T> static bool Equals(const void* a, const void* b) {
    return *static_cast<const T*>(a) == *static_cast<const T*>(b);
}

static bool IsSame(const ValueType& type, const void* a, const void* b) {
    switch (type.kind) {
        case ValueKind::Bool: return Equals<bool>(a, b);
        case ValueKind::Integer:
        case ValueKind::Enumeration: return LoadInteger(a, type) == LoadInteger(b, type);
        case ValueKind::Float:
            return std::abs(*static_cast<const float*>(a) - *static_cast<const float*>(b)) < 0.000001f;
        case ValueKind::Double: return Equals<double>(a, b);
        case ValueKind::Text: return Equals<std::string>(a, b);
        case ValueKind::Vector2: return Equals<Vector2>(a, b);
        case ValueKind::Vector3: return Equals<Vector3>(a, b);
        case ValueKind::Vector4: return Equals<Vector4>(a, b);
        case ValueKind::Vector2Int: return Equals<Vector2Int>(a, b);
        case ValueKind::Quaternion: return Equals<Quaternion>(a, b);
        case ValueKind::Color: return Equals<Color>(a, b);
        case ValueKind::List:
            if (!HasText(type)) return true;
            if (type.count(a) != type.count(b)) return false;
            for (int i = type.count(a); i-- > 0;)
                if (!IsSame(*type.element, type.at(const_cast<void*>(a), i), type.at(const_cast<void*>(b), i)))
                    return false;
            return true;
        case ValueKind::Record: {
            const TypeInfo* table = TableOf(type);
            return !table || AreMembersSame(*table, a, b);
        }
        case ValueKind::Map:
        case ValueKind::Set:
        case ValueKind::Optional:
        case ValueKind::Shared:
        case ValueKind::Date:
        case ValueKind::Json:
        case ValueKind::Converted: return WriteJson(type, a) == WriteJson(type, b);
        case ValueKind::Reference:
        case ValueKind::Asset:
        case ValueKind::Event: break;
    }
    return true;
}

// ---- writing

namespace {
class JsonFieldWriter {
public:
    JsonFieldWriter(std::string& json, bool indented, bool changesOnly = false)
        : writer(json, indented), changesOnly(changesOnly) {}

    void Write(const ValueType& type, const void* field) {
        switch (type.kind) {
            case ValueKind::Bool: writer.json += *static_cast<const bool*>(field) ? "true" : "false"; break;
            case ValueKind::Integer:
            case ValueKind::Enumeration:
                writer.json += type.size == 8 && !type.isSigned ? std::to_string(*static_cast<const uint64_t*>(field))
                                                                : std::to_string(LoadInteger(field, type));
                break;
            case ValueKind::Float: WriteNumber(*static_cast<const float*>(field)); break;
            case ValueKind::Double: WriteNumber(*static_cast<const double*>(field)); break;
            case ValueKind::Text: AppendJsonText(writer.json, *static_cast<const std::string*>(field)); break;
            case ValueKind::List:
                writer.Open('[');
                for (int i = 0, count = type.count(field); i < count; i++) {
                    writer.Item();
                    Write(*type.element, type.at(const_cast<void*>(field), i));
                }
                writer.Close(']');
                break;
            case ValueKind::Record: {
                const TypeInfo* table = TableOf(type);
                WriteRecord(type, field, changesOnly && table && table->blank ? table->blank() : nullptr);
                break;
            }
            case ValueKind::Map:
            case ValueKind::Set: WriteEntries(type, field); break;
            case ValueKind::Optional:
            case ValueKind::Shared:
                if (const void* value = type.container->held(field)) Write(*type.element, value);
                else writer.json += "null";
                break;
            case ValueKind::Date: AppendJsonText(writer.json, static_cast<const DateTime*>(field)->ToText()); break;
            case ValueKind::Json: static_cast<const JsonValue*>(field)->Write(writer); break;
            case ValueKind::Converted: {
                JsonValue json;
                type.write(field, json);
                json.Write(writer);
                break;
            }
            case ValueKind::Reference:
            case ValueKind::Asset:
            case ValueKind::Event: writer.json += "null"; break;
            default: WriteParts(type, field);
        }
    }

    void WriteRecord(const ValueType& type, const void* record, const void* original) {
        writer.Open('{');
        if (const TypeInfo* table = TableOf(type)) WriteMembers(*table, record, original);
        writer.Close('}');
    }

private:
    template <class Number> void WriteNumber(Number value) {
        writer.json += std::isfinite(value) ? NumberText(value) : "0";
    }

    void WriteEntries(const ValueType& type, const void* container) {
        const bool isMap = type.kind == ValueKind::Map;
        const ValueType& keyType = *type.container->key;
        writer.Open(isMap ? '{' : '[');
        type.container->forEach(container, [&](const void* key, const void* value) {
            if (!isMap) writer.Item();
            else if (keyType.kind == ValueKind::Text) writer.Key(*static_cast<const std::string*>(key));
            else writer.Key(WriteJson(keyType, key));
            Write(*type.element, value);
        });
        writer.Close(isMap ? '}' : ']');
    }

    void WriteParts(const ValueType& type, const void* field) {
        const std::string_view parts = PartsOf(type.kind);
        writer.Open('{');
        for (size_t i = 0; i < parts.size(); i++) {
            writer.Key(parts.substr(i, 1));
            if (type.kind == ValueKind::Vector2Int) writer.json += std::to_string(static_cast<const int*>(field)[i]);
            else WriteNumber(static_cast<const float*>(field)[i]);
        }
        writer.Close('}');
    }

    void WriteMembers(const TypeInfo& table, const void* record, const void* original) {
        if (const TypeInfo* base = table.Base()) WriteMembers(*base, record, original);
        for (const MemberInfo& member : table.members) {
            const void* field = static_cast<const char*>(record) + member.offset;
            if (member.compute && !changesOnly) {
                writer.Key(member.name);
                Write(*member.computedType, member.compute(record).get());
            }
            if (!member.type || !HasText(*member.type)) continue;
            if (original && IsSame(*member.type, field, static_cast<const char*>(original) + member.offset)) continue;
            writer.Key(member.name);
            Write(*member.type, field);
        }
    }

    JsonWriter writer;
    bool changesOnly;
};
}

std::string WriteJson(const ValueType& type, const void* value, bool indented) {
    std::string json;
    JsonFieldWriter(json, indented).Write(type, value);
    return json;
}
std::string WriteJsonChanges(const ValueType& type, const void* record, const void* original) {
    std::string json;
    JsonFieldWriter(json, false, true).WriteRecord(type, record, original);
    return json;
}
