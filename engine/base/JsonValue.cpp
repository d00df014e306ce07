/*
 * Holds any JSON value as a tree, parses it from text and writes it back. The kind tells which one
 * of integer, text, items and members is alive in a value, so construction, moving and clearing
 * must keep the two in step. Looking never fails: a wrong kind, key or index gives a fallback or a
 * shared empty value, while the changing methods turn a value into the list or object they need.
 * Fractions, and whole numbers that don't fit int64_t, keep their digits as text and are converted
 * only when asked for. The parser makes one pass over the text, calling itself for nested values,
 * and reports faults by exception.
 */
#include "engine/base/JsonValue.h"

#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/JsonWriter.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>
#include <memory>

using std::size_t;

// ---- life

JsonValue::JsonValue(double value) : kind(Kind::Fraction), text(std::isfinite(value) ? NumberText(value) : "0") {
    // Infinity and NaN have no JSON form; they come in as "0" and end up as "0.0".
    if (text.find_first_of(".e") == text.npos) text += ".0";        // stays a fraction when it is read again
}

JsonValue JsonValue::List(std::vector<JsonValue> items) {
    JsonValue list;
    // ChangeItems makes the new value a list first, so even an empty vector gives [] and not null.
    list.ChangeItems() = std::move(items);
    return list;
}
JsonValue JsonValue::Object(std::initializer_list<JsonMember> members) {
    JsonValue object;
    // Equal keys are all kept here; Find then answers with the last of them.
    object.ChangeMembers() = members;
    return object;
}

JsonValue::JsonValue(const JsonValue& other) : kind(other.kind) {
    switch (kind) {
        case Kind::Fraction:
        // No text, list or object is alive in the new value yet, so each is constructed in place;
        // assigning would use an object that doesn't exist.
        case Kind::Text: std::construct_at(&text, other.text); break;
        case Kind::List: std::construct_at(&items, other.items); break;
        case Kind::Object: std::construct_at(&members, other.members); break;
        default: integer = other.integer;
    }
}
JsonValue::JsonValue(JsonValue&& other) noexcept { TakeFrom(other); }
// The argument is a value of its own before Clear runs, so assigning a value to itself or one of
// its own children to it, as in v = v["a"], works.
JsonValue& JsonValue::operator=(JsonValue other) noexcept {
    Clear();
    TakeFrom(other);
    return *this;
}

// This value must hold no text, list or object when it is called, as nothing is destroyed here.
// The other one keeps its kind and a moved-from container, which its own destructor still ends.
void JsonValue::TakeFrom(JsonValue& other) noexcept {
    kind = other.kind;
    switch (kind) {
        case Kind::Fraction:
        case Kind::Text: std::construct_at(&text, std::move(other.text)); break;
        case Kind::List: std::construct_at(&items, std::move(other.items)); break;
        case Kind::Object: std::construct_at(&members, std::move(other.members)); break;
        default: integer = other.integer;
    }
}

void JsonValue::Clear() {
    switch (kind) {
        case Kind::Fraction:
        case Kind::Text: std::destroy_at(&text); break;
        case Kind::List: std::destroy_at(&items); break;
        case Kind::Object: std::destroy_at(&members); break;
        default: break;
    }
    kind = Kind::Null;
    // Null values are compared by integer too, so a leftover number here would make two nulls
    // unequal.
    integer = 0;
}

// ---- looking

template <class Number> static Number FromDigits(const std::string& digits, Number fallback) {
    // The whole text has to be one number that fits the type. "1.5" read as uint64_t stops at the
    // dot and gives the fallback, and so does "300" followed by anything else.
    Number value{};
    const auto end = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    return end.ec == std::errc() && end.ptr == digits.data() + digits.size() ? value : fallback;
}

