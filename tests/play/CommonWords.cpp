// Words that need nothing of the game itself.
#include "engine/audio/AudioSource.h"
#include "engine/base/DateTime.h"
#include "engine/base/Random.h"
#include "engine/base/Text.h"
#include "engine/platform/Display.h"
#include "engine/platform/Preferences.h"
#include "engine/render/Picture.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Time.h"
#include "engine/ui/UiTest.h"
#include "tests/play/Ledger.h"
#include "tests/play/PlayWords.h"
#include <algorithm>
#include <cstdio>
#include <unistd.h>

// ---- how the game begins

// What the game and its stand-ins keep there, with whatever they set aside. The play may have named a folder that
// holds other things too.
static void DeleteSaves(const std::string& folder) {
    // Names are compared by their beginning, so "store.json" also takes a "store.json.old" beside
    // it. Folders are left alone, whatever they are called.
    const auto deleteFiles = [](const std::string& from, std::initializer_list<std::string_view> names) {
        for (const FileInfo& file : Files::List(from))
            for (const std::string_view name : names)
                if (!file.isFolder && file.name.starts_with(name)) Files::Delete(from + "/" + file.name);
    };
    // These two folders go with all they hold. In the backup folder and in the save folder itself
    // only the listed names do, so other files there survive.
    for (const char* own : {"/CloudStorage", "/MavrinAnalyticsSDK"}) Files::DeleteFolder(folder + own);
    deleteFiles(folder + "/backup", {"mavrin_identity.json"});
    deleteFiles(
        folder, {"preferences.db", "backup.db", "keychain", "machine-id", "store.json", "stand-in-server.json"});
}

PLAY_SETTING(fresh, "# a new player") {
    // The game is ended before anything is deleted, because a game that closes may still save and
    // would bring the old player back.
    game.End();
    DeleteSaves(game.SaveFolder());
    game.ForgetOtherDevices();
    Ledger::Forget();
}

PLAY_SETTING(saves, "FOLDER # the folder of the saved data, which then outlasts the play") {
    // Ending comes first here too, so that whatever the running game still writes goes to its old
    // folder.
    game.End();
    game.options.saveFolder = words.File();
    Files::MakeFolder(game.options.saveFolder);
}

PLAY_SETTING(seed, "N # chance goes by this number") {
    // The option serves the next start; a game that is already running gets the seed at once.
    game.options.seed = words.Seed();
    if (game.IsRunning()) Random::Seed(game.options.seed);
}

PLAY_SETTING(frames, "N [hanging] # so many a second; hanging: now and then one takes much longer") {
    // A count of 0 is lifted to 1, which avoids a division by zero. 60 gives steps of about 0.0167
    // seconds.
    game.frameSeconds = 1.0f / float(std::max(words.Count(), 1));
    // Leaving the word out switches the hanging off again, if an earlier line had switched it on.
    game.hangsNowAndThen = words.Accept("hanging");
}

PLAY_SETTING(now, "2026-12-26T08:00:00Z # sets the device's clock") {
    // The text is kept for later starts, while the parsed time, turned into UTC, moves the clock
    // of a game that is running.
    game.options.now = words.Text();
    const auto time = DateTime::TryParseIso(game.options.now);
    if (!time) throw WrongWords("that is no date and time");
    if (game.IsRunning()) Time::SetDeviceUtc(time->ToUtc());
}

// A whole number, a number with a point, or a text, as the game will ask for it.
static void SetPreference(const std::string& key, const std::string& value, bool isText) {
    int whole = 0;
    float number = 0;
    // The whole number is tried first, since 500 would pass as a number with a point as well and
    // be stored as the wrong type. So 500 becomes an int, 0.5 a float, and a quoted "500" stays
    // text.
    if (!isText && TryParseInt(value, whole)) Preferences::SetInt(key, whole);
    else if (!isText && TryParseNumber(value, number)) Preferences::SetFloat(key, number);
    else Preferences::SetText(key, value);
    Preferences::Save();
    // The ledger begins again, as the value written may be one that it follows, such as money.
    Ledger::StartAnew();
}

