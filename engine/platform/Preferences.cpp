#include "engine/platform/Preferences.h"

#include "engine/base/Callback.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/base/PerRun.h"
#include "engine/base/TextHash.h"
#include "engine/platform/Files.h"
#include "engine/platform/SaveOrLog.h"
#include <algorithm>
#include <cstdint>
#include <optional>
#include <sqlite3.h>
#include <unordered_map>
#include <variant>
#include <vector>

namespace {
// The file itself is wrong, as opposed to a full disk, a lock or a missing right.
struct DamagedFile : IOException {
    using IOException::IOException;
};
}

using PreferenceValue = std::variant<std::monostate, int, float, std::string>;     // nothing: deleted

struct PreferenceFile::State {
    struct Entry {
        PreferenceValue value;
        bool isChanged = false;                 // differs from what the file has
    };
    using Entries = std::unordered_map<std::string, Entry, TextHash, std::equal_to<>>;
    using Rows = std::vector<std::pair<std::string, PreferenceValue>>;

    std::string path;
    Entries entries;
    std::vector<Entries::value_type*> changed;
    sqlite3* database = nullptr;
    sqlite3_stmt* put = nullptr;
    sqlite3_stmt* remove = nullptr;
    bool isRead = false;                        // it was tried
    bool isKnown = false;                       // all that the file holds is in memory
    bool isUnread = false;
    bool wasReadOnly = false;                   // said the last failure
    int lockWait = 1000;                        // ms; whoever kept the file that long isn't waited for again
    bool wasLight = false;                      // the last save
    int holds = 0;
    bool wasSaveAsked = false;                  // while it was held
    bool isFailureKnown = false;
    std::vector<Callback<void()>> whenSaved;

    ~State() { Close(); }

    const PreferenceValue* Find(std::string_view key) {
        Read();
        const auto found = entries.find(key);
        return found == entries.end() || !found->second.value.index() ? nullptr : &found->second.value;
    }

    template <class T> T Get(std::string_view key, T fallback) {
        const PreferenceValue* value = Find(key);
        const T* typed = value ? std::get_if<T>(value) : nullptr;
        return typed ? *typed : std::move(fallback);
    }

    void Set(std::string_view key, PreferenceValue value) {
        Read();
        auto found = entries.find(key);
        if (found == entries.end()) {
            if (!value.index()) return;
            found = entries.emplace(key, Entry()).first;
        }
        if (found->second.value == value) return;
        found->second.value = std::move(value);
        if (std::exchange(found->second.isChanged, true)) return;
        changed.push_back(&*found);
    }

    // ---- the file

    void Read() {
        if (isRead) return;
        isRead = true;                          // also when it fails: the game goes on without what was saved
        if (path.empty()) return;
        try {
            Open([this](const std::string& key, PreferenceValue value) { entries[key].value = std::move(value); },
                false);
            isKnown = true;
        } catch (const Exception& error) {
            entries.clear();
            isUnread = !Files::IsAbsent(path) || Files::Exists(path + ".new");
            LogWarning("[Preferences] {0}", error.Message());
        }
    }

    [[noreturn]] void Fail() {
        const std::string message =
            "Can't use " + path + ": " + (database ? sqlite3_errmsg(database) : "out of memory");
        switch (database ? sqlite3_errcode(database) & 0xff : SQLITE_NOMEM) {
            case SQLITE_BUSY: sqlite3_busy_timeout(database, lockWait = 0); break;
            case SQLITE_READONLY: wasReadOnly = true; break;
            case SQLITE_CORRUPT:
            case SQLITE_NOTADB:
            case SQLITE_ERROR:                  // the table isn't what it was
            case SQLITE_CONSTRAINT:
            case SQLITE_MISMATCH:
            case SQLITE_TOOBIG: throw DamagedFile(message);
        }
        throw IOException(message);
    }
    void Check(int result) {
        if (result != SQLITE_OK && result != SQLITE_ROW && result != SQLITE_DONE) Fail();
    }
    void Run(const char* command) { Check(sqlite3_exec(database, command, nullptr, nullptr, nullptr)); }
    sqlite3_stmt* Prepare(const char* command) {
        sqlite3_stmt* statement = nullptr;
        Check(sqlite3_prepare_v2(database, command, -1, &statement, nullptr));
        return statement;
    }

