#pragma once
#include "engine/base/Math.h"

// Ways on the board. Forward leads to row 0, the front row beside the waiting slots.
// Level files hold the numbers, and the three kinds stay apart there.
enum class TunnelDirection : int32_t { None, Forward, Back, Right, Left };
enum class CarrierDirection : int32_t { None, Forward, Back, Right, Left };
enum class PinDirection : int32_t { None, Forward, Back, Right, Left };

// One step that way, as (row, column); no step for None.
template <class Way> Vector2Int StepOf(Way way) {
    switch (way) {
        case Way::Forward: return {-1, 0};
        case Way::Back: return {1, 0};
        case Way::Right: return {0, 1};
        case Way::Left: return {0, -1};
        default: return {0, 0};
    }
}
