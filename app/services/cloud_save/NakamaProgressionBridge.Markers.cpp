// Markers wait in a journal of their account until a read-back shows that the server has them.
#include "app/services/cloud_save/NakamaProgressionBridge.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"

RECORD_TABLE(VroskTemplate::NakamaIntegration::ParticipationMarkers, FIELD_AS(rushJoined, "rushJoinedKeys"),
    FIELD_AS(passStarted, "passStartedKeys"), FIELD_AS(tutorialCompletion, "tutorialCompletionKeys"));

namespace VroskTemplate::NakamaIntegration {

using Marker = NakamaProgressionBridge::Marker;

// ---- keys

// With its length in front, no part can be taken for the beginning of the next.
static std::string EncodePart(const std::string& value) { return std::to_string(LengthInUtf16(value)) + ":" + value; }

static std::string KeyOf(const Marker& marker, const Identity& identity) {
    return marker.tag + EncodePart(identity.environment) + EncodePart(identity.userId) + marker.parts;
}

static Marker RushJoined(const std::string& containerId, int cycleId) {
    if (containerId.empty() || cycleId < 0) return {};
    return {&ParticipationMarkers::rushJoined, "R", EncodePart(containerId) + EncodePart(std::to_string(cycleId))};
}
static Marker PassStarted(const std::string& instanceId) {
    return instanceId.empty() ? Marker() : Marker{&ParticipationMarkers::passStarted, "P", EncodePart(instanceId)};
}
static Marker Tutorial(const char* tag, const std::string& context) {
    return context.empty() ? Marker() : Marker{&ParticipationMarkers::tutorialCompletion, tag, EncodePart(context)};
}

bool NakamaProgressionBridge::TryGetRushJoined(const std::string& containerId, int cycleId, bool& joined) {
    return TryGetMarker(RushJoined(containerId, cycleId), joined);
}
bool NakamaProgressionBridge::TryGetRushTutorialCompleted(
    const std::string& containerId, int cycleId, bool& completed) {
    return TryGetMarker(Tutorial("TR", RushJoined(containerId, cycleId).parts), completed);
}
bool NakamaProgressionBridge::TryGetPassStartCompleted(const std::string& backendInstanceId, bool& completed) {
    return TryGetMarker(PassStarted(backendInstanceId), completed);
}
bool NakamaProgressionBridge::TryGetPassShopTutorialCompleted(const std::string& backendInstanceId, bool& completed) {
    return TryGetMarker(Tutorial("TPS", backendInstanceId), completed);
}
bool NakamaProgressionBridge::TryGetPassInfoTutorialCompleted(const std::string& backendInstanceId, bool& completed) {
    return TryGetMarker(Tutorial("TPI", backendInstanceId), completed);
}

bool NakamaProgressionBridge::MarkRushJoined(const std::string& containerId, int cycleId) {
    return Mark(RushJoined(containerId, cycleId));
}
bool NakamaProgressionBridge::MarkRushTutorialCompleted(const std::string& containerId, int cycleId) {
    return Mark(Tutorial("TR", RushJoined(containerId, cycleId).parts));
}
bool NakamaProgressionBridge::MarkPassStartCompleted(const std::string& backendInstanceId) {
    return Mark(PassStarted(backendInstanceId));
}
bool NakamaProgressionBridge::MarkPassShopTutorialCompleted(const std::string& backendInstanceId) {
    return Mark(Tutorial("TPS", backendInstanceId));
}
bool NakamaProgressionBridge::MarkPassInfoTutorialCompleted(const std::string& backendInstanceId) {
    return Mark(Tutorial("TPI", backendInstanceId));
}

// ---- the journal

static std::string GetParticipationJournalKey(const Identity& identity) {
    return "ZubrikParticipation.v1." + Crypto::Base64(identity.Scope());
}

std::optional<Identity> NakamaProgressionBridge::TryGetParticipationIdentity() {
    const std::optional<Identity> identity = RefreshActiveProgressionIdentity();
    if (!identity || pendingMarkers) return identity;
    const std::string key = GetParticipationJournalKey(*identity), journal = Preferences::GetText(key);
    try {
        FromJsonOverwrite(journal, pendingMarkers.emplace());
    } catch (const Exception& error) {
        LogWarning("[NakamaProgression] Participation journal could not be read: {0}", error.TypeName());
        Preferences::SetText(key + ".damaged", journal);    // the next mark writes over the journal
    }
    pendingMarkers->Normalize();
    participationRevision++;
    return identity;
}

void NakamaProgressionBridge::SavePendingParticipation(const Identity& identity) {
    pendingMarkers->Normalize();
    participationRevision++;
    Preferences::SetText(GetParticipationJournalKey(identity), ToJson(*pendingMarkers));
    SaveOrLog();
}

bool NakamaProgressionBridge::TryGetMarker(const Marker& marker, bool& isMarked) {
    isMarked = false;
    const auto identity = marker.kind ? TryGetParticipationIdentity() : std::nullopt;
    if (!identity) return false;
    const std::string key = KeyOf(marker, *identity);
    isMarked = pendingMarkers->Has(marker.kind, key) || (areMarkersHydrated && cloud->markers.Has(marker.kind, key));
    return isMarked || areMarkersHydrated;
}

bool NakamaProgressionBridge::Mark(const Marker& marker) {
    const auto identity = marker.kind ? TryGetParticipationIdentity() : std::nullopt;
    if (!identity) return false;
    const std::string key = KeyOf(marker, *identity);
    if (pendingMarkers->Has(marker.kind, key)) return true;
    (*pendingMarkers.*marker.kind).push_back(key);
    SavePendingParticipation(*identity);
    TryFlushPendingParticipationMarkers();
    return true;
}

// ---- to the server

void NakamaProgressionBridge::TryFlushPendingParticipationMarkers() {
    const std::optional<Identity> identity = TryGetParticipationIdentity();
    const Storage storage = FindSyncedStorage();
    const bool isBusy = isResetting || IsRunning(syncTask) || IsRunning(flushTask) || IsRunning(markerTask);
    if (identity && storage && !isBusy && markerRetry.IsOver() && !pendingMarkers->IsEmpty())
        markerTask = FlushPendingParticipationMarkersAsync(*identity, storage);
}

Task<void> NakamaProgressionBridge::FlushPendingParticipationMarkersAsync(Identity identity, Storage storage) {
    const CancellationSource budget(OperationTimeout);
    try {
        for (bool isWritten = true; isWritten;) {
            if (TryGetParticipationIdentity() != identity || pendingMarkers->IsEmpty()) co_return;
            auto writing = WriteMarkersAsync(identity, storage, budget.Token());
            isWritten = co_await writing;
        }
    } catch (const OperationCanceledException&) {
    } catch (const std::exception& error) {
        LogWarning("[NakamaProgression] Participation markers remain pending: {0}", error.what());
    }
    if (IsCurrent(identity)) markerRetry.Fail();
}

Task<bool> NakamaProgressionBridge::WriteMarkersAsync(Identity identity, Storage storage, CancellationToken token) {
    const ParticipationMarkers sent = *pendingMarkers;
    auto loading = storage->LoadAsync<ZubrikProgressionStorage>(token);
    const Record record = co_await loading;
    if (!IsCurrent(identity)) co_return false;
    auto reading = ReadRemoteAsync<ZubrikProgressionStorage>(storage, token);
    const Record remote = co_await reading;
    if (!IsCurrent(identity)) co_return false;

    record->MergeParticipationMarkersFrom(remote.get());
    record->markers.Add(sent);
    record->schemaVersion = ZubrikProgressionStorage::SchemaVersionValue;
    if (remote) {                               // a marker must not take another device's level back
        record->level = std::max(record->level, remote->level);
        record->nonLoopLevel = std::max(record->nonLoopLevel, remote->nonLoopLevel);
    }
    auto flushing = storage->Flush(record, token);
    co_await flushing;
    if (!IsAccepted(flushing.Result()) || !IsCurrent(identity)) co_return false;
    auto readingBack = ReadRemoteAsync<ZubrikProgressionStorage>(storage, token);
    const Record stored = co_await readingBack;
    if (TryGetParticipationIdentity() != identity || !stored || !stored->markers.ContainsAll(sent)) co_return false;

    if (!cloud) cloud = record;
    cloud->MergeParticipationMarkersFrom(stored.get());
    cloud->level = std::max(cloud->level, pending.level);
    cloud->nonLoopLevel = std::max(cloud->nonLoopLevel, pending.nonLoop);
    areMarkersHydrated = true;
    markerRetry.Reset();
    pendingMarkers->Remove(sent);
    SavePendingParticipation(identity);
    co_return true;
}

Task<void> NakamaProgressionBridge::MergeRemoteParticipationMarkersAsync(
    Storage storage, Record progression, CancellationToken token) {
    const std::optional<Identity> identity = SignedInIdentity();
    auto reading = ReadRemoteAsync<ZubrikProgressionStorage>(storage, token);
    const Record remote = co_await reading;
    if (identity && !IsCurrent(*identity))
        throw OperationCanceledException("Nakama account changed during progression merge.");
    progression->MergeParticipationMarkersFrom(remote.get());
    if (pendingMarkers && active == identity) progression->markers.Add(*pendingMarkers);
}

}