    // After a failure. A folder in its place never becomes a file. A database that is read-only by its own header stays
    // so for ever; otherwise the right to write may come back, which only a new connection notices.
    bool IsDamage(const IOException& error) {
        if (Files::FolderExists(path)) return true;
        if (!std::exchange(wasReadOnly, false)) return dynamic_cast<const DamagedFile*>(&error);
        Close();
        constexpr size_t writeVersion = 18;
        const std::string bytes = Files::Read(path);
        return bytes.size() > writeVersion && uint8_t(bytes[writeVersion]) > 2;
    }

    // What can be read is taken where nothing can be written, unless it must be; the next save then opens it again.
    template <class Take> void Open(Take take, bool mustWrite) {
        if (const size_t slash = path.rfind('/'); slash != path.npos) Files::MakeFolder(path.substr(0, slash));
        FinishRenewal();
        std::optional<Rows> rows;
        try {
            Connect(rows);
        } catch (const IOException& error) {
            const bool isDamaged = IsDamage(error);
            Close();
            if (!isDamaged) {
                if (mustWrite || !rows) throw;
                LogWarning("[Preferences] {0}", error.Message());
                return TakeAll(*rows, take);
            }
            Entries rest = WhatCanBeRead();
            LogError("[Preferences] {0}; the file is set aside, {1} values are kept", error.Message(), rest.size());
            if (rest.empty()) SetAside();
            else WriteAnew(std::move(rest));
            rows = ConnectOrClose();
        }
        TakeAll(*rows, take);
    }
    template <class Take> static void TakeAll(Rows& rows, Take& take) {
        for (auto& [key, value] : rows) take(key, std::move(value));
    }

    std::optional<Rows> ConnectOrClose() {
        std::optional<Rows> rows;
        try {
            Connect(rows);
            return rows;
        } catch (...) {
            Close();
            throw;
        }
    }

    // Of a damaged file: what lies before the damage, and what lies behind it.
    Entries WhatCanBeRead() {
        Entries rest;
        if (sqlite3_open_v2(path.c_str(), &database, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr) == SQLITE_OK)
            for (const char* order : {"ASC", "DESC"}) try {
                    ReadRows(order,
                        [&](std::string key, PreferenceValue value) { rest[std::move(key)].value = std::move(value); });
                } catch (const IOException&) {
                }
        Close();
        return rest;
    }

    template <class Take> void ReadRows(const std::string& order, Take take) {
        const std::unique_ptr<sqlite3_stmt, decltype(&sqlite3_finalize)> all(
            Prepare(("SELECT key, kind, value FROM preferences ORDER BY key " + order).c_str()), &sqlite3_finalize);
        const auto text = [&](int column) {
            const auto* letters = reinterpret_cast<const char*>(sqlite3_column_text(all.get(), column));
            return letters ? std::string(letters, size_t(sqlite3_column_bytes(all.get(), column))) : std::string();
        };
        int result = 0;
        while ((result = sqlite3_step(all.get())) == SQLITE_ROW) {
            switch (sqlite3_column_int(all.get(), 1)) {
                case 1: take(text(0), sqlite3_column_int(all.get(), 2)); break;
                case 2: take(text(0), float(sqlite3_column_double(all.get(), 2))); break;
                default: take(text(0), text(2));
            }
        }
        Check(result);
    }

    // The rows are there once all of them are read, also when it fails after that.
    void Connect(std::optional<Rows>& rows) {
        Check(sqlite3_open_v2(
            path.c_str(), &database, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX, nullptr));
        sqlite3_busy_timeout(database, lockWait);
        // Locked for this program alone, it needs no file in shared memory, for which a full disk has no place.
        Run("PRAGMA locking_mode=EXCLUSIVE");
        Rows all;
        if (HasTable())
            ReadRows("ASC",
                [&](std::string key, PreferenceValue value) { all.emplace_back(std::move(key), std::move(value)); });
        rows = std::move(all);
        Run("PRAGMA journal_mode=WAL; PRAGMA synchronous=FULL;"
            "CREATE TABLE IF NOT EXISTS preferences (key TEXT PRIMARY KEY, kind INTEGER NOT NULL, value) WITHOUT ROWID");
        put = Prepare("INSERT OR REPLACE INTO preferences VALUES (?, ?, ?)");
        remove = Prepare("DELETE FROM preferences WHERE key = ?");
    }
    bool HasTable() {
        const std::unique_ptr<sqlite3_stmt, decltype(&sqlite3_finalize)> table(
            Prepare("SELECT 1 FROM sqlite_master WHERE name = 'preferences'"), &sqlite3_finalize);
        const int result = sqlite3_step(table.get());
        Check(result);
        return result == SQLITE_ROW;
    }

