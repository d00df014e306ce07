// How the C library keeps memory. By itself it gives nearly every thread a heap of its own, of which the account has
// two dozen, and after the first large block that was freed it puts the next ones among the small ones, where they
// leave holes that only a smaller one fits into.
#include "engine/scene/Run.h"
#ifdef __GLIBC__
#include <malloc.h>

static StartupHook keepMemoryTogether(StartupPhase::Earliest, -2000, "memory", [] {
    mallopt(M_ARENA_MAX, 2);
    mallopt(M_MMAP_THRESHOLD, 1 << 20);         // larger blocks go back to the system when they are freed
});
#endif