double JsonValue::AsDouble(double fallback) const {
    if (kind == Kind::Integer) return double(integer);
    return kind == Kind::Fraction ? FromDigits(text, fallback) : fallback;
}
int64_t JsonValue::AsInt64(int64_t fallback) const {
    if (kind == Kind::Integer) return integer;
    // Infinity stands for "no number": it fails the range check below, which then returns the
    // fallback. Fractions are rounded to a whole number, so "2.7" gives 3.
    const double value = std::nearbyint(AsDouble(std::numeric_limits<double>::infinity()));
    // The upper bound is excluded because 2^63 itself doesn't fit, and the highest int64_t has no
    // exact double.
    return value >= -0x1p63 && value < 0x1p63 ? int64_t(value) : fallback;
}
uint64_t JsonValue::AsUInt64(uint64_t fallback) const {
    if (kind == Kind::Integer) return integer < 0 ? fallback : uint64_t(integer);
    if (kind != Kind::Fraction) return fallback;
    // Whole numbers above the int64_t range are stored as text, and a double would round
    // 18446744073709551615 up to 2^64. A result of 0 means that the digits weren't a plain whole
    // number or were zero; "1e3" then goes through the double below and gives 1000.
    if (const uint64_t exact = FromDigits(text, uint64_t(0))) return exact;
    const double value = std::nearbyint(AsDouble(-1));
    return value >= 0 && value < 0x1p64 ? uint64_t(value) : fallback;
}
int JsonValue::AsInt(int fallback) const {
    // The highest int64_t never survives the cast to int, so a failed read ends in the fallback
    // like any number too large. 4294967301 becomes 5 in the cast, differs and is refused too.
    const int64_t value = AsInt64(std::numeric_limits<int64_t>::max());
    return value == int(value) ? int(value) : fallback;
}

// Look-ups return references, so what they give for "nothing" must outlive the call. As missing is
// itself null, chains such as value["a"][9]["x"] go on without checks.
static const JsonValue missing;
static const std::string noText;
static const std::vector<JsonValue> noItems;
static const std::vector<JsonMember> noMembers;

const std::string& JsonValue::AsText() const { return IsText() ? text : noText; }
const std::vector<JsonValue>& JsonValue::Items() const& { return IsList() ? items : noItems; }
const std::vector<JsonMember>& JsonValue::Members() const& { return IsObject() ? members : noMembers; }
int JsonValue::Count() const { return int(IsObject() ? members.size() : Items().size()); }

const JsonValue& JsonValue::operator[](int index) const {
    // Items() is empty unless this is a list, so items is touched only when it is alive.
    return index >= 0 && index < int(Items().size()) ? items[size_t(index)] : missing;
}
// The pointer leads into the vector of members and is good only until members are added or
// removed.
const JsonValue* JsonValue::Find(std::string_view key) const {
    for (size_t i = Members().size(); i-- > 0;)             // of two equal keys the last one counts
        if (members[i].key == key) return &members[i].value;
    return nullptr;
}
// An absent key and a key holding null look alike here; Find tells them apart.
const JsonValue& JsonValue::operator[](std::string_view key) const {
    const JsonValue* found = Find(key);
    return found ? *found : missing;
}

bool JsonValue::operator==(const JsonValue& other) const {
    // Kinds must match first, so the integer 1 and the fraction 1.0 differ although their numbers
    // are equal.
    if (kind != other.kind) return false;
    switch (kind) {
        // Different spellings of one number are equal: "1.0" and "1e0" both give the double 1.
        case Kind::Fraction: return text == other.text || AsDouble() == other.AsDouble();
        case Kind::Text: return text == other.text;
        case Kind::List: return items == other.items;
        case Kind::Object:
            // The order of members doesn't count: each is looked up by key in the other object and
            // compared with what is found, down through nested values.
            return members.size() == other.members.size() &&
                   std::all_of(members.begin(), members.end(), [&](const JsonMember& member) {
                       const JsonValue* twin = other.Find(member.key);
                       return twin && *twin == member.value;
                   });
        default: return integer == other.integer;
    }
}

// ---- changing

std::vector<JsonValue>& JsonValue::ChangeItems() {
    // A value of another kind loses its content here; a list is returned as it is.
    if (!IsList()) {
        Clear();
        std::construct_at(&items);
        kind = Kind::List;
    }
    return items;
}
std::vector<JsonMember>& JsonValue::ChangeMembers() {
    if (!IsObject()) {
        Clear();
        std::construct_at(&members);
        kind = Kind::Object;
    }
    return members;
}
// A known key keeps its place and gets the new value; a new key goes to the end, and a value that
// was no object becomes one. The returned reference may dangle once another member is added.
JsonValue& JsonValue::Set(std::string_view key, JsonValue value) {
    if (JsonValue* known = Find(key)) return *known = std::move(value);
    return ChangeMembers().emplace_back(JsonMember{std::string(key), std::move(value)}).value;
}
bool JsonValue::Remove(std::string_view key) {
    // Removes each member with this key, not just the last one that Find sees, so an earlier twin
    // can't come to light.
    return IsObject() && std::erase_if(members, [&](const JsonMember& member) { return member.key == key; }) > 0;
}
JsonValue& JsonValue::Add(JsonValue value) { return ChangeItems().emplace_back(std::move(value)); }

