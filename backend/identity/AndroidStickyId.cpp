/*
 * Supplies two device ids, each from a provider that makes it and a storage that answers for it.
 * The backed-up id is a random GUID, which its storage writes to preferences through the device
 * bridge. The legacy id is a hash of the first hardware id that can be read, so its storage writes
 * nothing and asks its provider again. Both storages report not ready off the main thread, and
 * failures of the bridge that are caught here end up in the log.
 */
#include "backend/identity/AndroidStickyId.h"

#include "backend/core/Errors.h"
#include "backend/identity/IdentityLogger.h"
#include "engine/async/MainThread.h"
#include "engine/base/PerRun.h"
#include "engine/platform/Crypto.h"
#include "sdk/PlatformUtils.h"

namespace Nakama {

static LogCategory& Log() { return IdentityLogger::StickyId(); }

// The flag is atomic because the callers that get here come from other threads; the exchange lets
// one of them log and keeps the rest quiet.
static bool PassesMainThreadGate(std::atomic<bool>& wasLogged, const char* warning) {
    if (MainThread::IsCurrent()) return true;
    if (!wasLogged.exchange(true)) Log().Warn(warning);
    return false;
}

// ---- The backed-up id

std::string AndroidBackedUpGuidProvider::GetStickyId() {
    // The same id comes back until Reset, so a repeated request before it is saved doesn't mint a
    // second one.
    if (cachedId.empty()) cachedId = Crypto::NewGuid();
    return cachedId;
}

// Shared by all storages, so that a second one neither reads the flags again nor gets attempts of
// its own.
static PerRun<std::optional<bool>> backupAllowed;
static PerRun<int> backupCheckAttempts;

std::optional<bool> AndroidBackedUpGuidStorage::BackupAllowedByManifest() { return *backupAllowed; }

bool AndroidBackedUpGuidStorage::IsOnMainThread() {
    return PassesMainThreadGate(offMainThreadLogged,
        "[AndroidBackedUpGuidStorage] Called off the main thread; reporting not ready, because SharedPreferences are reached over JNI on the main thread only.");
}

// Tries again at each call until the preferences open, as the activity may come later; after that
// it stays open. A bridge that throws counts as not open. An outage gives one warning, and its end
// one line that clears the flag for the next.
bool AndroidBackedUpGuidStorage::Open() {
    if (!isOpen) {
        try {
            isOpen = bridge->OpenPreferences(PrefsName);
            if (!isOpen) WarnUnavailable("the engine's current activity is null");
        } catch (...) {
            WarnUnavailable(MessageOf(std::current_exception()));
        }
        if (!isOpen) return false;
        if (std::exchange(unavailableLogged, false))
            Log().Info("[AndroidBackedUpGuidStorage] SharedPreferences available now.");
    }
    CheckBackupAllowed();
    return true;
}

void AndroidBackedUpGuidStorage::WarnUnavailable(const std::string& reason) {
    if (!std::exchange(unavailableLogged, true))
        Log().Warn("[AndroidBackedUpGuidStorage] SharedPreferences unavailable: " + reason);
}

// Only tells: without backup the id is still minted and used.
void AndroidBackedUpGuidStorage::CheckBackupAllowed() {
    // Open comes here at each success, so this stops once the answer is known or after three
    // attempts.
    if (backupAllowed.Get().has_value() || *backupCheckAttempts >= 3) return;
    // Counted before the read, so that a read that throws uses up an attempt too.
    ++*backupCheckAttempts;
    try {
        backupAllowed = (bridge->ApplicationFlags() & FlagAllowBackup) != 0;
    } catch (...) {
        return Log().Warn("[AndroidBackedUpGuidStorage] Could not read ApplicationInfo.flags: " +
                          MessageOf(std::current_exception()));
    }
    if (*backupAllowed.Get()) Log().Info("[AndroidBackedUpGuidStorage] Merged manifest allows backup.");
    else
        Log().Error(
            "[AndroidBackedUpGuidStorage] android:allowBackup is FALSE in the merged manifest: the sticky id will not survive a reinstall or device transfer. The identity build post-processor did not take effect (check the launcher manifest and later build callbacks).");
}

std::string AndroidBackedUpGuidStorage::Load() {
    // If the storage isn't ready, cached is empty at this point, and so is the answer.
    if (!cached.empty() || !IsReady()) return cached;
    const std::string stored = bridge->GetString(StickyIdKey);
    // A stored text that isn't usable counts as no id and isn't cached, so the next call reads the
    // preferences again.
    if (!IsUsableId(stored)) return "";
    Log().Info("[AndroidBackedUpGuidStorage] Sticky id present in mavrin_identity prefs (restored or local).");
    return cached = stored;
}

bool AndroidBackedUpGuidStorage::FailToSave(const char* error) {
    if (!std::exchange(unsavedLogged, true)) Log().Error(error);
    return false;
}

// Asks for the thread and the preferences separately, not through IsReady, so that a failure to
// open is logged as an id that wasn't saved. The cache changes after the commit has succeeded, so
// a failed save leaves Load with what it had.
bool AndroidBackedUpGuidStorage::Save(const std::string& id) {
    if (!IsOnMainThread()) return false;
    if (!Open()) return FailToSave("[AndroidBackedUpGuidStorage] Sticky id NOT saved: SharedPreferences unavailable.");
    if (!bridge->PutString(StickyIdKey, id))
        return FailToSave(
            "[AndroidBackedUpGuidStorage] Sticky id NOT saved: SharedPreferences.commit() returned false.");
    // Lets the next failure be logged again.
    unsavedLogged = false;
    cached = id;
    Log().Info("[AndroidBackedUpGuidStorage] Sticky id saved to mavrin_identity prefs.");
    return true;
}

static bool FailWith(const char* error) {
    Log().Error(error);
    return false;
}

bool AndroidBackedUpGuidStorage::Delete() {
    if (!IsOnMainThread()) return false;
    // Forgotten before the preferences are touched: if the removal fails, the next Load reads what
    // is really stored.
    cached.clear();
    if (!Open()) return FailWith("[AndroidBackedUpGuidStorage] Sticky id NOT deleted: SharedPreferences unavailable.");
    if (!bridge->Remove(StickyIdKey))
        return FailWith(
            "[AndroidBackedUpGuidStorage] Sticky id NOT deleted: SharedPreferences.commit() returned false.");
    // The empty id removes the mark as well. A failure there is just a warning, and Delete still
    // answers true, since the id itself is gone.
    SaveMigratedId("");
    return true;
}

void AndroidBackedUpGuidStorage::SaveMigratedId(const std::string& id) {
    // An unchanged mark costs no commit. When not ready, LoadMigratedId answers empty, so an empty
    // id ends at the first test and another at the second.
    if (LoadMigratedId() == id || !IsReady()) return;
    const bool isSaved = id.empty() ? bridge->Remove(MigratedIdKey) : bridge->PutString(MigratedIdKey, id);
    if (!isSaved)
        Log().Warn("[AndroidBackedUpGuidStorage] That the sticky id is migrated could not be saved beside it.");
}

// ---- The legacy id

template <class Read> static std::string ReadSource(const char* name, Read read) {
    // A source that throws must not end the search, so it answers empty and the next one gets its
    // turn. The text "null" counts as empty too, or else devices without an id would share one.
    try {
        const std::string id = read();
        return id == "null" ? "" : id;
    } catch (...) {
        Log().WarnFormat(
            "[AndroidNativeStickyId] {0} ID not available: {1}", name, MessageOf(std::current_exception()));
        return "";
    }
}

std::string AndroidNativeStickyId::GetMediaDrmId(IDeviceBridge& bridge) {
    return ReadSource(
        "MediaDRM", [&] { return Crypto::Hex(bridge.DrmProperty(WidevineUuidString, "deviceUniqueId")); });
}
std::string AndroidNativeStickyId::GetGsfId(IDeviceBridge& bridge) {
    return ReadSource("GSF", [&] { return bridge.ServicesSetting("android_id"); });
}
std::string AndroidNativeStickyId::GetAndroidId(IDeviceBridge& bridge) {
    return ReadSource("Android", [&] { return bridge.SecureSetting("android_id"); });
}

AndroidNativeStickyId::Found AndroidNativeStickyId::GetStableStickyId(IDeviceBridge& bridge) {
    // In order of preference. The word becomes part of the hash, so changing a word or the order
    // gives existing devices another id.
    static constexpr struct {
        std::string (*read)(IDeviceBridge&);
        const char *word, *line;
    } sources[] = {{&GetMediaDrmId, "mediadrm", "[AndroidNativeStickyId] Using MediaDRM ID"},
        {&GetGsfId, "gsf", "[AndroidNativeStickyId] Using GSF ID"},
        {&GetAndroidId, "android", "[AndroidNativeStickyId] Using Android ID"}};
    for (const auto& source : sources) {
        std::string rawId = source.read(bridge);
        if (rawId.empty()) continue;
        Log().Info(source.line);
        return {std::move(rawId), source.word};
    }
    Log().Info("[AndroidNativeStickyId] Using the engine's device identifier as the fallback");
    // Reached when none of the three gave an id. Its source name is how the provider later
    // recognises the fallback.
    return {bridge.DeviceUniqueIdentifier(), FallbackSource};
}

std::string AndroidLegacyStickyIdProvider::ComputeHash(
    const std::string& bundleId, const std::string& source, const std::string& rawId) {
    // For bundle "b", source "gsf" and raw id "12" the text "b:gsf:12" is hashed. The bundle gives
    // each app its own id on the same device, and the source keeps equal raw ids of different
    // kinds apart.
    return Crypto::Hex(Crypto::Sha256(bundleId + ":" + source + ":" + rawId));
}

std::string AndroidLegacyStickyIdProvider::GetStickyId() {
    if (!cachedId.empty()) return cachedId;
    const AndroidNativeStickyId::Found found = AndroidNativeStickyId::GetStableStickyId(*bridge);
    // Set along with cachedId, so the flag describes the cached id. Before the first GetStickyId
    // and after Reset it is false.
    usedFallbackSource = found.source == AndroidNativeStickyId::FallbackSource;
    return cachedId = ComputeHash(PlatformUtils::BundleId(), found.source, found.rawId);
}

void AndroidLegacyStickyIdProvider::Reset() {
    cachedId.clear();
    usedFallbackSource = false;
}

AndroidLegacyStickyIdStorage::AndroidLegacyStickyIdStorage(std::shared_ptr<AndroidLegacyStickyIdProvider> newProvider)
    : provider(std::move(newProvider)) {
    if (!provider) throw ArgumentNullException("provider");
}

bool AndroidLegacyStickyIdStorage::IsReady() {
    return PassesMainThreadGate(offMainThreadLogged,
        "[AndroidLegacyStickyIdStorage] Called off the main thread; reporting not ready, because native id reads over JNI are main-thread only.");
}

// An id from the hardware is kept and returned. One from the fallback gives an empty answer,
// though the provider still holds it: a caller may take it there and offer it to Save, which
// refuses it and sets fallbackReturned. The next Load then resets the provider once, so that the
// hardware is asked again.
std::string AndroidLegacyStickyIdStorage::Load() {
    if (!IsReady()) return "";
    if (!stickyId.empty()) return stickyId;
    if (std::exchange(fallbackReturned, false)) provider->Reset();
    const std::string id = provider->GetStickyId();
    if (!provider->UsedFallbackSource()) stickyId = id;
    return stickyId;
}

// Writes nothing and ignores the id it is given. The answer tells whether the provider's current
// id is lasting, so the provider must have made its id before.
bool AndroidLegacyStickyIdStorage::Save(const std::string&) {
    if (!IsReady()) return false;
    fallbackReturned = provider->UsedFallbackSource();
    return !fallbackReturned;
}

// Clears memory alone, so it can't fail and needs no main thread. The provider keeps its own
// cached id until it is Reset.
bool AndroidLegacyStickyIdStorage::Delete() {
    stickyId.clear();
    fallbackReturned = false;
    return true;
}

}
