// The pass on the server's seasons: the whole game, signed in to the stand-in server.
#include "backend/standin/StandInAccounts.h"
#include "backend/standin/StandInBattlePass.h"
#include "backend/standin/StandInInstances.h"
#include "engine/base/Random.h"
#include "engine/platform/Preferences.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/season_pass/server/PassLegacyUpgradeMigration.h"
#include "liveops/season_pass/server/PassSeasonTimingSave.h"
#include "liveops/season_pass/server/PassServerMode.h"
#include "liveops/season_pass/server/SorvanBattlePassBridge.h"
#include "liveops/season_pass/ui/PassCanvasController.h"
#include "liveops/season_pass/ui/PassLayerSpawner.h"
#include "tests/HistorySeeds.h"
#include "tests/play/PassGame.h"

namespace {

using namespace GlimraPass;
using Bridge = SorvanBattlePassBridge;
using Server = Nakama::StandInBattlePass;
using Journal = VroskTemplate::LiveOpsReceipts::LiveOpsLevelReceiptStore;
using Tiers = std::set<int>;
constexpr const char* premium = ServerPassData::PremiumTrackId;

// The server's seasons last 28 days. A tier needs ten tokens more than the one before, and a win gives ten; the first
// tier brings 100 coins, or 200 and nine lives.
struct ServerPassGame : PassGame {
    // The server, its tags and the nine lives are in place before Open, so that the first snapshot
    // already carries them.
    explicit ServerPassGame(bool isOn = true) : isOn(isOn) {
        End();
        options.server = std::make_shared<Nakama::StandInBackend>();
        for (const char* tag : {"TokensEasy", "TokensMedium", "TokensHard", "TokensVeryHard"}) Pass().tags[tag] = "10";
        Pass().tracks[premium].milestones[0].rewards["max_lives"] = 9;
        Open();
    }
    // A restart against the same server, as options keeps its pointer. The mode lasts for one run
    // and has to be there before the menu first opens, so it is switched on again each time,
    // between Start and Arrive. The tests may then rely on a season that is known and that the
    // timer follows.
    void Open() {
        End(true);
        Start();
        if (isOn) PassServerMode::SwitchOn();
        Arrive();
        if (isOn) REQUIRE(RunUntil([] { return Bridge::IsReady() && Bridge::IsSeasonOfTimer(); }, 5));
        Wait(0.2f);
    }
    // The server stays the same, so the progress a test finds after this came from there. The
    // preferences set here only bring the player far enough and mark the introductions as seen.
    void OpenOn(int device, const std::string& user) {
        Do("device " + std::to_string(device) + (user.empty() ? "" : " as " + user));
        options.prepare = [] {
            Preferences::SetInt("level", 60);
            for (const char* seen : {"SeasonStartOnboardingDone", "ShopInfoClosedOnboardingDismissed", "InfoShown"})
                Preferences::SetInt(std::string("GlimraPass_") + seen + "_0", 1);
        };
        Open();
    }
    // For tests in which a season runs: without one the spawner's instance is null, which this
    // doesn't check.
    bool Claim(int tier, bool isPremium = false) {
        PassCanvasController::instance->OpenShop(PassCanvasController::SeasonButtonSource);
        return PassLayerSpawner::instance->TryClaimTier(tier, isPremium);
    }
    // Runs the game until the task is done, for at most 60 seconds. Result also passes on what the
    // task threw, which the test of a cancelled payment relies on.
    template <class T> T Await(const Task<T>& task) {
        REQUIRE(RunUntil([&] { return task.IsCompleted(); }, 60));
        return task.Result();
    }

    Nakama::StandInBackend& Backend() { return *options.server; }
    Server& Pass() { return Backend().Service<Server>(); }
    // The short wait lets a sync under way arrive. The progress is returned as a copy, so a check
    // that looks up a missing balance or track with [] adds nothing to the server's own.
    Server::PassProgress OnServer(const char* season = "season-1", const char* user = "user-1") {
        Wait(0.2f);
        return Pass().users[user][season];
    }
    int Syncs() { return int(Backend().Calls(Server::sync).size()); }
    static int Lives() { return LifeSystem::Instance->GetMaxLives(); }

    bool isOn;
};

}

