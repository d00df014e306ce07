#pragma once
#include <string>
#include <string_view>
#include <vector>

// The device that the game runs on, and what it does for the game. Without a player, as in tests and
// scripted plays, nothing of it reaches the real device. Main thread only.
class Device {
public:
    static std::string Language();              // "en", "de", …
    static void SetLanguage(std::string code);  // for this run
    static std::string Manufacturer();
    static std::string Model();
    static std::string System();                // "Linux 6.1.0"

    static std::string Clipboard();
    static void SetClipboard(std::string text);

    // Shows a web page outside the game; false when the address is no web address.
    static bool OpenAddress(const std::string& address);
    static const std::vector<std::string>& OpenedAddresses();   // in this run

    static void SetHasPlayer(bool hasPlayer);   // at the start of each run
};
