#include "engine/base/Random.h"
#include <doctest/doctest.h>

TEST_CASE("the same seed gives the same chance") {
    Random::Seed(7);
    const int first = Random::Range(0, 1000000);
    const float value = Random::Value();
    Random::Seed(7);
    CHECK(Random::Range(0, 1000000) == first);
    CHECK(Random::Value() == value);
    CHECK(Random::Range(5, 5) == 5);
    int counts[3] = {};
    for (int i = 0; i < 3000; i++) counts[Random::Range(-1, 2) + 1]++;
    for (const int count : counts) CHECK(count > 850);

    SeededRandom agreed(42);
    CHECK(agreed.Next() == 1434747710);
    CHECK(SeededRandom(0).Next() == 1559595546);
    CHECK(SeededRandom(INT32_MIN).Next(100) == SeededRandom(INT32_MAX).Next(100));
}
