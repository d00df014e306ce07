/*
 * Reads, replaces, lists and deletes files through POSIX calls and turns their errno into
 * exceptions. Fail chooses the exception type and IsMissing recognises an absent file from errno
 * alone, so nothing that may change errno can stand between a failed call and these two. Write,
 * Append and Move make the target's folder first, and Write goes through a temporary file. The
 * save folder is the one piece of state kept per run; FolderLock claims a folder through a
 * descriptor that it holds open.
 */
#include "engine/platform/Files.h"

#include "engine/base/Exceptions.h"
#include "engine/base/PerRun.h"
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

static PerRun<std::string> saveFolder;
const std::string& Files::SaveFolder() { return saveFolder.Get(); }
void Files::SetSaveFolder(std::string folder) { saveFolder = std::move(folder); }

std::string Files::UserFolder() {
    // A relative value is ignored and HOME is used instead, since it would point elsewhere with
    // each working folder.
    if (const char* data = std::getenv("XDG_DATA_HOME"); data && *data == '/') return std::string(data) + "/zubrik";
    const char* home = std::getenv("HOME");
    return std::string(home ? home : ".") + "/.local/share/zubrik";
}

static bool IsRightMissing(int error) { return error == EACCES || error == EPERM || error == EROFS; }

[[noreturn]] static void Fail(const char* what, const std::string& path) {
    // Taken before the message is built, because allocating and strerror may change errno.
    const int error = errno;
    const std::string message = std::string("Can't ") + what + " " + path + ": " + std::strerror(error);
    if (IsRightMissing(error)) throw UnauthorizedAccessException(message);
    throw IOException(message);
}
static bool IsMissing() { return errno == ENOENT || errno == ENOTDIR; }

namespace {
// An open file that closes itself.
struct OpenFile {
    // Programs started by the game don't inherit the handle, and a new file is open to its owner
    // alone. After a failure the handle is negative and errno still tells why.
    OpenFile(const std::string& path, int flags) : handle(open(path.c_str(), flags | O_CLOEXEC, 0600)) {}
    ~OpenFile() {
        if (handle >= 0) close(handle);
    }
    // A copy would close the same handle twice.
    OpenFile(const OpenFile&) = delete;
    // One write may take only a part: of 10 bytes it may accept 4, and the loop goes on with the
    // other 6. On false, errno holds the reason.
    bool WriteAll(std::string_view bytes) const {
        while (!bytes.empty()) {
            const ssize_t written = write(handle, bytes.data(), bytes.size());
            if (written < 0 && errno == EINTR) continue;
            if (written < 0) return false;
            bytes.remove_prefix(size_t(written));
        }
        return true;
    }
    int handle;
};
}

static bool IsOfKind(const std::string& path, mode_t kind) {
    struct stat info{};
    return stat(path.c_str(), &info) == 0 && (info.st_mode & S_IFMT) == kind;
}
bool Files::Exists(const std::string& path) { return IsOfKind(path, S_IFREG); }
// A path behind a locked folder fails with EACCES and so doesn't count as absent. errno means
// something only after access has failed, hence the order of the two tests.
bool Files::IsAbsent(const std::string& path) { return access(path.c_str(), F_OK) != 0 && IsMissing(); }
bool Files::IsForbidden(const std::string& path) {
    const auto isDenied = [](const std::string& place) {
        return access(place.c_str(), R_OK | W_OK) != 0 && IsRightMissing(errno);
    };
    // The folder matters as much as the file, because Write creates a new file beside the old one
    // and renames it. A file that doesn't exist yet is not denied, so then the folder decides.
    return isDenied(path) || isDenied(path.substr(0, path.rfind('/')));
}
bool Files::FolderExists(const std::string& path) { return IsOfKind(path, S_IFDIR); }

bool Files::Read(const std::string& path, std::string& bytes) {
    const OpenFile file(path, O_RDONLY);
    if (file.handle < 0 && IsMissing()) return false;
    struct stat info{};
    if (file.handle < 0 || fstat(file.handle, &info) != 0) Fail("read", path);
    // The size is only a first guess. A file of 7 bytes is read into 7, the buffer grows to 1031,
    // the next read returns 0 and the text is cut back to 7. Where the reported size is 0, as
    // under /proc, it starts with 1024.
    bytes.resize(size_t(info.st_size));
    size_t filled = 0;
    for (;;) {                                  // the file may have another length by now
        if (filled == bytes.size()) bytes.resize(filled + 1024);
        const ssize_t got = read(file.handle, bytes.data() + filled, bytes.size() - filled);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) Fail("read", path);
        if (got == 0) break;
        filled += size_t(got);
    }
    bytes.resize(filled);
    return true;
}
std::string Files::Read(const std::string& path) {
    std::string bytes;
    Read(path, bytes);
    return bytes;
}

