#include "backend/identity/IdentityLogger.h"

#include "sdk/DravikLog.h"

namespace Nakama {

LogCategory& IdentityLogger::Auth() { return PackageLog("IdentityLogger", "Auth"); }
LogCategory& IdentityLogger::StickyId() { return PackageLog("IdentityLogger", "StickyId"); }

}