// The 36 tiers and 14 days are those of the local pass; the server's season has 30 tiers and 28
// days, so a mix of the two would show here.
TEST_CASE("server pass: the game as it is shipped takes nothing from the server's pass") {
    ServerPassGame game(false);
    game.Tokens().AddTokens(10);
    CHECK(game.Claim(2));
    CHECK(game.Tokens().Table()->TierCount() == 36);
    CHECK(game.Timer().GetCurrentSeasonEndTimestamp() == game.Begin + 14 * game.Day);
    CHECK_FALSE(game.Tokens().MergeSorvanTokens(500));
    CHECK(game.OnServer().balance.empty());
    CHECK_FALSE(Bridge::HasContainer());
}

TEST_CASE("server pass: a season is played, follows the player to another device, and gives way to the next") {
    ServerPassGame game;
    CHECK(game.Tokens().Table()->TierCount() == 30);
    // The season lasts 28 days and a few moments of it are gone, which leaves 27 whole ones.
    CHECK(game.Timer().GetRemainingTime().Days() == 27);
    CHECK(PassSeasonTimingDiagnostics::Capture().TimerMatches());
    game.Do("level Level_1");
    game.Do("outcome win");
    game.Do("scene MainMenu");
    game.Arrive();
    CHECK(game.OnServer().balance["tokens"] == 10);

    int coins = game.Coins();
    CHECK(game.Claim(1));
    CHECK_FALSE(game.Claim(1));
    game.Press("GetPremium");
    game.Press("Buy/Card/Price");
    REQUIRE(game.RunUntil([] { return Bridge::IsPremiumUnlocked(); }, 5));
    CHECK(game.Claim(1, true));
    // The free tier pays 100 and the premium one 200. The refused second claim in between adds
    // nothing.
    CHECK(game.Coins() == coins + 300);
    CHECK(game.OnServer().claimed[premium] == Tiers{1});
    CHECK(game.Lives() == 9);

    // This device has played nothing itself, so tokens, claims, the purchase and the nine lives
    // must all come from the server, and a tier claimed on the other device must be refused here.
    game.OpenOn(1, "user-1");
    CHECK(game.Tokens().TotalTokens() == 10);
    CHECK(PassClaimSave::LoadFreeClaimed(0).Has(1));
    CHECK(game.Premium().IsPurchased());
    CHECK(game.Lives() == 9);
    CHECK_FALSE(game.Claim(1));
    CHECK_FALSE(game.Claim(1, true));

    auto& listed = game.Backend().Service<Nakama::StandInInstances>().state.timed;
    // With the ended season first in the list, a game that simply took the first entry would go
    // back to it.
    listed.insert(listed.begin(), {"battle_pass", "pass", "season-1", game.Begin, int(28 * game.Day)});  // stays there
    game.SetClock(game.Begin + 28 * game.Day);
    // The timer counts seasons from 0 and the server's names from 1, so index 1 is season-2.
    REQUIRE(game.RunUntil("season 1", 5));
    CHECK(game.Shows("Finished"));
    CHECK(game.Tokens().TotalTokens() == 0);
    CHECK_FALSE(game.Premium().IsPurchased());
    CHECK(game.Lives() == 5);
    // The old season's tokens and claims must be gone from the device and must not be sent on as
    // progress of the new one either.
    CHECK(game.OnServer("season-2").balance["tokens"] == 0);
    CHECK(game.OnServer("season-2").claimed["free"].empty());
    game.Open();
    CHECK(game.Timer().CurrentSeasonIndex() == 1);
    CHECK(game.Errors() == "");
}

TEST_CASE("server pass: what was left unclaimed is paid after a season that ended while the player was away") {
    ServerPassGame game;
    game.Tokens().AddTokens(10);
    game.Wait(0.2f);
    // Tier one now costs 5 and pays 1 coin. The 100 coins at the end therefore show that the
    // leftover is paid by the table of the season it was earned in.
    game.Pass().tracks["free"].milestones[0] = {5, {{"coin", 1}}};  // the next season has other prizes
    game.End();
    // The clock moves while no game runs, so the end of the season is found at the start and not
    // by a running timer.
    game.options.now = "2026-02-04T08:00:00Z";
    game.Open();
    CHECK(game.Timer().CurrentSeasonIndex() == 1);
    CHECK(game.Is("reported live_ops_eventcompleted season_index 0"));
    CHECK(game.OnServer("season-2").balance["tokens"] == 0);
    game.Press("Finished/Card/Continue");
    game.Open();
    const int coins = game.Coins();
    REQUIRE(game.Shows("LeftOver", 3));
    game.Press("LeftOver/Card/Claim");
    CHECK(game.Coins() == coins + 100);
    // Both seasons have a tier one, and paying the old one mustn't mark the new one as claimed.
    CHECK(game.OnServer("season-2").claimed["free"].empty());
}