// ---- writing

void AppendJsonText(std::string& json, std::string_view text) {
    json += '"';
    // Start of the stretch not yet copied. Letters that need no escape are only passed over and
    // then appended in one go before the next escape or at the end. Bytes from 0x80 up count as
    // plain, so UTF-8 goes through unchanged.
    size_t plain = 0;
    for (size_t i = 0; i < text.size(); i++) {
        const auto letter = static_cast<unsigned char>(text[i]);
        if (letter >= 0x20 && letter != '"' && letter != '\\') continue;
        json.append(text, plain, i - plain);
        plain = i + 1;
        json += '\\';
        static constexpr char special[] = "\"\\\b\f\n\r\t", names[] = "\"\\bfnrt";
        if (const void* found = letter ? std::memchr(special, letter, sizeof special - 1) : nullptr)
            json += names[static_cast<const char*>(found) - special];
        else {
            json += letter < 0x10 ? "u000" : "u001";
            json += "0123456789abcdef"[letter & 15];
        }
    }
    json.append(text, plain);
    json += '"';
}

void JsonValue::Write(JsonWriter& writer) const {
    switch (kind) {
        case Kind::Null: writer.json += "null"; break;
        case Kind::Bool: writer.json += integer ? "true" : "false"; break;
        case Kind::Integer: writer.json += std::to_string(integer); break;
        // The digits go out as they came in, so 1e5 isn't turned into 100000 and long numbers lose
        // nothing.
        case Kind::Fraction: writer.json += text; break;
        case Kind::Text: AppendJsonText(writer.json, text); break;
        case Kind::List:
            writer.Open('[');
            for (const JsonValue& item : items) {
                // Separators aren't added here: the writer has to hear of each item or key before
                // its value is written.
                writer.Item();
                item.Write(writer);
            }
            writer.Close(']');
            break;
        case Kind::Object:
            writer.Open('{');
            for (const JsonMember& member : members) {
                writer.Key(member.key);
                member.value.Write(writer);
            }
            writer.Close('}');
            break;
    }
}

std::string JsonValue::ToText(bool indented) const {
    std::string json;
    JsonWriter writer(json, indented);
    Write(writer);
    return json;
}

// ---- reading

class JsonParser {
public:
    JsonParser(std::string_view text, bool isContent)
        : begin(text.data()), at(begin), end(begin + text.size()), isContent(isContent) {}

    JsonValue ParseAll() {
        if (end - at >= 3 && !std::memcmp(at, "\xEF\xBB\xBF", 3)) at += 3;      // a byte order mark
        JsonValue value;
        Parse(value);
        // Parse stops right after the first value, so "{}{}" is noticed only here. In content,
        // comments after the value are passed over.
        if (Next()) Fail("more text after the value");
        return value;
    }

private:
    // Each level of brackets is a nested call, so this bounds the stack used. 200 levels are
    // accepted, the 201st fails.
    static constexpr int deepest = 200;

    [[noreturn]] void Fail(const char* problem) const {
        // The place is worked out from "at" only when something fails, so good text pays nothing
        // for it. Line and column begin at 1, and columns count bytes.
        const auto line = 1 + std::count(begin, at, '\n');
        const char* lineStart = at;
        while (lineStart > begin && lineStart[-1] != '\n') lineStart--;
        throw FormatException(
            "JSON, line " + std::to_string(line) + ", column " + std::to_string(at - lineStart + 1) + ": " + problem);
    }

