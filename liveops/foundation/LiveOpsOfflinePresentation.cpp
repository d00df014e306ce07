/*
 * Keeps one snapshot for each environment and event in the preferences, as JSON, and decides
 * whether it may be shown now. Writing needs a signed-in account and trusted time, while reading
 * works without either and goes by the device's clock. What ties the two together is the snapshot:
 * it carries environment, account hash, device fingerprint and time window, and reading compares
 * them again. Changes go through SaveAndTell, which saves before it raises OnChanged.
 */
#include "liveops/foundation/LiveOpsOfflinePresentation.h"
#include "backend/core/NakamaApi.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"
#include "engine/base/ParseOrNone.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "liveops/foundation/LiveOpsLevelReceiptStore.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "sdk/DravikServices.h"
#include <algorithm>

namespace {

constexpr int SchemaVersion = 1;
// How far the device's clock may lie before the moment of verification before the preview is
// refused.
constexpr int64_t ClockRollbackToleranceTicks = 5 * TimeSpan::TicksPerMinute;
// An unchanged snapshot younger than this isn't written again, which spares a save and an event at
// each confirmation.
constexpr int64_t VerificationRefreshTicks = 30 * TimeSpan::TicksPerMinute;

struct PreviewSnapshot {
    int schemaVersion = 0;
    std::string environment, accountHash, deviceFingerprint, containerId, instanceId;
    int64_t startUtcTicks = 0, endUtcTicks = 0, verifiedUtcTicks = 0;
    int unlockLevel = 0;

    // The end is exclusive: at endUtcTicks itself the event is over.
    bool Covers(int64_t ticks) const { return startUtcTicks <= ticks && ticks < endUtcTicks; }
    // A default snapshot fails here by its schema version 0, so a missing or unreadable entry
    // needs no case of its own. Covering the verification time also implies that the end lies
    // after the start.
    bool IsSound() const {
        return schemaVersion == SchemaVersion && !accountHash.empty() && !deviceFingerprint.empty() &&
               !containerId.empty() && !instanceId.empty() && startUtcTicks > 0 && Covers(verifiedUtcTicks);
    }
    bool operator==(const PreviewSnapshot&) const = default;
};

}

RECORD_TABLE(PreviewSnapshot, FIELD(schemaVersion), FIELD(environment), FIELD(accountHash), FIELD(deviceFingerprint),
    FIELD(containerId), FIELD(instanceId), FIELD(startUtcTicks), FIELD(endUtcTicks), FIELD(verifiedUtcTicks),
    FIELD(unlockLevel));

