/*
 * Finds or makes the device's lasting id: a usable stored one wins, otherwise the provider's is
 * taken and saved. The factories pair a provider with a storage for the current and the legacy id,
 * and the wrapper joins the two services. An unready store gives an empty id, which GetAsync waits
 * out by polling.
 */
#include "backend/identity/StickyId.h"

#include "backend/identity/AndroidStickyId.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include "sdk/DravikServices.h"
#include <algorithm>

namespace Nakama {

bool IsUsableId(const std::string& id) {
    return !IsBlank(id) && std::ranges::all_of(id, [](char letter) { return letter >= ' ' && letter <= '~'; });
}

std::string StickyIdService::GetOrCreate(bool* persisted) {
    // Set first, so that the early return for an unready store reports false too.
    if (persisted) *persisted = false;
    if (!storage->IsReady()) return "";
    std::string id = storage->Load();
    bool lasts = true;
    if (!IsUsableId(id)) {
        id = provider->GetStickyId();
        lasts = storage->Save(id);
    }
    if (persisted) *persisted = lasts;
    return id;
}

bool StickyIdService::Reset() {
    const bool deleted = storage->Delete();
    provider->Reset();
    return deleted;
}

std::shared_ptr<StickyIdService> StickyIdServiceFactory::Get() {
    return std::make_shared<StickyIdService>(std::make_shared<AndroidBackedUpGuidProvider>(),
        std::make_shared<AndroidBackedUpGuidStorage>(DravikServices::Get<IDeviceBridge>()));
}

std::shared_ptr<StickyIdService> StickyIdServiceFactory::GetLegacy() {
    const auto provider = std::make_shared<AndroidLegacyStickyIdProvider>(DravikServices::Get<IDeviceBridge>());
    // Provider and storage share one object here, unlike those of the current id.
    return std::make_shared<StickyIdService>(provider, std::make_shared<AndroidLegacyStickyIdStorage>(provider));
}

std::string StickyIdWrapper::GetLegacy(bool* persisted) {
    return (legacyService ? legacyService : service)->GetOrCreate(persisted);
}

Task<std::string> StickyIdWrapper::GetAsync(float timeoutSeconds, CancellationToken token) {
    const int timeoutMs = int(timeoutSeconds * 1000);
    // The first try comes before any pause, so a limit of 0 still gets one. With 0.1 seconds it
    // tries at 0, 50 and 100 ms, then throws.
    for (int elapsedMs = 0;; elapsedMs += PollingIntervalMs) {
        const std::string id = IsReady() ? Get() : "";
        if (!id.empty()) co_return id;
        if (elapsedMs >= timeoutMs)
            throw TimeoutException(Format("StickyId was not ready within {0} seconds.", timeoutSeconds));
        auto pause = Delay(PollingIntervalMs / 1000.0, token);
        co_await pause;
    }
}

bool StickyIdWrapper::Reset() {
    const bool isReset = !service || service->Reset();
    // Computed apart from the first, so a failed reset there doesn't skip this one. A missing
    // service counts as reset.
    const bool isLegacyReset = !legacyService || legacyService->Reset();
    return isReset && isLegacyReset;
}

}
