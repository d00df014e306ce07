// The whole game, by a day of a player who has everything: screens opened, levels played, the way back to the menu.
#include "bench/Bench.h"
#include "bench/GrownUp.h"
#include "engine/base/Text.h"
#include <algorithm>

static const std::string day = "until scene MainMenu within 5\nwait 3\nservertime\nwait 3\nwander 200\n";

// The frames of each round are the same, so the best time of each counts: others use the machine, too.
BENCH(worst_frame, "ms") {
    std::vector<double> best;
    for (int round = 0; round < 7; round++) {
        const GrownUp player;
        const TestFolder folder;
        const std::string file = folder.path + "/frames";
        player.Play("timeframes\n" + day + "frametimes \"" + file + "\"\nprint level\n");
        const std::vector<std::string> times = Split(Files::Read(file), "\n", true);
        best.resize(round ? std::min(best.size(), times.size()) : times.size(), 1e9);
        for (size_t i = 0; i < best.size(); i++) {
            double time = 0;
            if (TryParseNumber(times[i], time)) best[i] = std::min(best[i], time);
        }
    }
    return *std::max_element(best.begin(), best.end());
}

BENCH(screen_draw_calls, "calls") {
    // Beside what the day shows: a board of many kinds of things, two of them pictured as what blocks it.
    const double blocked = GrownUp().Play(
        "countdraws\nuntil scene MainMenu within 5\nlevel Holders_7\nwait 3\ncard Blocked\nwait 3\nprint drawcalls\n");
    return std::max(blocked, GrownUp().Play("countdraws\n" + day + "print drawcalls\n"));
}

// Without what the graphics driver takes; the account's server is part of the process.
BENCH(memory, "MB") { return GrownUp().Play(day + "print memory\n"); }
