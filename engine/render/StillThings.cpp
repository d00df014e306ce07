/*
 * Sorts what each picture shows into things that rest and things that don't. See collects the next
 * picture in now; Update then compares it with before to count ages, chooses the new kept things
 * and widens changed by the places of those that came or went. AreKept answers from the latest
 * Update.
 */
#include "engine/render/StillThings.h"

#include <algorithm>
#include <cstring>
#include <iterator>

// Works in steps of four bytes, so of 10 bytes the last two don't count. The order of the data
// matters. The copy into word allows data at any address.
uint64_t MixIn(uint64_t number, const void* data, size_t bytes) {
    for (size_t at = 0; at + 4 <= bytes; at += 4) {
        uint32_t word;
        std::memcpy(&word, static_cast<const char*>(data) + at, 4);
        number = (number ^ word) * 0x9e3779b97f4a7c15u;
        number ^= number >> 29;
    }
    return number;
}

// An empty area adds nothing. {0, 0, 10, 10} and {20, 5, 10, 10} give {0, 0, 30, 15}.
PixelArea Around(const PixelArea& a, const PixelArea& b) {
    if (a.width <= 0 || a.height <= 0) return b;
    if (b.width <= 0 || b.height <= 0) return a;
    const int x = std::min(a.x, b.x), y = std::min(a.y, b.y);
    return {x, y, std::max(a.x + a.width, b.x + b.width) - x, std::max(a.y + a.height, b.y + b.height) - y};
}

// Areas that just touch don't meet: {0, 0, 10, 10} and {10, 0, 5, 5} give false.
bool Meet(const PixelArea& a, const PixelArea& b) {
    return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
}

void StillThings::Forget() {
    before.clear();
    kept.clear();
    changed = {};
}

static const auto isBefore = [](const auto& a, const auto& b) { return a.thing < b.thing; };

bool StillThings::AreKept(uint64_t thing) const {
    return std::binary_search(kept.begin(), kept.end(), Seen{thing, 0, {}}, isBefore);
}

// Only what rests for a while comes to the kept things, for when it leaves them its place is painted anew.
void StillThings::Update() {
    // Ages start at 0. When nothing is kept, age 3 is enough to begin; later a newcomer has to
    // reach 10 before the kept things change.
    constexpr int still = 3, resting = 10;      // pictures
    std::sort(now.begin(), now.end(), isBefore);
    now.erase(std::unique(now.begin(), now.end(), [](const Seen& a, const Seen& b) { return a.thing == b.thing; }),
        now.end());
    size_t known = 0;
    bool hasNew = false;
    for (Seen& seen : now) {
        while (known < before.size() && before[known].thing < seen.thing) ++known;
        if (known < before.size() && before[known].thing == seen.thing) seen.age = before[known].age + 1;
        hasNew |= seen.age >= (kept.empty() ? still : resting) && !AreKept(seen.thing);
    }
    std::vector<Seen> keep;
    // One newcomer of age 10 brings along all others of age 3 or more, which saves further changes
    // soon after. Without a newcomer things can only leave.
    for (const Seen& seen : now)
        if (hasNew ? seen.age >= still : AreKept(seen.thing)) keep.push_back(seen);
    std::vector<Seen> others;                   // that came or went
    // Both lists are sorted by thing, as this needs: kept {1, 2} and keep {2, 5} give {1, 5}.
    std::set_symmetric_difference(
        kept.begin(), kept.end(), keep.begin(), keep.end(), std::back_inserter(others), isBefore);
    for (const Seen& other : others) changed = Around(changed, other.place);
    std::swap(kept, keep);
    std::swap(before, now);
    now.clear();
}
