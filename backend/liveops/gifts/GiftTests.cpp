#include "backend/liveops/gifts/GiftsDebugService.h"
#include "backend/liveops/gifts/GiftsModule.h"
#include "backend/standin/StandInGifts.h"
#include "tests/backend/LiveOpsTest.h"
#include <doctest/doctest.h>

using namespace Nakama;
using namespace Nakama::Gifts;

namespace {
struct Wallet final : IGiftItemGrantHandler {
    Task<void> GrantItemsAsync(Gift gift, CancellationToken token) override {
        // The cancel comes before the check of the token, so a run that was given caller's token
        // fails at this gift, while a run with another token grants it.
        if (gift.id == cancelsAt) caller.Cancel();
        token.ThrowIfCancelled();
        if (gift.id == failsAt) throw IOException("The wallet is busy.");
        // Coins are added last, so a refused or cancelled grant leaves the wallet as it was; a
        // gift without coins adds 0.
        coins += gift.items["coin"];
        co_return;
    }
    int coins = 0;
    std::string failsAt, cancelsAt;
    CancellationSource caller;
};

struct GiftTest : LiveOpsTest {
    GiftTest() : LiveOpsTest([] {}) {}
    void Send(int count) {  // of 1, 2, 4… coins
        std::vector<GiftContent> gifts;
        // Gift number n holds 2^(n-1) coins: three gifts make 1 + 2 + 4 = 7, six make 63.
        for (int i = 0; i < count; i++) gifts.push_back({{{"coin", 1 << i}}, "Sorry!"});
        REQUIRE(std::ssize(ResultOf(DravikServices::Get<IGiftsDebugService>()->SendGiftsAsync(gifts, "")).Value()) ==
                count);
    }
    GiftClaimResult Recover() { return *ResultOf(GiftsModule::Api()->RecoverUnackedGrantsAsync(wallet)).Value(); }
    void OnPending(const GiftList& gifts) { announced.push_back(gifts); }

    std::shared_ptr<Wallet> wallet = std::make_shared<Wallet>();
    StandInGifts& server = backend.Service<StandInGifts>();
    std::vector<GiftList> announced;
};

// Joins the last characters of the ids, so gift-3, gift-2 and gift-4 give 324; beyond ten gifts
// the digits would repeat.
template <class List> std::string Numbers(const List& list) {
    std::string numbers;
    for (const auto& one : list) {
        if constexpr (requires { one.gift; }) numbers += one.gift.id.back();
        else numbers += one.id.back();
    }
    return numbers;
}
}

TEST_CASE("a run goes on after a refused claim and a failed grant, and says what became of each gift") {
    GiftTest game;
    game.SignIn();
    game.Send(6);
    game.backend.Refuse(game.server.claim, StatusCode::Internal);
    game.wallet->failsAt = "gift-2";
    game.wallet->cancelsAt = "gift-4";
    const auto inbox = GiftsModule::Api();
    // The inbox's order counts, not this one: the claim of gift-1 is refused, the grant of gift-2
    // fails, gift-3 is granted, gift-4 is cancelled during its grant, and gift-5 is left over. The
    // repeated ids change nothing.
    const auto run =
        ResultOf(inbox->ClaimAndGrantAsync({"gone", "gift-5", "gift-4", "gift-3", "gift-2", "gift-1", "gift-3", "gone"},
            game.wallet, game.wallet->caller.Token()));
    CHECK(run.Error().Code() == GiftsError::Cancelled);
    const GiftClaimResultPtr result = run.Value();
    CHECK(Numbers(result->claimFailures) == "1");
    CHECK(Numbers(result->ClaimedGifts()) == "324");
    CHECK(Numbers(result->unprocessedGifts) == "5");
    CHECK(result->notFoundGiftIds == Ids{"gone"});

    // The retry runs without caller's token, so gift-4 goes through although the wallet cancels
    // its source again; gift-2 is still refused.
    CHECK(ResultOf(inbox->RetryGrantFailuresAsync(result, game.wallet)).IsSuccess());
    CHECK(Numbers(result->grantedGifts) == "34");
    CHECK(Numbers(result->grantFailures) == "2");
    game.wallet->failsAt = "";
    CHECK(Numbers(game.Recover().grantedGifts) == "2");
    // The inbox still holds gift-1, gift-5 and gift-6 with 1 + 16 + 32 = 49 coins, which join the
    // 4 + 8 + 2 = 14 granted before.
    CHECK(ResultOf(inbox->ClaimAllPendingAndGrantAsync(game.wallet)).Value()->IsFullSuccess());
    CHECK(game.wallet->coins == 63);
    CHECK(game.Recover().grantedGifts.empty());
}

TEST_CASE("a gift that was claimed and never acknowledged comes again in the next run") {
    GiftTest game;
    game.SignIn();
    game.Send(3);
    SUBCASE("the acknowledgement never arrived") { game.backend.Refuse(game.server.ack, StatusCode::Unavailable); }
    SUBCASE("the claim's answer was lost") { game.backend.LoseAnswer(game.server.claim); }
    // Both faults hit gift-1. With the first it is granted but stays unacknowledged, with the
    // second the server has claimed it while the run sees a failed claim and grants nothing for
    // it.
    Ends(GiftsModule::Api()->ClaimAllPendingAndGrantAsync(game.wallet));
    game.Kill();
    game.SignIn();
    CHECK(Numbers(game.Recover().grantedGifts) == "1");
    CHECK(game.server.state.inboxes["user-1"].empty());
}

