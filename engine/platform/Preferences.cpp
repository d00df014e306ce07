/*
 * Keeps preferences in memory and brings them to the disk on Save. The first access to a file
 * reads it whole; from then on getters and setters work on the entries, and changed ones are
 * listed for the next save. A save can be held back, which SavesTogether uses to write preferences
 * and backup as a pair. A file without a path works the same way but reaches no disk.
 */
#include "engine/platform/Preferences.h"

#include "engine/base/Callback.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/base/PerRun.h"
#include "engine/base/TextHash.h"
#include "engine/platform/Files.h"
#include "engine/platform/PreferenceDatabase.h"
#include "engine/platform/SaveOrLog.h"
#include <algorithm>
#include <unordered_map>
#include <vector>

struct PreferenceFile::State {
    struct Entry {
        // Empty once deleted; the entry stays, so that the save knows which row to remove.
        PreferenceValue value;
        bool isChanged = false;                 // differs from what the file has
    };
    using Entries = std::unordered_map<std::string, Entry, TextHash, std::equal_to<>>;

    PreferenceDatabase database;                // without a path: in memory only
    Entries entries;
    // Points into entries. That is sound because an unordered_map doesn't move its elements when
    // it grows, and none is ever erased.
    std::vector<Entries::value_type*> changed;
    bool isRead = false;                        // it was tried
    bool isKnown = false;                       // all that the file holds is in memory
    // Something lies on the disk that couldn't be read; a file that merely doesn't exist isn't
    // meant.
    bool isUnread = false;
    int holds = 0;
    bool wasSaveAsked = false;                  // while it was held
    bool isFailureKnown = false;
    std::vector<Callback<void()>> whenSaved;

    explicit State(std::string path) : database(std::move(path)) {}

    const PreferenceValue* Find(std::string_view key) {
        Read();
        const auto found = entries.find(key);
        return found == entries.end() || !found->second.value.index() ? nullptr : &found->second.value;
    }

    // Types aren't converted: a key stored with SetInt gives GetFloat its fallback.
    template <class T> T Get(std::string_view key, T fallback) {
        const PreferenceValue* value = Find(key);
        const T* typed = value ? std::get_if<T>(value) : nullptr;
        return typed ? *typed : std::move(fallback);
    }

    void Set(std::string_view key, PreferenceValue value) {
        Read();
        auto found = entries.find(key);
        if (found == entries.end()) {
            // Deleting an unknown key leaves no entry behind.
            if (!value.index()) return;
            found = entries.emplace(key, Entry()).first;
        }
        if (found->second.value == value) return;
        found->second.value = std::move(value);
        // The flag keeps an entry from being listed twice: set to 2 and then to 3 before a save,
        // it is written once, as 3.
        if (!std::exchange(found->second.isChanged, true)) changed.push_back(&*found);
    }

    // ---- the file

    void Read() {
        if (isRead) return;
        isRead = true;                          // also when it fails: the game goes on without what was saved
        if (database.path.empty()) return;
        try {
            for (auto& [key, value] : database.Open(false)) entries[key].value = std::move(value);
            isKnown = true;
        } catch (const Exception& error) {
            // A finished renewal that still waits under ".new" counts as a file too.
            isUnread = !Files::IsAbsent(database.path) || Files::Exists(database.path + ".new");
            LogWarning("[Preferences] {0}", error.Message());
        }
    }

    // For a save after the file was closed, or could never be opened. Memory is the truth, unless the file was never
    // read.
    void Reopen() {
        const std::vector<PreferenceDatabase::Row> rows = database.Open(true);
        // The file has values that memory never saw, and writing now would lose them. An empty
        // file has nothing to lose.
        if (!rows.empty() && !isKnown) {
            database.Close();
            isUnread = true;
            throw IOException("Won't write over " + database.path + ": it couldn't be read when it was needed");
        }
        // If the file has a and b but memory only a, then b gets an empty value here. As the loop
        // below marks everything as changed, the save writes a and deletes b.
        for (const auto& [key, value] : rows) entries[key];  // one that memory lacks was deleted
        isKnown = true;
        isUnread = false;
        for (auto& entry : entries)
            if (!std::exchange(entry.second.isChanged, true)) changed.push_back(&entry);
    }

    void Save(bool isLight = false) {
        wasSaveAsked = holds > 0;
        if (holds) return;
        // After a light write a full save has work to do even without changes: it calls Write with
        // an empty list, which makes the earlier write last.
        const bool mustSync = database.WasWriteLight() && !isLight;
        if (!changed.empty() || mustSync || database.HasVanished()) try {
                SaveChanges(isLight);
            } catch (const UnauthorizedAccessException& error) {
                throw IOException(error.Message());
            }
        // The list is emptied before the calls, so each runs once and may itself register another.
        // They also run when there was nothing to write; after a failed save they wait for the
        // next one.
        for (const Callback<void()>& call : std::exchange(whenSaved, {})) try {
                call();
            } catch (...) {  // the save stands all the same
                LogCaughtException(nullptr, "callback of a save");
            }
    }

