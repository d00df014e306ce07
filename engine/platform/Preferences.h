#pragma once
#include "engine/fwd.h"
#include <memory>
#include <string>
#include <string_view>

// Typed values by key in one database file. Setting works in memory; Save makes all of it durable at
// once, or nothing of it. A damaged file is set aside and written anew from what is known of it. A file that is
// there but couldn't be read is never written over: what was set meanwhile comes from defaults.
class PreferenceFile {
public:
    explicit PreferenceFile(std::string path);  // empty: in memory only
    ~PreferenceFile();                          // drops what wasn't saved
    PreferenceFile(const PreferenceFile&) = delete;

    // The fallback comes back when the key is missing or holds another type.
    int GetInt(std::string_view key, int fallback = 0);
    float GetFloat(std::string_view key, float fallback = 0);
    std::string GetText(std::string_view key, std::string_view fallback = "");
    void SetInt(std::string_view key, int value);
    void SetFloat(std::string_view key, float value);
    void SetText(std::string_view key, std::string_view value);
    bool HasKey(std::string_view key);
    void DeleteKey(std::string_view key);
    void DeleteAll();
    void TakeFrom(PreferenceFile& other, std::string_view prefix);  // all values whose keys begin so
    bool IsEmpty();
    bool IsUnread();  // it is there, but locked or out of reach: every value reads as missing
    static bool CanBeRead(std::string path);  // at this moment; waits for no lock
    void Detach();  // from now on in memory only
    void Save();  // IOException when it fails: nothing is lost, and it can be tried again
    // Once, at the next save that succeeds: for what tells of a change that comes again if it is never saved.
    void WhenSaved(Callback<void()> call);
    void SaveLightly();  // outlives a kill of the game, but not surely a power cut; ten times as quick, for logs
    bool NoteFailure();  // of a save; true for the first since one succeeded
    void HoldSaves();  // until ReleaseSaves, Save only notes that it was called; see SavesTogether
    void ReleaseSaves(bool save = true);  // false forgets the calls
    bool AreSavesHeld() const;

private:
    struct State;
    std::unique_ptr<State> state;
};

// The game's small saved values, in the run's save folder. Unsaved ones are saved at pause and quit.
//     Preferences::SetInt("level", 7); Preferences::Save();
class Preferences {
public:
    static int GetInt(std::string_view key, int fallback = 0) { return File().GetInt(key, fallback); }
    static float GetFloat(std::string_view key, float fallback = 0) { return File().GetFloat(key, fallback); }
    static std::string GetText(std::string_view key, std::string_view fallback = "") {
        return File().GetText(key, fallback);
    }
    static void SetInt(std::string_view key, int value) { File().SetInt(key, value); }
    static void SetFloat(std::string_view key, float value) { File().SetFloat(key, value); }
    static void SetText(std::string_view key, std::string_view value) { File().SetText(key, value); }
    static bool HasKey(std::string_view key) { return File().HasKey(key); }
    static void DeleteKey(std::string_view key) { File().DeleteKey(key); }
    static void DeleteAll() { File().DeleteAll(); }
    static void Save() { File().Save(); }
    static bool AreSavesHeld() { return File().AreSavesHeld(); }  // then Save promises nothing yet
    static void SaveLightly() { File().SaveLightly(); }

    static PreferenceFile& File();
    static PreferenceFile& Backup();  // a second file for what must survive the loss of the first

    // A run whose save couldn't be read only waits for it: it has no save folder, and starts no service.
    static void CheckSaveIsInReach();           // before anybody reads a value
    static bool IsSaveOutOfReach();
    static bool IsSaveForbidden();              // for want of a right
    static bool IsSaveBackInReach();            // looks again; the game then starts over
};

// Makes all saves of the preferences within its life one, so that a kill at any moment leaves all of them or
// nothing. Commit makes it; without it the end of the life does, and only logs a failure.
//     SavesTogether together; wallet->Add(50); journal->MarkPaid(); together.Commit();
class SavesTogether {
public:
    SavesTogether();
    ~SavesTogether();
    SavesTogether(const SavesTogether&) = delete;
    void Commit();  // the backup comes last: it never knows more than the preferences

private:
    bool isOpen = true;
};
