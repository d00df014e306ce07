#include "tests/play/DiskFaults.h"

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdarg>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <sys/syscall.h>
#include <unistd.h>

static std::string folder;
static DiskFaults::Kind kind;
static int chosen;
static std::atomic<int> count;
static std::atomic<bool> isOn, skipsSyncs;
static std::mutex lock;
static std::string lastWritten;

void DiskFaults::Begin(const std::string& newFolder, Kind newKind, int write) {
    End();
    folder = newFolder + "/";
    kind = newKind;
    chosen = write;
    count = 0;
    lastWritten = "";
    isOn = true;
}
int DiskFaults::End() {
    isOn = false;
    return count;
}

void DiskFaults::SkipSyncs() { skipsSyncs = true; }

namespace {
enum class Act { Change, Sync };
enum class Answer { Do, Half, Refuse };
}

static void Die() {
    kill(getpid(), SIGKILL);
    for (;;) pause();
}

// What becomes of a change to the file at this path. Only a write can be done by half.
static Answer Meet(const char* path, Act act, bool hasHalves = false) {
    if (!path || std::strncmp(path, folder.c_str(), folder.size()) != 0) return Answer::Do;
    const bool kills = kind == DiskFaults::Kind::Kill;
    if (!kills && std::strstr(path, "/store.json")) return Answer::Do;
    // Writes to one file in a row are one: a database counts them only once the last has come.
    const std::lock_guard guard(lock);
    const bool goesOn = act == Act::Change && path == lastWritten;
    lastWritten = hasHalves ? path : "";
    if (kills && act == Act::Sync) return Answer::Do;
    const int number = goesOn ? count.load() : ++count;
    if (kind == DiskFaults::Kind::None || number < chosen) return Answer::Do;
    if (number > chosen && kind == DiskFaults::Kind::Last) Die();
    if (number > chosen && kind != DiskFaults::Kind::Full) return Answer::Do;
    lastWritten = "";                           // who tries again writes anew
    if (hasHalves && number == chosen) return Answer::Half;
    if (kills) Die();
    return Answer::Refuse;
}

static Answer Meet(int file, Act act, bool hasHalves = false) {
    const int before = errno;
    char path[4096];
    const std::string link = "/proc/self/fd/" + std::to_string(file);
    const ssize_t length = readlink(link.c_str(), path, sizeof path - 1);
    errno = before;
    if (length <= 0) return Answer::Do;
    path[length] = 0;
    return Meet(path, act, hasHalves);
}

template <class T> static T Refuse(T value) {
    errno = ENOSPC;
    return value;
}

// The system's own functions, which the program and its libraries now find here first.
#define SYSTEM_CALL extern "C" __attribute__((visibility("default")))

template <class Write> static ssize_t WriteAsTold(int file, size_t size, Write write) {
    const Answer answer = isOn ? Meet(file, Act::Change, size > 1) : Answer::Do;
    if (answer == Answer::Refuse) return Refuse(ssize_t(-1));
    if (answer == Answer::Do) return write(size);
    const ssize_t written = write(size / 2);
    if (kind == DiskFaults::Kind::Kill) Die();
    return kind == DiskFaults::Kind::Full ? written
                                          : Refuse(ssize_t(-1));  // a disk that runs full says why at the next
}

SYSTEM_CALL ssize_t write(int file, const void* bytes, size_t size) {
    return WriteAsTold(file, size, [&](size_t part) { return ssize_t(syscall(SYS_write, file, bytes, part)); });
}
SYSTEM_CALL ssize_t pwrite(int file, const void* bytes, size_t size, off_t place) {
    return WriteAsTold(
        file, size, [&](size_t part) { return ssize_t(syscall(SYS_pwrite64, file, bytes, part, place)); });
}
SYSTEM_CALL ssize_t pwrite64(int file, const void* bytes, size_t size, off64_t place) {
    return pwrite(file, bytes, size, place);
}

template <class Call> static int Do(Answer answer, Call call) {
    return answer == Answer::Refuse ? Refuse(-1) : int(call());
}
static int SyncAsTold(int file, long call) {
    return Do(isOn ? Meet(file, Act::Sync) : Answer::Do, [&] { return skipsSyncs ? 0 : syscall(call, file); });
}
SYSTEM_CALL int fsync(int file) { return SyncAsTold(file, SYS_fsync); }
SYSTEM_CALL int fdatasync(int file) { return SyncAsTold(file, SYS_fdatasync); }
SYSTEM_CALL int ftruncate(int file, off_t size) noexcept {
    return Do(isOn ? Meet(file, Act::Change) : Answer::Do, [&] { return syscall(SYS_ftruncate, file, size); });
}
SYSTEM_CALL int ftruncate64(int file, off64_t size) noexcept { return ftruncate(file, size); }
SYSTEM_CALL int rename(const char* from, const char* to) noexcept {
    return Do(isOn ? Meet(to, Act::Change) : Answer::Do,
        [&] { return syscall(SYS_renameat2, AT_FDCWD, from, AT_FDCWD, to, 0); });
}
SYSTEM_CALL int mkdir(const char* path, mode_t mode) noexcept {
    return Do(isOn ? Meet(path, Act::Change) : Answer::Do, [&] { return syscall(SYS_mkdirat, AT_FDCWD, path, mode); });
}

// A full disk still deletes.
SYSTEM_CALL int unlink(const char* path) noexcept {
    if (isOn && kind == DiskFaults::Kind::Kill) Meet(path, Act::Change);
    return int(syscall(SYS_unlinkat, AT_FDCWD, path, 0));
}
