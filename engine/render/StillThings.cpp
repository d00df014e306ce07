#include "engine/render/StillThings.h"

#include <algorithm>
#include <cstring>

uint64_t MixIn(uint64_t number, const void* data, size_t bytes) {
    for (size_t at = 0; at + 4 <= bytes; at += 4) {
        uint32_t word;
        std::memcpy(&word, static_cast<const char*>(data) + at, 4);
        number = (number ^ word) * 0x9e3779b97f4a7c15u;
        number ^= number >> 29;
    }
    return number;
}

void StillThings::Forget() {
    before.clear();
    kept.clear();
}

bool StillThings::AreKept(uint64_t thing) const { return std::binary_search(kept.begin(), kept.end(), thing); }

// What leaves the kept ones forces a new picture of them, so only what rests for a while comes to them.
bool StillThings::Update() {
    constexpr int still = 3, resting = 10;
    const auto isBefore = [](const Seen& a, const Seen& b) { return a.thing < b.thing; };
    std::sort(now.begin(), now.end(), isBefore);
    size_t known = 0, stay = 0;
    bool hasNew = false;
    for (Seen& seen : now) {
        while (known < before.size() && before[known].thing < seen.thing) ++known;
        if (known < before.size() && before[known].thing == seen.thing) seen.age = before[known].age + 1;
        while (stay < kept.size() && kept[stay] < seen.thing) {
            hasNew = true;                      // one of the kept things is gone
            ++stay;
        }
        if (stay < kept.size() && kept[stay] == seen.thing) ++stay;
        else hasNew |= seen.age >= (kept.empty() ? still : resting) && !AreKept(seen.thing);
    }
    hasNew |= stay < kept.size();
    if (hasNew) {
        kept.clear();
        for (const Seen& seen : now)
            if (seen.age >= still && (kept.empty() || kept.back() != seen.thing)) kept.push_back(seen.thing);
    }
    std::swap(before, now);
    now.clear();
    return hasNew;
}
