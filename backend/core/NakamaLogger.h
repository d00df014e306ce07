#pragma once
#include "sdk/LogCategory.h"
#include <optional>
#include <typeinfo>

namespace Nakama {

// The log categories of the online account.
struct NakamaLogger {
    static LogCategory& Server();               // connection, calls, start and end
    static LogCategory& Auth();                 // signing in, sessions
    static LogCategory& Accounts();
    static LogCategory& Linking();              // sign-in methods of an account
    static LogCategory& Tracking();             // each single call, when traced
    static LogCategory& Build();                // what is missing in this build
    static LogCategory& PlayerProfile();
    static LogCategory& Fcm();
    static LogCategory& Presence();
    static LogCategory& Iap();
    static LogCategory& Inventory();
};

std::string ShortName(const std::type_info& type);          // of a class, without its namespaces

// The only form in which a key or token may stand in the log: its length and the start of its hash.
struct SecretLogFormat {
    static std::string Describe(const std::optional<std::string>& secret);      // "len=3 sha8=ba7816bf"
    static std::string ComputeFingerprint(const std::string& secret);
};

}
