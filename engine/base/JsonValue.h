#pragma once
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

struct JsonMember;

// Any JSON: keeps the order of keys, tells null from missing and 1 from 1.0, and writes a read text
// back with the same values. Looking into something that isn't there gives null, never an error:
//     JsonValue::Parse(text)["rewards"][0]["amount"].AsInt(10)
class JsonValue {
public:
    enum class Kind : uint8_t { Null, Bool, Integer, Fraction, Text, List, Object };

    JsonValue() : kind(Kind::Null), integer(0) {}
    JsonValue(decltype(nullptr)) : JsonValue() {}
    JsonValue(bool value) : kind(Kind::Bool), integer(value) {}
    JsonValue(int value) : kind(Kind::Integer), integer(value) {}
    JsonValue(int64_t value) : kind(Kind::Integer), integer(value) {}
    JsonValue(double value);
    JsonValue(std::string value) : kind(Kind::Text), text(std::move(value)) {}
    JsonValue(std::string_view value) : kind(Kind::Text), text(value) {}
    JsonValue(const char* value) : kind(Kind::Text), text(value) {}
    static JsonValue List(std::vector<JsonValue> items = {});
    static JsonValue Object(std::initializer_list<JsonMember> members = {});  // Object({{"id", 7}, {"name", "Ada"}})
    JsonValue(const JsonValue& other);
    JsonValue(JsonValue&& other) noexcept;
    JsonValue& operator=(JsonValue other) noexcept;
    ~JsonValue() {
        if (kind >= Kind::Fraction) Clear();
    }

    // Bad text throws FormatException with line and column. Content files may also have // and /* */
    // comments, and a comma after the last item.
    static JsonValue Parse(std::string_view text);
    static JsonValue ParseContent(std::string_view text);
    std::string ToText(bool indented = false) const;
    void Write(class JsonWriter& writer) const;

    Kind GetKind() const { return kind; }
    bool IsNull() const { return kind == Kind::Null; }
    bool IsNumber() const { return kind == Kind::Integer || kind == Kind::Fraction; }
    bool IsText() const { return kind == Kind::Text; }
    bool IsList() const { return kind == Kind::List; }
    bool IsObject() const { return kind == Kind::Object; }

    // The fallback comes back when the value is missing, of another kind or too large.
    bool AsBool(bool fallback = false) const { return kind == Kind::Bool ? integer != 0 : fallback; }
    int AsInt(int fallback = 0) const;
    int64_t AsInt64(int64_t fallback = 0) const;  // fractions round, halves to the even number
    uint64_t AsUInt64(uint64_t fallback = 0) const;
    double AsDouble(double fallback = 0) const;
    float AsFloat(float fallback = 0) const { return float(AsDouble(fallback)); }
    const std::string& AsText() const;  // empty for anything but text
    std::string AsText(std::string_view fallback) const { return IsText() ? text : std::string(fallback); }

    int Count() const;  // of items or members
    const JsonValue& operator[](int index) const;
    const JsonValue& operator[](std::string_view key) const;
    const JsonValue& operator[](const char* key) const { return (*this)[std::string_view(key)]; }
    const JsonValue* Find(std::string_view key) const;  // none when missing, so that null can be told apart
    JsonValue* Find(std::string_view key) {
        return const_cast<JsonValue*>(static_cast<const JsonValue*>(this)->Find(key));
    }
    const std::vector<JsonValue>& Items() const&;  // empty for anything but a list
    const std::vector<JsonMember>& Members() const&;  // empty for anything but an object
    void Items() const&& = delete;  // a loop would run over a value that is gone: name it first
    void Members() const&& = delete;

    // Changing: what isn't a list or an object yet becomes one.
    // The new value takes the old one's place, else it goes to the end.
    JsonValue& Set(std::string_view key, JsonValue value);
    bool Remove(std::string_view key);
    JsonValue& Add(JsonValue value);  // to a list
    std::vector<JsonValue>& ChangeItems();
    std::vector<JsonMember>& ChangeMembers();

    bool operator==(const JsonValue& other) const;  // the order of keys doesn't count

private:
    friend class JsonParser;
    void Clear();
    void TakeFrom(JsonValue& other) noexcept;  // this one holds nothing before

    Kind kind;
    union {
        int64_t integer;  // also of Bool
        std::string text;  // also of Fraction, which keeps the digits it was read from
        std::vector<JsonValue> items;
        std::vector<JsonMember> members;
    };
};

struct JsonMember {
    std::string key;
    JsonValue value;
};

// Adds a text to a JSON text, in quotes and with everything escaped that must be.
void AppendJsonText(std::string& json, std::string_view text);