TEST_CASE("a run of gifts ends when another player signs in, and grants that player nothing") {
    GiftTest game;
    game.SignIn();
    game.BecomePlayer("ada@example.com");
    game.Send(3);
    const auto inbox = GiftsModule::Api();
    game.backend.HoldAnswer(game.server.claim);
    const auto run = inbox->ClaimAllPendingAndGrantAsync(game.wallet);
    // The server has taken the claim of gift-1 by now, but the run is still waiting for the
    // answer.
    REQUIRE(game.WaitsAtServer());
    game.BecomePlayer("bob@example.com", false);
    game.backend.Release();
    const GiftClaimResultPtr result = ResultOf(run).Value();
    // The changed user id makes the grant fail before the wallet is asked, and then ends the loop
    // ahead of gift-2 and gift-3.
    CHECK(Numbers(result->grantFailures) == "1");
    CHECK(Numbers(result->unprocessedGifts) == "23");
    CHECK(ResultOf(inbox->RetryGrantFailuresAsync(result, game.wallet)).Value()->wasCancelled);
    CHECK(game.wallet->coins == 0);
    game.BecomePlayer("ada@example.com");
    // Recovery brings gift-1 and the run after it the other two: 1 + 2 + 4 = 7.
    game.Recover();
    Ends(inbox->ClaimAllPendingAndGrantAsync(game.wallet));
    CHECK(game.wallet->coins == 7);
}

TEST_CASE("a server without receipts is asked for them once") {
    GiftTest game;
    game.server.hasReceipts = false;
    game.SignIn();
    game.Send(2);
    CHECK(ResultOf(GiftsModule::Api()->ClaimAllPendingAndGrantAsync(game.wallet)).Value()->IsFullSuccess());
    CHECK(game.Recover().IsFullSuccess());
    // The acknowledgement of the first gift meets the refusal; that of the second and the listing
    // for the recovery are then not sent, so both counters add up to 1.
    CHECK(game.Count(game.server.ack) + game.Count(game.server.unacked) == 1);
}

TEST_CASE("arguments are checked before readiness, and nothing to do needs no server") {
    GiftTest game;
    const auto inbox = GiftsModule::Api();
    CHECK(ResultOf(inbox->ClaimGiftsAsync({"a", ""})).Error().Message() ==
          "giftIds contains a null or empty entry at index 1.");
    // The handler is checked before the ids, so the empty id isn't the one reported.
    CHECK(ResultOf(inbox->ClaimAndGrantAsync({""}, nullptr)).Error().Message() == "grantHandler is null.");
    CHECK(ResultOf(inbox->RetryGrantFailuresAsync(nullptr, nullptr)).Error().Message() == "result is null.");
    CHECK(ResultOf(inbox->ClaimGiftsAsync({})).IsSuccess());
    CHECK(ResultOf(inbox->ClaimAndGrantAsync({}, game.wallet)).Value()->IsFullSuccess());
    CHECK(ResultOf(inbox->ClaimAndGrantAsync({"a"}, game.wallet)).Error().Code() == GiftsError::NotReady);

    game.SignIn();
    game.Send(2);
    CHECK(ResultOf(inbox->ClaimGiftsAsync({"gift-1", "gift-2"})).IsSuccess());
    CHECK(ResultOf(inbox->ClaimGiftsAsync({"gift-1"})).Error().Code() == GiftsError::RequestFailed);
    // The inbox doesn't answer, so the run ends through its token before it has a gift, and still
    // has to give a result.
    game.backend.Hold(game.server.pending);
    CHECK(ResultOf(inbox->ClaimAllPendingAndGrantAsync(game.wallet, CancellationSource(0.1).Token()))
            .Value()
            ->wasCancelled);
}

TEST_CASE("when it is switched on, the inbox is announced after a sign-in, but not to who has left") {
    GiftTest game;
    // This goes straight into the server's state, since the debug service can't send before a
    // sign-in.
    game.server.Send("user-1", {{"coin", 5}}).bundleSku = "starter";
    GiftsModule::Api()->onPendingGiftsAfterAuth.Add(&game, &GiftTest::OnPending);
    GiftsModule::SetAutoFetchPendingGiftsOnAuth(true);
    game.SignIn();
    REQUIRE(RunUntil([&] { return game.announced.size() == 1; }));
    CHECK(game.announced[0].at(0).type == GiftType::WebStore);
    CHECK(game.announced[0][0].bundleSku == "starter");

    game.backend.HoldAnswer(game.server.pending);
    const auto fetching = GiftsModule::FetchPendingGiftsAfterAuthAsync();
    REQUIRE(game.WaitsAtServer());
    Ends(game.api->LogoutAsync());
    game.backend.Release();
    ResultOf(fetching);
    CHECK(game.announced.size() == 1);
}

TEST_CASE("testers keep the catalogue of items") {
    GiftTest game;
    const auto debug = DravikServices::Get<IGiftsDebugService>();
    CHECK(ResultOf(debug->DeleteAllRewardItemsAsync()).Error().Code() == GiftsError::NotReady);
    game.SignIn();
    Ends(debug->AddRewardItemsAsync({{"gem"}}));
    CHECK(ResultOf(debug->SetRewardItemsAsync({{"coin", "A coin"}})).Value().size() == 1);
    CHECK(ResultOf(debug->AddRewardItemsAsync({{"chest"}})).Value().size() == 2);
    // The empty entry is found before a request goes out, so chest is still there for the next
    // call to delete.
    CHECK(ResultOf(debug->DeleteRewardItemsAsync({"chest", ""})).Error().Code() == GiftsError::InvalidArgument);
    CHECK(ResultOf(debug->DeleteRewardItemsAsync({"chest"})).Value().at(0).description == "A coin");
    CHECK(ResultOf(debug->DeleteAllRewardItemsAsync()).IsSuccess());
    CHECK(game.server.state.rewardItems.empty());
}
