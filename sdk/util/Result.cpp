/*
 * Rethrows the held exception to read its text; one that isn't a std::exception gives none.
 */
#include "sdk/util/Result.h"

std::string MessageOfError(const std::exception_ptr& error) {
    if (!error) return "";
    try {
        std::rethrow_exception(error);
    } catch (const std::exception& caught) {
        return caught.what();
    } catch (...) {
        return "";
    }
}