    void SaveChanges(bool isLight) {
        if (!database.path.empty()) {
            // Must come before the next check, as a closed database never reports that it has
            // vanished.
            if (!database.IsOpen()) Reopen();
            if (database.HasVanished()) {
                // Another file now lies at the path. If it can't be read, for instance because it
                // is locked, it isn't replaced.
                if (!Files::IsAbsent(database.path) && !PreferenceFile::CanBeRead(database.path))
                    throw IOException("Won't replace " + database.path + ": another copy of the game uses it");
                LogWarning("[Preferences] {0} has vanished and is written anew", database.path);
                WriteAll();
            } else try {
                    WriteChanges(isLight);
                } catch (const IOException& error) {
                    // For trouble that may pass, the changes stay listed and the next save tries
                    // them again.
                    if (!database.IsDamage(error)) throw;
                    LogError("[Preferences] {0}; the file is set aside and written anew", error.Message());
                    WriteAll();
                }
        }
        for (auto* entry : changed) entry->second.isChanged = false;
        changed.clear();
        isFailureKnown = false;
    }
    void WriteChanges(bool isLight) {
        std::vector<PreferenceDatabase::RowView> rows;
        for (const auto* entry : changed) rows.emplace_back(entry->first, &entry->second.value);
        database.Write(rows, isLight);
    }
    void WriteAll() {
        std::vector<PreferenceDatabase::RowView> rows;
        // Deleted entries are passed along as well; in the new, empty table they remove nothing.
        for (const auto& [key, entry] : entries) rows.emplace_back(key, &entry.value);
        database.Renew(rows);
    }
};

PreferenceFile::PreferenceFile(std::string path) : state(new State(std::move(path))) {}
// Doesn't save: changes made since the last Save are lost.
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
    // Each key exists already, so Set adds no element and the loop's iterators stay valid.
    for (const auto& [key, entry] : state->entries) state->Set(key, {});
}
// Overwrites keys that exist here, skips deleted ones and leaves the other file as it is.
void PreferenceFile::TakeFrom(PreferenceFile& other, std::string_view prefix) {
    other.state->Read();
    for (const auto& [key, entry] : other.state->entries)
        if (key.starts_with(prefix) && entry.value.index()) state->Set(key, entry.value);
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
    // Has to be set before IsUnread, which opens the file. A file in use then gives its answer at
    // once.
    file.state->database.lockWait = 0;
    return !file.IsUnread();
}
void PreferenceFile::Detach() {
    state->database.Close();
    // From now on it is in memory only: a save succeeds without writing, and the values stay
    // readable.
    state->database.path.clear();
}
void PreferenceFile::Save() { state->Save(); }
void PreferenceFile::WhenSaved(Callback<void()> call) { state->whenSaved.push_back(std::move(call)); }
void PreferenceFile::SaveLightly() { state->Save(true); }
void PreferenceFile::HoldSaves() { state->holds++; }
void PreferenceFile::ReleaseSaves(bool save) {
    // Only the last release saves, and only if a save was asked for meanwhile. With two holds, the
    // first release does nothing. The request is forgotten even if save is false.
    if (--state->holds == 0 && std::exchange(state->wasSaveAsked, false) && save) state->Save();
}
// True for the first failure since a save last went through.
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
    // The path is noted before the save folder is unset below, since the later checks need it.
    if (File().IsUnread()) unreadPath = InSaveFolder("/preferences.db");
    else if (File().IsEmpty() && Backup().IsUnread()) unreadPath = InSaveFolder("/backup.db");
    else return;
    LogError("[Preferences] {0} can't be read; nothing is saved until it can", *unreadPath);
    File().Detach();
    Backup().Detach();
    Files::SetSaveFolder("");
}
bool Preferences::IsSaveOutOfReach() { return !unreadPath->empty(); }
bool Preferences::IsSaveForbidden() { return Files::IsForbidden(*unreadPath); }
// Tries the noted path with an object of its own; the detached files stay detached.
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
    // Makes a second call do nothing, so the destructor doesn't release again after an explicit
    // Commit.
    if (!std::exchange(isOpen, false)) return;
    try {
        Preferences::File().ReleaseSaves();
    } catch (...) {
        // The backup's hold must end too, but without a save, so that it doesn't get ahead of
        // preferences that weren't written.
        Preferences::Backup().ReleaseSaves(false);
        throw;
    }
    try {
        Preferences::Backup().ReleaseSaves();
    } catch (const Exception& error) {  // what counts is saved
        LogWarning("[Preferences] {0}", error.Message());
    }
}
// Leaving the scope without Commit saves as well, also when an exception is the reason. A failed
// save is logged, as a destructor must not throw.
SavesTogether::~SavesTogether() {
    try {
        Commit();
    } catch (const Exception& error) {
        LogNewFailure(Preferences::File(), error);
    }
}
