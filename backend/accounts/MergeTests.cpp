/*
 * Drives link-or-merge calls through the api against a test backend and checks which account
 * survives. Each case builds a MergeTest, in which Bob's account already has the address that the
 * signed-in guest asks for. Ask starts the link and returns once the conflict is shown or the call
 * has ended; Choose gives the player's answer, before or after that. The outcome is read from the
 * accounts that are left, the calls counted at the backend, the session in use and the events a
 * Chooser has gathered. A case that has to act in the middle of a call first has the backend hold
 * it.
 */
#include "backend/accounts/PlayerProfileService.h"
#include "backend/standin/StandInAccounts.h"
#include "engine/platform/Crypto.h"
#include "tests/backend/ScriptedSignIn.h"
#include "tests/backend/SessionTest.h"
#include <doctest/doctest.h>

using namespace Nakama;
using Choice = AccountConflictChoice;
using Code = LinkOrMergeErrorCode;
using Option = AccountMergeOption;
using Status = LinkOrMergeStatus;

namespace {
// Tests compare method names with this one by ==, which on const char* compares addresses. Their
// tables must therefore hold this very pointer; the same text written out again might not be
// equal.
const char* const mergeCall = "AccountService/MergeAccount";

// A player who is shown the conflict, and chooses when the test says so.
struct Chooser final : IAccountConflictResolver, INakamaAccountMergeHandler {
    // Hands back a task that stays open until Choose is called, so a test can act while the player
    // thinks.
    Task<Choice> ResolveAsync(AccountConflict shown, CancellationToken) override {
        conflict = std::move(shown);
        return choice.Task();
    }
    // Answers at once, for the direct MergeAccountsAsync calls below, which look at how a merge is
    // turned down.
    Task<Option> MergeAccounts(MergeClientData, MergeClientData) override {
        return Task<Option>::FromResult(Option::KeepCurrent);
    }
    // Collects the completions in order, so a test notices a doubled or missing event as well as a
    // wrong one.
    void OnMerged(Option option) { merged.push_back(option); }

    std::optional<AccountConflict> conflict;
    // One source serves the whole fixture, so the first choice counts and a later one changes
    // nothing.
    TaskSource<Choice> choice;
    std::vector<Option> merged;
};

// Bob's account has the address that the guest on this phone wants to link.
struct MergeTest : SessionTest {
    MergeTest() {
        bob = accounts.FindOrCreate({"email", "bob@example.com"});
        // This makes "hunter2" the password that signs in to Bob's account. A link to his address
        // meets the conflict even with "x", as a later case shows. The display name is what a
        // successful preview has to bring back.
        accounts.state.accounts[bob].passwordHash = Crypto::Hex(Crypto::Sha256("hunter2"));
        accounts.state.accounts[bob].displayName = "Bob";
        guest = SignIn();
        api->onAccountMerged.Add(player, &Chooser::OnMerged);
    }
    // The player is shared with the api, so the conflict is dropped here, before the members and
    // the base fixture are destroyed, and not whenever its last owner goes.
    ~MergeTest() override { player->conflict.reset(); }
    // Runs until the player has been shown the conflict or the call is over without one, as when
    // the link itself fails. If the choice was made beforehand, the merge goes on without a
    // further step from the test.
    Task<LinkOrMergeResult> Ask(CancellationToken token = {}) {
        const auto outcome = api->LinkOrMergeEmailAccountAsync("bob@example.com", "hunter2", player, token);
        REQUIRE(RunUntil([&] { return player->conflict || outcome.IsCompleted(); }));
        return outcome;
    }
    void Choose(Choice choice) { player->choice.TrySetResult(choice); }
    // An id that is neither of the two stands as itself, so an unexpected third account fails the
    // comparison. "bob guest" means that nothing was merged.
    std::string Survivors() const {
        std::vector<std::string> names;
        for (const auto& [userId, account] : accounts.state.accounts)
            names.push_back(userId == bob ? "bob" : userId == guest ? "guest" : userId);
        return Join(names, " ");
    }

    // Bound to a service of the base fixture's backend, which is constructed before these members.
    StandInAccounts& accounts = backend.Service<StandInAccounts>();
    std::shared_ptr<Chooser> player = std::make_shared<Chooser>();
    std::string bob, guest;
};
}