PLAY_SETTING(set, "KEY VALUE # writes a preference, such as money 500; the game reads most of them as it starts") {
    const std::string key = words.Text();
    // The quotes have to be asked about before Text takes the word, because the value alone no
    // longer shows them.
    const bool isText = words.NextIsQuoted();
    const std::string value = words.Text();
    if (game.IsRunning()) return SetPreference(key, value, isText);
    // Before a start the change is only queued. Each call wraps the previous one and runs it
    // first, so several lines take effect in their order and the last one wins for a key.
    // Everything is captured by copy, as this function has long returned when the start comes.
    game.options.prepare = [=, before = game.options.prepare] {
        if (before) before();
        SetPreference(key, value, isText);
    };
}

PLAY_SETTING(scene, "NAME # opens a scene") {
    const std::string name = words.Text();
    // The result of the wait isn't looked at here; the check of the active scene below serves all
    // three branches.
    if (!game.IsRunning() && name == "MainMenu") {  // which stands on what a usual start has made
        game.RunUntil([&] { return Scenes::ActiveName() == name; }, 5);
    } else if (!game.IsRunning()) {  // at once, without the game's usual first scene
        // The scene is swapped in for this one start and put back afterwards, so a later restart
        // begins in the usual way.
        const std::string usual = std::exchange(game.options.scene, name);
        game.Start();
        game.options.scene = usual;
    } else {
        Scenes::Load(name);
        game.Frame();
    }
    if (Scenes::ActiveName() != name) throw PlayFailure("there is no such scene");
    game.Frame();                               // it starts, and the interface finds its place
}

PLAY_SETTING(log, "# shows all that the game logs") { game.options.showsLog = true; }
PLAY_SETTING(restart, "# closes the game; the next line starts it again") { game.End(); }
PLAY_SETTING(kill, "# the system ends the game with no time to save; the next line starts it again") { game.End(true); }
PLAY_WORD(pause, "# the player leaves the game for another one") { game.TheRun().Pause(true); }
PLAY_WORD(resume, "# the player comes back") { game.TheRun().Pause(false); }

// ---- time and conditions

PLAY_WORD(wait, "SECONDS # lets time pass") { game.Wait(words.Seconds()); }

PLAY_WORD(until, "CONDITION within SECONDS # lets time pass; the play ends when it doesn't come true") {
    // The words are split in two: of "won within 20" the condition gets "won", and the 20 is left
    // to be read as the time limit.
    const PlayWords condition = words.TakeUntil("within");
    if (words.IsAtEnd()) throw WrongWords("say within how many seconds");
    const float seconds = words.Seconds();
    // Filled with what the condition last told, so that the failure can name it.
    std::string value;
    if (!WaitUntilTrue(game, condition, seconds, &value))
        throw PlayFailure("it didn't come true; in the end it is " + value);
    game.Frame();                               // what a scene starts with has started, too
}

// The exception is of a type of its own, which lets an unmet expectation be told from a failure
// that ends the play.
PLAY_WORD(expect, "CONDITION # what must be so now; if not, that is reported and the play goes on") {
    std::string value;
    if (!IsTrue(game, words, &value)) throw UnmetExpectation("it is " + value);
}

PLAY_WORD(print, "SUBJECT # prints what a condition tells") { std::puts(AskWords(game, words).text.c_str()); }

// ---- what can be asked

PLAY_CONDITION(scene, "# MainMenu, SampleScene (a level) or Initializer") { return std::string(Scenes::ActiveName()); }
PLAY_CONDITION(time, "# the device's, in UTC") { return DateTime::UtcNow().ToText("yyyy-MM-ddTHH:mm:ss") + "Z"; }
PLAY_CONDITION(seconds, "# since the start of the game") { return float(Time::Now()); }
PLAY_CONDITION(hash, "# a number for all that is in the scenes") { return std::to_string(game.Hash()); }
// Asking marks the log as read up to its present length, so an error logged later is still unasked
// about.
PLAY_CONDITION(errors, "# how many were logged; the play fails on those that it never asks about") {
    game.errorsAskedAbout = game.Errors().size();
    // Counts lines of the log, so an error whose text runs over two lines counts as two.
    return int(Split(game.Errors(), "\n", true).size());
}

