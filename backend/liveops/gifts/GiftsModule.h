#pragma once
#include "backend/liveops/gifts/GiftsService.h"
#include "sdk/DravikServices.h"

namespace Nakama::Gifts {

// The way to the gift inbox. It always starts; looking into the inbox after a sign-in has to be switched on.
struct GiftsModule {
    static void Initialize();
    static Task<void> Shutdown();
    static bool TryGetApi(std::shared_ptr<IGiftsService>& service) { return DravikServices::TryGet(service); }
    static std::shared_ptr<IGiftsService> Api() { return DravikServices::Get<IGiftsService>(); }

    static bool AutoFetchPendingGiftsOnAuth();
    static void SetAutoFetchPendingGiftsOnAuth(bool isOn);  // before or after the start
    static Task<void> FetchPendingGiftsAfterAuthAsync(CancellationToken token = {});  // now, for who is signed in
};

}
