/*
 * Runs a script of play commands in a second copy of this program and returns the number it
 * prints. A saved game for a player at level 130 is made that way once per process, and each
 * GrownUp copies it into a folder of its own, so plays of one player can't change what another
 * starts from.
 */
#include "bench/GrownUp.h"

#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include <cstdio>
#include <filesystem>
#include <unistd.h>

double PlayAlone(const std::string& play) {
    // readlink writes no terminating zero; the cleared buffer and the byte held back supply it.
    char self[4096] = {};
    if (readlink("/proc/self/exe", self, sizeof self - 1) < 0) throw IOException("Can't find this program");
    const TestFolder folder;
    Files::Write(folder.path + "/a.play", play);
    FILE* output =
        popen(("exec '" + std::string(self) + "' --script '" + folder.path + "/a.play' 2>/dev/null").c_str(), "r");
    char line[64] = {};
    const bool hasLine = output && fgets(line, sizeof line, output);
    double number = 0;
    // The order matters: pclose runs for every opened pipe, even when no line came, and waits for
    // the process to end. A number counts only when the exit status is zero, too.
    if (!output || pclose(output) != 0 || !hasLine || !TryParseNumber(Trim(line), number))
        throw InvalidOperationException("The play failed: " + play);
    return number;
}

static std::string Opening(const TestFolder& folder) {
    return Format("saves \"{0}\"\nremote everything_on\nserver\n", folder.path);
}

// Played once: a first day, and a second start that finds everything settled.
static const TestFolder& FirstDay() {
    // The folder must stand before the level below, whose first play saves into it.
    static const TestFolder folder;
    static const double level = PlayAlone(Opening(folder) +
                                          "set \"level\" 130\nuntil user user-1 within 10\nwait 5\nrestart\n"
                                          "until scene MainMenu within 5\nwait 5\nprint level\n");
    if (level != 130) throw InvalidOperationException("The player isn't where they should be");
    return folder;
}

GrownUp::GrownUp() { std::filesystem::copy(FirstDay().path, folder.path, std::filesystem::copy_options::recursive); }

// Each play has a server of its own, which refuses the session of the first day once.
double GrownUp::Play(const std::string& lines) const {
    return PlayAlone(Opening(folder) + lines + "expect errors <= 1\n");
}
