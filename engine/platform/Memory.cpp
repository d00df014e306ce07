// How the C library keeps memory. By itself it gives nearly every thread a heap of its own, of which the account has
// two dozen, and after the first large block that was freed it puts the next ones among the small ones, where they
// leave holes that only a smaller one fits into.
#include "engine/async/Worker.h"
#include "engine/scene/Run.h"
#ifdef __GLIBC__
#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

// The system hands out each page of 4 kB when it is first touched, which costs more than all else that the menu's
// first frame does. So a worker touches what the start will need, while the content is read.
static void FetchMemoryOfStart() {
    constexpr size_t size = 8 << 20;
    mallopt(M_TOP_PAD, size);                   // the heap grows by so much more than it must
    auto* first = static_cast<volatile char*>(malloc(256 << 10));
    if (first) *first = 0;                      // or the compiler leaves both out
    free(const_cast<char*>(first));
    Worker::Start([end = static_cast<char*>(sbrk(0))] {
        const size_t page = size_t(sysconf(_SC_PAGESIZE));
        madvise(end - size / page * page, size, MADV_POPULATE_WRITE);           // an older system refuses: no harm
    });
}

static StartupHook keepMemoryTogether(StartupPhase::Earliest, -2000, "memory", [] {
    mallopt(M_ARENA_MAX, 2);
    mallopt(M_MMAP_THRESHOLD, 1 << 20);         // larger blocks go back to the system when they are freed
    [[maybe_unused]] static const bool isFirstRun = (FetchMemoryOfStart(), true);
    Run::pauseChanged->Add(+[](bool isPaused) {
        if (isPaused) malloc_trim(0);           // a phone ends the largest minimised programs first
    });
});
#endif
