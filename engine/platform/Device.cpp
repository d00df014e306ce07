#include "engine/platform/Device.h"

#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/base/PerRun.h"
#include "engine/base/Text.h"
#include "engine/platform/Files.h"
#include <SDL2/SDL.h>
#include <cstdlib>
#include <spawn.h>
#include <sys/utsname.h>
#include <sys/wait.h>
#include <thread>

// POSIX leaves it to the program to declare this; the started browser gets the game's environment
// through it.
extern char** environ;

namespace {
struct DeviceState {
    bool hasPlayer = false;
    std::string language, clipboard;
    std::vector<std::string> openedAddresses;
};
}
static PerRun<DeviceState> state;

void Device::SetHasPlayer(bool hasPlayer) { state->hasPlayer = hasPlayer; }

static std::string LanguageOfSystem() {
    // In the order of precedence that POSIX gives them. The first one that isn't empty decides
    // alone: LC_ALL=C gives en even when LANG is de_DE.
    for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        const char* value = std::getenv(name);
        if (!value || !*value) continue;
        const std::string code = ToLower(std::string_view(value).substr(0, 2));
        // "de_DE.UTF-8" gives de, while "C.UTF-8" fails at its second character. Checking the size
        // first makes sure that value[2] can be read.
        const bool isLanguage = code.size() == 2 && code[0] >= 'a' && code[0] <= 'z' &&
                                std::string_view(value) != "POSIX" && (!value[2] || value[2] == '_' || value[2] == '.');
        return isLanguage ? code : "en";        // "C" and "POSIX" are no languages
    }
    return "en";
}
std::string Device::Language() {
    // A language that was set wins over the system's. Without a player the answer is otherwise en,
    // whatever the machine is set to.
    if (!state->language.empty()) return state->language;
    return state->hasPlayer ? LanguageOfSystem() : "en";
}
void Device::SetLanguage(std::string code) { state->language = std::move(code); }

static std::string HardwareName(const char* kind, const char* whenUnknown) {
    std::string name;
    try {
        // Trim takes off the line break at the end of these files. A failed read leaves name empty
        // and so leads to whenUnknown.
        name = Trim(Files::Read(std::string("/sys/class/dmi/id/") + kind));
    } catch (const Exception&) {                // a sandbox may forbid to look
    }
    return name.empty() ? whenUnknown : name;
}
std::string Device::Manufacturer() { return HardwareName("sys_vendor", "unknown"); }
std::string Device::Model() { return HardwareName("product_name", "Computer"); }
std::string Device::System() {
    utsname name{};
    return uname(&name) == 0 ? std::string(name.sysname) + " " + name.release : "Linux";
}

// SDL's clipboard needs its video part, so a player alone isn't enough.
static bool HasWindow() { return state->hasPlayer && SDL_WasInit(SDL_INIT_VIDEO); }

std::string Device::Clipboard() {
    if (!HasWindow()) return state->clipboard;
    char* text = SDL_GetClipboardText();
    const std::string copy = text ? text : "";
    // SDL allocates the text, so it is copied first and then given back through SDL's own
    // function.
    SDL_free(text);
    return copy;
}
void Device::SetClipboard(std::string text) {
    if (HasWindow()) SDL_SetClipboardText(text.c_str());
    // Comes last, because the move empties text.
    state->clipboard = std::move(text);
}

bool Device::OpenAddress(const std::string& address) {
    const auto hasScheme = [&](const char* scheme) { return StartsWithIgnoringCase(address, scheme); };
    if (!hasScheme("https://") && !hasScheme("http://") && !hasScheme("market://") && !hasScheme("itms-apps://")) {
        LogWarning("[Device] Not a web address: {0}", address);
        return false;
    }
    // Noted before anything is opened, so a run without a player can still be asked what it would
    // have shown.
    state->openedAddresses.push_back(address);
    if (!state->hasPlayer) return true;
    // Handed over as one argument, never through a shell.
    std::string program = "xdg-open", argument = address;
    // The list wants writable characters, hence the two string copies, and a null pointer at its
    // end.
    char* const arguments[] = {program.data(), argument.data(), nullptr};
    pid_t process = 0;
    // The result is the error number itself. Success means only that xdg-open was started, not
    // that a page appeared.
    if (posix_spawnp(&process, "xdg-open", nullptr, nullptr, arguments, environ) != 0) {
        LogWarning("[Device] No browser for {0}", address);
        return false;
    }
    // An ended child stays in the process table until someone waits for it. A thread of its own
    // does so without holding up the game.
    std::thread([process] { waitpid(process, nullptr, 0); }).detach();
    return true;
}
const std::vector<std::string>& Device::OpenedAddresses() { return state->openedAddresses; }
