// Two phones link and merge a few e-mail addresses on a moody server. ZUBRIK_HISTORIES=FIRST-LAST tries other seeds.
#include "accounts.pb.h"
#include "backend/standin/StandInAccounts.h"
#include "engine/base/Random.h"
#include "engine/platform/Crypto.h"
#include "sdk/standin/StandIns.h"
#include "tests/HistorySeeds.h"
#include "tests/backend/SessionTest.h"
#include <doctest/doctest.h>

using namespace Nakama;

namespace {
constexpr const char *addresses[] = {"ann@example.com", "bob@example.com", "eve@example.com"}, *password = "hunter2";
constexpr const char* mergeCall = "AccountService/MergeAccount";

// A player who chooses at once or after a while, perhaps after a look at the other account.
struct Chooser final : IAccountConflictResolver {
    explicit Chooser(RandomStream& random) : random(random) {}
    Task<AccountConflictChoice> ResolveAsync(AccountConflict conflict, CancellationToken) override {
        current = conflict.current.userId;
        choice = AccountConflictChoice(random.Range(0, 3));
        const double seconds = random.Range(0, 3) ? 0 : random.Range(0.0f, 5.0f);
        if (random.Range(0, 2)) {
            auto preview = conflict.PreviewIncomingAsync();
            auto ended = WhenAny(preview);
            co_await ended;
            if (preview.IsSucceeded()) seen = preview.Result().userId;
        }
        auto pause = Delay(seconds);
        co_await pause;
        co_return *choice;
    }
    RandomStream& random;
    std::string current, seen;                  // the two accounts; the other one is empty without a look
    std::optional<AccountConflictChoice> choice;
};

class AccountHistory {
public:
    explicit AccountHistory(int seed) : random(uint64_t(seed)) {
        for (const char* address : {addresses[0], addresses[1]}) MakeAccount(address);
        game.SignIn();
    }
    void Step() {
        const int choice = random.Range(0, 100);
        const char* address = addresses[random.Range(0, int(std::size(addresses)))];
        if (choice < 25) {
            choosers.push_back(std::make_shared<Chooser>(random));
            Keep(game.api->LinkOrMergeEmailAccountAsync(address, password, choosers.back()));
        } else if (choice < 30) Keep(game.api->LinkEmailAccountAsync(address, password));
        else if (choice < 35) Keep(game.api->UnlinkEmailAccountAsync());
        else if (choice < 40) Keep(game.api->GetLinkedProvidersAsync());
        else if (choice < 43) Keep(game.api->PreviewConflictingAccountAsync());
        else if (choice < 45) Keep(game.api->LogoutAsync({}, random.Range(0, 2) == 0, random.Range(0, 3) == 0));
        else if (choice < 52) Keep(game.api->InitializeAsync());
        else if (choice < 56) MakeAccount(address);
        else if (choice < 58)
            game.backend.RevokeTokens(
                random.Range(0, 3) ? StandInBackend::TokenUse::Access : StandInBackend::TokenUse::Any);
        else if (choice < 66) Disturb();
        else if (choice < 74) game.backend.Release();
        else if (choice < 76) StandIns::SetOnline(random.Range(0, 3) > 0);
        else if (choice < 78) Leave([&] { game.Kill(); });
        else if (choice < 79) Leave([&] { game.SwitchTo(device = 1 - device); });
        else game.Pass(random.Range(0, 4) ? random.Range(0.0f, 1.0f) : 20);
        CheckMerges();
    }
    void Settle() {
        game.backend.Heal();
        game.backend.Release();
        StandIns::SetOnline(true);
        for (const AnyTask& call : calls) CHECK(Ends(call, 400));
        CheckMerges();
        for (int i = 0; i < 2; i++) {
            REQUIRE(game.Initialize().IsSuccess());
            ResultOf(game.api->GetLinkedProvidersAsync());  // tells of a merge whose answer was lost
            const std::string user = game.api->UserId();
            const bool hasEmail = std::ranges::count(accounts.state.accounts[user].logins, "email",
                                      &StandInAccounts::Login::provider) > 0;
            CHECK(ResultOf(game.api->GetLinkedProvidersAsync()).IsGroupLinked(AuthIdentityGroup::Email) == hasEmail);
            CHECK(ResultOf(game.api->IsLinkedAsync(NakamaLoginType::EmailPassword)) == hasEmail);
            CHECK(game.api->IsLinked(NakamaLoginType::EmailPassword) == hasEmail);
            Leave([&] { game.Kill(); });
            REQUIRE(game.Initialize().IsSuccess());
            CHECK(game.api->UserId() == user);
            Leave([&] { game.SwitchTo(device = 1 - device); });
        }
    }
    size_t Merges() const { return checked; }

private:
    void MakeAccount(const char* address) {
        if (!accounts.UserOf({"email", address}).empty()) return;
        accounts.state.accounts[accounts.FindOrCreate({"email", address})].passwordHash =
            Crypto::Hex(Crypto::Sha256(password));
    }
    template <class T> void Keep(const Task<T>& call) { calls.push_back(call); }
    template <class Go> void Leave(Go go) {
        calls.clear();
        go();
        Keep(game.api->InitializeAsync());
    }
    void Disturb() {
        static constexpr const char* methods[] = {"AuthenticateEmail", "SessionRefresh", "AuthenticateDevice",
            "AccountService/LinkEmail", "AccountService/GetAccount", mergeCall, "AccountService/UnlinkEmail"};
        const char* method = methods[random.Range(0, int(std::size(methods)))];
        switch (random.Range(0, 5)) {
            case 0: return game.backend.Refuse(method, StatusCode::Unavailable);
            case 1: return game.backend.Refuse(method, StatusCode::Unauthenticated);
            case 2: return game.backend.LoseAnswer(method);
            case 3: return game.backend.Hold(method);
            default: return game.backend.HoldAnswer(method);
        }
    }
    static std::string UserOf(const std::string& token) {
        const auto claims = JwtTokenExpiry::TryGetClaims(token);
        return claims ? claims->userId.value_or("") : "";
    }
    // Accounts go together only as somebody chose for these two.
    void CheckMerges() {
        const std::vector<ReceivedCall> sent = game.backend.Calls(mergeCall);
        for (; checked < sent.size(); checked++) {
            nakama::api::MergeAccountReq request;
            request.ParseFromString(sent[checked].request);
            const std::string from = UserOf(request.from_account_session_token()),
                              into = UserOf(sent[checked].Header("authorization").substr(7));
            bool wasChosen = false;
            for (const auto& chooser : choosers) {
                if (chooser->choice == AccountConflictChoice::KeepCurrentAccount)
                    wasChosen |= into == chooser->current && (chooser->seen.empty() || chooser->seen == from);
                if (chooser->choice == AccountConflictChoice::SwitchToIncomingAccount)
                    wasChosen |= from == chooser->current && (chooser->seen.empty() || chooser->seen == into);
            }
            REQUIRE_MESSAGE(wasChosen, from, " went into ", into);
        }
    }

    RandomStream random;
    SessionTest game;
    StandInAccounts& accounts = game.backend.Service<StandInAccounts>();
    int device = 0;
    size_t checked = 0;                         // calls for a merge
    std::vector<AnyTask> calls;
    std::vector<std::shared_ptr<Chooser>> choosers;
};
}

TEST_CASE("in any history of links and merges, accounts go together as a player chose, and the phone knows its own") {
    size_t merges = 0;
    for (const int seed : HistorySeeds(1, 3)) {
        CAPTURE(seed);
        AccountHistory history(seed);
        for (int step = 0; step < 200; step++) {
            CAPTURE(step);
            history.Step();
        }
        history.Settle();
        merges += history.Merges();
    }
    if (!HasChosenSeeds()) CHECK(merges > 0);   // a single history may have none
}
