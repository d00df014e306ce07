/*
 * Keeps keys and typed values in one SQLite table. Open completes a renewal that was cut short,
 * connects, and reads all rows before anything is written; if the file is damaged, it rescues what
 * it can into a new one. Write puts its changes into one transaction. Failed calls end in Fail,
 * which sorts them into damage and passing trouble, and IsDamage tells the two apart for Open and
 * for whoever called Write.
 */
#include "engine/platform/PreferenceDatabase.h"

#include "engine/base/Log.h"
#include "engine/platform/Files.h"
#include <cstdint>
#include <map>
#include <memory>
#include <sqlite3.h>

namespace {
// The file itself is wrong.
struct DamagedFile : IOException {
    using IOException::IOException;
};
}

using Database = PreferenceDatabase;
using Rows = std::vector<Database::Row>;
using Statement = std::unique_ptr<sqlite3_stmt, decltype(&sqlite3_finalize)>;

// The views point into rows, which must outlive them and stay unchanged.
static std::vector<Database::RowView> ViewOf(const Rows& rows) {
    std::vector<Database::RowView> views;
    for (const auto& [key, value] : rows) views.emplace_back(key, &value);
    return views;
}

// ---- calls to the library

[[noreturn]] void Database::Fail() {
    // SQLite leaves the connection null only when it had no memory for it.
    const std::string message =
        "Can't use " + path + ": " + (connection ? sqlite3_errmsg(connection) : "out of memory");
    // The low byte is the basic code: 517, a special kind of busy, becomes 5, which is
    // SQLITE_BUSY. Codes without a case, such as a full disk, end as a plain IOException.
    switch (connection ? sqlite3_errcode(connection) & 0xff : SQLITE_NOMEM) {
        case SQLITE_BUSY: sqlite3_busy_timeout(connection, lockWait = 0); break;
        // Could be a missing right or a damaged header; IsDamage finds out which.
        case SQLITE_READONLY: wasReadOnly = true; break;
        case SQLITE_CORRUPT:
        case SQLITE_NOTADB:
        case SQLITE_ERROR:                      // the table isn't what it was
        case SQLITE_CONSTRAINT:
        case SQLITE_MISMATCH:
        case SQLITE_TOOBIG: throw DamagedFile(message);
    }
    throw IOException(message);
}

void Database::Check(int result) {
    if (result != SQLITE_OK && result != SQLITE_ROW && result != SQLITE_DONE) Fail();
}

void Database::Run(const char* command) { Check(sqlite3_exec(connection, command, nullptr, nullptr, nullptr)); }

sqlite3_stmt* Database::Prepare(const char* command) {
    sqlite3_stmt* statement = nullptr;
    Check(sqlite3_prepare_v2(connection, command, -1, &statement, nullptr));
    return statement;
}

// ---- opening and reading

Rows Database::Open(bool mustWrite) {
    // Comes before connecting, or the old file would be opened although a whole new one is
    // waiting.
    FinishRenewal();
    // Still empty after a failure means that the reading didn't finish; filled means that only the
    // preparations for writing failed.
    std::optional<Rows> rows;
    try {
        Connect(rows);
    } catch (const IOException& error) {
        const bool isDamaged = IsDamage(error);
        Close();
        if (isDamaged) {
            const Rows rest = WhatCanBeRead();
            LogError("[Preferences] {0}; the file is set aside, {1} values are kept", error.Message(), rest.size());
            // With nothing rescued, the connection below simply creates an empty file.
            if (rest.empty()) SetAside();
            else WriteAnew(ViewOf(rest));
            rows = ConnectOrClose();
        } else {
            if (mustWrite || !rows) throw;
            LogWarning("[Preferences] {0}", error.Message());
        }
    }
    return std::move(*rows);
}

