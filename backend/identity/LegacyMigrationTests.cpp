/*
 * Plays the start of a returning player against a test backend, and checks the result of the
 * migration, who owns each device id and what is logged. MigrationTest takes the part of the
 * session layer: Begin builds a new migration and notes the start; Launch signs in, resolves,
 * finishes if the decision asks for it, and then sees to the unlink of the old id. Accounts must
 * be set up before Launch, since the ownership it finds decides the outcome. Another Begin or
 * Launch stands for a later start.
 */
#include "backend/identity/IdentityPackage.h"
#include "backend/identity/LegacyAccountMigration.h"
#include "backend/standin/StandInAccounts.h"
#include "engine/base/LogWatch.h"
#include "engine/base/Text.h"
#include "tests/backend/OnlineTest.h"
#include <doctest/doctest.h>

using namespace Nakama;
using enum LegacyMigrationResult;
using Choice = LegacyMigrationChoice;

namespace {
// The game's own migrator, from a device id of an older stack.
struct GameMigrator final : ILegacyDeviceMigrator {
    bool IsMigrationComplete() const override { return isBroken ? throw IOException("broken") : isComplete; }
    void SetMigrationComplete(bool complete) override { isComplete = complete; }
    std::string GetLegacyDeviceId() const override { return "old-stack"; }
    void SetLegacyDeviceId(const std::string&) override {}
    // Keeps the conflict before it answers, so a test can inspect it even when no choice is set.
    // In that case the exception leaves the call itself, not a failed task.
    Task<Choice> ResolveConflictAsync(LegacyAccountConflict conflict, CancellationToken) override {
        asked = conflict;
        return choice ? Task<Choice>::FromResult(*choice) : throw IOException("no screen");
    }
    void OnMigrationFinished(LegacyMigrationResult result) override { told.push_back(result); }

    bool isComplete = false, isBroken = false;
    std::optional<Choice> choice;
    std::optional<LegacyAccountConflict> asked;
    std::vector<LegacyMigrationResult> told;
};

// Drives the migration as the session layer does at each start.
struct MigrationTest : OnlineTest {
    MigrationTest() { Connect(); }
    // The first id picks the account, so the list must not be empty. The order of these calls
    // matters where a test expects user-1 and user-2.
    std::string AccountWith(const std::vector<std::string>& deviceIds) {
        const std::string userId = accounts.FindOrCreate({"device", deviceIds.front()});
        for (const std::string& id : deviceIds) accounts.Link(userId, {"device", id});
        return userId;
    }
    std::string Owner(const std::string& deviceId) const { return accounts.UserOf({"device", deviceId}); }
    // Replaces the migration with a new object, so the last attempt held by the previous one is
    // gone. What a later start still knows has to come from outside it.
    void Begin(bool hasStoredSession) {
        migration = std::make_shared<LegacyAccountMigration>(server, NakamaSettings::Load(),
            IdentityPackage::IdentityService(),
            [this](LegacyAccountMigration::Authentication signIn, CancellationToken token) {
                // The flag is read when the sign-in runs, not when the migration is built. While
                // it is set, signIn isn't called at all.
                return timesOut ? Task<SessionPtr>::FromException(LegacyDeviceAuthenticationTimeoutException(nullptr))
                                : signIn(token);
            });
        migration->NoteLaunch(hasStoredSession);
    }
    LegacyMigrationResult Launch(const std::string& storedUserId, CancellationToken token = {}) {
        Begin(true);
        SignIn(storedUserId);
        const auto session = std::make_shared<Session>(Session{*player->token, "", storedUserId});
        const LegacyMigrationDecision decision = ResultOf(migration->ResolveAsync(session, token));
        // The survivor may be the other account; signing in to it lets a test read the outcome
        // from player->userId.
        if (decision.survivingSession) SignIn(decision.survivingSession->userId);
        // Without shouldFinish the decision must carry a result, as reading an empty optional is
        // undefined.
        const LegacyMigrationResult result =
            decision.shouldFinish ? ResultOf(migration->FinishAsync(token)) : *decision.result;
        ResultOf(migration->EnsureLegacyStickyIdUnlinkedAsync(token));
        return result;
    }
    // Call it before Launch, whose own Begin then builds a migration with the migrator already
    // registered.
    std::shared_ptr<GameMigrator> UseGameMigrator() {
        Begin(false);  // closes the built-in transition
        const auto migrator = std::make_shared<GameMigrator>();
        LegacyDeviceMigratorRegistry::Register(migrator);
        return migrator;
    }

