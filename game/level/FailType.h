#pragma once
#include <cstdint>

// Why a level was lost; chooses the offers of the fail screens.
enum class FailType : int32_t {
    NoSpace,                                    // buckets could move, but no slot takes them
    NoClickable,                                // no bucket can be tapped
    NoBalls                                     // buckets are left that no ball can fill: no continue would help
};