// The rows are there once all of them are read, also when it fails after that.
void Database::Connect(std::optional<Rows>& rows) {
    if (const size_t slash = path.rfind('/'); slash != path.npos) Files::MakeFolder(path.substr(0, slash));
    // Even a failed open can leave a connection behind, so callers must Close after an exception.
    // Without SQLite's mutex, two threads may not use the connection at the same time.
    Check(sqlite3_open_v2(
        path.c_str(), &connection, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX, nullptr));
    sqlite3_busy_timeout(connection, lockWait);
    // Locked for this program alone, it needs no file in shared memory, for which a full disk has no place.
    Run("PRAGMA locking_mode=EXCLUSIVE");
    Rows all;
    if (HasTable())
        ReadRows(
            "ASC", [&](std::string key, PreferenceValue value) { all.emplace_back(std::move(key), std::move(value)); });
    rows = std::move(all);
    // The value column has no type, so SQLite stores numbers and text as they are bound, and kind
    // tells how to read them back. FULL matches wasLight being false on a new connection.
    Run("PRAGMA journal_mode=WAL; PRAGMA synchronous=FULL;"
        "CREATE TABLE IF NOT EXISTS preferences (key TEXT PRIMARY KEY, kind INTEGER NOT NULL, value) WITHOUT ROWID");
    // A table of that name with another number of columns makes this fail with SQLITE_ERROR, which
    // counts as damage.
    put = Prepare("INSERT OR REPLACE INTO preferences VALUES (?, ?, ?)");
    remove = Prepare("DELETE FROM preferences WHERE key = ?");
}

std::optional<Rows> Database::ConnectOrClose() {
    std::optional<Rows> rows;
    try {
        Connect(rows);
        return rows;
    } catch (...) {
        Close();
        throw;
    }
}

// May be called on a half-open or closed database, as SQLite accepts null in these calls. The
// statements go first, because sqlite3_close refuses while one is left.
void Database::Close() {
    sqlite3_finalize(put);
    sqlite3_finalize(remove);
    sqlite3_close(connection);
    put = remove = nullptr;
    connection = nullptr;
    wasLight = false;
}

bool Database::HasVanished() const {
    int hasMoved = 0;
    return connection && sqlite3_file_control(connection, "main", SQLITE_FCNTL_HAS_MOVED, &hasMoved) == SQLITE_OK &&
           hasMoved;
}

bool Database::HasTable() {
    const Statement table(Prepare("SELECT 1 FROM sqlite_master WHERE name = 'preferences'"), &sqlite3_finalize);
    const int result = sqlite3_step(table.get());
    Check(result);
    return result == SQLITE_ROW;
}

// Each row is handed on as soon as it is read, so the rows before a damaged place have reached
// take when Check throws.
template <class Take> void Database::ReadRows(const char* order, Take take) {
    const std::string command = std::string("SELECT key, kind, value FROM preferences ORDER BY key ") + order;
    const Statement all(Prepare(command.c_str()), &sqlite3_finalize);
    const auto text = [&](int column) {
        const auto* letters = reinterpret_cast<const char*>(sqlite3_column_text(all.get(), column));
        return letters ? std::string(letters, size_t(sqlite3_column_bytes(all.get(), column))) : std::string();
    };
    int result = 0;
    while ((result = sqlite3_step(all.get())) == SQLITE_ROW) {
        // The kind is the index of the value in PreferenceValue, as WriteRow stores it, so
        // changing the order of its types would misread existing files.
        switch (sqlite3_column_int(all.get(), 1)) {
            case 1: take(text(0), sqlite3_column_int(all.get(), 2)); break;
            case 2: take(text(0), float(sqlite3_column_double(all.get(), 2))); break;
            default: take(text(0), text(2));
        }
    }
    Check(result);
}

// ---- writing

void Database::Write(const std::vector<RowView>& changes, bool isLight) {
    if (wasLight != isLight) Run(isLight ? "PRAGMA synchronous=NORMAL" : "PRAGMA synchronous=FULL");
    wasLight |= isLight;                        // a full write that fails leaves the light one before it as it is
    // Without changes, the checkpoint makes an earlier light write last: SQLite syncs the journal
    // before copying it into the main file.
    if (changes.empty()) Run("PRAGMA wal_checkpoint(PASSIVE)");
    else WriteRows(changes);
    wasLight = isLight;
}

void Database::WriteRows(const std::vector<RowView>& changes) {
    // Takes the write lock at once, so that a lock held by others shows before any row is written.
    Run("BEGIN IMMEDIATE");
    try {
        for (const RowView& change : changes) WriteRow(change);
        Run("COMMIT");
    } catch (...) {
        // Its result is ignored: SQLite may have rolled back by itself, and the first exception is
        // the one to pass on.
        sqlite3_exec(connection, "ROLLBACK", nullptr, nullptr, nullptr);
        throw;
    }
}