    StandInAccounts& accounts = backend.Service<StandInAccounts>();
    // Copied once, before the constructor's body connects, so they keep their values when a test
    // resets the sticky id.
    const std::string current = IdentityPackage::IdentityService()->GetStickyId(),
                      legacy = IdentityPackage::IdentityService()->GetLegacyStickyId();
    std::shared_ptr<LegacyAccountMigration> migration;
    bool timesOut = false;
    void OnEnding() override {
        migration = nullptr;
        OnlineTest::OnEnding();
    }
};
}

TEST_CASE("a returning player keeps the account: the new id is linked, the old one unlinked, and neither is logged") {
    MigrationTest game;
    const LogWatch log(LogLevel::Debug);
    const std::string userId = game.AccountWith({game.legacy});
    CHECK(game.Launch(userId) == Migrated);
    CHECK(game.Owner(game.current) == userId);
    CHECK(game.Owner(game.legacy) == "");
    CHECK(game.migration->LastAttempt()->legacyDeviceId == game.legacy);
    CHECK(log.Has("Sticky-id transition hardened"));
    CHECK(!log.Has(game.current));
    CHECK(!log.Has(game.legacy));

    game.Kill();
    // Counted after Kill, so the comparison below means that the whole second launch, its sign-in
    // included, made no backend call.
    const size_t calls = game.backend.Calls().size();
    CHECK(game.Launch(userId) == NotNeeded);
    CHECK(game.backend.Calls().size() == calls);
    CHECK(!game.migration->LastAttempt());
}

TEST_CASE("the old id is tried only where an earlier launch had a session, and never after a logout") {
    MigrationTest game;
    SUBCASE("fresh installation") {
        // The first start decides: without a session it closes the transition, and a session at
        // the second start doesn't reopen it.
        game.Begin(false);
        game.Kill();
        game.Begin(true);
        CHECK(!game.migration->IsPending());
    }
    SUBCASE("tokens lost") {
        game.Begin(true);
        game.Kill();
        game.Begin(false);
        REQUIRE(game.migration->IsPending());
        const std::string userId = game.AccountWith({game.legacy});
        CHECK(ResultOf(game.migration->AuthenticateAsync(game.Client<INakamaApiClient>(), {}))->userId == userId);
        game.migration->NoteLogout();
        CHECK(!game.migration->IsPending());
        // A reset opens the transition again on the same object, with no new NoteLaunch, until the
        // next logout.
        IdentityPackage::IdentityService()->ResetStickyId();
        CHECK(game.migration->IsPending());
        game.migration->NoteLogout();
        CHECK(!game.migration->IsPending());
    }
    SUBCASE("seeded by a tester") {
        // An id set by hand stays pending through both events that otherwise close the transition:
        // a start without a session and a logout.
        StickyIdDeviceMigrator(IdentityPackage::IdentityService(), NakamaSettings::Load()).SetLegacyDeviceId("seeded");
        game.Begin(false);
        game.migration->NoteLogout();
        CHECK(game.migration->IsPending());
    }
    SUBCASE("without sticky ids") {
        NakamaSettings::Load()->useStickyId = false;
        game.Begin(true);
        CHECK(!game.migration->IsPending());
    }
}