TEST_CASE("a player who keeps this account gets the other one's address, with one sign-in for preview and merge") {
    MergeTest game;
    const auto outcome = game.Ask();
    const AccountConflict conflict = *game.player->conflict;
    CHECK(conflict.reason == "This EmailPassword account is already linked to another player.");
    CHECK(conflict.current.userId == game.guest);
    CHECK(conflict.current.createdAt);
    // The refused link doesn't tell the other account's id; that comes with the sign-in of a
    // preview.
    CHECK(conflict.incoming.userId == "");
    // The first round signs in to Bob's account and the second refreshes the session kept from it.
    // The merge uses that session too, hence the single AuthenticateEmail counted below.
    for (int i = 0; i < 2; i++) CHECK(ResultOf(conflict.PreviewIncomingAsync()).displayName == "Bob");
    CHECK(game.api->UserId() == game.guest);

    game.Pass(1);
    game.backend.RevokeTokens();  // the player thought for long
    game.Choose(Choice::KeepCurrentAccount);
    CHECK(ResultOf(outcome).status == Status::Merged);
    CHECK(game.Survivors() == "guest");
    CHECK(game.accounts.UserOf({"email", "bob@example.com"}) == game.guest);
    CHECK(game.Count("AuthenticateEmail") == 1);
    CHECK(game.Count(mergeCall) == 1);
    // Staying on the account is no new sign-in, so neither a hook nor a completion is heard.
    CHECK(game.listener->Heard() == "");
    CHECK(game.api->GetCachedLinkedProviders().IsLinked(NakamaLoginType::EmailPassword));
    CHECK(game.player->merged == std::vector{Option::KeepCurrent});
    // The merge has used up the conflict, so a second attempt finds nothing to work on.
    CHECK(
        ResultOf(game.api->MergeAccountsAsync(game.player, "")).failureReason == MergeFailureReason::NoPendingConflict);
    CHECK(!game.Logged("hunter2"));
    CHECK(!game.Logged(*game.api->AuthToken()));
}

TEST_CASE("a player who switches is the other account from then on, for every module and after a crash") {
    MergeTest game;
    const auto profiles = DravikServices::Get<IPlayerProfileService>();
    // Loads the guest's profile first, so that a module that held on to it across the switch would
    // show it below.
    CHECK(ResultOf(profiles->GetPlayerProfileAsync()).Value()->id == game.guest);
    const auto wait = game.api->WaitForMergeCompletedAsync();
    // The unary plus turns the lambda into a function pointer. A listener that throws must cost
    // neither the merge its result nor the waiter its answer.
    game.api->onAccountMerged.Add(+[](Option) { throw IOException("a faulty listener"); });
    const auto outcome = game.Ask();
    game.Choose(Choice::SwitchToIncomingAccount);
    CHECK(ResultOf(outcome).choice == Choice::SwitchToIncomingAccount);
    CHECK(outcome.Result().session->userId == game.bob);
    CHECK(game.Survivors() == "bob");
    CHECK(game.listener->Heard() == Format("hook {0} new, completed {0}", game.bob));
    CHECK(ResultOf(wait) == Option::KeepOther);
    CHECK(game.Logged("subscriber threw while handling the 'KeepOther' merge completion"));
    CHECK(game.player->merged == std::vector{Option::KeepOther});
    CHECK(game.api->IsLinked(NakamaLoginType::EmailPassword));
    CHECK(game.api->GetCachedLinkedProviders().IsLinked(NakamaLoginType::EmailPassword));
    CHECK(ResultOf(profiles->GetPlayerProfileAsync()).Value()->displayName == "Bob");
    game.player->conflict.reset();
    game.Kill();
    // The restart has to lead back to Bob, since the guest's account no longer exists.
    CHECK(game.SignIn() == game.bob);
    CHECK(ResultOf(game.api->GetLinkedProvidersAsync()).IsLinked(NakamaLoginType::EmailPassword));
}

