/*
 * Maps a ball type to its fixed colour, with red, green and blue as shares from 0 to 1.
 */
#include "game/level/BallTypes.h"
#include "engine/base/Math.h"

// Chosen by name and not by position in a table, so a change in the order of the enum can't shift
// the colours. To compare with a paint program, multiply by 255: the red share of Red, 0.906, is
// 231.
Color BallTypesExtension::ToColor(BallTypes type) {
    switch (type) {
        case BallTypes::Red: return {0.906f, 0.306f, 0.294f};
        case BallTypes::Blue: return {0.306f, 0.569f, 0.965f};
        case BallTypes::Green: return {0.467f, 0.925f, 0.349f};
        case BallTypes::Yellow: return {0.98f, 0.898f, 0.353f};
        case BallTypes::Orange: return {0.933f, 0.541f, 0.271f};
        case BallTypes::Purple: return {0.698f, 0.306f, 0.961f};
        case BallTypes::Grey: return {0.67f, 0.678f, 0.682f};
        case BallTypes::Lime: return {0.882f, 0.917f, 0.471f};
        case BallTypes::Lightblue: return {0.396f, 0.796f, 0.977f};
        case BallTypes::Pink: return {0.921f, 0.404f, 0.969f};
        case BallTypes::Brown: return {0.49f, 0.243f, 0.2f};
        case BallTypes::SeaGreen: return {0.424f, 0.737f, 0.51f};
        case BallTypes::Lilac: return {0.957f, 0.757f, 0.98f};
        case BallTypes::Amber: return {0.867f, 0.792f, 0.549f};
        case BallTypes::Apricot: return {0.969f, 0.824f, 0.581f};
        case BallTypes::Cherry: return {0.667f, 0.235f, 0.251f};
        case BallTypes::GreenDark: return {0.247f, 0.431f, 0.243f};
        case BallTypes::GreenOlive: return {0.651f, 0.651f, 0.267f};
        case BallTypes::Navy: return {0.177f, 0.177f, 0.627f};
        case BallTypes::Plum: return {0.51f, 0.204f, 0.573f};
        case BallTypes::White: return {0.941f, 0.917f, 0.82f};
        // A type that is added to the enum but gets no case above ends here too, without any
        // message.
        default: return {0, 0, 0};
    }
}
