#pragma once
#include "sdk/LogCategory.h"

namespace Nakama {

// The log categories of the identity package.
struct IdentityLogger {
    static LogCategory& Auth();                 // choice of provider, reset of local data
    static LogCategory& StickyId();             // the sticky id and the legacy one
};

}
