/*
 * Collects the registered benchmarks, runs the chosen ones and prints their figures, with a timing
 * helper for their bodies.
 */
#include "bench/Bench.h"

#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

// Set at compile time, before the constructors of benchmarks in other files link themselves in; a
// later initialization could wipe out the list.
constinit Bench* Bench::first = nullptr;

// Needs at least one round. With 101 rounds the result is the sorted time at index 50; with an
// even 600 it is index 300, the upper of the two middle ones.
double Milliseconds(const Callback<void()>& work, int rounds) {
    std::vector<double> times;
    for (int i = 0; i < rounds; i++) {
        const auto start = std::chrono::steady_clock::now();
        work();
        times.push_back(std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
    }
    std::sort(times.begin(), times.end());
    return times[times.size() / 2];
}

int RunBenches(std::string_view name) {
    std::vector<const Bench*> benches;
    for (const Bench* bench = Bench::first; bench; bench = bench->next)
        if (name.empty() || name == bench->name) benches.push_back(bench);
    // The list's order depends on how the program was linked, so sorting keeps the output stable.
    std::sort(benches.begin(), benches.end(),
        [](const Bench* a, const Bench* b) { return std::string_view(a->name) < b->name; });
    const LogHandler log = CurrentLogHandler();             // the game's lines would hide the figures
    SetLogHandler([log](const LogEntry& entry) {
        if (entry.level >= LogLevel::Error) log(entry);
    });
    bool hasFailed = benches.empty();
    if (hasFailed) std::fprintf(stderr, "There is no benchmark of this name.\n");
    for (const Bench* bench : benches) {
        // A benchmark that throws is reported and makes the exit code 1, but the others still run.
        try {
            std::puts(Format("{0} {1:0.#####} {2}", bench->name, bench->measure(), bench->unit).c_str());
        } catch (...) {
            std::fprintf(stderr, "%s failed: %s\n", bench->name, DescribeFully(std::current_exception()).c_str());
            hasFailed = true;
        }
        std::fflush(stdout);
    }
    return hasFailed;
}
