/*
 * Puts real files in temporary folders through saves, kills, full disks and damage. What was saved
 * is mostly judged by opening the path again in a new PreferenceFile, because the one that set a
 * value also answers from memory. Where a crash matters, a forked child does the work and dies by
 * SIGKILL, so that no destructor can tidy up after it. Several tests rely on how the store looks
 * on disk: pages of 4096 bytes, a journal named "-wal", and ".damaged1" for what was set aside.
 */
#include "engine/base/Exceptions.h"
#include "engine/base/LogWatch.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/TestFolder.h"
#include "engine/scene/Run.h"
#include "tests/play/FullDisk.h"
#include <atomic>
#include <csignal>
#include <doctest/doctest.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

TEST_CASE("a saved value is there next time, an unsaved one is not") {
    const TestFolder folder;
    // The folder "deep" doesn't exist yet, so the first save has to make it.
    const std::string path = folder.path + "/deep/preferences.db";
    {
        PreferenceFile file(path);
        file.SetInt("level", 7);
        file.SetFloat("speed", 0.1f);
        file.SetText("name", "Zoë\n\"z\"");
        file.SetText("gone", "x");
        file.SetInt("was a text", 1);
        file.Save();
        file.DeleteKey("gone");
        // The key changes its type between two saves: the text must replace the stored number, not
        // stand beside it.
        file.SetText("was a text", "yes");
        file.Save();
        // Never saved, so the next opening must find 7 although this one already answers 8.
        file.SetInt("level", 8);
        CHECK(file.GetInt("level") == 8);
    }
    {
        PreferenceFile file(path);
        CHECK(file.GetInt("level") == 7);
        CHECK(file.GetFloat("speed") == 0.1f);
        CHECK(file.GetText("name") == "Zoë\n\"z\"");
        CHECK_FALSE(file.HasKey("gone"));
        CHECK(file.GetText("gone", "fallback") == "fallback");
        // The key holds a text now, so asking for a number gives the fallback 5, not the 1 of the
        // first save.
        CHECK(file.GetInt("was a text", 5) == 5);
        CHECK(file.GetText("was a text") == "yes");
        file.DeleteAll();
        file.SetInt("new", 1);
        file.Save();
    }
    PreferenceFile again(path);
    CHECK_FALSE(again.HasKey("level"));
    CHECK(again.HasKey("new"));
}

