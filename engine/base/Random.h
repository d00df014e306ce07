#pragma once
#include <cstddef>
#include <cstdint>
#include <utility>

// A quick generator for whoever wants a stream of its own: the same seed gives the same numbers.
class RandomStream {
public:
    explicit RandomStream(uint64_t seed = 1) : state(seed) {}
    uint64_t Next() {
        uint64_t mixed = state += 0x9E3779B97F4A7C15;
        mixed = (mixed ^ mixed >> 30) * 0xBF58476D1CE4E5B9;
        mixed = (mixed ^ mixed >> 27) * 0x94D049BB133111EB;
        return mixed ^ mixed >> 31;
    }
    float Value() { return float(Next() >> 40) * 0x1p-24f; }                    // 0 to just below 1
    int Range(int low, int highExcluded) {                                      // low when there is nothing between
        const int64_t count = int64_t(highExcluded) - low;
        return count <= 0 ? low : int(low + int64_t((Next() >> 32) * uint64_t(count) >> 32));
    }
    float Range(float low, float high) { return low + (high - low) * Value(); }
    template <class List> void Shuffle(List& list) {
        for (int i = int(list.size()); i > 1; i--) std::swap(list[std::size_t(i - 1)], list[std::size_t(Range(0, i))]);
    }

private:
    uint64_t state;
};

// Chance in the game: one stream per run, so that the same seed plays the same game. Main thread only.
class Random {
public:
    static void Seed(uint64_t seed);            // 0 takes a seed from the system, as each run does by itself
    static float Value() { return Stream().Value(); }
    static int Range(int low, int highExcluded) { return Stream().Range(low, highExcluded); }
    static float Range(float low, float high) { return Stream().Range(low, high); }
    template <class List> static void Shuffle(List& list) { Stream().Shuffle(list); }
    static RandomStream& Stream();
};

// Knuth's subtractive generator in its common seeded form. For numbers that must come out the same
// for a stored or agreed seed in every build and on every device.
class SeededRandom {
public:
    explicit SeededRandom(int seed);
    int Next();                                 // 0 to 2147483646
    int Next(int below) { return int(NextDouble() * below); }
    int Next(int low, int highExcluded) {
        return low + int(int64_t(NextDouble() * double(int64_t(highExcluded) - low)));
    }
    double NextDouble() { return Next() * (1.0 / 2147483647); }                 // 0 to just below 1

private:
    int table[56] = {};
    int first = 0, second = 21;
};