TEST_CASE("server pass: a season that ends with no server in reach stays ended until the server gives the next") {
    ServerPassGame game;
    game.Do("offline");
    game.SetClock(game.Begin + 28 * game.Day);
    REQUIRE(game.Shows("Finished"));
    // Closing the window doesn't start a season either: offline the next one isn't known, so the
    // pass stays at index 0, expired.
    game.Press("Finished/Card/Continue");
    game.Wait(1);
    CHECK(game.Timer().IsSeasonExpired());
    CHECK(game.Is("season 0"));
    // Two refusals mean that the first sync after coming online fails too, and only a later try
    // brings the new season. The limit below leaves time for those tries.
    game.Backend().Refuse(Server::sync, Nakama::StatusCode::Unavailable, "", 2);
    game.Do("online");
    CHECK(game.RunUntil("season 1", 61 + 16));
    CHECK_FALSE(game.Timer().IsSeasonExpired());
    CHECK_FALSE(game.Shows("Finished"));
}

TEST_CASE("server pass: a season lasts as long as the server says, also where the device's clock is wrong") {
    ServerPassGame game;
    // Sixty days are more than a whole season in either direction, so a pass that went by this
    // time would find its season long over or not yet begun.
    for (int daysBehind : {60, -60}) {
        OfferPopupTime::ApplyAuthoritativeServerUnixSeconds(game.Begin + daysBehind * game.Day, "test");
        game.Wait(1.1f);
        CHECK(game.Timer().GetRemainingTime().Days() == 27);
        CHECK_FALSE(game.Shows("Finished"));
        game.Open();
    }
}

TEST_CASE("server pass: a start without a network goes on with the server's season") {
    ServerPassGame game;
    game.End();
    // The steps of Open are written out, since Open insists on a bridge that is ready, and that
    // can't happen offline. The network goes away before the menu is reached.
    game.Start();
    game.Do("offline");
    PassServerMode::SwitchOn();
    game.Arrive();
    game.Wait(1);
    // The season is the one kept from the earlier run; the local pass would have 14 days at most.
    CHECK(game.Timer().GetRemainingTime().Days() == 27);
    game.Tokens().AddTokens(10);
    CHECK(game.Claim(1));
    game.Do("online");
    game.Open();
    // What was earned and claimed offline is reported by the first snapshot that gets through.
    CHECK(game.OnServer().claimed["free"] == Tiers{1});
    CHECK(game.OnServer().balance["tokens"] == 10);
}

// The body runs anew for each SUBCASE, so the checks at the end hold for both failures: a sync
// that the server never took, and one that it took without the game hearing of it.
TEST_CASE("server pass: a claim is paid once and reaches the server, whatever becomes of its sync") {
    ServerPassGame game;
    game.Tokens().AddTokens(10);
    game.Wait(0.2f);
    const int coins = game.Coins();
    SUBCASE("the game is ended at once") {
        // The only sync of the claim before the restart may be this refused one, so the claim has
        // to be on the device already and be sent by the next run.
        game.Backend().Refuse(Server::sync, Nakama::StatusCode::Unavailable);
        CHECK(game.Claim(1));
        game.Open();
    }
    SUBCASE("the answer is lost") {
        // The server has the claim now, but the game can't know that. It keeps the claim pending
        // and sends it again, and the repeat mustn't pay a second time.
        game.Backend().LoseAnswer(Server::sync);
        CHECK(game.Claim(1));
        game.Wait(1);
        CHECK(Bridge::LastSyncStatus() == "Cached");
        CHECK(Bridge::IsClaimSyncPending());
        CHECK(game.RunUntil([] { return !Bridge::IsClaimSyncPending(); }, 15));
    }
    CHECK(game.OnServer().claimed["free"] == Tiers{1});
    CHECK_FALSE(game.Claim(1));
    CHECK(game.Coins() == coins + 100);
}

