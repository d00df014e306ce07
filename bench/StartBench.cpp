#include "bench/Bench.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Text.h"
#include "engine/platform/Files.h"
#include "engine/platform/TestFolder.h"
#include <cstdio>
#include <unistd.h>

// From the start of the process to the menu, without a network: the work, and the frames that a player's display
// takes meanwhile. The program starts itself once more for it; opening the window isn't part of it.
BENCH(cold_start, "ms") {
    const TestFolder folder;
    const std::string play = folder.path + "/cold_start.play";
    Files::Write(play, "remote empty_offline\nuntil scene MainMenu within 5\nprint seconds\n");
    char self[4096] = {};
    if (readlink("/proc/self/exe", self, sizeof self - 1) < 0) throw IOException("Can't find this program");
    const std::string command = "'" + std::string(self) + "' --script '" + play + "' 2>/dev/null";
    float frameSeconds = 0;
    const double work = Milliseconds([&] {
        FILE* output = popen(command.c_str(), "r");
        char line[64] = {};
        const bool hasLine = output && fgets(line, sizeof line, output);
        if (!output || pclose(output) != 0 || !hasLine || !TryParseNumber(Trim(line), frameSeconds)) throw InvalidOperationException("The menu didn't open");
    }, 21);
    return work + double(frameSeconds) * 1000;
}