TEST_CASE("with the connection cut at any step, a merge does what was chosen or nothing") {
    // isCarriedOut tells a lost answer from a refusal: with true the server does the work but its
    // answer is lost, with false the call fails as Unavailable. Two choices against seven cuts
    // make 14 fresh fixtures.
    const struct {
        const char* method;
        bool isCarriedOut;
        Code code;
    } cuts[] = {{"AccountService/LinkEmail", false, Code::LinkFailed}, {"AccountService/GetAccount", false, Code::None},
        {"AuthenticateEmail", true, Code::ReAuthFailed}, {"SessionRefresh", true, Code::None},
        {mergeCall, false, Code::MergeRpcFailed}, {mergeCall, true, Code::MergeRpcFailed},
        {"OnSessionInit", false, Code::None}};
    for (Choice choice : {Choice::KeepCurrentAccount, Choice::SwitchToIncomingAccount})
        for (const auto& cut : cuts) {
            CAPTURE(EnumName(choice) + " " + cut.method);
            MergeTest game;
            cut.isCarriedOut ? game.backend.LoseAnswer(cut.method)
                             : game.backend.Refuse(cut.method, StatusCode::Unavailable);
            // Chosen in advance, so that Ask runs on to the cut by itself.
            game.Choose(choice);
            CHECK(ResultOf(game.Ask()).errorCode == cut.code);
            // An error code doesn't prove that nothing happened. If the merge's answer is lost,
            // the code is MergeRpcFailed and yet isMerged is true; after a switch only Bob is
            // left, while the client still has the guest's session.
            const bool isMerged = cut.code == Code::None || (cut.method == mergeCall && cut.isCarriedOut);
            const bool isBob = isMerged && choice == Choice::SwitchToIncomingAccount;
            CHECK(game.Survivors() == (isBob ? "bob" : isMerged ? "guest" : "bob guest"));

            // Where the answer was lost, the next call finds out.
            game.backend.Heal();
            Ends(game.api->GetLinkedProvidersAsync());
            game.Pass(0.2);
            CHECK(game.api->UserId() == (isBob ? game.bob : game.guest));
            CHECK(Contains(game.listener->Heard(), "hook " + game.bob) == isBob);
        }
}

TEST_CASE("a conflict that is replaced while the player thinks is neither shown nor merged") {
    MergeTest game;
    const auto wait = game.api->WaitForMergeCompletedAsync();
    const auto outcome = game.Ask();
    game.accounts.FindOrCreate({"email", "eve@example.com"});
    // Eve's conflict takes the place of Bob's while the player is still looking at his.
    CHECK(ResultOf(game.api->LinkEmailAccountAsync("eve@example.com", "x")) == LinkResult::AnotherAccountAlreadyExists);
    // The first preview is tied to Bob's conflict, the second takes whichever is pending. Both are
    // refused, because the merge in flight was begun for Bob's.
    CHECK_THROWS_AS(ResultOf(game.player->conflict->PreviewIncomingAsync()), InvalidOperationException);
    CHECK_THROWS_AS(ResultOf(game.api->PreviewConflictingAccountAsync()), InvalidOperationException);
    game.Choose(Choice::SwitchToIncomingAccount);
    CHECK(ResultOf(outcome).errorCode == Code::ConflictChanged);
    CHECK(game.Count(mergeCall) == 0);
    // A merge that ends without publishing a completion cancels the wait.
    CHECK(wait.IsCancelled());
}

TEST_CASE("a link that is refused late doesn't pass a later link's conflict off as its own") {
    MergeTest game;
    game.accounts.FindOrCreate({"email", "eve@example.com"});
    game.backend.Hold("AccountService/LinkEmail");
    // The answer is already there, so mistaking Eve's conflict for Bob's would lead straight to a
    // merge with the wrong account.
    game.Choose(Choice::SwitchToIncomingAccount);
    const auto outcome = game.api->LinkOrMergeEmailAccountAsync("bob@example.com", "hunter2", game.player);
    // Linking with a code uses another server method, so this link gets past the held one and is
    // refused first.
    ResultOf(game.api->LinkEmailAccountWithCodeAsync("eve@example.com", "123456"));
    game.backend.Release();
    CHECK(ResultOf(outcome).errorCode == Code::ConflictChanged);
    CHECK(game.Count(mergeCall) == 0);
}