TEST_CASE("server pass: syncs wait for each other, and a server that fails isn't asked without end") {
    ServerPassGame game;
    int before = game.Syncs();
    for (int request = 0; request < 3; request++) Bridge::RequestSync();
    game.Wait(1);
    // The first request starts a sync, and the two made while it runs are answered by a single one
    // after it: three requests, two calls.
    CHECK(game.Syncs() == before + 2);

    before = game.Syncs();
    // A thousand refusals can't be used up in this test, so the server fails until Heal. In 20
    // seconds at most three calls are made, which keeps a failing server from being flooded.
    game.Backend().Refuse(Server::sync, Nakama::StatusCode::Unavailable, "", 1000);
    game.Tokens().AddTokens(7);
    game.Wait(20);
    CHECK(game.Syncs() <= before + 3);
    game.Backend().Heal();
    // Nothing new happens in the game after Heal, so a retry must still be planned for the 7
    // tokens to arrive.
    CHECK(game.RunUntil([] { return Bridge::CloudTokenBalance() == 7; }, 16));
}

// Three ways to a track that is paid for but not opened by the server. After each of them the same
// has to hold: premium tiers can be claimed at once, and the server catches up after a restart.
TEST_CASE("server pass: a premium track is paid for once and opens, though the server fails") {
    using enum Bridge::PremiumUnlockResult;
    ServerPassGame game;
    const auto buy = [&] { return game.Await(Bridge::TryUnlockPremiumAsync("glimrapass_zubrik")); };
    SUBCASE("through the server") {
        game.Do("payment decline");
        CHECK(buy() == PaymentFailed);
        game.Do("offline");
        game.Wait(1);
        CHECK(buy() == OnlineRequired);
        game.Do("online");
        game.Wait(1);
        game.Backend().Refuse(Server::unlock, Nakama::StatusCode::Unavailable, "", 1000);
        // Unlike the two results above, this one means that the payment went through and only the
        // server's unlock is outstanding.
        CHECK(buy() == ServerPending);
    }
    SUBCASE("before a logout") {
        game.Backend().Refuse(Server::unlock, Nakama::StatusCode::Unavailable, "", 1000);
        CHECK(buy() == ServerPending);
        // The sign-in after the logout leads back to the same player, whose payment has to be
        // remembered across it.
        game.Backend().Service<Nakama::StandInAccounts>().newDevicesJoin = "user-1";
        game.Do("logout");
        game.Wait(1);
        game.Open();
    }
    SUBCASE("from the store alone") {
        game.Backend().Refuse(Server::unlock, Nakama::StatusCode::Unavailable, "", 1000);
        // The store reports this purchase without TryUnlockPremiumAsync having been called, so no
        // waiting task can finish the unlock.
        game.Do("purchase glimrapass_zubrik");
        REQUIRE(game.RunUntil("premium", 5));
    }
    // Tier one needs 10 tokens and tier two 20 in all. Only tier two is claimed, so the server
    // must end up with 2 and not with 1 as well.
    game.Tokens().AddTokens(20);
    CHECK(game.Claim(2, true));
    game.End(true);
    // The server recovers only after the game has ended, so the unlock and the claim must come
    // from what was saved.
    game.Backend().Heal();
    game.Open();
    CHECK(game.RunUntil([] { return Bridge::IsPremiumUnlocked(); }, 16));
    CHECK(game.OnServer().claimed[premium] == Tiers{2});
    CHECK(game.Is("sent live_ops_iaprewarded 0"));
}

TEST_CASE("server pass: one payment runs at a time, and one that is given up but goes through still opens the track") {
    ServerPassGame game;
    CancellationSource givingUp;
    const Task<bool> paying = Bridge::PaymentProvider()->ProcessPaymentAsync("glimrapass_zubrik", givingUp.Token());
    // While the first payment runs, a second one is turned down with false instead of waiting its
    // turn.
    CHECK_FALSE(game.Await(Bridge::PaymentProvider()->ProcessPaymentAsync("glimrapass_zubrik", {})));
    // Cancelling ends the waiting, not the purchase. The task throws, yet the payment still goes
    // through and must open the track.
    givingUp.Cancel();
    CHECK_THROWS_AS(game.Await(paying), OperationCanceledException);
    CHECK(game.RunUntil([] { return Bridge::IsPremiumUnlocked(); }, 20));
}

