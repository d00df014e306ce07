/*
 * Works out whether an older device id is still to be tried, and records when that is settled. The
 * built-in migrator compares the legacy id with the current one and keeps its state in the
 * preferences, with a second mark of completion in the identity service. The chain asks it before
 * the game's migrator and remembers which of them gave an id, so GetLegacyDeviceId has to run
 * before a conflict or a result can reach the right one. The pending unlink is a record of its
 * own, which completing the transition leaves alone.
 */
#include "backend/identity/DeviceMigrators.h"

#include "backend/core/NakamaLogger.h"
#include "backend/identity/IdentityService.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"

namespace Nakama {

static LogCategory& Log() { return NakamaLogger::Auth(); }

// The readers here take an empty text as "not set", so an empty value removes the key.
static void SetOrDelete(const char* key, const std::string& value) {
    if (value.empty()) Preferences::DeleteKey(key);
    else Preferences::SetText(key, value);
}

// ---- The built-in transition

StickyIdDeviceMigrator::StickyIdDeviceMigrator(std::shared_ptr<IIdentityService> identity, INakamaSettings newSettings)
    : identityService(std::move(identity)), settings(std::move(newSettings)) {
    if (!identityService) throw ArgumentNullException("identityService");
    if (!settings) throw ArgumentNullException("settings");
}

std::string StickyIdDeviceMigrator::DeviceId() const {
    return IdentityServiceExtensions::GetDeviceId(*identityService, *settings);
}

std::string StickyIdDeviceMigrator::GetLegacyDeviceId() const {
    // A seeded id wins and isn't compared with the current one, so it is returned even if the two
    // are equal.
    const std::string seeded = Preferences::GetText(LegacyIdOverrideKey);
    if (!seeded.empty()) return seeded;
    const std::string derived = IdentityServiceExtensions::GetLegacyDeviceId(*identityService, *settings);
    // With a derived id "A" and a current id "B" the answer is "A"; with "B" and "B" there is
    // nothing to move from, and it is empty.
    return derived.empty() || derived == DeviceId() ? "" : derived;
}

void StickyIdDeviceMigrator::SetLegacyDeviceId(const std::string& deviceId) {
    SetOrDelete(LegacyIdOverrideKey, deviceId);
    SaveOrLog();
}

// Completion holds for one device id: a rotated one opens the migration again.
bool StickyIdDeviceMigrator::IsRecordedAsComplete() const {
    const std::string deviceId = DeviceId();
    // Either record is enough. Without the check for an empty id, a device whose id isn't
    // available would match a record that was never written, and count as migrated.
    return !deviceId.empty() && (MigratedTo() == deviceId || identityService->GetMigratedStickyId() == deviceId);
}

bool StickyIdDeviceMigrator::IsMigrationComplete() const {
    // Having no legacy id counts as complete too, though nothing is written for it. Once
    // completion is recorded, seeding a legacy id doesn't reopen the migration;
    // SetMigrationComplete(false) has to clear the records first.
    return IsRecordedAsComplete() || GetLegacyDeviceId().empty();
}

void StickyIdDeviceMigrator::SetMigrationComplete(bool complete) {
    const std::string deviceId = complete ? DeviceId() : "";
    // An empty id would erase both records below, which is what passing false does, so completion
    // is refused until the id is known.
    if (complete && deviceId.empty())
        return Log().Warn(
            "Sticky-id transition: cannot record completion, the current sticky id is not available yet.");
    // This comes first: if it throws, the preferences still hold their former state.
    identityService->SetMigratedStickyId(deviceId);
    SetOrDelete(MigratedStickyIdKey, deviceId);
    if (complete) Preferences::DeleteKey(TransitionArmedKey);
    SaveOrLog();
}

Task<LegacyMigrationChoice> StickyIdDeviceMigrator::ResolveConflictAsync(LegacyAccountConflict, CancellationToken) {
    return Task<LegacyMigrationChoice>::FromResult(LegacyMigrationChoice::Abort);
}

void StickyIdDeviceMigrator::OnMigrationFinished(LegacyMigrationResult result) {
    using enum LegacyMigrationResult;
    if (result == Aborted)
        Log().Info(
            "Sticky-id transition declined: the account reached through the legacy sticky id is not provably this player's. Recording the current sticky id as migrated; nothing was merged.");
    // A declined transition is as final as a successful one. Results not named here change
    // nothing, so the legacy id can be tried again.
    if (result == Aborted || result == Migrated || result == AlreadyMigrated) SetMigrationComplete(true);
}

// A legacy id that a tester has seeded stays pending, whatever launches and logouts come.
bool StickyIdDeviceMigrator::IsDerivedTransitionPending() const {
    return Preferences::GetText(LegacyIdOverrideKey).empty() && !IsMigrationComplete();
}

// With id "B", a launch that has a session arms the transition for "B", and a later launch without
// one keeps it pending. A first launch without a session closes it. If the id becomes "C", the
// mark for "B" no longer matches, and the session decides afresh.
void StickyIdDeviceMigrator::NoteLaunch(bool hasStoredSession) {
    if (IsRecordedAsComplete()) return SetMigrationComplete(true);  // in both places, one of which may have been lost
    if (!IsDerivedTransitionPending()) return;
    const std::string deviceId = DeviceId();
    if (TransitionArmedFor() == deviceId) {
        if (!hasStoredSession)
            Log().Info(
                "No stored Nakama session, but the sticky-id transition was armed by an earlier launch that had one; keeping it pending so the legacy sticky id is still tried.");
    } else if (hasStoredSession) {
        // The id is stored rather than a flag, so that the mark lapses when the id changes.
        Preferences::SetText(TransitionArmedKey, deviceId);
        SaveOrLog();
    } else {
        SetMigrationComplete(true);
        Log().Info(
            "No stored Nakama session on this install, so there is nothing to recover through the legacy sticky id. Recording the current sticky id as migrated; the legacy id is never tried.");
    }
}

void StickyIdDeviceMigrator::NoteLogout() {
    if (!IsDerivedTransitionPending()) return;
    // This also removes the armed mark, which would otherwise keep the transition pending at the
    // next launch, when the session is gone.
    SetMigrationComplete(true);
    Log().Info(
        "Logout while the sticky-id transition was pending: recording the current sticky id as migrated so the legacy sticky id cannot recover the account the player just left.");
}

// ---- The unlink that follows it

static void DeleteUnlinkKeys() {
    using Keys = StickyIdDeviceMigrator;
    // UnlinkAbandonedKey is left out on purpose of this list: AbandonPendingUnlink writes it just
    // before these keys go.
    for (const char* key : {Keys::UnlinkPendingKey, Keys::UnlinkPendingUserKey, Keys::UnlinkPendingAttemptsKey})
        Preferences::DeleteKey(key);
}

void StickyIdDeviceMigrator::NotePendingUnlink(const std::string& legacyDeviceId, const std::string& userId) {
    if (legacyDeviceId.empty()) return;
    Preferences::SetText(UnlinkPendingKey, legacyDeviceId);
    // An empty user removes the previous one, so the new legacy id is never paired with the user
    // of an older record.
    SetOrDelete(UnlinkPendingUserKey, userId);
    // The attempts belong to one pending unlink, so a new one starts its own count.
    Preferences::DeleteKey(UnlinkPendingAttemptsKey);
    Preferences::DeleteKey(UnlinkAbandonedKey);
    SaveOrLog();
}

void StickyIdDeviceMigrator::ClearPendingUnlink() {
    DeleteUnlinkKeys();
    SaveOrLog();
}

void StickyIdDeviceMigrator::AbandonPendingUnlink() {
    // The id has to be copied before the clearing below deletes it. With nothing pending, an
    // earlier abandoned id stays as it was.
    if (const std::string legacyId = PendingUnlink(); !legacyId.empty())
        Preferences::SetText(UnlinkAbandonedKey, legacyId);
    ClearPendingUnlink();
}

int StickyIdDeviceMigrator::IncrementUnlinkAttempts() {
    // Only counts; comparing the result with MaxUnlinkAttempts is up to the caller.
    const int attempts = Preferences::GetInt(UnlinkPendingAttemptsKey) + 1;
    Preferences::SetInt(UnlinkPendingAttemptsKey, attempts);
    SaveOrLog();
    return attempts;
}

bool StickyIdDeviceMigrator::ClearPendingUnlinkForDeletedAccount(const std::string& deletedUserId) {
    // An unlink that was noted without a user matches no deleted account and stays pending.
    if (PendingUnlink().empty() || deletedUserId.empty() || PendingUnlinkUser() != deletedUserId) return false;
    DeleteUnlinkKeys();
    SaveOrLog();
    return true;
}

std::string StickyIdDeviceMigrator::PendingUnlink() { return Preferences::GetText(UnlinkPendingKey); }
std::string StickyIdDeviceMigrator::PendingUnlinkUser() { return Preferences::GetText(UnlinkPendingUserKey); }
std::string StickyIdDeviceMigrator::AbandonedUnlink() { return Preferences::GetText(UnlinkAbandonedKey); }
std::string StickyIdDeviceMigrator::TransitionArmedFor() { return Preferences::GetText(TransitionArmedKey); }
std::string StickyIdDeviceMigrator::MigratedTo() { return Preferences::GetText(MigratedStickyIdKey); }

// ---- The game's migrator, and the chain

GameLegacyDeviceMigratorAdapter::GameLegacyDeviceMigratorAdapter(std::shared_ptr<ILegacyDeviceMigrator> newGame)
    : game(std::move(newGame)) {
    if (!game) throw ArgumentNullException("game");
}

std::string GameLegacyDeviceMigratorAdapter::NameOf(const IDeviceMigrator& migrator) {
    const auto* adapter = dynamic_cast<const GameLegacyDeviceMigratorAdapter*>(&migrator);
    // Dereferencing the wrapped pointer makes typeid give the class of the game's object, not its
    // interface.
    return ReadableName(adapter ? typeid(*adapter->game) : typeid(migrator));
}

// Within a catch block.
static void LogThrew(const IDeviceMigrator& migrator, const std::string& where) {
    Log().Exception(std::current_exception(),
        "Legacy device migrator '" + GameLegacyDeviceMigratorAdapter::NameOf(migrator) + "' threw " + where);
}

static bool IsComplete(const IDeviceMigrator& migrator) {
    try {
        return migrator.IsMigrationComplete();
    } catch (...) {
        LogThrew(migrator, "reading IsMigrationComplete; treating it as not migrated.");
        // A migrator that can't answer counts as unfinished, so an error never closes the
        // migration.
        return false;
    }
}

static std::string PendingLegacyDeviceId(const IDeviceMigrator& migrator) {
    try {
        // Both calls stand inside the try: a failure in either yields no id, and the chain goes on
        // to the next migrator.
        return migrator.IsMigrationComplete() ? "" : migrator.GetLegacyDeviceId();
    } catch (...) {
        LogThrew(migrator, "while resolving its legacy device id; skipping it for this attempt.");
        return "";
    }
}

ChainedLegacyDeviceMigrator::ChainedLegacyDeviceMigrator(
    std::shared_ptr<IDeviceMigrator> newFirst, std::shared_ptr<IDeviceMigrator> newSecond)
    : first(std::move(newFirst)), second(std::move(newSecond)) {
    if (!first) throw ArgumentNullException("first");
    if (!second) throw ArgumentNullException("second");
}

bool ChainedLegacyDeviceMigrator::IsMigrationComplete() const {
    // Once one is chosen, it alone decides. If the first was chosen and is now complete, this is
    // true even while the second has an id pending; the next GetLegacyDeviceId moves on to that
    // one.
    return active ? IsComplete(*active) : IsComplete(*first) && IsComplete(*second);
}

void ChainedLegacyDeviceMigrator::SetMigrationComplete(bool complete) {
    try {
        // The first migrator keeps its own record and isn't touched. An exception is logged and
        // goes no further.
        second->SetMigrationComplete(complete);
    } catch (...) {
        LogThrew(*second, Format("from SetMigrationComplete({0}).", complete));
    }
}

std::string ChainedLegacyDeviceMigrator::GetLegacyDeviceId() const {
    for (IDeviceMigrator* migrator : {first.get(), second.get()}) {
        std::string id = PendingLegacyDeviceId(*migrator);
        if (id.empty()) continue;
        // Remembered although the method is const, because Driver sends the conflict and the
        // result to this migrator. The pointer doesn't own it; first and second keep it alive.
        active = migrator;
        return id;
    }
    // Drops the choice of an earlier attempt: Driver falls back to the first migrator, and
    // completion again needs both.
    active = nullptr;
    return "";
}

LegacyDeviceMigratorLookup LegacyDeviceMigratorLocator::TryGet(
    INakamaSettings settings, std::shared_ptr<ILegacyDeviceMigrator>& migrator, std::string& errorMessage) {
    errorMessage.clear();
    migrator = LegacyDeviceMigratorRegistry::Migrator();
    // A registered migrator is used whatever the settings say; they only serve to tell "none
    // wanted" from "one named but not registered".
    if (migrator) return LegacyDeviceMigratorLookup::Found;
    if (!settings) settings = NakamaSettings::Load();
    if (!settings || settings->legacyDeviceMigratorClass.empty()) return LegacyDeviceMigratorLookup::NotConfigured;
    errorMessage =
        "LegacyDeviceMigratorClass '" + settings->legacyDeviceMigratorClass +
        "' is set but no migrator was registered for the player build. Register it with LegacyDeviceMigratorRegistry::Register early during start-up.";
    return LegacyDeviceMigratorLookup::LoadFailed;
}

std::shared_ptr<IDeviceMigrator> LegacyDeviceMigratorComposer::Compose(const INakamaSettings& settings,
    std::shared_ptr<IDeviceMigrator> builtIn, LegacyDeviceMigratorLookup& lookup, std::string& errorMessage) {
    std::shared_ptr<ILegacyDeviceMigrator> game;
    lookup = LegacyDeviceMigratorLocator::TryGet(settings, game, errorMessage);
    // This covers LoadFailed as well: the built-in migrator works on alone, and the caller learns
    // of the failure from lookup and errorMessage.
    if (!game) return builtIn;
    // The order matters: the built-in id is tried first, while an id or completion set on the
    // chain reaches the game's migrator.
    return std::make_shared<ChainedLegacyDeviceMigrator>(
        std::move(builtIn), std::make_shared<GameLegacyDeviceMigratorAdapter>(std::move(game)));
}

}
