// What the economy and the progression both ask of the online account.
#pragma once
#include "backend/storage/IStorageService.h"

namespace Nakama {
class INakamaApiService;
}

namespace VroskTemplate::NakamaIntegration {

// An account: the same user id in two environments is two of them.
struct Identity {
    std::string environment, userId;
    std::string Scope() const { return environment + "\n" + userId; }
    std::string AccountHash() const;
    bool operator==(const Identity&) const = default;
};

std::string Hash(std::string_view text);        // SHA-256 in lower-case hexadecimal
std::shared_ptr<Nakama::INakamaApiService> GetApiService();     // or none
std::optional<Identity> SignedInIdentity();

using Storage = std::shared_ptr<Nakama::IStorageService>;
Storage FindStorage();                          // or none
Storage FindSyncedStorage();
bool IsAccepted(const Nakama::FlushResult& result);     // the server has it, unless its own copy won

// When to try again: each failure in a row doubles the wait. A change of the device's clock doesn't matter.
struct RetryPause {
    int first = 5, longest = 30;                // seconds
    int failures = 0;
    double until = 0;                           // of Time::RealSinceStart
    void Fail();
    void Reset() { failures = 0, until = 0; }
    bool IsOver() const;
};

// The server's copy, which stays out of the local files; none when there is none.
template <class Record> Task<std::shared_ptr<Record>> ReadRemoteAsync(Storage storage, CancellationToken token) {
    try {
        auto reading = storage->GetObjectsAsync({Nakama::StorageTypeOf<Record>()}, false, false, token);
        co_await reading;
        co_return reading.Result().template Get<Record>();
    } catch (const KeyNotFoundException&) {
        co_return nullptr;
    }
}

}