    // For a save after the file was closed, or could never be opened. Memory is the truth, unless the file was never read.
    void Reopen() {
        bool hasValues = false;
        Open(
            [&](const std::string& key, const PreferenceValue&) {
                hasValues = true;
                if (isKnown) entries[key];
            },
            true);
        if (hasValues && !isKnown) {
            Close();
            isUnread = true;
            throw IOException("Won't write over " + path + ": it couldn't be read when it was needed");
        }
        isKnown = true;
        isUnread = false;
        for (auto& entry : entries)
            if (!std::exchange(entry.second.isChanged, true)) changed.push_back(&entry);
    }

    void Close() {
        sqlite3_finalize(put);
        sqlite3_finalize(remove);
        sqlite3_close(database);
        put = remove = nullptr;
        database = nullptr;
        wasLight = false;
    }

    void SetAside() {
        std::string aside;
        for (int i = 1; aside.empty() || !Files::IsAbsent(aside); i++) aside = path + ".damaged" + std::to_string(i);
        for (const char* part : {"-wal", "-shm", ""})  // a journal left behind would be laid over the next file
            if (!Files::IsAbsent(path + part)) Files::Move(path + part, aside + part);
    }

    // The damaged file stays until the new one is whole, and a kill in between is made good by the next Open.
    void Renew() {
        Close();
        WriteAnew(entries);
        ConnectOrClose();
    }

    void WriteAnew(Entries all) {
        {
            State draft;
            draft.path = path + ".draft";
            for (const char* part : {"-wal", "-shm", ""}) Files::Delete(draft.path + part);
            draft.ConnectOrClose();
            draft.entries = std::move(all);
            for (auto& entry : draft.entries) draft.changed.push_back(&entry);
            draft.WriteChanges(false);
            draft.Run("PRAGMA journal_mode=DELETE");  // all of it in the one file
        }
        Files::Move(path + ".draft", path + ".new");
        FinishRenewal();
    }

    void FinishRenewal() {
        if (!Files::Exists(path + ".new")) return;
        SetAside();
        Files::Move(path + ".new", path);
    }

    void Write(const Entries::value_type& entry) {
        const auto& [key, content] = entry;
        sqlite3_stmt* statement = content.value.index() ? put : remove;
        sqlite3_bind_text64(statement, 1, key.data(), key.size(), SQLITE_STATIC, SQLITE_UTF8);
        if (statement == put) sqlite3_bind_int(statement, 2, int(content.value.index()));
        if (const int* number = std::get_if<int>(&content.value)) sqlite3_bind_int(statement, 3, *number);
        else if (const float* fraction = std::get_if<float>(&content.value))
            sqlite3_bind_double(statement, 3, double(*fraction));
        else if (const std::string* text = std::get_if<std::string>(&content.value))
            sqlite3_bind_text64(statement, 3, text->data(), text->size(), SQLITE_STATIC, SQLITE_UTF8);
        const int result = sqlite3_step(statement);
        sqlite3_reset(statement);
        Check(result);
    }

    void WriteChanges(bool isLight) {
        if (std::exchange(wasLight, isLight) != isLight)
            Run(isLight ? "PRAGMA synchronous=NORMAL" : "PRAGMA synchronous=FULL");
        if (changed.empty()) return Run("PRAGMA wal_checkpoint(PASSIVE)");
        Run("BEGIN IMMEDIATE");
        try {
            for (const auto* entry : changed) Write(*entry);
            Run("COMMIT");
        } catch (...) {
            sqlite3_exec(database, "ROLLBACK", nullptr, nullptr, nullptr);
            throw;
        }
    }

    void Save(bool isLight = false) {
        wasSaveAsked = holds > 0;
        if (holds) return;
        const bool mustSync = wasLight && !isLight;  // what light saves wrote, too
        if (!changed.empty() || mustSync) SaveChanges(isLight);
        for (const Callback<void()>& call : std::exchange(whenSaved, {})) call();
    }

    void SaveChanges(bool isLight) {
        if (!path.empty()) {
            if (!database) Reopen();
            try {
                WriteChanges(isLight);
            } catch (const IOException& error) {
                if (!IsDamage(error)) throw;
                LogError("[Preferences] {0}; the file is set aside and written anew", error.Message());
                Renew();
            }
        }
        for (auto* entry : changed) entry->second.isChanged = false;
        changed.clear();
        isFailureKnown = false;
    }
};

