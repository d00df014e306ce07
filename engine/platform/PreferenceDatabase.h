#pragma once
#include "engine/base/Exceptions.h"
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

struct sqlite3;
struct sqlite3_stmt;

using PreferenceValue = std::variant<std::monostate, int, float, std::string>;  // nothing: deleted

// What a PreferenceFile is on the disk. Damage is mended here: the file is set aside and written anew from what is
// known. A full disk, a lock or a missing right are none: they end as an IOException, and may pass.
class PreferenceDatabase {
public:
    using Row = std::pair<std::string, PreferenceValue>;
    using RowView = std::pair<std::string_view, const PreferenceValue*>;

    explicit PreferenceDatabase(std::string newPath) : path(std::move(newPath)) {}
    ~PreferenceDatabase() { Close(); }
    PreferenceDatabase(const PreferenceDatabase&) = delete;

    // Gives all rows. Where it can be read but not written it stays closed, or fails if it must be.
    std::vector<Row> Open(bool mustWrite);
    bool IsOpen() const { return connection; }
    bool HasVanished() const;  // the open file: deleted, or another one lies in its place
    void Close();

    void Write(const std::vector<RowView>& changes, bool isLight);  // all of them or none
    bool WasWriteLight() const { return wasLight; }                 // a power cut may still undo it
    bool IsDamage(const IOException& error);                        // that a write has thrown
    void Renew(const std::vector<RowView>& rows);

    std::string path;
    int lockWait = 1000;                        // ms; whoever kept the file that long isn't waited for again

private:
    void Connect(std::optional<std::vector<Row>>& rows);
    std::optional<std::vector<Row>> ConnectOrClose();
    bool HasTable();
    template <class Take> void ReadRows(const char* order, Take take);
    std::vector<Row> WhatCanBeRead();
    void WriteRows(const std::vector<RowView>& changes);
    void WriteRow(RowView row);
    void WriteAnew(const std::vector<RowView>& rows);
    void FinishRenewal();
    void SetAside();
    void Run(const char* command);
    sqlite3_stmt* Prepare(const char* command);
    void Check(int result);
    [[noreturn]] void Fail();

    sqlite3* connection = nullptr;
    sqlite3_stmt *put = nullptr, *remove = nullptr;
    bool wasReadOnly = false;                   // said the last failure
    bool wasLight = false;                      // the last write
};
