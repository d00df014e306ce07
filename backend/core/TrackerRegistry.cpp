/*
 * Tells whether a caught exception is std::bad_alloc, which the tracker registries by default
 * rethrow instead of logging.
 */
#include "backend/core/TrackerRegistry.h"

#include <new>

bool Nakama::IsOutOfMemory(const std::exception_ptr& error) {
    // Rethrowing a null pointer is undefined.
    if (!error) return false;
    try {
        std::rethrow_exception(error);
    } catch (const std::bad_alloc&) {
        return true;
    } catch (...) {
        return false;
    }
}
