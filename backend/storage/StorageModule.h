#pragma once
#include "backend/storage/IStorageService.h"
#include "sdk/DravikServices.h"

namespace Nakama {

// The way to the synced storage. The backend package starts it before its other modules and stops it after them.
// After each sign-in it wipes what another user left and synchronises; a logout wipes the local data.
struct StorageModule {
    static void Initialize();
    static Task<void> Shutdown();               // the local data stay
    static bool TryGetApi(std::shared_ptr<IStorageService>& service) { return DravikServices::TryGet(service); }
    static std::shared_ptr<IStorageService> Api() { return DravikServices::Get<IStorageService>(); }
};

}
