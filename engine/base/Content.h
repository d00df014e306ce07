#pragma once
#include <string>
#include <string_view>
#include <vector>

// The files that come with the game, below the folder "content"; nothing writes there. Paths look like
// "scenes/MainMenu/shop.json". From any thread.
class Content {
public:
    static bool Exists(std::string_view path);              // a file or a folder
    static bool Read(std::string_view path, std::string& bytes);    // false when there is no such file
    // All files below it, sorted.
    static std::vector<std::string> List(std::string_view folder, std::string_view ending = "");
    static std::string FullPath(std::string_view path);     // for libraries that open files themselves
    static void AddFolder(const std::string& path);  // beside "content", as tests have one; call it before others read
};