TEST_CASE("a logout at any step of a merge stays a logout") {
    for (const char* method : {"AuthenticateEmail", "SessionRefresh", mergeCall}) {
        CAPTURE(method);
        MergeTest game;
        // The server does its part and only the answer waits, so the logout falls between the two.
        game.backend.HoldAnswer(method);
        game.Choose(Choice::SwitchToIncomingAccount);
        const auto outcome = game.Ask();
        REQUIRE(game.WaitsAtServer());
        ResultOf(game.api->LogoutAsync({}, true));
        game.backend.Release();
        // Before the merge call a logout makes the decision void. After it the accounts are
        // already one, and what fails is the sign-in to the survivor.
        CHECK(ResultOf(outcome).errorCode == (method == mergeCall ? Code::PostMergeAuthFailed : Code::ConflictChanged));
        CHECK(!game.api->IsUserAuthenticated());
        CHECK(game.Stored("nakama.token") == "");
    }
}

TEST_CASE("what was chosen for one account isn't done to the next, though it meets the same conflict") {
    MergeTest game;
    const auto outcome = game.Ask();
    ResultOf(game.api->LogoutAsync({}, true));
    CHECK(game.SignIn() != game.guest);
    // The new account meets an equal conflict, so only the changed user id shows that the choice
    // was made for somebody else.
    CHECK(ResultOf(game.api->LinkEmailAccountAsync("bob@example.com", "x")) == LinkResult::AnotherAccountAlreadyExists);
    game.Choose(Choice::KeepCurrentAccount);
    CHECK(ResultOf(outcome).errorCode == Code::ConflictChanged);
    CHECK(game.Count(mergeCall) == 0);
}

TEST_CASE("a merge that is cancelled before the server's step is aborted; during it, the caller can't know") {
    MergeTest game;
    const CancellationSource giveUp;
    const auto wait = game.api->WaitForMergeCompletedAsync();
    // Cancels while the given call is at the server. The choice comes first, so that Ask runs on
    // to that call. doctest runs the case anew for each subcase, so each has its own fixture and
    // an uncancelled token.
    const auto cancelAt = [&](const char* method) {
        game.backend.Hold(method);
        game.Choose(Choice::KeepCurrentAccount);
        const auto outcome = game.Ask(giveUp.Token());
        REQUIRE(game.WaitsAtServer());
        giveUp.Cancel();
        Ends(outcome);
        return outcome;
    };
    SUBCASE("by the player's choice") {
        game.Choose(Choice::Abort);
        CHECK(ResultOf(game.Ask()).status == Status::Aborted);
        CHECK(game.Count("AuthenticateEmail") == 0);
        CHECK(ResultOf(wait) == Option::Cancel);
    }
    SUBCASE("before") {
        // The merge request hasn't gone out, so there is a definite answer: Aborted, and Cancel
        // for the waiter.
        CHECK(cancelAt("AuthenticateEmail").Result().status == Status::Aborted);
        CHECK(ResultOf(wait) == Option::Cancel);
    }
    SUBCASE("during") {
        // The request is at the server, which may or may not carry it out. The task is therefore
        // cancelled instead of reporting an outcome, and no event is raised.
        CHECK(cancelAt(mergeCall).IsCancelled());
        CHECK(wait.IsCancelled());
        CHECK(game.player->merged.empty());
    }
}

TEST_CASE("one merge runs at a time, and only the newest wait hears of its end") {
    MergeTest game;
    // The declarators are evaluated from left to right, so the second wait replaces the first.
    const auto replaced = game.api->WaitForMergeCompletedAsync(), wait = game.api->WaitForMergeCompletedAsync();
    CHECK(replaced.IsCancelled());
    const auto outcome = game.Ask();
    CHECK(ResultOf(game.api->MergeAccountsAsync(game.player, "")).failureReason == MergeFailureReason::MergeInProgress);
    // Ignored while the merge waits for the player; otherwise the waiter would hear KeepOther of a
    // merge that ends as KeepCurrent.
    game.api->SignalMergeCompleted(Option::KeepOther);
    CHECK(!wait.IsCompleted());
    game.Choose(Choice::KeepCurrentAccount);
    CHECK(ResultOf(outcome).status == Status::Merged);
    CHECK(ResultOf(wait) == Option::KeepCurrent);

    const auto signalled = game.api->WaitForMergeCompletedAsync();
    game.api->SignalMergeCompleted(Option::Cancel);
    CHECK(ResultOf(signalled) == Option::Cancel);
    const auto overLogout = game.api->WaitForMergeCompletedAsync();
    ResultOf(game.api->LogoutAsync());
    CHECK(overLogout.IsCancelled());
}

