#pragma once
#include "engine/base/DateTime.h"
#include <string>
#include <string_view>
#include <vector>

// What Files::List tells of one file.
struct FileInfo {
    std::string name;                           // without the folder
    int64_t size = 0;                           // bytes
    DateTime changed;                           // UTC, of the real clock
    bool isFolder = false;
};

// The player's own files; those that come with the game are Content's. From any thread. What fails
// throws UnauthorizedAccessException when access is denied, else IOException.
class Files {
public:
    // Where this run keeps all it saves; empty when it must leave nothing behind.
    static const std::string& SaveFolder();
    static void SetSaveFolder(std::string folder);
    static std::string UserFolder();            // the usual place of this device for the game's files

    static bool Exists(const std::string& path);                                // a file, not a folder
    static bool IsAbsent(const std::string& path);                              // surely: not merely out of reach
    static bool IsForbidden(const std::string& path);                           // a right is missing to change it
    static bool Read(const std::string& path, std::string& bytes);              // false when there is no such file
    static std::string Read(const std::string& path);                           // empty when there is no such file
    // Missing folders are made. Whatever happens, the file has all of the old or all of the new bytes.
    static void Write(const std::string& path, std::string_view bytes);
    static void Append(const std::string& path, std::string_view bytes);
    static bool Delete(const std::string& path);                                // false when there was none
    static void Move(const std::string& path, const std::string& newPath);      // replaces what is there

    static void MakeFolder(const std::string& path);                            // with those above it
    static bool FolderExists(const std::string& path);
    static bool DeleteFolder(const std::string& path);                          // with all that is in it
    static std::vector<FileInfo> List(const std::string& folder);  // by name; empty when there is no such folder
};

// Claims a folder for one copy of the game, until it goes or the process ends. Needs no room and no right to write.
class FolderLock {
public:
    explicit FolderLock(const std::string& folder);
    ~FolderLock();
    FolderLock(const FolderLock&) = delete;
    bool IsHeldByAnother() const { return isHeldByAnother; }

private:
    int handle = -1;
    bool isHeldByAnother = false;
};