namespace VroskTemplate {
namespace {

struct Account {
    std::string hash, environment;
};

// None unless somebody is signed in after a start.
std::optional<Account> SignedIn() {
    const auto api = DravikServices::TryGet<Nakama::INakamaApiService>();
    if (!api || !api->IsUserAuthenticated() || api->UserId().empty() || !api->LastInitResult()) return std::nullopt;
    return Account{LiveOpsOfflinePresentation::HashAccount(api->UserId()),
        std::string(EnumName(api->LastInitResult()->environment))};
}

// Empty without settings; TryGetPreview then refuses.
std::string ConfiguredEnvironment() {
    const auto settings = Nakama::NakamaSettings::Load();
    return settings ? std::string(EnumName(settings->environment)) : "";
}

std::string Fingerprint() { return LiveOpsReceipts::LiveOpsLevelReceiptStore::GetCurrentDeviceFingerprint(); }

// An empty one where there is none that can be read.
PreviewSnapshot Read(const std::string& key) {
    return ParseOrNone<PreviewSnapshot>(Preferences::GetText(key)).value_or(PreviewSnapshot());
}

// Callers change the preferences first, so a listener that asks TryGetPreview sees the new state.
void SaveAndTell() {
    SaveOrLog();
    LiveOpsOfflinePresentation::OnChanged->Raise();
}

}

PerRun<Event<>> LiveOpsOfflinePresentation::OnChanged;

// The account isn't part of the key. Accounts on one device share the slot, which is why the
// account hash inside the snapshot has to be compared.
std::string LiveOpsOfflinePresentation::KeyFor(LiveOpsPreviewFeature feature, const std::string& environment) {
    return KeyPrefix + environment + "." + std::string(EnumName(feature));
}

// An empty id stays empty instead of getting the hash of an empty text, so IsSound can tell that
// there is no account.
std::string LiveOpsOfflinePresentation::HashAccount(const std::string& accountId) {
    return accountId.empty() ? "" : Crypto::Base64(Crypto::Sha256(accountId));
}

bool LiveOpsOfflinePresentation::TryGetPreview(LiveOpsPreviewFeature feature, int& unlockLevel) {
    unlockLevel = 0;
    const std::string environment = ConfiguredEnvironment();
    const PreviewSnapshot snapshot = Read(KeyFor(feature, environment));
    // The environment is compared although it is in the key, because the stored text could say
    // something else.
    if (environment.empty() || !snapshot.IsSound() || snapshot.environment != environment ||
        snapshot.deviceFingerprint != Fingerprint())
        return false;
    const auto api = DravikServices::TryGet<Nakama::INakamaApiService>();
    // The account is compared when somebody is signed in. Without a sign-in there is nobody to
    // compare with, and the last account's preview is shown.
    if (api && api->IsUserAuthenticated() && snapshot.accountHash != HashAccount(api->UserId())) return false;
    const int64_t now = DateTime::UtcNow().Ticks();
    // Verified at 12:00, a clock at 11:56 still passes and one at 11:54 doesn't, even if the event
    // had begun by then.
    if (!snapshot.Covers(now) || now < snapshot.verifiedUtcTicks - ClockRollbackToleranceTicks) return false;
    unlockLevel = std::max(snapshot.unlockLevel, 0);
    return true;
}

void LiveOpsOfflinePresentation::RecordVerified(LiveOpsPreviewFeature feature, const std::string& containerId,
    const std::string& instanceId, const DateTime& start, const DateTime& end, int unlockLevel) {
    const std::optional<Account> account = SignedIn();
    int64_t now = 0;
    // TryGetPreview looks under the configured environment, so a snapshot of another one would
    // never be found. Without trusted time there is no verification moment to store.
    if (!account || account->environment != ConfiguredEnvironment() ||
        !OfferPopupTime::TryGetTrustedUnixNowSeconds(now))
        return;
    const PreviewSnapshot snapshot{SchemaVersion, account->environment, account->hash, Fingerprint(), containerId,
        instanceId, start.ToUtc().Ticks(), end.ToUtc().Ticks(), DateTime::FromUnixSeconds(now).Ticks(),
        std::max(unlockLevel, 0)};
    // Refuses an event that has ended or not begun by trusted time, and one without ids.
    if (!snapshot.IsSound()) return;

    const std::string key = KeyFor(feature, account->environment);
    PreviewSnapshot stored = Read(key);
    // Takes over the new verification time, so that the comparison below covers all the other
    // fields. Stored at 12:00, the same event at 12:29 is skipped, and at 12:30 it is written. A
    // stored time later than the new one is overwritten as well.
    const int64_t storedAt = std::exchange(stored.verifiedUtcTicks, snapshot.verifiedUtcTicks);
    if (stored == snapshot && storedAt <= snapshot.verifiedUtcTicks &&
        storedAt > snapshot.verifiedUtcTicks - VerificationRefreshTicks)
        return;
    Preferences::SetText(key, ToJson(snapshot));
    SaveAndTell();
}

void LiveOpsOfflinePresentation::ClearVerified(LiveOpsPreviewFeature feature) {
    const std::optional<Account> account = SignedIn();
    if (!account) return;
    const std::string key = KeyFor(feature, account->environment);
    const PreviewSnapshot stored = Read(key);
    // Another account's snapshot is left alone here. A missing one has an empty hash, which never
    // equals that of a signed-in account, so no event is raised for it either.
    if (stored.accountHash != account->hash || stored.environment != account->environment) return;
    Preferences::DeleteKey(key);
    SaveAndTell();
}

void LiveOpsOfflinePresentation::InvalidateOtherAccounts() {
    using enum LiveOpsPreviewFeature;
    const std::optional<Account> account = SignedIn();
    if (!account) return;
    bool hasDeleted = false;
    for (LiveOpsPreviewFeature feature : {Pass, Weekly, Rush, Race}) {
        const std::string key = KeyFor(feature, account->environment);
        // An unreadable entry reads as one with an empty hash and is deleted like a foreign one.
        // HasKey keeps absent entries from counting as deletions.
        if (!Preferences::HasKey(key) || Read(key).accountHash == account->hash) continue;
        Preferences::DeleteKey(key);
        hasDeleted = true;
    }
    // One save and one event, however many were deleted.
    if (hasDeleted) SaveAndTell();
}

}