TEST_CASE("the built-in transition never merges: an account without the old id is left alone for good") {
    MigrationTest game;
    SUBCASE("both ids") {
        CHECK(game.Launch(game.AccountWith({game.legacy, game.current})) == AlreadyMigrated);
        CHECK(game.Owner(game.legacy) == "");
    }
    // Doctest tells subcases apart by name as well as by place, so each turn needs a name of its
    // own, or the second value would be passed over.
    for (const bool hasCurrent : {true, false}) {
        SUBCASE(hasCurrent ? "the new id" : "neither") {
            // The signed-in account lacks the old id in both turns. If it holds the new id, the
            // reason is DeviceIdOwnedByAnotherAccount; if it holds just the tablet's,
            // LegacyAccountNotActive.
            const std::string other = game.AccountWith({game.legacy}),
                              own = game.AccountWith({hasCurrent ? game.current : "tablet"});
            CHECK(game.Launch(own) == Aborted);
            CHECK(game.migration->LastAttempt()->conflictReason ==
                  (hasCurrent ? LegacyAccountConflictReason::DeviceIdOwnedByAnotherAccount
                              : LegacyAccountConflictReason::LegacyAccountNotActive));
            CHECK(game.Owner(game.legacy) == other);
            CHECK(game.Owner(game.current) == own);  // an id of nobody's would lead to an empty account one day
            CHECK(game.Launch(own) == NotNeeded);
        }
    }
}

TEST_CASE("the game's migrator decides which account survives a conflict") {
    // The account with old-stack is made first and is user-1; the one with the current id is
    // user-2. So KeepLegacyAccount moves the current id to user-1, KeepActiveAccount moves
    // old-stack to user-2, and an abort or an exception moves nothing.
    const struct {
        std::optional<Choice> choice;
        LegacyMigrationResult result;
        const char *ownerOfOld, *ownerOfCurrent;
    } cases[] = {{Choice::KeepLegacyAccount, Migrated, "user-1", "user-1"},
        {Choice::KeepActiveAccount, Migrated, "user-2", "user-2"}, {Choice::Abort, Aborted, "user-1", "user-2"},
        {std::nullopt, Failed, "user-1", "user-2"}};
    for (const auto& row : cases) {
        // A new fixture for each row makes the numbering of accounts begin at user-1 again.
        MigrationTest game;
        const auto migrator = game.UseGameMigrator();
        migrator->choice = row.choice;
        game.accounts.state.accounts[game.AccountWith({"old-stack"})].displayName = "Veteran";
        CHECK(game.Launch(game.AccountWith({game.current})) == row.result);
        CHECK(game.Owner("old-stack") == row.ownerOfOld);
        CHECK(game.Owner(game.current) == row.ownerOfCurrent);
        CHECK(game.player->userId == row.ownerOfCurrent);
        CHECK(migrator->told == std::vector{row.result});
        CHECK(migrator->asked->legacyAccount.displayName == "Veteran");
        CHECK(migrator->asked->activeAccount.isCurrentSession);
    }
}

TEST_CASE("a migrator that is broken or missing stops no sign-in") {
    MigrationTest game;
    SUBCASE("broken") {
        game.UseGameMigrator()->isBroken = true;
        CHECK(game.Launch(game.AccountWith({game.current})) == NotNeeded);
        CHECK(Contains(game.Problems(), "GameMigrator' threw while resolving its legacy device id"));
    }
    SUBCASE("missing") {
        NakamaSettings::Load()->legacyDeviceMigratorClass = "OldStack";
        CHECK(game.Launch(game.AccountWith({game.legacy})) == Migrated);
        // Two pieces mean that the text occurs exactly once, so the problem isn't repeated within
        // a launch.
        CHECK(Split(game.Problems(), "'OldStack' is set but no migrator was registered").size() == 2);
    }
}