TEST_CASE("the game killed at any moment finds all of one save or nothing of it") {
    const TestFolder folder;
    const std::string path = folder.path + "/preferences.db";
    // Memory shared with the children: after a fork an ordinary variable would be a copy, and the
    // parent would never see what the child counted.
    void* shared = mmap(nullptr, sizeof(std::atomic<int>), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    REQUIRE(shared != MAP_FAILED);
    auto& saved = *new (shared) std::atomic<int>(0);
    int torn = 0, lost = 0, progress = 0;
    // At least 25 rounds, and up to 300 while no child has got as far as one save; otherwise the
    // test could pass without having tested anything.
    for (int round = 0; round < 25 || (!progress && round < 300); round++) {     // more on a busy machine
        const pid_t child = fork();
        if (child == 0) {
            PreferenceFile file(path);
            // The step "saved = count" runs only after Save has returned, so it never promises
            // more than was stored. Each child goes on from the number that the last one left in
            // the file.
            for (int count = file.GetInt("first"); count < 1'000'000; saved = count) {
                file.SetInt("first", ++count);
                // The length goes from 0 to 8000 bytes and starts over (count 8 gives 8000, count
                // 9 gives 0), so that saves differ in size and a torn one shows.
                file.SetText("padding", std::string(size_t(count % 9) * 1000, 'x'));
                file.SetInt("second", count);
                file.Save();
            }
            // Leaves without running the destructors and exit handlers that the child inherited
            // from the test program.
            _exit(0);
        }
        REQUIRE(child > 0);                     // -1 would kill every process of the user
        // From 1 ms in the first round to 17.8 ms in the 25th, so that the kill hits another
        // moment each time.
        usleep(useconds_t(1000 + round * 700));
        kill(child, SIGKILL);
        // The child must be gone before its file is opened here; this also clears away its process
        // entry.
        waitpid(child, nullptr, 0);
        PreferenceFile file(path);
        torn += file.GetInt("first") != file.GetInt("second") ||
                file.GetText("padding").size() != size_t(file.GetInt("first") % 9) * 1000;
        // More than "saved" is fine: the kill may fall between the end of Save and the count. Less
        // means that a finished save was lost.
        lost += file.GetInt("first") < saved;
        progress = file.GetInt("first");
    }
    munmap(shared, sizeof saved);
    CHECK(torn == 0);
    CHECK(lost == 0);
    CHECK(progress > 0);
}

TEST_CASE("a damaged file of preferences is set aside and the game goes on") {
    const TestFolder folder;
    const std::string path = folder.path + "/preferences.db";
    bool isFolder = false;
    // The test body runs once for each subcase, each time from the top with a new folder.
    SUBCASE("a file") { Files::Write(path, std::string(5000, '?')); }
    SUBCASE("a folder in its place") {
        Files::MakeFolder(path);
        isFolder = true;
    }
    const LogWatch log;
    {
        PreferenceFile file(path);
        CHECK(file.GetInt("level", 1) == 1);
        file.SetInt("level", 2);
        file.Save();
    }
    CHECK(PreferenceFile(path).GetInt("level") == 2);
    CHECK((isFolder ? Files::FolderExists(path + ".damaged1")
                    : Files::Read(path + ".damaged1") == std::string(5000, '?')));
}

TEST_CASE("a save folder that vanishes while the game runs comes back with all that was in it") {
    const TestFolder folder;
    const std::string saves = folder.path + "/saves", path = saves + "/preferences.db";
    const auto save = [&](PreferenceFile& file, int level) {
        file.SetInt("level", level);
        file.Save();
    };
    const LogWatch log;
    bool isReplaced = false;
    {
        PreferenceFile file(path);
        save(file, 7);
        SUBCASE("deleted") { Files::DeleteFolder(saves); }
        SUBCASE("replaced by an older one") {
            // The open file moves along with its folder, so the path is free for another store
            // while this one still lives.
            Files::Move(saves, folder.path + "/moved");
            PreferenceFile older(path);
            save(older, 3);
            CHECK_THROWS_AS(file.Save(), IOException);  // a second copy of the game is still at it
            isReplaced = true;
        }
        // Even with no value changed, Save must notice that its file is no longer at the path and
        // write all values again. The older store is closed by now, so it can be set aside, which
        // the last check looks for.
        file.Save();                            // with nothing new, as at a pause
    }
    CHECK(PreferenceFile(path).GetInt("level") == 7);
    if (isReplaced) CHECK(PreferenceFile(path + ".damaged1").GetInt("level") == 3);
}

TEST_CASE("a save that fails says so, and works once the cause is gone") {
    const TestFolder folder;
    // A plain file in the folder's place makes the save fail whatever rights the user has.
    Files::Write(folder.path + "/blocked", "a file where the folder should be");
    const LogWatch log;
    {
        PreferenceFile file(folder.path + "/blocked/preferences.db");
        file.SetInt("level", 3);
        CHECK_THROWS_AS(file.Save(), IOException);
        // The failed save must leave the value in memory, since the next one has to store it.
        CHECK(file.GetInt("level") == 3);
        Files::Delete(folder.path + "/blocked");
        file.Save();
    }
    CHECK(PreferenceFile(folder.path + "/blocked/preferences.db").GetInt("level") == 3);

    const ReadOnlyFolder readOnly;
    PreferenceFile forbidden(readOnly.path + "/new/preferences.db");
    forbidden.SetInt("level", 3);
    CHECK_THROWS_AS(forbidden.Save(), IOException);
}

TEST_CASE("a run saves at pause and at its end, but not when it is killed") {
    const TestFolder folder;
    const RunOptions options{.firstScene = "", .saveFolder = folder.path, .isHeadless = true};
    {
        Run run(options);
        // No Save here: the end of the run's life has to do it.
        Preferences::SetInt("coins", 1);
    }
    {
        Run run(options);
        CHECK(Preferences::GetInt("coins") == 1);
        Preferences::SetInt("coins", 2);
        run.Pause(true);
        Preferences::SetInt("coins", 3);
        // The 3 set after the pause goes with the kill, so the next run finds the 2 that the pause
        // saved.
        run.Kill();
    }
    Run run(options);
    CHECK(Preferences::GetInt("coins") == 2);
}

TEST_CASE("a light save outlives the game, and the next full one covers it") {
    const TestFolder folder;
    const std::string path = folder.path + "/preferences.db";
    const pid_t child = fork();
    if (child == 0) {
        PreferenceFile file(path);
        file.SetInt("step", 3);
        file.SaveLightly();
        kill(getpid(), SIGKILL);
    }
    waitpid(child, nullptr, 0);
    {
        PreferenceFile file(path);
        CHECK(file.GetInt("step") == 3);
        file.SetInt("step", 4);
        file.SaveLightly();
        {
            const FullDisk disk;
            // Twice, because a first failure must not make the next save believe that nothing is
            // left to do.
            for (int attempt = 0; attempt < 2; attempt++) CHECK_THROWS_AS(file.Save(), IOException);
        }
        file.Save();                            // nothing new, and still it must reach the disk
        CHECK(Files::Read(path).size() > 4096);     // out of the journal, which is how it does
    }
    CHECK(PreferenceFile(path).GetInt("step") == 4);
}

TEST_CASE("a full disk lets the game read what it saved, also after a kill") {
    const TestFolder folder;
    const std::string path = folder.path + "/preferences.db";
    // Runs a piece of work in a child that is killed at its end, unless it leaves by itself. Gives
    // back its exit status, or -1 if a signal ended it.
    const auto inAnotherProcess = [](auto run) {
        const pid_t child = fork();
        if (child == 0) {
            run();
            kill(getpid(), SIGKILL);
        }
        int status = 0;
        waitpid(child, &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    };
    // The child dies with the file still open, so whatever a proper closing would do is left to
    // the next reader, who has no room for it.
    inAnotherProcess([&] {
        PreferenceFile file(path);
        file.SetInt("level", 7);
        file.Save();
    });
    CHECK(inAnotherProcess([&] {
        // Without this, a write beyond the size limit would end the process by signal; now the
        // write just fails. Both settings stay within the child.
        signal(SIGXFSZ, SIG_IGN);
        const rlimit noPlace{0, 0};
        setrlimit(RLIMIT_FSIZE, &noPlace);
        // The level travels back as the exit status, which works because 7 fits into its eight
        // bits.
        _exit(PreferenceFile(path).GetInt("level"));
    }) == 7);
}

TEST_CASE("a full disk lets a new player begin, and saves their game once there is room") {
    const TestFolder folder;
    const std::string path = folder.path + "/preferences.db";
    const LogWatch log;
    for (int start = 0; start < 2; start++) {   // the first one leaves an empty file
        const FullDisk disk;
        PreferenceFile file(path);
        CHECK_FALSE(file.IsUnread());
        file.SetInt("level", 5);
        CHECK_THROWS_AS(file.Save(), IOException);
    }
    {
        // The disk is full only while the value is set, which needs no room; the save comes after
        // there is some again.
        PreferenceFile file(path);
        {
            const FullDisk disk;
            file.SetInt("level", 2);
        }
        file.Save();
    }
    CHECK(PreferenceFile(path).GetInt("level") == 2);
}

TEST_CASE("whichever byte of its header is damaged, a file of preferences takes saves again") {
    const TestFolder folder;
    const LogWatch log;
    const auto saveLevel = [](const std::string& path, int level) {
        PreferenceFile file(path);
        // Only the good file gets money, so a later 9000 can only have been read out of the
        // damaged copy.
        if (level == 80) file.SetInt("money", 9000);
        file.SetInt("level", level);
        // 8000 bytes for level 80 and 20000 for level 200, so the second save needs more room than
        // the file had.
        file.SetText("long", std::string(size_t(level) * 100, 'x'));        // takes new pages
        file.Save();
    };
    saveLevel(folder.path + "/good.db", 80);
    const std::string good = Files::Read(folder.path + "/good.db");
    // Each pair is the position of the damaged byte and whether the old values can still be read
    // with it.
    for (const auto& [place, isReadable] :
        {std::pair{0, false}, {18, true}, {19, false}, {36, true}, {39, true}, {47, false}, {52, true}, {100, false}}) {
        INFO(place);
        const std::string path = folder.path + "/" + std::to_string(place) + ".db";
        std::string damaged = good;
        // Flips four of the eight bits, so the byte differs from the good one whatever it was.
        damaged[size_t(place)] ^= 0x55;
        Files::Write(path, damaged);
        saveLevel(path, 200);
        PreferenceFile file(path);
        CHECK(file.GetInt("level") == 200);
        CHECK(file.GetInt("money") == (isReadable ? 9000 : 0));
        // Set aside in both cases, also when all values could be taken over.
        CHECK(Files::Exists(path + ".damaged1"));
    }
}

TEST_CASE("a damaged page takes only its own values with it") {
    const TestFolder folder;
    const std::string path = folder.path + "/preferences.db";
    // Adding 1000 keeps all keys equally long, so none is the beginning of another and the search
    // below finds the right one.
    const auto key = [](int i) { return "key" + std::to_string(1000 + i); };
    {
        PreferenceFile file(path);
        for (int i = 0; i < 300; i++) file.SetText(key(i), std::string(200, char('a' + i % 26)));
        file.Save();
    }
    std::string bytes = Files::Read(path);
    // Rounds the position down to the start of its page: 10000 / 4096 is 2, and 2 * 4096 is 8192.
    const size_t page = bytes.find(key(150)) / 4096 * 4096;
    bytes.replace(page, 4096, 4096, '?');
    Files::Write(path, bytes);
    const LogWatch log;
    // The second start reads what the first wrote anew, and must not find more missing than the
    // limit allows.
    for (int start = 0; start < 2; start++) {
        PreferenceFile file(path);
        int kept = 0;
        for (int i = 0; i < 300; i++) kept += file.GetText(key(i)) == std::string(200, char('a' + i % 26));
        // A page has room for at most 20 texts of 200 bytes. Fewer than 300 proves that the damage
        // hit values at all.
        CHECK(kept > 270);
        CHECK(kept < 300);
    }
    CHECK(Files::Read(path + ".damaged1") == bytes);
}

TEST_CASE("preferences that couldn't be read are never written over") {
    const TestFolder folder;
    const std::string path = folder.path + "/preferences.db";
    {
        PreferenceFile file(path);
        file.SetInt("level", 80);
        file.Save();
    }
    const LogWatch log;
    // Makes the opening fail although the file itself is sound, so it must count as unread and not
    // as damaged.
    Files::MakeFolder(path + "-wal");           // where its journal belongs
    PreferenceFile file(path);
    CHECK(file.IsUnread());
    CHECK_FALSE(PreferenceFile::CanBeRead(path));
    Files::DeleteFolder(path + "-wal");
    // Gives 2, built on the fallback 1. Storing it would destroy the real 80, so Save must refuse
    // even though the obstacle is gone.
    file.SetInt("level", file.GetInt("level", 1) + 1);
    CHECK_THROWS_AS(file.Save(), IOException);
    CHECK(PreferenceFile(path).GetInt("level") == 80);
}

TEST_CASE("a save folder belongs to one copy of the game at a time") {
    const TestFolder folder;
    {
        const FolderLock first(folder.path + "/saves");
        CHECK_FALSE(first.IsHeldByAnother());
        // A second lock counts as another's even within one process. This one is a temporary and
        // ends with the line.
        CHECK(FolderLock(folder.path + "/saves").IsHeldByAnother());
    }
    CHECK_FALSE(FolderLock(folder.path + "/saves").IsHeldByAnother());
}
