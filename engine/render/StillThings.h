#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

// Tells what stands still from what moves, from picture to picture, so that still things can be painted once and kept.
// A thing is known by a number made of all that its look depends on.
class StillThings {
public:
    void See(uint64_t thing) { now.push_back({thing, 0}); }    // everything that the next picture shows
    bool Update();                              // after that; true: the kept things have changed, paint them anew
    bool AreKept(uint64_t thing) const;
    void Forget();

private:
    struct Seen {
        uint64_t thing;
        int age;                                // pictures before this one that showed it
    };
    std::vector<Seen> now, before;              // sorted
    std::vector<uint64_t> kept;
};

// Goes on with a number by whatever else it depends on; whole numbers of four bytes.
uint64_t MixIn(uint64_t number, const void* data, size_t bytes);
template <class T> uint64_t MixIn(uint64_t number, const T& value) { return MixIn(number, &value, sizeof value); }