TEST_CASE("an account that owns the new id is absorbed, and a migration that fails is tried again") {
    MigrationTest game;
    const std::string userId = game.AccountWith({game.legacy});
    SUBCASE("absorbed") {
        const std::string owner = game.AccountWith({game.current});
        // The refusal fails the first launch; the second gets through without the test lifting it,
        // and names the absorbed account.
        game.backend.Refuse("AccountService/MergeAccount", StatusCode::Unavailable);
        CHECK(game.Launch(userId) == Failed);
        CHECK(game.Launch(userId) == Migrated);
        CHECK(game.migration->LastAttempt()->absorbedDeviceOwnerUserId == owner);
    }
    SUBCASE("blocked") {
        game.AccountWith({game.current});
        // An empty answer in place of a refusal gives BlockedByDeviceIdOwner, not Failed. The
        // transition stays pending and the old id stays linked.
        game.backend.OnBytes("AccountService/MergeAccount", [](const ReceivedCall&) { return std::string(); });
        CHECK(game.Launch(userId) == BlockedByDeviceIdOwner);
        CHECK(game.migration->IsPending());
        CHECK(game.Owner(game.legacy) == userId);
        CHECK(!Contains(game.Problems() + game.migration->LastAttempt()->failureMessage, game.current));
        // Skips the shared check at the end, which is for the subcases that finish as Migrated.
        return;
    }
    SUBCASE("link refused") {
        game.backend.Refuse("AccountService/LinkDevice", StatusCode::Internal);
        CHECK(game.Launch(userId) == Failed);
        CHECK(game.migration->LastAttempt()->failureMessage.starts_with("Link rejected: "));
        CHECK(game.Launch(userId) == Migrated);
    }
    SUBCASE("answer lost") {
        // Unlike a refusal, a lost answer costs no extra launch: the first one already ends as
        // Migrated.
        game.backend.LoseAnswer("AccountService/LinkDevice");
        CHECK(game.Launch(userId) == Migrated);
    }
    CHECK(game.Owner(game.current) == userId);
}

TEST_CASE("a cancellation or a time-out leaves the migration unreported and pending") {
    MigrationTest game;
    const std::string userId = game.AccountWith({game.current});
    const CancellationSource logout;
    logout.Cancel();
    CHECK_THROWS(game.Launch(userId, logout.Token()));
    CHECK(!game.migration->LastAttempt());
    game.timesOut = true;
    CHECK_THROWS_AS(game.Launch(userId), LegacyDeviceAuthenticationTimeoutException);
    CHECK(!game.migration->LastAttempt());
    CHECK(game.migration->IsPending());
}

TEST_CASE("an unlink that doesn't stick is given up at the fifth counted start") {
    MigrationTest game;
    const std::string userId = game.AccountWith({game.legacy});
    const char* unlink = "AccountService/UnlinkDeviceV2";
    game.backend.Refuse(unlink, StatusCode::Unavailable);
    game.Launch(userId);  // an error doesn't count
    game.backend.OnBytes(unlink, [](const ReceivedCall&) { return std::string(); });
    // The refused launch above left the count at zero, so start 1 logs attempt 1/5 and start 4
    // logs 4/5. From here the unlink is answered without an error but has no effect, and that is
    // what counts.
    for (int start = 1; start <= 4; start++) {
        game.Kill();
        game.Launch(start == 2 ? game.AccountWith({"tablet"}) : userId);  // another account does
        CHECK(Contains(game.Problems(), Format("(attempt {0}/5).", start)));
    }
    // A deleted account that isn't the one concerned must leave the pending unlink alone, or the
    // launch below would have nothing to give up.
    CHECK(!StickyIdDeviceMigrator::ClearPendingUnlinkForDeletedAccount("somebody"));
    game.Launch(userId);
    CHECK(Contains(game.Problems(), "given up after 5 launches"));
    CHECK(!game.migration->IsLegacyStickyIdUnlinkPending());
    CHECK(StickyIdDeviceMigrator::AbandonedUnlink() == game.legacy);
}
