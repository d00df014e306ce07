#pragma once
#include <algorithm>
#include <cstdint>

// Coins, tokens, boosters: never below 0, and never more than fits.
inline int AddCount(int count, int64_t more) { return int(std::clamp<int64_t>(count + more, 0, INT32_MAX)); }