// ZUBRIK_HISTORIES=FIRST-LAST tries other seeds.
TEST_CASE("server pass: after any history the device and the server agree, and no tier was paid twice") {
    for (const int seed : HistorySeeds(1, 1)) {
        // A failure prints its seed. As every choice below is drawn from random, the same seed
        // gives the same steps again.
        CAPTURE(seed);
        ServerPassGame game;
        Nakama::StandInBackend& backend = game.Backend();
        RandomStream random{uint64_t(seed)};
        int season = 0;
        // Season, tier and track of each reward paid. The set outlives the restarts, so a tier
        // paid in one run and again in a later one is caught when emplace finds it there.
        std::set<std::tuple<int, int, bool>> paid;
        const auto claim = [&](int tier, bool isPremium) {
            PassCanvasController::instance->OpenShop(PassCanvasController::SeasonButtonSource);
            PassLayerSpawner* tiers = PassLayerSpawner::instance;  // none while no season runs
            // A refusal is no failure, as the tier may be out of reach or claimed already; only a
            // claim that succeeds is recorded.
            if (tiers && tiers->TryClaimTier(tier, isPremium))
                CHECK(paid.emplace(game.Timer().CurrentSeasonIndex(), tier, isPremium).second);
        };
        // Doesn't use Open, which would fail the test when the server is disturbed or offline. The
        // clock is set to one hour into the current season, for season 1 to 28 days and 3600
        // seconds after Begin.
        const auto reopen = [&] {
            const int64_t now = game.Begin + season * 28 * game.Day + 3600;
            game.End(true);
            game.options.now = DateTime::FromUnixSeconds(now).ToText("yyyy-MM-ddTHH:mm:ss") + "Z";
            game.Start();
            PassServerMode::SwitchOn();
            game.Arrive();
        };
        const char* methods[] = {Server::sync, Server::unlock, Nakama::StandInInstances::list};
        for (int step = 0; step < 50; step++) {
            // Range leaves out its upper end, so choice runs from 0 to 25 and a branch's share is
            // the gap to the limit before it: 0 to 4 add tokens, 7 to 11 claim, 22 to 25 wait. A
            // 20 begins the next season, but once two have been begun it falls through to a
            // restart.
            const int choice = random.Range(0, 26);
            if (choice < 5) game.Tokens().AddTokens(random.Range(1, 40));
            else if (choice < 7) PassServerMode::CountWin(61, 1);
            else if (choice < 12) claim(random.Range(1, 8), random.Range(0, 2));
            else if (choice < 13) PassServerMode::TryBuyPremium();
            else if (choice < 17) backend.Disturb(methods[random.Range(0, 3)], random);
            else if (choice < 19) backend.Release();
            else if (choice < 20) game.Do(random.Range(0, 3) ? "online" : "offline");
            else if (choice < 21 && season < 2) {
                backend.Release();  // no call takes four weeks
                game.Wait(1);
                // The season is counted up first, so the clock lands one minute after the start of
                // the new one.
                game.SetClock(game.Begin + ++season * 28 * game.Day + 60);
            } else if (choice < 22) reopen();
            else game.Wait(float(random.Range(0, 20)));
        }
        // The two sides can only agree when nothing is outstanding: failures stop, calls held back
        // are let go and the network returns, and then the wait gives the retries time to finish.
        backend.Heal();
        backend.Release();
        game.Do("online");
        if (!Bridge::HasContainer()) reopen();  // a season is looked up once after each sign-in
        game.Wait(130);
        const std::string name = "season-" + std::to_string(season + 1);
        REQUIRE(Bridge::ActiveBackendInstanceId() == name);
        REQUIRE(Bridge::IsReady());
        REQUIRE(Bridge::IsSeasonOfTimer());
        auto onServer = game.OnServer(name.c_str());
        CHECK(game.Tokens().TotalTokens() == onServer.balance["tokens"]);
        for (const char* track : {"free", premium}) {
            // This compares pointers, not text. It works because the list above holds the constant
            // itself; a literal with the same letters might not match.
            const auto load = track == premium ? &PassClaimSave::LoadPremiumClaimed : &PassClaimSave::LoadFreeClaimed;
            const std::vector<int> claimed = load(game.Timer().CurrentSeasonIndex()).numbers;
            // Sets are compared, so the order in which tiers were claimed doesn't matter.
            CHECK(Tiers(claimed.begin(), claimed.end()) == onServer.claimed[track]);
        }
        CHECK(game.Premium().IsPurchased() == Bridge::IsPremiumUnlocked());
    }
}

