/*
 * Offers two sources of chance: one shared stream, made anew in each run, and SeededRandom, whose
 * numbers depend on its seed alone. The latter subtracts entries of a table that it keeps
 * rewriting.
 */
#include "engine/base/Random.h"

#include "engine/base/PerRun.h"
#include <cstdlib>
#include <limits>
#include <random>

static uint64_t SeedOfSystem() {
    std::random_device device;
    return uint64_t(device()) << 32 | device();
}

RandomStream& Random::Stream() {
    struct Chance : RandomStream {
        Chance() : RandomStream(SeedOfSystem()) {}
    };
    static PerRun<Chance> chance;
    return *chance;
}
// Seed 0 asks for a fresh system seed; the next run drops either.
void Random::Seed(uint64_t seed) { Stream() = RandomStream(seed ? seed : SeedOfSystem()); }

static constexpr int most = std::numeric_limits<int>::max();
// Unsigned subtraction wraps instead of overflowing: 3 - 5 gives -2, then most - 2.
static int Difference(int a, int b) {
    const int difference = int(uint32_t(a) - uint32_t(b));
    return difference < 0 ? difference + most : difference;
}

SeededRandom::SeededRandom(int seed) {
    int last = 161803398 - (seed == std::numeric_limits<int>::min() ? most : std::abs(seed));
    table[55] = last;
    int next = 1;
    for (int i = 1; i < 55; i++) {
        // 21 and 55 share no factor, so places 1 to 54 are each filled once: 21, 42, 8 and on.
        const int place = 21 * i % 55;
        table[place] = next;
        next = Difference(last, next);
        last = table[place];
    }
    for (int round = 0; round < 4; round++)
        for (int i = 1; i < 56; i++) table[i] = Difference(table[i], table[1 + (i + 30) % 55]);
}

int SeededRandom::Next() {
    if (++first == 56) first = 1;
    if (++second == 56) second = 1;
    const int value = Difference(table[first], table[second]);
    // The result stays below most and feeds later draws.
    return table[first] = value == most ? most - 1 : value;
}
