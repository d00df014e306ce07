// Where the two ids come from on the phone. The stores answer on the main thread only; elsewhere they
// report that they aren't ready.
#pragma once
#include "backend/identity/DeviceBridge.h"
#include "backend/identity/StickyId.h"
#include <atomic>

namespace Nakama {

// Mints the sticky id.
class AndroidBackedUpGuidProvider final : public IStickyIdProvider {
public:
    std::string GetStickyId() override;
    void Reset() override { cachedId.clear(); }

private:
    std::string cachedId;
};

// Keeps the sticky id in preferences that the platform's backup restores.
class AndroidBackedUpGuidStorage final : public IStickyIdStorage {
public:
    static constexpr const char *PrefsName = "mavrin_identity", *StickyIdKey = "identity.stickyid",
                                *MigratedIdKey = "identity.migrated_to";
    static constexpr int FlagAllowBackup = 32768;
    static std::optional<bool> BackupAllowedByManifest();  // none until it was read

    explicit AndroidBackedUpGuidStorage(std::shared_ptr<IDeviceBridge> bridge) : bridge(std::move(bridge)) {}
    bool IsReady() override { return IsOnMainThread() && Open(); }
    std::string Load() override;
    bool Save(const std::string& id) override;
    bool Delete() override;
    std::string LoadMigratedId() override { return IsReady() ? bridge->GetString(MigratedIdKey) : ""; }
    void SaveMigratedId(const std::string& id) override;

private:
    bool IsOnMainThread();
    bool Open();
    void WarnUnavailable(const std::string& reason);
    void CheckBackupAllowed();
    bool FailToSave(const char* error);         // says it once, until a save succeeds

    std::shared_ptr<IDeviceBridge> bridge;
    std::string cached;                         // as last loaded or saved
    bool isOpen = false, unavailableLogged = false, unsavedLogged = false;
    std::atomic<bool> offMainThreadLogged = false;
};

// The hardware's own ids. A reader that fails warns and answers empty.
struct AndroidNativeStickyId {
    static constexpr const char* WidevineUuidString = "edef8ba9-79d6-4ace-a3c8-27dcd51d21ed";
    static constexpr const char* FallbackSource = "engine";
    struct Found {
        std::string rawId, source;
    };
    static Found GetStableStickyId(IDeviceBridge& bridge);  // of the best source that answers
    static std::string GetMediaDrmId(IDeviceBridge& bridge);
    static std::string GetGsfId(IDeviceBridge& bridge);
    static std::string GetAndroidId(IDeviceBridge& bridge);
};

// Derives the legacy id from the hardware.
class AndroidLegacyStickyIdProvider final : public IStickyIdProvider {
public:
    explicit AndroidLegacyStickyIdProvider(std::shared_ptr<IDeviceBridge> bridge) : bridge(std::move(bridge)) {}
    static std::string ComputeHash(const std::string& bundleId, const std::string& source, const std::string& rawId);
    std::string GetStickyId() override;
    void Reset() override;
    bool UsedFallbackSource() const { return usedFallbackSource; }

private:
    std::shared_ptr<IDeviceBridge> bridge;
    std::string cachedId;
    bool usedFallbackSource = false;
};

// Stores nothing, as the legacy id can be derived again. One from the fallback source doesn't count as
// lasting, so that the next request asks the hardware anew.
class AndroidLegacyStickyIdStorage final : public IStickyIdStorage {
public:
    explicit AndroidLegacyStickyIdStorage(std::shared_ptr<AndroidLegacyStickyIdProvider> provider);
    bool IsReady() override;
    std::string Load() override;
    bool Save(const std::string& id) override;
    bool Delete() override;

private:
    std::shared_ptr<AndroidLegacyStickyIdProvider> provider;
    std::string stickyId;
    bool fallbackReturned = false;
    std::atomic<bool> offMainThreadLogged = false;
};

}
