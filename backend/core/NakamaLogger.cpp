/*
 * Gives the online account its log categories and the texts its log lines use for classes and
 * secrets. A secret is written as a length and a short fingerprint, so two tokens can be told
 * apart in a log that holds neither.
 */
#include "backend/core/NakamaLogger.h"

#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Crypto.h"
#include "sdk/DravikLog.h"

namespace Nakama {

std::string ShortName(const std::type_info& type) {
    const std::string name = ReadableName(type);
    // Cuts after the last colon: "Nakama::Session" gives "Session", and a name without a colon is
    // returned whole.
    const size_t colon = name.rfind(':');
    return colon == name.npos ? name : name.substr(colon + 1);
}

LogCategory& NakamaLogger::Server() { return PackageLog("NakamaLogger", "Server"); }
LogCategory& NakamaLogger::Auth() { return PackageLog("NakamaLogger", "Auth"); }
LogCategory& NakamaLogger::Accounts() { return PackageLog("NakamaLogger", "Accounts"); }
LogCategory& NakamaLogger::Linking() { return PackageLog("NakamaLogger", "Linking"); }
LogCategory& NakamaLogger::Tracking() { return PackageLog("NakamaLogger", "Tracking"); }
LogCategory& NakamaLogger::Build() { return PackageLog("NakamaLogger", "Build"); }
LogCategory& NakamaLogger::PlayerProfile() { return PackageLog("NakamaLogger", "PlayerProfile"); }
LogCategory& NakamaLogger::Fcm() { return PackageLog("NakamaLogger", "Fcm"); }
LogCategory& NakamaLogger::Presence() { return PackageLog("NakamaLogger", "Presence"); }
LogCategory& NakamaLogger::Iap() { return PackageLog("NakamaLogger", "Iap"); }
LogCategory& NakamaLogger::Inventory() { return PackageLog("NakamaLogger", "Inventory"); }

std::string SecretLogFormat::Describe(const std::optional<std::string>& secret) {
    if (!secret) return "<null>";
    if (secret->empty()) return "<empty>";
    // The length counts UTF-16 units, not bytes: a character outside the basic plane has four
    // bytes in UTF-8 and counts as two.
    return Format("len={0} sha8={1}", LengthInUtf16(*secret), ComputeFingerprint(*secret));
}
std::string SecretLogFormat::ComputeFingerprint(const std::string& secret) {
    // Four bytes of the hash make eight hex digits.
    return Crypto::Hex(Crypto::Sha256(secret).substr(0, 4));
}

}
