/*
 * Numbers the boosters from 0; a new one must raise the count too.
 */
#pragma once
#include <cstdint>

enum class BoosterTypes : int32_t { ExtraSlot, MoveBlockedBucket, FillABucket, Shuffle, Stash, Mania };
constexpr int BoosterTypesCount = 6;
