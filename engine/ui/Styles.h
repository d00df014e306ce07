#pragma once
#include "engine/base/Math.h"
#include "engine/fwd.h"
#include <limits>

constexpr float FromStyle = std::numeric_limits<float>::infinity();     // a value that nobody has set
constexpr Color ColorFromStyle{0, 0, 0, -1};

// How a rounded shape is painted, from back to front. Lengths in pixels of the interface.
struct PlateLook {
    Color shadow = ColorFromStyle;              // soft, under the lip
    float shadowDrop = FromStyle, shadowBlur = FromStyle;
    Color ring = ColorFromStyle;                // around the outside
    float ringWidth = FromStyle;
    Color ringLip = ColorFromStyle;             // the ring again, lower
    float ringLipHeight = FromStyle;
    Color lip = ColorFromStyle;                 // the same shape again, lower: its thickness
    float lipHeight = FromStyle;
    Color top = ColorFromStyle, bottom = ColorFromStyle;    // of the face
    float angle = FromStyle;                    // of that change in degrees: 180 is downwards, 90 to the right
    float ball = FromStyle;                     // 1: a ball lit from the upper left instead
    Color strip = ColorFromStyle;               // of light along the upper inner edge; dark in a well
    float stripHeight = FromStyle;
    Color foot = ColorFromStyle;                // shade along the lower inner edge
    float footHeight = FromStyle;
    Color line = ColorFromStyle;                // around the inside
    float lineWidth = FromStyle;
    float radius = FromStyle;                   // more than half the height makes a pill, or a disc
    float bottomRadius = FromStyle;             // when it differs; FromStyle: the same
    Vector4 gleam{FromStyle};  // white pill at the upper left: left, top, width, height; up to 1: in parts of the shape
    float gleamTurn = FromStyle, gleamAlpha = FromStyle;  // degrees
    Color text = ColorFromStyle, textOutline = ColorFromStyle;  // of text.button that stands on it
};

// How text is written.
struct TextLook {
    float size = FromStyle;
    float weight = FromStyle;  // 800, or 700 for running text
    Color color = ColorFromStyle;
    Color outline = ColorFromStyle;
    float outlineWidth = FromStyle;  // 0: none
    float drop = FromStyle;  // how much lower the outlined text stands again
    float lineHeight = FromStyle;  // in parts of the size

    bool operator==(const TextLook&) const = default;
};

// The looks of the game, each made once and named by its role, from content/settings/UI/Styles.json.
class Styles {
public:
    static const PlateLook& Plate(std::string_view name);  // an unknown one is logged and looks like "card"
    static const TextLook& Text(std::string_view name);  // … like "text.label"
    static Color Colour(std::string_view name);  // "ink", "go.bottom", or "#RRGGBB"
    static void Fill(PlateLook& look, const PlateLook& style);  // what look leaves open
    static void Fill(TextLook& look, const TextLook& style);
    static std::vector<std::string> Names();
};