static std::string FolderOf(const std::string& path) {
    const size_t slash = path.rfind('/');
    // "a/b" gives "a", "/a" gives "/" and a bare "a" gives ".".
    return slash == path.npos ? "." : slash == 0 ? "/" : path.substr(0, slash);
}

void Files::Write(const std::string& path, std::string_view bytes) {
    static std::atomic<int> count = 0;
    const std::string folder = FolderOf(path);
    MakeFolder(folder);
    // It lies in the same folder because rename can't cross file systems. Process number and count
    // keep two processes or threads that write the same path from sharing it.
    const std::string temporary = path + "." + std::to_string(getpid()) + "-" + std::to_string(count++) + ".tmp";
    bool isWritten = false;
    {
        // It may be there: from a game that was killed here and had the same process number.
        const OpenFile file(temporary, O_WRONLY | O_CREAT | O_TRUNC);
        if (file.handle < 0) Fail("write", path);
        // The bytes must be on the disk before the rename, or a power cut could leave the new name
        // with an empty file.
        isWritten = file.WriteAll(bytes) && fsync(file.handle) == 0;
    }
    if (!isWritten || rename(temporary.c_str(), path.c_str()) != 0) {
        // unlink may overwrite the reason that Fail is to report.
        const int error = errno;
        unlink(temporary.c_str());
        errno = error;
        Fail("write", path);
    }
    const OpenFile opened(folder, O_RDONLY | O_DIRECTORY);      // the new name must last, too
    if (opened.handle >= 0) fsync(opened.handle);
}

void Files::Append(const std::string& path, std::string_view bytes) {
    MakeFolder(FolderOf(path));
    // With O_APPEND each write lands at the end as it is at that moment, also when somebody else
    // appends.
    const OpenFile file(path, O_WRONLY | O_CREAT | O_APPEND);
    if (file.handle < 0 || !file.WriteAll(bytes)) Fail("write", path);
}

bool Files::Delete(const std::string& path) {
    if (unlink(path.c_str()) == 0) return true;
    if (!IsMissing()) Fail("delete", path);
    return false;
}

void Files::Move(const std::string& path, const std::string& newPath) {
    MakeFolder(FolderOf(newPath));
    if (rename(path.c_str(), newPath.c_str()) != 0) Fail("move", path);
}

void Files::MakeFolder(const std::string& path) {
    if (path.empty() || FolderExists(path)) return;
    const std::string above = FolderOf(path);
    // The climb ends at "/" or ".", which FolderOf returns unchanged, or earlier at a folder that
    // exists.
    if (above != path) MakeFolder(above);
    if (mkdir(path.c_str(), 0700) == 0) return;
    const int error = errno;
    if (FolderExists(path)) return;             // another thread was quicker
    errno = error;
    Fail("make the folder", path);
}

std::vector<FileInfo> Files::List(const std::string& folder) {
    std::vector<FileInfo> files;
    DIR* list = opendir(folder.c_str());
    if (!list && IsMissing()) return files;
    if (!list) Fail("list", folder);
    while (const dirent* entry = readdir(list)) {
        // lstat looks at a link itself and not at its target, so DeleteFolder removes a link
        // without entering the folder behind it. An entry that vanished since readdir is skipped.
        struct stat info{};
        const std::string name = entry->d_name;
        if (name == "." || name == ".." || lstat((folder + "/" + name).c_str(), &info) != 0) continue;
        // A tick is 100 nanoseconds, so half a second, 500,000,000 ns, adds 5,000,000.
        const int64_t ticks = info.st_mtim.tv_sec * TimeSpan::TicksPerSecond + info.st_mtim.tv_nsec / 100;
        files.push_back(
            {name, info.st_size, DateTime(DateTime::UnixEpochTicks + ticks, DateKind::Utc), S_ISDIR(info.st_mode)});
    }
    closedir(list);
    std::sort(files.begin(), files.end(), [](const FileInfo& a, const FileInfo& b) { return a.name < b.name; });
    return files;
}

bool Files::DeleteFolder(const std::string& path) {
    if (!FolderExists(path)) return false;
    // The contents go first, as rmdir takes only an empty folder.
    for (const FileInfo& file : List(path)) {
        const std::string inside = path + "/" + file.name;
        if (file.isFolder) DeleteFolder(inside);
        else Delete(inside);
    }
    if (rmdir(path.c_str()) != 0) Fail("delete", path);
    return true;
}

FolderLock::FolderLock(const std::string& folder) {
    try {
        Files::MakeFolder(folder);
    } catch (const Exception&) {
        return;                                 // nobody can save there
    }
    handle = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    // The lock hangs on the open handle, so closing it or the end of the process, even by a crash,
    // gives it up. LOCK_NB answers at once instead of waiting. Only EWOULDBLOCK means another
    // holder; on any other failure the folder counts as free.
    isHeldByAnother = handle >= 0 && flock(handle, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

FolderLock::~FolderLock() {
    if (handle >= 0) close(handle);
}
