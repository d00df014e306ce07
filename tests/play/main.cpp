// What ./play starts when it is given words: scripted plays and benchmarks.
#include "bench/Bench.h"
#include "tests/play/Play.h"
#include <cstdio>

int main(int count, char** words) {
    const std::string_view what = count > 1 ? words[1] : "";
    if (what == "--bench") return RunBenches(count > 2 ? words[2] : "");
    if (what == "--script" && count > 2) {
        bool allCameTrue = true;
        for (int i = 2; i < count; i++) allCameTrue &= RunPlay(words[i], [](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); });
        return !allCameTrue;
    }
    std::fputs("Use: ./play [--script FILE... | --bench [NAME]]\n", stderr);
    return 2;
}
