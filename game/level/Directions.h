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

// One of five values, listed in the order of the members above; that of None for a number which is no way.
template <class Way, class Value> Value ForWay(Way way, const Value (&values)[5]) {
    return values[size_t(way) < 5 ? size_t(way) : 0];
}