TEST_CASE("server pass: another account on the device gets neither the rewards again nor the premium track") {
    ServerPassGame game;
    game.Tokens().AddTokens(10);
    CHECK(game.Claim(1));
    game.Do("purchase glimrapass_zubrik");
    REQUIRE(game.RunUntil([] { return Bridge::IsPremiumUnlocked(); }, 5));
    game.Do("logout");
    game.Wait(1);
    auto& accounts = game.Backend().Service<Nakama::StandInAccounts>();
    // Without its logins the first account can't be found from this device again, so the next
    // start makes user-2.
    accounts.state.accounts["user-1"].logins.clear();
    game.Open();
    REQUIRE(game.Is("user user-2"));
    // The reward was paid on this device, and a new account doesn't make it payable again. The
    // premium track stays with the account that bought it.
    CHECK_FALSE(game.Claim(1));
    game.Wait(1);
    CHECK_FALSE(Bridge::IsPremiumUnlocked());
}

TEST_CASE("server pass: a level from before the season was confirmed counts once, when it is") {
    ServerPassGame game;
    game.Do("servertime");
    Journal::ResetSession();
    game.Wait(0.1f);
    const auto receipt = Journal::RecordLevelOutcome("early", true, 61, "Hard");
    // A lost level is recorded next to the won one, so a total of 10 also shows that losing gives
    // nothing.
    Journal::RecordLevelOutcome("lost", false, 62, "Hard");
    // Refused for now but not used up: the same receipt gives its ten tokens once the season is
    // confirmed.
    CHECK_FALSE(Bridge::TryProcessLevelReceipt(*receipt));
    CHECK(game.RunUntil("tickets 10", 31));
    CHECK(Bridge::HasServerReceiptBindingForCurrentIdentity());
    // After it has counted, handing the receipt in again must change nothing, and neither must a
    // restart.
    CHECK_FALSE(Bridge::TryProcessLevelReceipt(*receipt));
    game.Open();
    CHECK(game.Tokens().TotalTokens() == 10);
}

TEST_CASE("server pass: a receipt counts from the season's first moment to its last") {
    constexpr int64_t second = TimeSpan::TicksPerSecond;
    const DateTime start = DateTime::FromUnixSeconds(1000), end = DateTime::FromUnixSeconds(2000);
    const Bridge::Timing timing(start, end, {}, {}, Nakama::FeatureState::Running);
    // Makes a receipt for a season from second 1000 to 2000. endIsOff moves the end noted in the
    // receipt by that many seconds, and boundAtMilliseconds is left at 0 for a receipt without a
    // bound time. Each call also checks that another season's name is refused.
    const auto counts = [&](DateTime played, int endIsOff = 0, int64_t boundAtMilliseconds = 0) {
        Bridge::Receipt receipt{.trustedOccurredUtcTicks = played.Ticks(), .sessionId = "run"};
        receipt.pass = {"spring", {}, start.Ticks(), end.Ticks() + endIsOff * second, 1, boundAtMilliseconds, "run"};
        CHECK_FALSE(Bridge::IsReceiptForTiming(receipt, "summer", timing));
        return Bridge::IsReceiptForTiming(receipt, "spring", timing);
    };
    CHECK(counts(start));
    CHECK_FALSE(counts(end));
    // A noted end of 2002 still matches 2000, while 2003 is too far off. With a bound time the
    // same 2003 is accepted.
    CHECK(counts(start, 2));
    CHECK_FALSE(counts(start, 3));
    CHECK(counts(start, 3, 500));
}

TEST_CASE("server pass: testers change both sides, and hear when the server didn't confirm it") {
    ServerPassGame game;
    game.Tokens().AddTokens(10);
    CHECK(game.Claim(1));
    game.Do("debug \"Glimra Pass/Server: unlock premium\"");
    CHECK(game.RunUntil("premium", 2));
    CHECK(game.Await(Bridge::DebugSynchronizeAndVerifyAsync()));
    CHECK(game.Print("debug \"Glimra Pass/Claims (local:server)\"") == "PASS — free 1:1, premium 0:0");

    // The reset isn't awaited yet, so the next one meets it still running and is turned down.
    const Task<bool> reset = Bridge::DebugResetAllAsync();
    CHECK_FALSE(game.Await(Bridge::DebugResetProgressAsync()));
    CHECK(game.Await(reset));
    CHECK(game.OnServer().claimed["free"].empty());
    CHECK(game.Tokens().TotalTokens() == 0);
    CHECK_FALSE(game.Premium().IsPurchased());

    game.Backend().Refuse(Server::sync, Nakama::StatusCode::Unavailable);
    // False means that the server didn't confirm the reset, and the error text tells the tester
    // so.
    CHECK_FALSE(game.Await(Bridge::DebugResetProgressAsync()));
    CHECK(Bridge::LastDebugError() == "Verification used offline cache; cloud state was not confirmed.");
}

