#pragma once
#include "engine/render/Gpu.h"

#include <cstddef>
#include <cstdint>
#include <vector>

// Tells what stands still from what moves, from picture to picture, so that still things can be painted once and kept.
// A thing is known by a number made of all that its look depends on.
class StillThings {
public:
    void See(uint64_t thing, const PixelArea& place) { now.push_back({thing, 0, place}); }  // all of the next picture
    void Update();  // after that
    bool AreKept(uint64_t thing) const;
    void Forget();

    PixelArea changed;  // where kept things came or went; whoever paints that anew empties it

private:
    struct Seen {
        uint64_t thing;
        int age;  // pictures before this one that showed it
        PixelArea place;
    };
    std::vector<Seen> now, before, kept;  // sorted
};

PixelArea Around(const PixelArea& a, const PixelArea& b);  // both of them
bool Meet(const PixelArea& a, const PixelArea& b);

// Goes on with a number by whatever else it depends on; whole numbers of four bytes.
uint64_t MixIn(uint64_t number, const void* data, size_t bytes);
template <class T> uint64_t MixIn(uint64_t number, const T& value) {
    static_assert(sizeof value % 4 == 0, "the rest would count for nothing");
    return MixIn(number, &value, sizeof value);
}