    // The next letter that counts, 0 at the end.
    char Next() {
        for (; at < end; at++) {
            if (*at == ' ' || *at == '\n' || *at == '\r' || *at == '\t') continue;
            // A zero byte within the text is reported as '?', or callers would take it for the end
            // and ignore what follows.
            if (*at != '/' || !isContent) return *at ? *at : '?';
            SkipComment();
        }
        return 0;
    }
    void SkipComment() {                        // up to its last letter
        const std::string_view rest(at, size_t(end - at));
        // Without a line break, find gives npos and the minimum picks the last letter of the text.
        // The loop in Next then steps past the letter where this stops.
        if (rest.starts_with("//")) at += std::min(rest.find('\n'), rest.size() - 1);
        else if (rest.starts_with("/*") && rest.find("*/", 2) != rest.npos) at += rest.find("*/", 2) + 1;
        else Fail("a comment that doesn't begin or end");
    }
    bool Take(char letter) {
        // Blanks are skipped even when the letter doesn't match; "at" then stands on the next
        // letter that counts.
        if (Next() != letter) return false;
        at++;
        return true;
    }

    void Parse(JsonValue& value) {
        // The value must be new and null: texts and numbers are constructed in it without
        // clearing, and the word null leaves it untouched.
        switch (Next()) {
            case '{': ParseObject(value); break;
            case '[': ParseList(value); break;
            case '"':
                std::construct_at(&value.text);
                // Set before the letters are read, so that the destructor frees the text if
                // ParseText throws.
                value.kind = JsonValue::Kind::Text;
                ParseText(value.text);
                break;
            case 't':
                Word("true");
                value = true;
                break;
            case 'f':
                Word("false");
                value = false;
                break;
            case 'n': Word("null"); break;
            case 0: Fail("the text ends too early");
            default: ParseNumber(value);
        }
    }

    void Word(std::string_view word) {
        // Only the beginning is compared. In "nulls" the word passes, and the s is refused by
        // whoever looks for the next letter.
        if (!std::string_view(at, size_t(end - at)).starts_with(word)) Fail("an unknown word");
        at += word.size();
    }

    void ParseNumber(JsonValue& value) {
        const char* start = at;
        const auto digits = [&] {
            const char* first = at;
            while (at < end && *at >= '0' && *at <= '9') at++;
            // Parse sends each unknown letter here, so no digit at the very start means that this
            // is no value at all, while a lone "-" only lacks its digit.
            if (at == first) Fail(first == start ? "a value was expected" : "a digit was expected");
        };
        if (*at == '-') at++;
        const char* whole = at;
        digits();
        if (*whole == '0' && at - whole > 1) Fail("a number can't begin with 0");
        bool isWhole = true;
        if (at < end && *at == '.') {
            at++;
            isWhole = false;
            digits();
        }
        if (at < end && (*at == 'e' || *at == 'E')) {
            at++;
            isWhole = false;
            if (at < end && (*at == '+' || *at == '-')) at++;
            digits();
        }
        int64_t integer = 0;
        // Two whole numbers stay text as well: one too large for int64_t, and -0, whose sign an
        // integer would lose.
        if (isWhole && std::from_chars(start, at, integer).ec == std::errc() && (integer || *start != '-'))
            value = JsonValue(integer);
        else {
            std::construct_at(&value.text, start, at);
            value.kind = JsonValue::Kind::Fraction;
        }
    }

    void ParseText(std::string& text) {
        // Expects "at" on the opening quote and leaves it after the closing one. Stretches without
        // escapes are copied whole, from "plain" on.
        const char* plain = ++at;
        for (;; at++) {
            while (at < end && *at != '"' && *at != '\\' && static_cast<unsigned char>(*at) >= 0x20) at++;
            if (at == end) Fail("a text doesn't end");
            text.append(plain, at);
            if (*at == '"') break;
            if (*at != '\\') Fail("a line break or another control character within a text");
            at++;
            static constexpr char names[] = "\"\\/bfnrt", letters[] = "\"\\/\b\f\n\r\t";
            // The check for zero matters, as strchr would find the zero that ends names and accept
            // it as an escape.
            const char* found = at < end && *at ? std::strchr(names, *at) : nullptr;
            if (found) text += letters[found - names];
            else if (at < end && *at == 'u') AppendLetter(text);
            else Fail("an unknown escape");
            // "at" is on the last letter of the escape, here and after AppendLetter; the loop
            // steps past it.
            plain = at + 1;
        }
        at++;
    }

