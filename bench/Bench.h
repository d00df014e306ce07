// Figures that ./play --bench prints, one line each: name value unit.
//     BENCH(json_read, "ms") { return Milliseconds([&] { FromJson<LevelData>(text); }); }
#pragma once
#include "engine/base/Callback.h"
#include <string_view>

struct Bench {
    Bench(const char* name, const char* unit, double (*measure)())
        : name(name), unit(unit), measure(measure), next(first) {
        first = this;
    }
    const char* name;
    const char* unit;
    double (*measure)();
    Bench* next;
    static Bench* first;
};
#define BENCH(name, unit)                                    \
    static double Measure_##name();                          \
    static Bench bench_##name{#name, unit, &Measure_##name}; \
    static double Measure_##name()

// How long the work takes: the median of so many rounds.
double Milliseconds(const Callback<void()>& work, int rounds = 101);

// Runs one, or all when no name is given; gives the program's exit code.
int RunBenches(std::string_view name);
