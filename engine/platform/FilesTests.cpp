/*
 * Runs the file functions on real folders: first the life of a file from writing to deletion, then
 * which exception type each kind of failure gives. Most paths lie in a TestFolder, and the steps
 * of the first case build on each other, so their order matters.
 */
#include "engine/base/Exceptions.h"
#include "engine/platform/Files.h"
#include "engine/platform/TestFolder.h"
#include <doctest/doctest.h>

TEST_CASE("files are written, listed, moved and deleted") {
    const TestFolder folder;
    const std::string file = folder.path + "/a/b/file";
    std::string bytes = "untouched";
    CHECK_FALSE(Files::Read(file, bytes));
    CHECK(bytes == "untouched");
    // The explicit length keeps the zero byte, at which a plain literal would end.
    Files::Write(file, std::string("old\0old", 7));
    CHECK(Files::Read(file).size() == 7);
    Files::Write(file, "new");
    Files::Append(file, " and more");
    CHECK(Files::Read(file) == "new and more");
    Files::Append(folder.path + "/a/log", "1");

    const std::vector<FileInfo> files = Files::List(folder.path + "/a");
    REQUIRE(files.size() == 2);                 // and no temporary file is left
    CHECK(files[0].isFolder);
    CHECK(files[1].name == "log");
    CHECK(files[1].size == 1);
    CHECK(files[1].changed > DateTime(2020, 1, 1));
    CHECK(Files::List(folder.path + "/a/b").size() == 1);

    Files::Move(file, folder.path + "/c/moved");
    CHECK_FALSE(Files::Exists(file));
    CHECK(Files::Delete(folder.path + "/c/moved"));
    CHECK_FALSE(Files::Delete(folder.path + "/c/moved"));
    CHECK(Files::DeleteFolder(folder.path + "/a"));
    CHECK_FALSE(Files::FolderExists(folder.path + "/a"));
    CHECK(Files::List(folder.path + "/a").empty());
}

TEST_CASE("denied access is told apart from other failures") {
    CHECK_THROWS_AS(Files::Write("/proc/version", "x"), Exception);
    // A folder can be opened for reading; only the read itself fails, and not for lack of a right.
    CHECK_THROWS_AS(Files::Read("/tmp"), IOException);
    const TestFolder folder;
    Files::Write(folder.path + "/file", "x");
    // mkdir finds the name taken by a file, which is no folder either, so MakeFolder fails.
    CHECK_THROWS_AS(Files::Write(folder.path + "/file/below", "x"), IOException);
    CHECK_THROWS_AS(Files::Append("/proc/sys/kernel/ostype", "x"), UnauthorizedAccessException);
    const ReadOnlyFolder readOnly;
    CHECK_THROWS_AS(Files::MakeFolder(readOnly.path + "/new"), UnauthorizedAccessException);
}