void Database::WriteRow(RowView row) {
    const auto& [key, value] = row;
    // Index 0 is the empty value, which means deleting the key.
    sqlite3_stmt* statement = value->index() ? put : remove;
    // SQLITE_STATIC means that SQLite makes no copy, so key and text must stay in place until the
    // step is done.
    sqlite3_bind_text64(statement, 1, key.data(), key.size(), SQLITE_STATIC, SQLITE_UTF8);
    if (statement == put) sqlite3_bind_int(statement, 2, int(value->index()));
    if (const int* number = std::get_if<int>(value)) sqlite3_bind_int(statement, 3, *number);
    else if (const float* fraction = std::get_if<float>(value)) sqlite3_bind_double(statement, 3, double(*fraction));
    else if (const std::string* text = std::get_if<std::string>(value))
        sqlite3_bind_text64(statement, 3, text->data(), text->size(), SQLITE_STATIC, SQLITE_UTF8);
    const int result = sqlite3_step(statement);
    // Also needed after a failure, or the statement couldn't be bound again. The reset keeps the
    // step's error on the connection, where Check finds it.
    sqlite3_reset(statement);
    Check(result);
}

// ---- damage

// After a failure. A folder in its place never becomes a file. A database that is read-only by its own header stays
// so for ever; otherwise the right to write may come back, which only a new connection notices.
bool Database::IsDamage(const IOException& error) {
    if (Files::FolderExists(path)) return true;
    if (!std::exchange(wasReadOnly, false)) return dynamic_cast<const DamagedFile*>(&error);
    Close();
    constexpr size_t writeVersion = 18;
    const std::string bytes = Files::Read(path);
    // SQLite writes to files whose version here is 1 or 2, so 3 means read-only for good. A file
    // too short to have this byte isn't called damaged here.
    return bytes.size() > writeVersion && uint8_t(bytes[writeVersion]) > 2;
}

// What lies before the damage, and what lies behind it.
Rows Database::WhatCanBeRead() {
    // With keys a to f and damage at c, the first pass gives a and b, the second f, e and d. The
    // map merges what both have read.
    std::map<std::string, PreferenceValue> rest;
    if (sqlite3_open_v2(path.c_str(), &connection, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr) == SQLITE_OK)
        for (const char* order : {"ASC", "DESC"}) try {
                ReadRows(
                    order, [&](std::string key, PreferenceValue value) { rest[std::move(key)] = std::move(value); });
            } catch (const IOException&) {
            }
    Close();
    return {rest.begin(), rest.end()};
}

void Database::Renew(const std::vector<RowView>& rows) {
    Close();
    WriteAnew(rows);
    ConnectOrClose();
}

// The damaged file stays until the new one is whole, and a kill in between is made good by the next Open.
void Database::WriteAnew(const std::vector<RowView>& rows) {
    {
        // The block ends before the move, so that the draft is closed by then.
        Database draft(path + ".draft");
        for (const char* part : {"-wal", "-shm", ""}) Files::Delete(draft.path + part);
        draft.ConnectOrClose();
        draft.Write(rows, false);
        draft.Run("PRAGMA journal_mode=DELETE");  // all of it in the one file
    }
    // A file called ".new" is therefore always complete, and from here on the renewal can only go
    // forward.
    Files::Move(path + ".draft", path + ".new");
    FinishRenewal();
}

void Database::FinishRenewal() {
    if (!Files::Exists(path + ".new")) return;
    // If the program is killed after this, ".new" is still there; the next call finds nothing to
    // set aside and does the last move.
    SetAside();
    Files::Move(path + ".new", path);
}

void Database::SetAside() {
    std::string aside;
    for (int i = 1; aside.empty() || !Files::IsAbsent(aside); i++) aside = path + ".damaged" + std::to_string(i);
    // The main file goes last. If the program is killed before that, the same number is still free
    // next time, and the remaining parts join those already moved.
    for (const char* part : {"-wal", "-shm", ""})  // a journal left behind would be laid over the next file
        if (!Files::IsAbsent(path + part)) Files::Move(path + part, aside + part);
}
