/*
 * Moves a returning player from an old device id to the present one in two halves. ResolveAsync
 * reads the active account and, when the old id is not on it, signs in with that id and lets the
 * migrator choose which account survives. Its decision says whether FinishAsync must follow and
 * which session has to be installed first; FinishAsync then links the present id and believes only
 * a fresh read of the account. Both halves fill the shared attempt record, which ResolveAsync
 * resets and Report publishes. With the built-in migrator driving, a verified result notes the old
 * id for removal, and EnsureLegacyStickyIdUnlinkedAsync works that note off, at this start or a
 * later one.
 */
#include "backend/identity/LegacyAccountMigration.h"

#include "backend/accounts/NakamaAuthProviderMapping.h"
#include "backend/core/Errors.h"
#include "backend/core/NakamaLogger.h"
#include "backend/identity/IdentityService.h"
#include "backend/session/AccountClient.h"
#include "backend/session/NakamaApiClient.h"
#include "engine/base/EnumName.h"
#include <algorithm>

namespace Nakama {

using Decision = LegacyMigrationDecision;
using enum LegacyMigrationResult;

static LogCategory& Log() { return NakamaLogger::Auth(); }
// For log lines and failure messages only; calls to the server and comparisons need the raw id.
static std::string Shown(const std::string& deviceId) { return SecretLogFormat::Describe(deviceId); }
// Empty when the account carries no user, which AbsorbDeviceIdOwnerAsync takes as a reason to stop
// before it merges.
static std::string UserIdOf(const Account& account) { return account.user ? account.user->id : ""; }
// A null session and one with an empty token count alike as not signed in.
static bool HasToken(const SessionPtr& session) { return session && !session->token.empty(); }

// An empty id matches nothing, even if the account listed an empty one, so a missing id can't pass
// for a verified link.
static bool HasDevice(const Account& account, const std::string& deviceId) {
    return !deviceId.empty() && std::ranges::count(account.devices, deviceId, &Device::id) > 0;
}

// Within a catch block.
static bool IsCancellation(const CancellationToken& token) {
    // Once the token is cancelled, whatever error is in flight counts as its consequence, so a
    // cancelled call that fails in some other way isn't reported as a failed migration.
    return token.IsCancelled() || GrpcCallCancellation::IsCancellation(std::current_exception());
}

// Gives nullopt on an ordinary failure, because these details only describe the conflict to the
// migrator and the merge works from the session tokens alone. Cancellation errors still pass
// through.
static Task<std::optional<Account>> TryGetAccountAsync(
    std::shared_ptr<IAccountClient> client, std::string sessionToken, CancellationToken token) {
    try {
        auto fetch = client->GetAccountAsync(token, sessionToken);
        co_return co_await fetch;
    } catch (...) {
        if (GrpcCallCancellation::IsCancellation(std::current_exception())) throw;
        Log().Warn("Could not fetch legacy-account metadata for the migration conflict (non-fatal): " +
                   MessageOf(std::current_exception()));
        co_return std::nullopt;
    }
}

LegacyAccountMigration::LegacyAccountMigration(std::shared_ptr<INakamaServer> newServer, INakamaSettings newSettings,
    std::shared_ptr<IIdentityService> identity, DeviceAuthExecutor executor)
    : server(std::move(newServer)),
      settings(std::move(newSettings)),
      identityService(std::move(identity)),
      deviceAuthExecutor(std::move(executor)) {
    // The checks read the members, since the parameters were already moved from in the initializer
    // list.
    if (!server) throw ArgumentNullException("server");
    if (!settings) throw ArgumentNullException("settings");
    builtInMigrator = std::make_shared<StickyIdDeviceMigrator>(identityService, settings);
    if (!deviceAuthExecutor) throw ArgumentNullException("deviceAuthExecutor");
}

// ---- What the migrator knows; none of its faults stops a sign-in

IDeviceMigrator& LegacyAccountMigration::Migrator() {
    // Composed once and kept, so a load failure is logged once and later calls get the same
    // migrator.
    if (migrator) return *migrator;
    LegacyDeviceMigratorLookup lookup = {};
    std::string errorMessage;
    migrator = LegacyDeviceMigratorComposer::Compose(settings, builtInMigrator, lookup, errorMessage);
    if (lookup == LegacyDeviceMigratorLookup::LoadFailed)
        Log().Error(
            "Configured legacy device migrator could not be loaded: " + errorMessage +
            " Only the built-in sticky-id transition will run; returning players of the previous stack will authenticate onto a new account.");
    return *migrator;
}

void LegacyAccountMigration::LogMigratorThrew(const std::string& where) {
    Log().Exception(std::current_exception(),
        "Legacy device migrator '" + GameLegacyDeviceMigratorAdapter::NameOf(Migrator()) + "' threw " + where);
}

// A failed read is stored as an empty id and so isn't repeated by this object. IsPending is then
// false and ResolveAsync answers NotNeeded, which lets the sign-in go on without a migration.
const std::string& LegacyAccountMigration::LegacyDeviceId() {
    if (legacyDeviceId) return *legacyDeviceId;
    try {
        legacyDeviceId = Migrator().GetLegacyDeviceId();
    } catch (...) {
        LogMigratorThrew("while reading the legacy device id; treating this device as having none.");
        legacyDeviceId = "";
    }
    return *legacyDeviceId;
}

// Asked anew on each call, unlike the legacy id. A throw counts as not complete, so the attempt
// runs and the account itself shows whether anything is left to do.
bool LegacyAccountMigration::IsMigrationComplete() {
    try {
        return Migrator().IsMigrationComplete();
    } catch (...) {
        LogMigratorThrew("reading IsMigrationComplete; treating this device as not migrated.");
        return false;
    }
}

bool LegacyAccountMigration::IsPending() {
    // The order saves work: after a verified result in this object the migrator isn't asked at
    // all, and the legacy id is read only if the migrator doesn't call itself complete.
    return !migrationVerified && !IsMigrationComplete() && !LegacyDeviceId().empty();
}

// Not cached, so each caller gets the id the identity service holds at that moment; ResolveAsync
// keeps its own copy in attempt.deviceId.
std::string LegacyAccountMigration::DeviceId() const {
    return IdentityServiceExtensions::GetDeviceId(*identityService, *settings);
}

Task<SessionPtr> LegacyAccountMigration::AuthenticateAsync(
    std::shared_ptr<INakamaApiClient> client, CancellationToken token) {
    return client->AuthenticateDeviceAsync(LegacyDeviceId(), identityService->GetMavrinId(), std::move(token));
}

// ---- First half: which account it is about

Task<Decision> LegacyAccountMigration::ResolveAsync(SessionPtr currentSession, CancellationToken token) {
    // Returns without Report, so LastAttempt keeps the previous attempt and the migrator gets no
    // OnMigrationFinished call.
    if (!IsPending()) co_return Decision::Done(NotNeeded);
    // Clears ids, choice and reason of an earlier attempt, which would otherwise show up in the
    // diagnostics of this one.
    attempt = {};
    if (!HasToken(currentSession))
        co_return Decision::Done(
            ReportFailure("Legacy account migration cannot start: no authenticated session to resolve against.",
                "No active session token."));
    // Decide, the conflict and LinkIdOfNobodyAsync use this copy, so the first half works with one
    // id throughout.
    attempt.deviceId = DeviceId();
    if (attempt.deviceId.empty())
        co_return Decision::Done(ReportFailure(
            "Legacy account migration cannot complete: the current device id is empty. Retrying on the next launch.",
            "Current device id is empty."));
    try {
        auto decision = Decide(currentSession, token);
        // Awaited inside the try block, so that errors from the whole first half arrive at the
        // handlers below.
        co_return co_await decision;
    } catch (const LegacyDeviceAuthenticationTimeoutException&) {
        // Must stand before the general handler, which would turn the time-out into a Failed
        // result and hide it from the session layer.
        throw;
    } catch (...) {
        if (IsCancellation(token)) throw;
        co_return Decision::Done(ReportError(std::current_exception()));
    }
}

// Chooses by which ids the active account carries. Old and present: already migrated. Old only:
// the account is the right one and FinishAsync adds the present id. Without the old id there is a
// conflict, whose reason depends on whether the present id is there.
Task<Decision> LegacyAccountMigration::Decide(SessionPtr currentSession, CancellationToken token) {
    const auto accountClient = server->GetClient<IAccountClient>();
    if (!accountClient->IsReady()) co_return Decision::Done(ReportDeferred("IAccountClient"));
    // Passes the token of the given session, so the account read is the one the decision is about.
    auto fetch = accountClient->GetAccountAsync(token, currentSession->token);
    const Account& active = co_await fetch;
    token.ThrowIfCancelled();

    const bool hasCurrentId = HasDevice(active, attempt.deviceId);
    if (HasDevice(active, LegacyDeviceId())) {
        // No session is handed over, because the signed-in account is already the one to keep.
        if (!hasCurrentId) co_return Decision::Finish(nullptr);
        co_return Decision::Done(LogAndReport(AlreadyMigrated,
            "Legacy account migration already complete: the legacy account carries the current device id."));
    }
    const auto reason = hasCurrentId ? LegacyAccountConflictReason::DeviceIdOwnedByAnotherAccount
                                     : LegacyAccountConflictReason::LegacyAccountNotActive;
    auto decision = ResolveAndMergeAsync(accountClient, currentSession, active, reason, token);
    co_return co_await decision;
}

// Accounts, sessions and tokens come by value: a coroutine's frame owns its copies, while a
// reference could dangle after a suspension.
Task<Decision> LegacyAccountMigration::ResolveAndMergeAsync(AccountClient accountClient, SessionPtr currentSession,
    Account activeAccount, LegacyAccountConflictReason reason, CancellationToken token) {
    // Set before the first early return, so even a deferred attempt names the active user in its
    // diagnostics.
    attempt.activeUserId = currentSession->userId;
    const auto apiClient = server->GetClient<INakamaApiClient>();
    if (!apiClient->IsReady()) co_return Decision::Done(ReportDeferred("INakamaApiClient"));
    // The executor gets a function and not a running task, so it can start the sign-in with a
    // token of its own. The captured shared pointer keeps this object alive meanwhile;
    // shared_from_this throws if no shared_ptr owns the object.
    const Authentication withLegacyId = [self = shared_from_this(), apiClient](CancellationToken limit) {
        return self->AuthenticateAsync(apiClient, std::move(limit));
    };
    auto signIn = deviceAuthExecutor(withLegacyId, token);
    const SessionPtr legacySession = co_await signIn;
    if (!HasToken(legacySession))
        co_return Decision::Done(ReportFailure(
            "Legacy account migration cannot resolve the account conflict: authenticating the legacy device id returned no session. Retrying on the next launch.",
            "Legacy device auth returned no session."));
    // Both ids lead to one account even though its device list didn't show the old one. Stopping
    // here keeps an account from being merged into itself.
    if (legacySession->userId == currentSession->userId) {
        Log().Info("Legacy device id resolves to the already-authenticated account; completing without a conflict.");
        co_return Decision::Finish(nullptr);
    }

    // Set only after the comparison above, so a legacy user id in the diagnostics means that two
    // different accounts were found.
    attempt.legacyUserId = legacySession->userId;
    auto fetch = TryGetAccountAsync(accountClient, legacySession->token, token);
    const std::optional<Account>& legacyAccount = co_await fetch;
    // TryGetAccountAsync may have swallowed an error that came from the cancellation, so the token
    // is checked again before the migrator is asked.
    token.ThrowIfCancelled();
    const LegacyAccountConflict conflict{DescribeSide(currentSession->userId, true, activeAccount),
        DescribeSide(legacySession->userId, false, legacyAccount), currentSession->token, legacySession->token,
        LegacyDeviceId(), attempt.deviceId, reason};
    Log().WarnFormat("Legacy account migration needs a decision ({0}): active account '{1}' vs legacy account '{2}'.",
        EnumName(reason), currentSession->userId, legacySession->userId);
    attempt.conflictReason = reason;
    // Has its own try block so that a fault of the migrator is logged under its name. No account
    // has been merged at this point, so a later start can raise the same conflict again.
    try {
        auto choice = Migrator().ResolveConflictAsync(conflict, token);
        attempt.choice = co_await choice;
    } catch (...) {
        if (IsCancellation(token)) throw;
        LogMigratorThrew("from ResolveConflictAsync; nothing merged. Retrying on the next launch.");
        co_return Decision::Done(Report(Failed, "ResolveConflictAsync threw: " + MessageOf(std::current_exception())));
    }
    // The migrator may have taken long to answer; this is the last check of the token here before
    // CarryOut can merge accounts.
    token.ThrowIfCancelled();
    auto decision = CarryOut(*attempt.choice, accountClient, currentSession, legacySession, token);
    co_return co_await decision;
}

// The first token given to MergeAccountAsync is the account that is merged away, the second the
// one that stays. Swapping them would keep the account the migrator decided against.
Task<Decision> LegacyAccountMigration::CarryOut(LegacyMigrationChoice choice, AccountClient accountClient,
    SessionPtr active, SessionPtr legacy, CancellationToken token) {
    if (choice == LegacyMigrationChoice::KeepActiveAccount) {
        auto merge = accountClient->MergeAccountAsync(legacy->token, active->token, token);
        co_await merge;
        Log().InfoFormat(
            "Legacy account migration merged legacy account '{0}' into active account '{1}'; session unchanged.",
            legacy->userId, active->userId);
        // FinishAsync still follows, because the merge alone doesn't prove that the present id is
        // on the surviving account.
        co_return Decision::Finish(nullptr);
    }
    if (choice == LegacyMigrationChoice::KeepLegacyAccount) {
        auto merge = accountClient->MergeAccountAsync(active->token, legacy->token, token);
        co_await merge;
        Log().InfoFormat(
            "Legacy account migration merged active account '{0}' into legacy account '{1}'; handing the session over.",
            active->userId, legacy->userId);
        // The legacy session must be installed before FinishAsync, whose link and first account
        // read name no session and so act on the installed one.
        co_return Decision::Finish(legacy);
    }
    // The reason LegacyAccountNotActive means that the active account lacks the present id. When
    // another migrator is driving, its refusal leaves the accounts as they are.
    if (attempt.conflictReason == LegacyAccountConflictReason::LegacyAccountNotActive && IsBuiltInDriving()) {
        auto link = LinkIdOfNobodyAsync(accountClient, active->userId, token);
        co_await link;
    }
    Log().Info(
        "Legacy account migration declined by the migrator; nothing merged or linked. The conflict is raised again on the next launch.");
    // Aborted doesn't set migrationVerified, so the migration stays pending unless the migrator
    // itself reports it complete.
    co_return Decision::Done(Report(Aborted));
}

// The device got a new id while it was signed in, because the store of the old one was damaged. Without a link the
// new id would lead to an empty account once the session has ended.
Task<void> LegacyAccountMigration::LinkIdOfNobodyAsync(
    AccountClient accountClient, std::string userId, CancellationToken token) {
    try {
        auto link = accountClient->LinkDeviceAsync(attempt.deviceId, token);
        co_await link;
        Log().InfoFormat("Device id '{0}' was on no account; linked to the signed-in account '{1}'.",
            Shown(attempt.deviceId), userId);
    } catch (...) {
        // AlreadyExists means the id has an owner after all, and it stays there. Other errors go
        // up to ResolveAsync, which then reports Failed and not Aborted.
        if (!HasStatus(std::current_exception(), StatusCode::AlreadyExists)) throw;
    }
}

// ---- Second half: the present id goes onto that account

Task<LegacyMigrationResult> LegacyAccountMigration::FinishAsync(CancellationToken token) {
    try {
        const auto accountClient = server->GetClient<IAccountClient>();
        if (!accountClient->IsReady()) co_return ReportDeferred("IAccountClient");
        // Reads the present id anew and needs the surviving session to be installed by now.
        auto link = LinkVerifyAndReportAsync(accountClient, DeviceId(), token);
        co_return co_await link;
    } catch (...) {
        if (IsCancellation(token)) throw;
        co_return ReportError(std::current_exception());
    }
}

// What the account says afterwards counts, not what the link answered.
Task<LegacyMigrationResult> LegacyAccountMigration::LinkVerifyAndReportAsync(
    AccountClient accountClient, std::string deviceId, CancellationToken token) {
    // Stays null when the link succeeds; otherwise it keeps the rejection until the account has
    // been read.
    std::exception_ptr linkFailure;
    try {
        auto link = accountClient->LinkDeviceAsync(deviceId, token);
        co_await link;
    } catch (...) {
        // A cancellation must leave at once, as keeping it like a rejection would send one more
        // request.
        if (IsCancellation(token)) throw;
        linkFailure = std::current_exception();
    }
    auto fetch = accountClient->GetAccountAsync(token);
    const Account& account = co_await fetch;
    token.ThrowIfCancelled();
    const std::string id = Shown(deviceId);
    // Checked before the link error. If an earlier link arrived but its answer was lost, the next
    // try may be rejected although the id is there, and that still counts as Migrated.
    if (HasDevice(account, deviceId))
        co_return LogAndReport(
            Migrated, "Legacy account migration complete: device id '" + id + "' linked and verified.");
    // The id isn't on this account yet the server says it is taken, so another account owns it.
    // Only this rejection leads to a merge; others are reported as Failed.
    if (HasStatus(linkFailure, StatusCode::AlreadyExists)) {
        auto absorb = AbsorbDeviceIdOwnerAsync(accountClient, deviceId, account, linkFailure, token);
        co_return co_await absorb;
    }
    if (linkFailure)
        co_return ReportFailure(
            Format("Legacy account migration failed to link device id '{0}': {1}. Retrying on the next launch.", id,
                MessageOf(linkFailure)),
            "Link rejected: " + MessageOf(linkFailure));
    co_return ReportFailure("Legacy account migration could not verify device id '" + id +
                                "' on the account after linking. Retrying on the next launch.",
        "Device id not present on the account after linking.");
}

// Accounts of older builds are older than whatever belongs to a present id. A younger one was made by the sign-in
// with the old id, maybe at an earlier start.
static bool IsYounger(const Account& account, const Account& owner) {
    // Only createdAt of the two descriptions is used. Created in 2024 against 2021 gives true;
    // equal or unknown dates give false, and the caller then goes on to merge.
    const auto created = DescribeSide("", false, account).createdAt, before = DescribeSide("", false, owner).createdAt;
    return created && before && *created > *before;
}

// Frees the id by merging the account that owns it into the signed-in one.
Task<LegacyMigrationResult> LegacyAccountMigration::AbsorbDeviceIdOwnerAsync(AccountClient accountClient,
    std::string deviceId, Account surviving, std::exception_ptr linkFailure, CancellationToken token) {
    // Signs in with the contested id to reach its owner, then takes one of three ways: the owner
    // is the surviving account and is read again, the owner is older and becomes the session to
    // return to, or it is merged in.
    const std::string id = Shown(deviceId), survivingUserId = UserIdOf(surviving);
    // Checked before anything is changed, because ReportAbsorbed needs this id to tell whether the
    // session still addresses the same account after the merge.
    if (survivingUserId.empty())
        co_return ReportOwnerOutOfReach(id,
            "the surviving account's user id is unknown, so the merge cannot be verified. Retrying on the next launch.",
            "and the surviving user id is unknown.");
    const auto apiClient = server->GetClient<INakamaApiClient>();
    if (!apiClient->IsReady())
        co_return ReportOwnerOutOfReach(id,
            "INakamaApiClient is not ready, so the account owning it cannot be reached.",
            "and the API client is not ready.");
    // The id is captured by value and this object by shared pointer, so both last as long as the
    // executor holds the function.
    const Authentication withOwnId = [self = shared_from_this(), apiClient, deviceId](CancellationToken limit) {
        return apiClient->AuthenticateDeviceAsync(deviceId, self->identityService->GetMavrinId(), std::move(limit));
    };
    auto signIn = deviceAuthExecutor(withOwnId, token);
    const SessionPtr owner = co_await signIn;
    if (!HasToken(owner))
        co_return ReportOwnerOutOfReach(id,
            "authenticating it returned no session, so the account owning it cannot be merged in.",
            "that could not be authenticated.");

    // Merging would mean merging the account into itself, so one more read decides whether the id
    // is there.
    if (owner->userId == survivingUserId) {
        Log().Info(
            "Device id '" + id + "' already belongs to the surviving account; re-verifying rather than merging.");
        auto fetch = accountClient->GetAccountAsync(token);
        const Account& account = co_await fetch;
        if (HasDevice(account, deviceId))
            co_return LogAndReport(
                Migrated, "Legacy account migration complete: device id '" + id + "' verified on the account.");
        co_return Report(
            BlockedByDeviceIdOwner, "Device id '" + id + "' could not be verified and is reported as owned elsewhere.");
    }

    // Read with the owner's own token; a call without one would return the installed account.
    auto fetchOwner = accountClient->GetAccountAsync(token, owner->token);
    const Account& ownerAccount = co_await fetchOwner;
    if (IsYounger(surviving, ownerAccount)) {
        Log().WarnFormat(
            "Device id '{0}' is owned by account '{1}', which is older than '{2}'; returning to it, nothing merged.",
            id, owner->userId, survivingUserId);
        // Merging here would fold the older account into the younger one. The session layer
        // collects this session through TakeSessionToReturnTo, installs it and resolves again.
        sessionToReturnTo = owner;
        co_return Report(
            BlockedByDeviceIdOwner, "Device id '" + id + "' is owned by an older account; the session returns to it.");
    }

    Log().WarnFormat(
        "Device id '{0}' is owned by account '{1}'; merging that account into the surviving one to free it.", id,
        owner->userId);
    // No target token is given, so the merge goes into the account of the installed session.
    auto merge = accountClient->MergeAccountAsync(owner->token, std::nullopt, token);
    co_await merge;
    // Set only once the merge has returned, so the diagnostics never name an absorbed account
    // after a failed merge.
    attempt.absorbedDeviceOwnerUserId = owner->userId;
    auto fetch = accountClient->GetAccountAsync(token);
    const Account& merged = co_await fetch;
    // The id isn't linked a second time; it is expected to come over with the merge, and the fresh
    // read shows whether it did.
    co_return ReportAbsorbed(merged, deviceId, survivingUserId, linkFailure);
}

LegacyMigrationResult LegacyAccountMigration::ReportAbsorbed(const Account& merged, const std::string& deviceId,
    const std::string& survivingUserId, const std::exception_ptr& linkFailure) {
    const std::string id = Shown(deviceId), owner = attempt.absorbedDeviceOwnerUserId;
    // The user is compared before the device. Had the session moved to the absorbed owner, the id
    // could well be on that account, and the device check alone would report Migrated for the
    // wrong one.
    if (UserIdOf(merged) != survivingUserId) {
        const std::string user = UserIdOf(merged).empty() ? "unknown" : UserIdOf(merged);
        Log().ErrorFormat(
            "Absorbing account '{0}' left the session on user '{1}' instead of '{2}'. Not recording a migration: the session no longer addresses the account this attempt was resolving.",
            owner, user, survivingUserId);
        return Report(
            BlockedByDeviceIdOwner, Format("Merge moved the session to '{0}', expected '{1}'.", user, survivingUserId));
    }
    if (HasDevice(merged, deviceId))
        return LogAndReport(Migrated,
            Format(
                "Legacy account migration complete: absorbed account '{0}' and verified device id '{1}' on surviving account '{2}'.",
                owner, id, survivingUserId));
    Log().ErrorFormat(
        "Absorbed account '{0}' but device id '{1}' is still not on the surviving account. Original rejection: {2}",
        owner, id, MessageOf(linkFailure));
    return Report(
        BlockedByDeviceIdOwner, "Device id '" + id + "' not present after absorbing the account that owned it.");
}

// ---- Reports

LegacyMigrationResult LegacyAccountMigration::Report(LegacyMigrationResult result, std::string failureMessage) {
    // From here on IsPending is false for the life of this object. Failed, Aborted and
    // BlockedByDeviceIdOwner leave it open for another try.
    if (result == Migrated || result == AlreadyMigrated) migrationVerified = true;
    attempt.result = result;
    // Reads the stored field and not LegacyDeviceId(), so reporting can't set off a first read of
    // the id.
    attempt.legacyDeviceId = legacyDeviceId.value_or("");
    attempt.failureMessage = std::move(failureMessage);
    // A copy, so whoever holds LastAttempt doesn't see it change when the next attempt begins.
    lastAttempt = std::make_shared<LegacyMigrationDiagnostics>(attempt);
    try {
        // Comes after the attempt is published, and a throw is only logged, so the migrator can't
        // change the result.
        Migrator().OnMigrationFinished(result);
    } catch (...) {
        LogMigratorThrew("from OnMigrationFinished(" + EnumName(result) + ").");
    }
    return result;
}

// Used for Migrated and AlreadyMigrated only, when the present id has been seen on the account.
// Noting the unlink any earlier could cost the player the one id that still leads there.
LegacyMigrationResult LegacyAccountMigration::LogAndReport(LegacyMigrationResult result, const std::string& message) {
    Log().Info(message);
    NotePendingUnlinkForBuiltIn();
    return Report(result);
}

// The first text is the full log line, the second the short one kept in the diagnostics.
LegacyMigrationResult LegacyAccountMigration::ReportFailure(const std::string& line, std::string failureMessage) {
    Log().Error(line);
    return Report(Failed, std::move(failureMessage));
}

// A client that isn't ready is logged as a warning only, but the result is Failed, so the
// migration stays pending.
LegacyMigrationResult LegacyAccountMigration::ReportDeferred(const std::string& clientName) {
    Log().Warn("Legacy account migration deferred: " + clientName + " is not ready.");
    return Report(Failed, clientName + " is not ready.");
}

LegacyMigrationResult LegacyAccountMigration::ReportError(const std::exception_ptr& error) {
    Log().Exception(error, "Legacy account migration failed; retrying on the next launch.");
    return Report(Failed, MessageOf(error));
}

// The last two texts finish a sentence begun here: "and the API client is not ready." becomes
// "Device id '...' is owned by another account and the API client is not ready."
LegacyMigrationResult LegacyAccountMigration::ReportOwnerOutOfReach(
    const std::string& shownId, const char* why, const char* inShort) {
    Log().ErrorFormat("Legacy account migration cannot free device id '{0}': {1}", shownId, why);
    return Report(BlockedByDeviceIdOwner, Format("Device id '{0}' is owned by another account {1}", shownId, inShort));
}

// ---- Unlinking the old id, which other devices may share

bool LegacyAccountMigration::IsBuiltInDriving() {
    // A chain is judged by its active member. The cast gives null for a migrator that isn't a
    // chain, and that one is then compared directly.
    const auto* chain = dynamic_cast<const ChainedLegacyDeviceMigrator*>(&Migrator());
    return (chain ? chain->Active() : &Migrator()) == builtInMigrator.get();
}

void LegacyAccountMigration::NotePendingUnlinkForBuiltIn() {
    // With equal ids the unlink would remove the present id itself. The user id is stored too, so
    // that a later start can tell whether the right account is signed in.
    if (IsBuiltInDriving() && LegacyDeviceId() != DeviceId())
        builtInMigrator->NotePendingUnlink(LegacyDeviceId(), server->UserId());
}

Task<void> LegacyAccountMigration::EnsureLegacyStickyIdUnlinkedAsync(CancellationToken token) {
    // Works from the note in the built-in migrator and not from this attempt, so it also finishes
    // what an earlier start left undone.
    const std::string legacyId = builtInMigrator->PendingUnlinkLegacyId();
    if (legacyId.empty()) co_return;
    // The present id may have become the old one again since the note was made; unlinking it then
    // would take away the id this device signs in with.
    if (legacyId == DeviceId()) {
        Log().Warn("Sticky-id unlink skipped: the pending legacy id equals the current device id. Clearing it.");
        builtInMigrator->ClearPendingUnlink();
        co_return;
    }
    try {
        auto unlink = Unlink(legacyId, token);
        co_await unlink;
    } catch (...) {
        // Other errors are logged and the note stays. They don't raise the attempt counter, which
        // counts only an unlink that didn't stick or an account that wasn't the noted one.
        if (IsCancellation(token)) throw;
        Log().WarnFormat("Sticky-id unlink of legacy id '{0}' failed: {1}. Retrying on the next launch.",
            Shown(legacyId), MessageOf(std::current_exception()));
    }
}

Task<void> LegacyAccountMigration::Unlink(std::string legacyId, CancellationToken token) {
    const auto accountClient = server->GetClient<IAccountClient>();
    if (!accountClient->IsReady()) {
        Log().Warn("Sticky-id unlink deferred: IAccountClient is not ready.");
        co_return;
    }
    auto fetch = accountClient->GetAccountAsync(token);
    const Account& account = co_await fetch;
    // An absent id may mean that the work is done or that another account is signed in;
    // NoteLegacyIdAbsent tells the two apart.
    if (!HasDevice(account, legacyId)) {
        NoteLegacyIdAbsent(Shown(legacyId), UserIdOf(account));
        co_return;
    }
    auto unlink = accountClient->UnlinkDeviceAsync(legacyId, false, token);
    const UnlinkDeviceResult& result = co_await unlink;
    auto verify = accountClient->GetAccountAsync(token);
    const Account& afterwards = co_await verify;
    // The second read decides; the status of the unlink call only goes into the log.
    if (HasDevice(afterwards, legacyId)) {
        NoteUnlinkDidNotStick(Shown(legacyId), UserIdOf(account), result.status);
        co_return;
    }
    Log().InfoFormat(
        "Sticky-id transition hardened: legacy sticky id '{0}' unlinked from the account and verified gone. Older builds can no longer reach it through that id.",
        Shown(legacyId));
    // Cleared last. If the read above fails after a successful unlink, the note survives, and the
    // next start finds the id absent from the noted account and clears it then.
    builtInMigrator->ClearPendingUnlink();
}

static std::string OrNone(const std::string& userId) { return userId.empty() ? "<none>" : userId; }

void LegacyAccountMigration::NoteUnlinkDidNotStick(
    const std::string& shownId, const std::string& userId, UnlinkDeviceStatus status) {
    // Counted before the comparison. With a limit of 3, counts 1 and 2 keep the note for another
    // start and 3 gives up, so an id that can't be removed isn't tried forever.
    const int attempts = builtInMigrator->IncrementUnlinkAttempts();
    if (attempts < StickyIdDeviceMigrator::MaxUnlinkAttempts)
        return Log().WarnFormat(
            "Sticky-id unlink of legacy id '{0}' did not stick (status: {1}); the id is still on the account. Retrying on the next launch (attempt {2}/{3}).",
            shownId, EnumName(status), attempts, StickyIdDeviceMigrator::MaxUnlinkAttempts);
    Log().ErrorFormat(
        "Sticky-id unlink of legacy id '{0}' given up after {1} launches: the unlink did not stick (last status: {2}) and account '{3}' still carries the legacy id — typically because it is the account's only login method. Older builds and colliding devices can still reach this account through that id.",
        shownId, attempts, EnumName(status), OrNone(userId));
    builtInMigrator->AbandonPendingUnlink();
}

void LegacyAccountMigration::NoteLegacyIdAbsent(const std::string& shownId, const std::string& userId) {
    const std::string owner = PendingUnlinkUserId();
    // Without a noted user, or with that user signed in, absence means there is nothing left to
    // do. If 'A' was noted and 'B' is signed in, it proves nothing about 'A', so the note is kept.
    if (owner.empty() || owner == userId) {
        Log().InfoFormat("Sticky-id unlink: legacy sticky id '{0}' is not on account '{1}'; nothing to unlink.",
            shownId, OrNone(userId));
        return builtInMigrator->ClearPendingUnlink();
    }
    // The same counter as in NoteUnlinkDidNotStick, so launches of both kinds add up towards one
    // limit.
    const int attempts = builtInMigrator->IncrementUnlinkAttempts();
    if (attempts < StickyIdDeviceMigrator::MaxUnlinkAttempts)
        return Log().WarnFormat(
            "Sticky-id unlink of legacy id '{0}' is pending for account '{1}' but the current account is '{2}'; will retry when that account is active again (attempt {3}/{4}).",
            shownId, owner, OrNone(userId), attempts, StickyIdDeviceMigrator::MaxUnlinkAttempts);
    Log().ErrorFormat(
        "Sticky-id unlink of legacy id '{0}' given up after {1} launches: its account '{2}' has not been active again (deleted or merged away). If that account still exists it may still carry the legacy id.",
        shownId, attempts, owner);
    builtInMigrator->AbandonPendingUnlink();
}

}
