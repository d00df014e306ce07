#include "bench/Bench.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Text.h"
#include "engine/platform/Files.h"
#include "engine/platform/TestFolder.h"
#include <cstdio>
#include <unistd.h>

// Plays a script in a process of its own and gives the number that it prints.
static double PlayAlone(const std::string& play) {
    char self[4096] = {};
    if (readlink("/proc/self/exe", self, sizeof self - 1) < 0) throw IOException("Can't find this program");
    const TestFolder folder;
    Files::Write(folder.path + "/a.play", play);
    FILE* output =
        popen(("'" + std::string(self) + "' --script '" + folder.path + "/a.play' 2>/dev/null").c_str(), "r");
    char line[64] = {};
    const bool hasLine = output && fgets(line, sizeof line, output);
    double number = 0;
    if (!output || pclose(output) != 0 || !hasLine || !TryParseNumber(Trim(line), number))
        throw InvalidOperationException("The play failed: " + play);
    return number;
}

// From the start of the process to the menu, without a network: the work, and the frames that a player's display
// takes meanwhile. Opening the window isn't part of it.
BENCH(cold_start, "ms") {
    double frameSeconds = 0;
    const double work = Milliseconds(
        [&] { frameSeconds = PlayAlone("remote empty_offline\nuntil scene MainMenu within 5\nprint seconds\n"); }, 21);
    return work + frameSeconds * 1000;
}

// In the middle of a level, without what the graphics driver takes.
BENCH(memory, "MB") { return PlayAlone("level Level_10\nwait 5\nprint memory\n"); }
