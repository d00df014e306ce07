#pragma once
#include <cstdio>
#include <cstdlib>
#include <doctest/doctest.h>
#include <numeric>
#include <vector>

// What the random histories go by: a few seeds in every run, others with ZUBRIK_HISTORIES=FIRST-LAST or one number.
inline bool HasChosenSeeds() { return std::getenv("ZUBRIK_HISTORIES") != nullptr; }

inline std::vector<int> HistorySeeds(int first, int last) {
    if (HasChosenSeeds() && std::sscanf(std::getenv("ZUBRIK_HISTORIES"), "%d-%d", &first, &last) == 1) last = first;
    REQUIRE_MESSAGE(first <= last, "ZUBRIK_HISTORIES names no seeds");
    std::vector<int> seeds(size_t(last - first + 1));
    std::iota(seeds.begin(), seeds.end(), first);
    return seeds;
}
