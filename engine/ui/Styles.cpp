/*
 * Reads the style sheet once, at first use, into maps of colours, plate looks and text looks, and
 * answers lookups by name from them. The order inside the constructor matters: colours come first
 * because looks name them, and a look can build only on one that was read before it. A value that
 * is still open is marked by a negative alpha or by infinity, and FillAll replaces just those from
 * another look. Looks are handed out as references into maps that nothing changes afterwards.
 */
#include "engine/ui/Styles.h"

#include "engine/base/Content.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"

#include <map>

// FillAll walks these tables, so a member left out here would stay open whatever look it is filled
// from.
RECORD_TABLE(PlateLook, FIELD(shadow), FIELD(shadowDrop), FIELD(shadowBlur), FIELD(ring), FIELD(ringWidth),
    FIELD(ringLip), FIELD(ringLipHeight), FIELD(lip), FIELD(lipHeight), FIELD(top), FIELD(bottom), FIELD(angle),
    FIELD(ball), FIELD(strip), FIELD(stripHeight), FIELD(foot), FIELD(footHeight), FIELD(line), FIELD(lineWidth),
    FIELD(radius), FIELD(bottomRadius), FIELD(gleam), FIELD(gleamTurn), FIELD(gleamAlpha), FIELD(text),
    FIELD(textOutline));
RECORD_TABLE(TextLook, FIELD(size), FIELD(weight), FIELD(color), FIELD(outline), FIELD(outlineWidth), FIELD(drop),
    FIELD(lineHeight));

namespace {
// What the style sheet says; read once, kept for the process.
struct StyleSheet {
    std::map<std::string, Color, std::less<>> colours;
    std::map<std::string, PlateLook, std::less<>> plates;
    std::map<std::string, TextLook, std::less<>> texts;

    StyleSheet();
    Color Colour(std::string_view name) const;
    template <class Look> void ReadLooks(const JsonValue& list, std::map<std::string, Look, std::less<>>& looks);
    void SetRole(PlateLook& look, std::string_view role) const;
    void SetRole(TextLook&, std::string_view) const {}
    JsonValue WithColours(const JsonValue& look) const;
};

static const StyleSheet& Sheet() {
    // Never deleted, so references into the sheet hold until the process ends. The constructor
    // must not come back here, as the static would still be under construction.
    static const StyleSheet& sheet = *new StyleSheet;
    return sheet;
}

// Only what begins with #: a name would be looked up in the sheet that is being read.
Color ReadHex(std::string_view text) {
    Color color;
    ReadJson(JsonValue(text), ValueTypeOf<Color>(), &color);
    return color;
}

// Four numbers count as open by the first alone: a gleam whose left is set keeps its other three
// as they are.
template <class Value> bool IsOpen(const Value& value) {
    if constexpr (std::is_same_v<Value, Color>) return value.a < 0;
    else if constexpr (std::is_same_v<Value, Vector4>) return value.x == FromStyle;
    else return value == FromStyle;
}

// Every member of a look is a colour, a number or four numbers.
template <class Look> void FillAll(Look& look, const Look& style) {
    for (const MemberInfo& member : TypeTableOf<Look>::Get().members) {
        char* to = reinterpret_cast<char*>(&look) + member.offset;
        const char* from = reinterpret_cast<const char*>(&style) + member.offset;
        const auto fill = [&]<class Value>(Value&& value) {
            using Plain = std::remove_reference_t<Value>;
            if (IsOpen(value)) value = *reinterpret_cast<const Plain*>(from);
        };
        if (member.type->kind == ValueKind::Color) fill(*reinterpret_cast<Color*>(to));
        else if (member.type->kind == ValueKind::Vector4) fill(*reinterpret_cast<Vector4*>(to));
        else fill(*reinterpret_cast<float*>(to));
    }
}
}

StyleSheet::StyleSheet() {
    const std::string path = "settings/UI/Styles.json";
    std::string text;
    JsonValue json;
    Content::Read(path, text);
    try {
        json = JsonValue::ParseContent(text);
    } catch (const Exception& problem) {
        LogError("{0}: {1}", path, problem.Message());
    }
    static const char* const parts[] = {".top", ".bottom", ".lip", ".outline"};
    for (const JsonMember& colour : json["colours"].Members()) {
        // A colour may be given by the name of another, but only of one that this loop has already
        // stored.
        if (colour.value.IsText()) colours[colour.key] = Colour(colour.value.AsText());
        // A list under "go" with two entries makes "go.top" and "go.bottom", but no plain "go".
        // Entries after the fourth are ignored.
        for (int i = 0; i < std::min(colour.value.Count(), int(std::size(parts))); i++)
            colours[colour.key + parts[i]] = Colour(colour.value[i].AsText());
    }
    ReadLooks(json["plates"], plates);
    ReadLooks(json["texts"], texts);
}