PreferenceFile::PreferenceFile(std::string path) : state(new State) { state->path = std::move(path); }
PreferenceFile::~PreferenceFile() = default;
int PreferenceFile::GetInt(std::string_view key, int fallback) { return state->Get(key, fallback); }
float PreferenceFile::GetFloat(std::string_view key, float fallback) { return state->Get(key, fallback); }
std::string PreferenceFile::GetText(std::string_view key, std::string_view fallback) {
    return state->Get(key, std::string(fallback));
}
void PreferenceFile::SetInt(std::string_view key, int value) { state->Set(key, value); }
void PreferenceFile::SetFloat(std::string_view key, float value) { state->Set(key, value); }
void PreferenceFile::SetText(std::string_view key, std::string_view value) { state->Set(key, std::string(value)); }
bool PreferenceFile::HasKey(std::string_view key) { return state->Find(key); }
void PreferenceFile::DeleteKey(std::string_view key) { state->Set(key, {}); }
void PreferenceFile::DeleteAll() {
    state->Read();
    for (const auto& [key, entry] : state->entries) state->Set(key, {});
}
bool PreferenceFile::IsEmpty() {
    state->Read();
    return std::none_of(
        state->entries.begin(), state->entries.end(), [](const auto& entry) { return entry.second.value.index(); });
}
bool PreferenceFile::IsUnread() {
    state->Read();
    return state->isUnread;
}
bool PreferenceFile::CanBeRead(std::string path) {
    PreferenceFile file(std::move(path));
    file.state->lockWait = 0;
    return !file.IsUnread();
}
void PreferenceFile::Detach() {
    state->Close();
    state->path.clear();
}
void PreferenceFile::Save() { state->Save(); }
void PreferenceFile::WhenSaved(Callback<void()> call) { state->whenSaved.push_back(std::move(call)); }
void PreferenceFile::SaveLightly() { state->Save(true); }
void PreferenceFile::HoldSaves() { state->holds++; }
void PreferenceFile::ReleaseSaves(bool save) {
    if (--state->holds == 0 && std::exchange(state->wasSaveAsked, false) && save) state->Save();
}
bool PreferenceFile::NoteFailure() { return !std::exchange(state->isFailureKnown, true); }
bool PreferenceFile::AreSavesHeld() const { return state->holds > 0; }

static std::string InSaveFolder(const char* name) {
    return Files::SaveFolder().empty() ? "" : Files::SaveFolder() + name;
}

PreferenceFile& Preferences::File() {
    struct MainFile : PreferenceFile {
        MainFile() : PreferenceFile(InSaveFolder("/preferences.db")) {}
    };
    static PerRun<MainFile> file;
    return *file;
}
PreferenceFile& Preferences::Backup() {
    struct BackupFile : PreferenceFile {
        BackupFile() : PreferenceFile(InSaveFolder("/backup.db")) {}
    };
    static PerRun<BackupFile> file;
    return *file;
}

static constinit PerRun<std::string> unreadPath;

// The backup is needed only when the preferences are gone.
void Preferences::CheckSaveIsInReach() {
    if (File().IsUnread()) unreadPath = InSaveFolder("/preferences.db");
    else if (File().IsEmpty() && Backup().IsUnread()) unreadPath = InSaveFolder("/backup.db");
    else return;
    LogError("[Preferences] {0} can't be read; nothing is saved until it can", *unreadPath);
    File().Detach();
    Backup().Detach();
    Files::SetSaveFolder("");
}
bool Preferences::IsSaveOutOfReach() { return !unreadPath->empty(); }
bool Preferences::IsSaveBackInReach() { return PreferenceFile::CanBeRead(*unreadPath); }

// Every save fails while the disk is full; one line tells it.
static void LogNewFailure(PreferenceFile& file, const Exception& error) {
    if (file.NoteFailure()) LogError("[Preferences] {0}", error.Message());
}

void SaveOrLog(PreferenceFile& file) {
    try {
        file.Save();
    } catch (const Exception& error) {
        LogNewFailure(file, error);
    }
}
void SaveOrLog() { SaveOrLog(Preferences::File()); }

SavesTogether::SavesTogether() {
    Preferences::File().HoldSaves();
    Preferences::Backup().HoldSaves();
}
void SavesTogether::Commit() {
    if (!std::exchange(isOpen, false)) return;
    try {
        Preferences::File().ReleaseSaves();
    } catch (...) {
        Preferences::Backup().ReleaseSaves(false);
        throw;
    }
    try {
        Preferences::Backup().ReleaseSaves();
    } catch (const Exception& error) {  // what counts is saved
        LogWarning("[Preferences] {0}", error.Message());
    }
}
SavesTogether::~SavesTogether() {
    try {
        Commit();
    } catch (const Exception& error) {
        LogNewFailure(Preferences::File(), error);
    }
}
