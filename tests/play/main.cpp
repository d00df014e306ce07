// What ./play starts when it is given words: scripted plays and benchmarks.
#include "bench/Bench.h"
#include "engine/base/Text.h"
#include "tests/play/DiskTrial.h"
#include "tests/play/Play.h"
#include "tests/play/PlayWords.h"
#include <algorithm>
#include <cstdio>

// Picks one mode by the first word and hands the rest to the benchmarks, the disk trials, the
// scripted plays or the word lists. The lists come from chains of entries that link themselves
// through a static first pointer, so one template serves both kinds. Whatever fits no mode,
// including --script without a file, ends in the usage line and exit code 2.
template <class Entry> static void List(const char* title) {
    std::vector<std::string> lines;
    for (const Entry* entry = Entry::first; entry; entry = entry->next) {
        std::string& line = lines.emplace_back("  " + std::string(entry->name) + " " + ArgumentsOf(entry->usage));
        const std::string_view usage = entry->usage;
        if (const size_t help = usage.find('#'); help != usage.npos) {
            // Help starts at column 36: a line of 30 characters gets 6 spaces, one of 36 or more
            // continues on a fresh line with the same indent.
            line += line.size() < 36 ? std::string(36 - line.size(), ' ') : "\n" + std::string(36, ' ');
            line += usage.substr(help);
        }
    }
    std::sort(lines.begin(), lines.end());
    std::printf("%s\n%s\n", title, Join(lines, "\n").c_str());
}

int main(int count, char** words) {
    const std::string_view what = count > 1 ? words[1] : "";
    if (what == "--bench") return RunBenches(count > 2 ? words[2] : "");
    if (what.starts_with("--disk")) return RunDiskTrials({words + 1, words + count});
    if (what == "--script" && count > 2) {
        SetLogHandler(EachWarningOnce(CurrentLogHandler()));
        bool allCameTrue = true;
        // The &= does not short-circuit, so the remaining plays still run after one has failed.
        for (int i = 2; i < count; i++)
            allCameTrue &=
                RunPlay(words[i], [](const std::string& line) { std::fprintf(stderr, "%s\n", line.c_str()); });
        return !allCameTrue;
    }
    if (what == "--words") {
        List<PlayWord>("Words that a line of a play begins with:");
        List<PlayCondition>(
            "Conditions, after expect, until and print; also after \"not\", and with <, <=, > or >= before a number:");
        return 0;
    }
    std::fputs("Use: ./play [--script FILE... | --words | --bench [NAME] | --disk [TRIAL]]\n", stderr);
    return 2;
}