Color StyleSheet::Colour(std::string_view name) const {
    if (name.starts_with('#')) return ReadHex(name);
    const size_t slash = name.find('/');        // "ink/62": clear by that many hundredths
    const auto found = colours.find(name.substr(0, slash));
    if (found == colours.end()) {
        LogWarning("Unknown colour {0}", name);
        return Color();
    }
    // "ink/62" looks up "ink" and passes 62 / 100 = 0.62 to WithAlpha. What isn't a number after
    // the slash counts as 0.
    return slash == std::string_view::npos
               ? found->second
               : found->second.WithAlpha(float(std::atoi(std::string(name.substr(slash + 1)).c_str())) / 100);
}

// Colours may stand there by name.
JsonValue StyleSheet::WithColours(const JsonValue& look) const {
    JsonValue resolved = look;
    resolved.Remove("like");
    resolved.Remove("role");
    // Names become four numbers here, before ReadJson sees them. Otherwise reading a named colour
    // could ask Sheet() for the sheet that is still being made.
    for (JsonMember& member : resolved.ChangeMembers()) {
        if (!member.value.IsText()) continue;
        const Color color = Colour(member.value.AsText());
        member.value = JsonValue::List({double(color.r), double(color.g), double(color.b), double(color.a)});
    }
    return resolved;
}

void StyleSheet::SetRole(PlateLook& look, std::string_view role) const {
    const std::string name(role);
    look.top = Colour(name + ".top");
    look.bottom = Colour(name + ".bottom");
    look.lip = Colour(name + ".lip");
    // Without this colour textOutline stays open, so that "like" can still supply it. The three
    // above are looked up regardless, and a missing one is logged.
    if (colours.contains(name + ".outline")) look.textOutline = Colour(name + ".outline");
}

template <class Look>
void StyleSheet::ReadLooks(const JsonValue& list, std::map<std::string, Look, std::less<>>& looks) {
    const JsonReading reading{.onProblem = [](std::string_view where, std::string_view problem) {
        LogWarning("Styles.json: {0}: {1}", where, problem);
    }};
    for (const JsonMember& entry : list.Members()) {
        Look look;
        // The entry's own members win over its role, and both win over the look it is like. So the
        // role is set first for ReadJson to write over, and FillAll comes last, since it touches
        // only what is still open.
        if (const std::string& role = entry.value["role"].AsText(); !role.empty()) SetRole(look, role);
        ReadJson(WithColours(entry.value), ValueTypeOf<Look>(), &look, reading);
        if (const std::string& like = entry.value["like"].AsText(); !like.empty()) {
            // The base was itself filled when it was read, so one step covers a whole chain of
            // likes.
            if (const auto base = looks.find(like); base != looks.end()) FillAll(look, base->second);
            else LogWarning("Styles.json: {0} is like {1}, which doesn't stand above it", entry.key, like);
        }
        looks[entry.key] = look;
    }
}

static const bool areColoursNamed = [] {
    // Setting the hook reads nothing yet; the sheet is loaded by the first call that needs it. An
    // unknown name returns false and leaves color alone, without the warning that Colour would
    // log.
    findNamedColor = [](std::string_view name, Color& color) {
        const bool isKnown = Sheet().colours.contains(name.substr(0, name.find('/')));
        if (isKnown) color = Sheet().Colour(name);
        return isKnown;
    };
    return true;
}();

template <class Look>
static const Look& FindLook(
    const std::map<std::string, Look, std::less<>>& looks, std::string_view name, std::string_view usual) {
    // All of its values are open. It serves when even the usual style is absent.
    static const Look nothing;
    if (const auto found = looks.find(name); found != looks.end()) return found->second;
    LogWarning("Unknown style {0}", name);
    const auto found = looks.find(usual);
    return found == looks.end() ? nothing : found->second;
}

const PlateLook& Styles::Plate(std::string_view name) { return FindLook(Sheet().plates, name, "card"); }
const TextLook& Styles::Text(std::string_view name) { return FindLook(Sheet().texts, name, "text.label"); }
Color Styles::Colour(std::string_view name) { return Sheet().Colour(name); }
void Styles::Fill(PlateLook& look, const PlateLook& style) { FillAll(look, style); }
void Styles::Fill(TextLook& look, const TextLook& style) { FillAll(look, style); }

std::vector<std::string> Styles::Names() {
    // Plates come first, then texts, each sorted by name; a name that is in both comes twice.
    std::vector<std::string> names;
    for (const auto& [name, look] : Sheet().plates) names.push_back(name);
    for (const auto& [name, look] : Sheet().texts) names.push_back(name);
    return names;
}