TEST_CASE("server pass: the server's running totals become tiers") {
    ServerPassData::Data data;
    for (int number = 1; int tokens : {10, 25, 25, 20})
        data.tracks["free"].milestones[number++].requirements["tokens"] = tokens;
    // The free totals cost 10, 15, 0 and 0, as the 20 counts as 25. Only the premium track has a
    // fifth tier, and its 40 less 25 leaves 15.
    for (int number = 1; number <= 5; number++) data.tracks[premium].milestones[number].requirements["tokens"] = 40;
    // Of these four only the coins become a reward: the lives are read separately, an amount of 0
    // is dropped and the gem is unknown.
    data.tracks[premium].milestones[1].rewards = {{"coin", 100}, {"max_lives", 8}, {"fill_bucket", 0}, {"gem", 5}};
    const std::vector<PassTierData> tiers = ServerPassData::BuildTiers(data);
    std::vector<int> costs;
    for (const PassTierData& tier : tiers) costs.push_back(tier.tokensRequired);
    CHECK(costs == std::vector{10, 15, 0, 0, 15});
    CHECK(PassLegacyUpgradeMigration::BuildRewardListSignature(tiers[0].premiumRewards) == "1:100");

    // The track is open in all three, but the server knows of no claim, so the cap is 8 only with
    // a running season and a local claim.
    CHECK(ServerPassData::ResolveMaxLivesForSnapshot(data, true, true) == 8);
    CHECK(ServerPassData::ResolveMaxLivesForSnapshot(data, true, false) == 5);
    CHECK(ServerPassData::ResolveMaxLivesForSnapshot(data, false, true) == 5);
}

TEST_CASE("server pass: saved times and the rules for older saves") {
    using Migration = PassLegacyUpgradeMigration;
    TestGame game({.scene = ""});
    CHECK(PassSeasonTimingSave::Save(4, "spring", "pass", 1000, 2000));
    // An end 2 seconds from the saved one isn't taken as a change; 3 seconds are.
    CHECK_FALSE(PassSeasonTimingSave::Save(4, "spring", "pass", 1000, 2002));
    CHECK(PassSeasonTimingSave::Save(4, "spring", "pass", 1000, 2003));
    const std::string key = "GlimraPass_SorvanSeasonTiming_v1_";
    // Season 4's record under the key of season 5 must be refused, as must text that can't be
    // read.
    Preferences::SetText(key + "5", Preferences::GetText(key + "4"));
    Preferences::SetText(key + "6", "{damaged");
    // Otherwise the records might be answered from memory, and the changed preferences wouldn't be
    // read.
    PassSeasonTimingSave::ResetCache();
    PassSeasonTimingSave::Record record;
    for (int season : {4, 5, 6}) CHECK(PassSeasonTimingSave::TryLoad(season, record) == (season == 4));

    Preferences::SetText("old", "3, 0,-2,x,7");
    Preferences::SetText("GlimraPass_FreeClaimed_1", "9,3");
    // From the old list 0, -2 and x are dropped. The result names the tiers that the old list
    // gave, 3 and 7, while the save gets the sorted union with 9 and holds 3 once.
    CHECK(Migration::MergeClaims(Migration::FreeClaimedKey, "old", 1) == Tiers{3, 7});
    CHECK(Preferences::GetText("GlimraPass_FreeClaimed_1") == "3,7,9");
    int64_t start = 0, end = 0;
    CHECK(Migration::TryGetLegacySeasonBounds(1000, 14, 7, 2, start, end));
    // The first season lasts 14 days and later ones 7, so index 2 begins after 21 days, 1000 +
    // 1814400, and ends 604800 seconds later.
    CHECK(std::pair(start, end) == std::pair<int64_t, int64_t>(1815400, 2420200));
    CHECK(Migration::SelectEarliestValidTimestamp(253402300800, 17) == 17);
}
