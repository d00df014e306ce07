// How the C library keeps memory. By itself it gives nearly every thread a heap of its own, of which the account has
// two dozen, and after the first large block that was freed it puts the next ones among the small ones, where they
// leave holes that only a smaller one fits into.
#include "engine/platform/Memory.h"

#include "engine/async/Worker.h"
#include "engine/scene/Run.h"
#ifdef __GLIBC__
#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

// The system hands out each page when it is first touched, which costs more than all else that the menu's first frame
// does. So a worker touches what will be needed, in large pages where the system has them.
static void FetchMemory(size_t size) {
    mallopt(M_TOP_PAD, int(size));              // the heap grows by so much more than it must
    auto* first = static_cast<volatile char*>(malloc(size / 32));
    if (first) *first = 0;                      // or the compiler leaves both out
    free(const_cast<char*>(first));
    Worker::Start([end = static_cast<char*>(sbrk(0)), size] {
        const size_t page = size_t(sysconf(_SC_PAGESIZE));
        char* const start = end - size / page * page;
        madvise(start, size, MADV_HUGEPAGE);
        constexpr size_t piece = 4 << 20;       // whoever needs other memory meanwhile waits for one of them at most
        for (size_t at = 0; at < size; at += piece)
            madvise(start + at, piece, MADV_POPULATE_WRITE);  // old systems refuse
    });
}

static bool isKeptForDrawing = false;

void KeepMemoryForDrawing() {
    isKeptForDrawing = true;
    mallopt(M_TRIM_THRESHOLD, 256 << 20);
    FetchMemory(128 << 20);
    mallopt(M_TOP_PAD, 8 << 20);
}

static StartupHook keepMemoryTogether(StartupPhase::Earliest, -2000, "memory", [] {
    mallopt(M_ARENA_MAX, 2);
    mallopt(M_MMAP_THRESHOLD, isKeptForDrawing ? 32 << 20 : 1 << 20);  // larger blocks go back when they are freed
    [[maybe_unused]] static const bool isFirstRun = (FetchMemory(8 << 20), true);
    Run::pauseChanged->Add(+[](bool isPaused) {
        if (isPaused) malloc_trim(0);  // a phone ends the largest minimised programs first
    });
});
#else
void KeepMemoryForDrawing() {}
#endif