// The second number in statm is the resident size in pages; the first, the whole address space, is
// skipped. With pages of 4096 bytes, 25000 of them give 102 MB. If the file can't be opened or
// read, the answer is 0.
PLAY_CONDITION(memory, "# of this process, in MB") {
    long pages = 0;
    if (FILE* file = std::fopen("/proc/self/statm", "r")) {
        if (std::fscanf(file, "%*d %ld", &pages) != 1) pages = 0;
        std::fclose(file);
    }
    return int(pages * sysconf(_SC_PAGESIZE) / 1'000'000);
}

// What is of another type gives the fallback: two fallbacks tell.
PLAY_CONDITION(pref, "KEY # a preference, or none") {
    const std::string key = words.Text();
    // Existence is asked first, since a missing key would pass through both tests below and come
    // out as a text.
    if (!Preferences::HasKey(key)) return "none";
    // A stored 7 comes back as 7 both times and is returned. A text gives 0 and then 1, which
    // differ, so the next type is tried.
    if (const int number = Preferences::GetInt(key, 0); number == Preferences::GetInt(key, 1)) return number;
    if (const float number = Preferences::GetFloat(key, 0); number == Preferences::GetFloat(key, 1)) return number;
    return Preferences::GetText(key);
}

// ---- pictures

static std::string SetDisplay(PlayWords& words) {
    const std::string shape = words.Text();
    const std::vector<std::string> sides = Split(shape, "x");
    int width = 0, height = 0;
    // The number of sides is tested first, which keeps the indices after it in range. "540x960"
    // passes; "540", "540x960x2" and "0x960" are refused.
    if (sides.size() != 2 || !TryParseInt(sides[0], width) || !TryParseInt(sides[1], height) || width < 1 || height < 1)
        throw WrongWords("a size is written like 540x960");
    Display::SetSize(width, height);
    // The size is returned as it was written, for a caller that wants to remember it.
    return shape;
}

PLAY_WORD(display,
    "WIDTHxHEIGHT [notched] # the size of the phone's display from here on; notched: with round corners, too") {
    game.options.display = SetDisplay(words);
    // The width is read after SetDisplay, so it is the new one. Without "notched" it is 0, and the
    // call below then clears the margins of an earlier notch.
    const float width = words.Accept("notched") ? Display::Size().x : 0;
    if (width > 0) game.options.display += " notched";
    // The margins grow with the width: at 1000 the top is 120 and the bottom 87.
    Display::SetUnsafe({.top = width * 0.12f, .bottom = width * 0.087f});
}

PLAY_WORD(photo, "FILE.png [WIDTHxHEIGHT] # photographs the screen") {
    const std::string file = words.File();
    // The old size is noted before SetDisplay replaces it. The option for later starts isn't
    // touched, so a photo's own size lasts for this picture only.
    const Vector2 size = Display::Size();
    const auto arrange = [&] {
        // The frames take no time, so the layout settles while the game stands still.
        for (int frame = 0; frame < 2; frame++) game.TheRun().Frame(0);  // the interface first, then what follows it
    };
    const bool hasOwnSize = !words.IsAtEnd();
    if (hasOwnSize) {
        SetDisplay(words);
        arrange();
    }
    // The picture is taken and the texts are examined while the photo's own size is in force; the
    // size is put back after both.
    const bool isWritten = Photograph(file);
    for (const std::string& problem : UiTest::TextProblems()) std::printf("%s: %s\n", file.c_str(), problem.c_str());
    if (hasOwnSize) {
        Display::SetSize(int(size.x), int(size.y));
        arrange();  // the next finger finds everything in its place
    }
    // Thrown only here, so that a failed write still leaves the display as it was.
    if (!isWritten) throw PlayFailure("can't write " + file);
}

// What a player with good ears would write down.
PLAY_WORD(sounds, "# prints what was heard") {
    // Sounds played at no volume are left out. A line holds the time in seconds, the name and the
    // pitch, such as "  12.50  click  x1.00".
    for (const PlayedSound& sound : PlayedSounds())
        if (sound.volume > 0) std::printf("%7.2f  %s  x%.2f\n", sound.time, sound.name.c_str(), double(sound.pitch));
}
PLAY_CONDITION(heard, "\"NAME\" # how often a sound was heard") {
    const std::string name = words.Text();
    // Silent plays don't count here either, so the number agrees with the printed list. The name
    // has to match in full.
    return int(std::count_if(PlayedSounds().begin(), PlayedSounds().end(),
        [&](const PlayedSound& sound) { return sound.volume > 0 && sound.name == name; }));
}