TEST_CASE("a switch whose hooks fail is reported as that, with the session that survives") {
    MergeTest game;
    // The hook fails after the server has merged, so the result has an error code and still names
    // the choice and the surviving session.
    game.listener->hook = [] { return Task<void>::FromException(IOException("disk full")); };
    game.Choose(Choice::SwitchToIncomingAccount);
    const LinkOrMergeResult outcome = ResultOf(game.Ask());
    CHECK(outcome.errorCode == Code::PostMergeAuthFailed);
    CHECK(outcome.choice == Choice::SwitchToIncomingAccount);
    CHECK(outcome.session->userId == game.api->UserId());
    CHECK(game.player->merged == std::vector{Option::KeepOther});
}

TEST_CASE("a preview signs in again when its session is no longer good, and goes without a name when it must") {
    MergeTest game;
    CHECK_THROWS_AS(ResultOf(game.api->PreviewConflictingAccountAsync()), InvalidOperationException);
    ResultOf(game.api->LinkEmailAccountAsync("bob@example.com", "hunter2"));
    game.backend.Refuse("AccountService/GetAccount", StatusCode::Unavailable);
    // The sign-in worked and only the fetch was refused, so there is an id but no name.
    const AccountConflictIncomingPreview bare = ResultOf(game.api->PreviewConflictingAccountAsync());
    CHECK(bare.userId + bare.displayName == game.bob);
    // An auth status makes the preview drop its kept session and sign in again. The refusal
    // strikes one call, so the second fetch brings the name.
    game.backend.Refuse("AccountService/GetAccount", StatusCode::PermissionDenied);
    CHECK(ResultOf(game.api->PreviewConflictingAccountAsync()).displayName == "Bob");
    game.backend.Refuse("SessionRefresh", StatusCode::Unauthenticated);
    CHECK(ResultOf(game.api->PreviewConflictingAccountAsync()).displayName == "Bob");
    // One sign-in for the first preview, one after the refused fetch and one after the refused
    // refresh.
    CHECK(game.Count("AuthenticateEmail") == 3);

    // After a logout nobody signs in to the other account any more.
    game.backend.Hold("SessionRefresh");
    const auto late = game.api->PreviewConflictingAccountAsync();
    REQUIRE(game.WaitsAtServer());
    ResultOf(game.api->LogoutAsync({}, true));
    // The held refresh is made to fail, which sends the preview to its fallback sign-in. That
    // finds the conflict gone with the logout and stops, so the count stays at 3.
    game.backend.Refuse("SessionRefresh", StatusCode::Unauthenticated);
    game.backend.Release();
    CHECK_THROWS_WITH(
        ResultOf(late), "Cannot authenticate for merge: no pending link conflict (LastLinkInfo is null).");
    CHECK(game.Count("AuthenticateEmail") == 3);
}

TEST_CASE("nothing is linked without a resolver; the registered one serves, and a spent code is asked for anew") {
    MergeTest game;
    const auto link = [&](const char* email) {
        return ResultOf(game.api->LinkOrMergeEmailAccountWithCodeAsync(email, nullptr, "123456"));
    };
    CHECK(link("bob@example.com").errorCode == Code::ResolverRequired);
    NakamaSettings::Load()->accountConflictResolverClass = "ConflictScreen";
    CHECK(link("bob@example.com").errorCode == Code::ResolverLoadFailed);
    // Whether somebody can decide is settled before the link goes out, so no code is spent on a
    // conflict that nobody could answer.
    CHECK(game.Count("AccountService/LinkEmailVerifyCode") == 0);

    AccountConflictResolverRegistry::Register(game.player);
    CHECK(ResultOf(game.api->LinkOrMergePlatformAccountAsync()).errorCode == Code::LinkFailed);
    CHECK(link("free@example.com").status == Status::Linked);
    CHECK(!game.player->conflict);
    // The link uses up the code it was given. Signing in to Bob's account takes another one, which
    // is requested once and supplied by this verifier.
    const auto typist = std::make_shared<ScriptedVerifier>();
    typist->code = "123456";
    DravikServices::Add<IEmailCodeVerifier>(typist);
    game.Choose(Choice::SwitchToIncomingAccount);
    CHECK(link("bob@example.com").status == Status::Merged);
    CHECK(game.player->conflict->requiresFreshEmailCode);
    CHECK(game.Count("AuthenticateEmailRequestCode") == 1);
}
