#pragma once
#include <cstdint>

struct Color;

// The colour of balls and buckets. Level files hold the numbers.
enum class BallTypes : int32_t {
    None,
    Red,
    Blue,
    Green,
    Yellow,
    Orange,
    Purple,
    Grey,
    Lime,
    Lightblue,
    Pink,
    Brown,
    SeaGreen,
    Lilac,
    Amber,
    Apricot,
    Cherry,
    GreenDark,
    GreenOlive,
    Navy,
    Plum,
    White,
    Hidden                                      // a look, never a colour of its own
};
constexpr int BallTypesCount = 23;

class BallTypesExtension {
public:
    static Color ToColor(BallTypes type);       // black for None, Hidden and anything unknown
};