    uint32_t FourDigits() {                     // after the "u", which "at" points to
        uint32_t code = 0;
        // Five letters are the "u" and its digits. from_chars must use all four: in "12g4" it
        // stops at the g.
        if (end - at < 5 || std::from_chars(at + 1, at + 5, code, 16).ptr != at + 5)
            Fail("four hexadecimal digits were expected");
        at += 4;
        return code;
    }
    void AppendLetter(std::string& text) {
        uint32_t code = FourDigits();
        if (code >= 0xD800 && code < 0xDC00 && end - at > 2 && at[1] == '\\' && at[2] == 'u') {
            at += 2;
            const uint32_t low = FourDigits();
            // Joins two halves of ten bits each: D83D and DE00 give 0x10000 + (0x3D << 10) + 0x200
            // = 0x1F600. If the second isn't a low half, one replacement character stands for
            // both.
            code = low >= 0xDC00 && low < 0xE000 ? 0x10000 + ((code - 0xD800) << 10) + (low - 0xDC00) : 0xFFFD;
        }
        if (code >= 0xD800 && code < 0xE000) code = 0xFFFD;         // half a letter
        const auto add = [&](uint32_t byte) { text += char(byte); };
        // UTF-8 by hand: the first byte carries the length and the highest bits, each later one
        // six bits more. 0xE9 becomes C3 A9.
        if (code < 0x80) add(code);
        else {
            if (code < 0x800) add(0xC0 | code >> 6);
            else {
                if (code < 0x10000) add(0xE0 | code >> 12);
                else {
                    add(0xF0 | code >> 18);
                    add(0x80 | (code >> 12 & 63));
                }
                add(0x80 | (code >> 6 & 63));
            }
            add(0x80 | (code & 63));
        }
    }

    bool GoesOn(char close) {                   // after an item; false after the closing bracket
        if (Take(close)) return false;
        if (!Take(',')) Fail(close == ']' ? "a comma or ] was expected" : "a comma or } was expected");
        // Content may have a comma before the closing bracket. In strict text this returns true,
        // and the caller then fails on the bracket, as it wants another item.
        return !isContent || !Take(close);
    }
    void GoDeeper() {
        at++;
        if (++depth > deepest) Fail("nested too deeply");
    }

    // What a list or object holds waits at the end of one shared vector until its number is known.
    void ParseList(JsonValue& value) {
        GoDeeper();
        // An index, since the vector may move while it grows. In [1,[2,3]] the inner list starts
        // at 1, takes 2 and 3 away again and is then pushed to index 1 itself, so all from "first"
        // on belongs to this list.
        const size_t first = items.size();
        if (!Take(']')) do {
                JsonValue item;
                Parse(item);
                items.push_back(std::move(item));
            } while (GoesOn(']'));
        const auto from = items.begin() + ptrdiff_t(first);
        // Runs for an empty list too, which is how [] becomes a list and doesn't stay null.
        value.ChangeItems().assign(std::move_iterator(from), std::move_iterator(items.end()));
        items.erase(from, items.end());
        depth--;
    }
    void ParseObject(JsonValue& value) {
        GoDeeper();
        const size_t first = members.size();
        if (!Take('}')) do {
                JsonMember member;
                // Next leaves "at" on the quote, where ParseText has to begin.
                if (Next() != '"') Fail("a key in quotes was expected");
                ParseText(member.key);
                if (!Take(':')) Fail("a colon was expected");
                Parse(member.value);
                members.push_back(std::move(member));
            } while (GoesOn('}'));
        const auto from = members.begin() + ptrdiff_t(first);
        value.ChangeMembers().assign(std::move_iterator(from), std::move_iterator(members.end()));
        // The moved-from members must go, or the enclosing object would take them for its own.
        members.erase(from, members.end());
        depth--;
    }

    const char* begin;
    const char* at;
    const char* end;
    // Allows comments and a comma before a closing bracket.
    bool isContent;
    int depth = 0;
    std::vector<JsonValue> items;
    std::vector<JsonMember> members;
};

// The parser only points into the text, but the result holds copies, so the text may go once this
// returns.
JsonValue JsonValue::Parse(std::string_view text) { return JsonParser(text, false).ParseAll(); }
JsonValue JsonValue::ParseContent(std::string_view text) { return JsonParser(text, true).ParseAll(); }
