#include "backend/core/NakamaLogger.h"

#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Crypto.h"

namespace Nakama {

std::string ShortName(const std::type_info& type) {
    const std::string name = ReadableName(type);
    const size_t colon = name.rfind(':');
    return colon == name.npos ? name : name.substr(colon + 1);
}

static LogCategory& Category(const char* name) {
    static LogContext& context = *new LogContext("NakamaLogger");           // used until the very end
    return *context.GetOrCreateCategory(name).Reference();
}
LogCategory& NakamaLogger::Server() { return Category("Server"); }
LogCategory& NakamaLogger::Auth() { return Category("Auth"); }
LogCategory& NakamaLogger::Accounts() { return Category("Accounts"); }
LogCategory& NakamaLogger::Linking() { return Category("Linking"); }
LogCategory& NakamaLogger::Tracking() { return Category("Tracking"); }
LogCategory& NakamaLogger::Build() { return Category("Build"); }
LogCategory& NakamaLogger::PlayerProfile() { return Category("PlayerProfile"); }
LogCategory& NakamaLogger::Fcm() { return Category("Fcm"); }
LogCategory& NakamaLogger::Presence() { return Category("Presence"); }
LogCategory& NakamaLogger::Iap() { return Category("Iap"); }
LogCategory& NakamaLogger::Inventory() { return Category("Inventory"); }

std::string SecretLogFormat::Describe(const std::optional<std::string>& secret) {
    if (!secret) return "<null>";
    if (secret->empty()) return "<empty>";
    return Format("len={0} sha8={1}", LengthInUtf16(*secret), ComputeFingerprint(*secret));
}
std::string SecretLogFormat::ComputeFingerprint(const std::string& secret) {
    return Crypto::Hex(Crypto::Sha256(secret).substr(0, 4));
}

}
