#include "engine/platform/Preferences.h"

#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/base/PerRun.h"
#include "engine/platform/Files.h"
#include <cstdint>
#include <sqlite3.h>
#include <unordered_map>
#include <variant>
#include <vector>

struct TextHash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};

using PreferenceValue = std::variant<std::monostate, int, float, std::string>;     // nothing: deleted

struct PreferenceFile::State {
    struct Entry {
        PreferenceValue value;
        bool isChanged = false;                 // differs from what the file has
    };
    using Entries = std::unordered_map<std::string, Entry, TextHash, std::equal_to<>>;

    std::string path;
    Entries entries;
    std::vector<Entries::value_type*> changed;
    sqlite3* database = nullptr;
    sqlite3_stmt* put = nullptr;
    sqlite3_stmt* remove = nullptr;
    bool isRead = false;
    bool wasLight = false;                      // the last save
    int holds = 0;
    bool wasSaveAsked = false;                  // while it was held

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
            Open();
        } catch (const Exception& error) {
            LogError("[Preferences] {0}", error.Message());
        }
    }

    [[noreturn]] void Fail() const {
        throw IOException("Can't use " + path + ": " + (database ? sqlite3_errmsg(database) : "out of memory"));
    }
    void Check(int result) const {
        if (result != SQLITE_OK && result != SQLITE_ROW && result != SQLITE_DONE) Fail();
    }
    void Run(const char* command) const { Check(sqlite3_exec(database, command, nullptr, nullptr, nullptr)); }
    sqlite3_stmt* Prepare(const char* command) const {
        sqlite3_stmt* statement = nullptr;
        Check(sqlite3_prepare_v2(database, command, -1, &statement, nullptr));
        return statement;
    }

    void Open() {
        if (const size_t slash = path.rfind('/'); slash != path.npos) Files::MakeFolder(path.substr(0, slash));
        try {
            OpenOnce();
        } catch (const IOException& error) {
            const int code = database ? sqlite3_errcode(database) & 0xff : SQLITE_OK;
            Close();
            if (code != SQLITE_CORRUPT && code != SQLITE_NOTADB) throw;
            LogError("[Preferences] {0}; the file is set aside", error.Message());
            SetAside();
            OpenOnce();
        }
    }

    void OpenOnce() {
        Check(sqlite3_open_v2(
            path.c_str(), &database, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX, nullptr));
        sqlite3_busy_timeout(database, 1000);
        Run("PRAGMA journal_mode=WAL; PRAGMA synchronous=FULL;"
            "CREATE TABLE IF NOT EXISTS preferences (key TEXT PRIMARY KEY, kind INTEGER NOT NULL, value) WITHOUT ROWID");
        put = Prepare("INSERT OR REPLACE INTO preferences VALUES (?, ?, ?)");
        remove = Prepare("DELETE FROM preferences WHERE key = ?");
        sqlite3_stmt* all = Prepare("SELECT key, kind, value FROM preferences");
        int result = 0;
        while ((result = sqlite3_step(all)) == SQLITE_ROW) {
            const auto text = [&](int column) {
                return std::string(reinterpret_cast<const char*>(sqlite3_column_text(all, column)),
                    size_t(sqlite3_column_bytes(all, column)));
            };
            Entry& entry = entries[text(0)];
            if (entry.isChanged) continue;      // set while the file couldn't be opened
            switch (sqlite3_column_int(all, 1)) {
                case 1: entry.value = sqlite3_column_int(all, 2); break;
                case 2: entry.value = float(sqlite3_column_double(all, 2)); break;
                default: entry.value = text(2);
            }
        }
        sqlite3_finalize(all);
        Check(result);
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
        for (int i = 1; aside.empty() || Files::Exists(aside); i++) aside = path + ".damaged" + std::to_string(i);
        Files::Move(path, aside);
        for (const char* part : {"-wal", "-shm"})
            if (Files::Exists(path + part)) Files::Move(path + part, aside + part);
        for (auto& [key, entry] : entries)      // what was read before the damage showed is as doubtful as the rest
            if (!entry.isChanged) entry.value = std::monostate();
    }

    void Write(const Entries::value_type& entry) const {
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

    void Save(bool isLight = false) {
        wasSaveAsked = holds > 0;
        const bool mustSync = wasLight && !isLight;         // what light saves wrote, too
        if (holds || (changed.empty() && !mustSync)) return;
        if (!path.empty()) {
            if (!database) Open();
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
        for (auto* entry : changed) entry->second.isChanged = false;
        changed.clear();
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
void PreferenceFile::Save() { state->Save(); }
void PreferenceFile::SaveLightly() { state->Save(true); }
void PreferenceFile::HoldSaves() { state->holds++; }
void PreferenceFile::ReleaseSaves(bool save) {
    if (--state->holds == 0 && std::exchange(state->wasSaveAsked, false) && save) state->Save();
}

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
    Preferences::Backup().ReleaseSaves();
}
SavesTogether::~SavesTogether() {
    try {
        Commit();
    } catch (const Exception& error) {
        LogError("[Preferences] {0}", error.Message());
    }
}
