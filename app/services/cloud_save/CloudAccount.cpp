/*
 * Small helpers for reaching the signed-in account and its storage. The finders return null, and
 * SignedInIdentity nothing, while the service is absent or not ready, so callers must check before
 * use. Hash gives accounts and reasons their stored names, so changing it would orphan existing
 * books.
 */
#include "app/services/cloud_save/CloudAccount.h"

#include "backend/core/NakamaApi.h"
#include "backend/storage/StorageModule.h"
#include "engine/base/EnumName.h"
#include "engine/platform/Crypto.h"
#include "engine/scene/Time.h"
#include <algorithm>

namespace VroskTemplate::NakamaIntegration {

std::string Hash(std::string_view text) { return Crypto::Hex(Crypto::Sha256(text)); }
std::string Identity::AccountHash() const { return Hash(Scope()); }

std::shared_ptr<Nakama::INakamaApiService> GetApiService() {
    return DravikServices::TryGet<Nakama::INakamaApiService>();
}

std::optional<Identity> SignedInIdentity() {
    const auto api = GetApiService();
    const auto start = api && api->IsUserAuthenticated() ? api->LastInitResult() : nullptr;
    if (!start || api->UserId().empty()) return {};
    return Identity{EnumName(start->environment), api->UserId()};
}

Storage FindStorage() {
    Storage storage;
    Nakama::StorageModule::TryGetApi(storage);
    return storage;
}

Storage FindSyncedStorage() {
    const Storage storage = FindStorage();
    return storage && storage->IsSynced() ? storage : nullptr;
}

bool IsAccepted(const Nakama::FlushResult& result) {
    using enum Nakama::FlushStatus;
    return result.status == Success || result.status == SuccessAfterSync || result.status == Skipped;
}

// The pause is taken before the failure is counted, so it goes first, twice first, four times
// first, up to longest. Eight doublings, 256 times first, are the limit, which keeps the shift
// from growing with every failure.
void RetryPause::Fail() {
    const int doublings = std::min(failures, 8);
    failures++;
    until = Time::RealSinceStart() + std::min(first << doublings, longest);
}

bool RetryPause::IsOver() const { return Time::RealSinceStart() >= until; }

}
