/*
 * Tries PackedFiles and FileKeychain together on real files. Each new Phone or FileKeychain over
 * the same folder stands for a restart: it knows only what the one before left on disk. Damage is
 * done behind their backs, by writing or moving the files directly, and the type of the exception
 * tells a damaged file from one that can't be opened now.
 */
#include "engine/async/MainThread.h"
#include "engine/async/Task.h"
#include "engine/base/Exceptions.h"
#include "engine/platform/TestFolder.h"
#include "sdk/standin/FileKeychain.h"
#include "sdk/standin/PackedFiles.h"
#include <doctest/doctest.h>
#include <sys/stat.h>

namespace {
// One run of the game. The keychain must be declared before files, which is built from it: fields
// are initialised in the order of their declaration.
struct Phone {
    explicit Phone(const TestFolder& folder) : keychain(std::make_shared<FileKeychain>(folder.path)), files(keychain) {}
    void Write(const std::string& path, const std::string& text, CompressionAlgo algo, bool encryption) {
        auto written = files.WriteTextAsync(path, text, algo, encryption, {});
        REQUIRE(MainThread::PumpUntil([&] { return written.IsCompleted(); }));
        // Throws here if the task failed, which the checks for exceptions rely on.
        written.Result();
    }
    std::string Read(const std::string& path) {
        auto text = files.ReadTextAsync(path, {});
        REQUIRE(MainThread::PumpUntil([&] { return text.IsCompleted(); }));
        return text.Result();
    }
    std::shared_ptr<FileKeychain> keychain;
    PackedFiles files;
};
}

TEST_CASE("a saved text comes back as it was, however it was packed") {
    const TestFolder folder;
    // The spaces make the text longer than one part of the unpacking loop and easy to squeeze
    // below the 1000 bytes checked for gzip; the ë brings in bytes beyond ASCII.
    const std::string path = folder.path + "/saves/a",
                      text = "{\"coins\": 900, \"name\": \"Zoë\"}" + std::string(100000, ' ');
    for (CompressionAlgo algo : {CompressionAlgo::None, CompressionAlgo::GZip, CompressionAlgo::Deflate,
             CompressionAlgo::Base64, CompressionAlgo::Brotli})
        for (bool encryption : {false, true}) {
            Phone(folder).Write(path, text, algo, encryption);
            CHECK(Phone(folder).Read(path) == text);        // after a restart, too
            const std::string file = Files::Read(path);
            if (encryption) CHECK(file.find("\"coins\"") == file.npos);
            if (algo == CompressionAlgo::GZip) CHECK(file.size() < 1000);
        }
    Phone phone(folder);
    // An empty text must come back as empty, not count as damage.
    phone.Write(path, "", CompressionAlgo::Brotli, true);
    CHECK(phone.Read(path) == "");
    CHECK(phone.files.Exists(path));
    // Exists answers for files; a folder isn't one.
    CHECK_FALSE(phone.files.Exists(folder.path));
    CHECK_THROWS_AS(phone.files.DeleteDirectoryIfExists(folder.path + "/saves", false), IOException);
    phone.files.DeleteDirectoryIfExists(folder.path + "/saves", true);
    CHECK_THROWS_AS(phone.Read(path), IOException);
}

TEST_CASE("a half-written or changed file is refused, never read") {
    const TestFolder folder;
    const std::string path = folder.path + "/a";
    Phone phone(folder);
    for (bool encryption : {false, true}) {
        phone.Write(path, "a text of some length", CompressionAlgo::None, encryption);
        const std::string whole = Files::Read(path);
        // The plain file has 31 bytes, 10 of head and 21 of text. Cut to 0, 3, 6 or 9 it is too
        // short for a head; from 12 to 30 only the check sum gives it away.
        for (size_t length = 0; length < whole.size(); length += 3) {
            Files::Write(path, whole.substr(0, length));
            CHECK_THROWS_AS(phone.Read(path), FormatException);
        }
        std::string changed = whole;
        // One flipped bit leaves the length and the head as they were.
        changed.back() ^= 1;
        Files::Write(path, changed);
        CHECK_THROWS_AS(phone.Read(path), FormatException);
    }
}

TEST_CASE("secrets are kept over restarts, unreadable for others and on other phones") {
    const TestFolder folder;
    // SetString has written the file by the time it returns, so the object may go at once.
    FileKeychain(folder.path).SetString("token", "open sesame");
    CHECK(FileKeychain(folder.path).GetString("token", "") == "open sesame");
    for (const FileInfo& file : Files::List(folder.path)) {
        struct stat status{};
        REQUIRE(stat((folder.path + "/" + file.name).c_str(), &status) == 0);
        // The mask drops the bits for the kind of file; 0600 lets the owner read and write, and
        // nobody else.
        CHECK((status.st_mode & 0777) == 0600);
        CHECK(Files::Read(folder.path + "/" + file.name).find("sesame") == std::string::npos);
    }
    FileKeychain(folder.path).DeleteKey("token");
    CHECK(FileKeychain(folder.path).GetString("token", "none") == "none");

    FileKeychain(folder.path).SetString("token", "open sesame");
    // A key of the right length is accepted as a key, so it is the decryption that fails, and the
    // keychain starts empty.
    Files::Write(folder.path + "/keychain.key", std::string(32, 'k'));
    CHECK(FileKeychain(folder.path).GetString("token", "none") == "none");
}

TEST_CASE("a keychain that can't be read goes on in memory, and neither it nor what it encrypted is replaced") {
    const TestFolder folder;
    const std::string path = folder.path + "/a", key = folder.path + "/keychain.key";
    Phone(folder).Write(path, "progress", CompressionAlgo::None, true);
    Files::Move(key, key + ".away");
    // Reading a folder as a file throws, whereas a missing key file would pass for a first run and
    // get a new key.
    Files::MakeFolder(key);
    Phone phone(folder);
    phone.keychain->SetString("token", "for now");
    CHECK(phone.keychain->GetString("token", "") == "for now");
    // The stored key is unknown and a new one can't be kept, so Key gives an empty one: an
    // IOException, not a report of damage.
    CHECK_THROWS_AS(phone.Read(path), IOException);
    // Refused before the disk is touched, so the old progress isn't overwritten by defaults.
    CHECK_THROWS_AS(phone.Write(path, "defaults", CompressionAlgo::None, true), IOException);
    Files::DeleteFolder(key);
    Files::Move(key + ".away", key);
    // With the key back in place the old file opens, so neither it nor the keychain was replaced
    // meanwhile.
    CHECK(Phone(folder).Read(path) == "progress");
}
