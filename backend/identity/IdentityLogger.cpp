#include "backend/identity/IdentityLogger.h"

namespace Nakama {

static LogCategory& Category(const char* name) {
    static LogContext& context = *new LogContext("IdentityLogger");  // used until the very end
    return *context.GetOrCreateCategory(name).Reference();
}
LogCategory& IdentityLogger::Auth() { return Category("Auth"); }
LogCategory& IdentityLogger::StickyId() { return Category("StickyId"); }

}
