#include "backend/storage/StorageTest.h"
#include "engine/async/DelayClock.h"
#include "engine/platform/Preferences.h"
#include "tests/play/DiskFaults.h"

using namespace Nakama;
using namespace StorageSamples;
using enum FlushStatus;

TEST_CASE("two devices take turns and lose nothing, however the server checks sequences") {
    // A server may expect the number a record has now or the one after it; the device has to cope
    // with both.
    for (const bool wantsNextSequence : {false, true}) {
        StorageTest game;
        game.cloud.wantsNextSequence = wantsNextSequence;
        for (int turn = 0; turn < 4; turn++) {
            game.SwitchTo(turn % 2);
            CHECK(game.Save(game.Load()->coins) != Failed);     // an early flush of an old state does no harm
            game.SignIn();
            // On turn 1 the second device has just saved a default of its own while the server has
            // 10 from turn 0, so the two copies share no history and a decision is needed.
            if (turn == 1) CHECK(game.witness->Heard() == "UseRemote wallet");
            CHECK(game.Load()->coins == turn * 10);
            CHECK(game.Save(turn * 10 + 5) == Success);
            CHECK(game.Save(turn * 10 + 10) == Success);
            CHECK(game.CloudCoins() == turn * 10 + 10);
        }
        // From turn 2 on, a device comes back with the state it last agreed on with the server,
        // for example 10 against 20. That is simply brought forward, so nobody is asked and
        // nothing more is heard.
        CHECK(game.witness->Heard() == "");
    }
}

TEST_CASE("a device that becomes master keeps, takes or asks, record by record") {
    using enum ConflictResolution;
    // How the device's wallet differs from the 10 that both sides agreed on: Ahead means changed
    // and with a higher sequence than the server's, and the last three leave no readable local
    // record.
    enum Local { Unchanged, Changed, SameAsRemote, Ahead, Missing, Malformed, Damaged };
    struct Case {
        Local local;
        int remote;                             // coins; both began with 10, and -1 can't be read
        ConflictResolution resolution;
        int expected;
        // Empty where the wallet itself gives the resolver no reason that could be checked.
        const char* reason;
    };
    // The resolution is often the opposite of the expected result, to show that the resolver has
    // no say. With Unchanged and 30, UseLocal would keep 10, yet 30 is expected, for nothing was
    // played here since the agreement. With Changed and 10 the other device wrote the old content
    // again, so 20 stays in spite of UseRemote. The resolver settles the wallet just where both
    // sides moved away from 10: 30 or 20, as it says.
    const Case cases[] = {{Unchanged, 10, UseLocal, 10, "ContentIdentical"},
        {SameAsRemote, 30, UseLocal, 30, "ContentIdentical"}, {Unchanged, 30, UseLocal, 30, "AncestorFastForward"},
        {Changed, 10, UseRemote, 20, "RemoteUnchangedSinceAncestor"}, {Changed, 30, UseRemote, 30, "RealConflict"},
        {Changed, 30, UseLocal, 20, "RealConflict"}, {Ahead, 30, UseRemote, 20, ""}, {Missing, 30, UseRemote, 30, ""},
        {Missing, 30, UseLocal, 30, ""}, {Malformed, 30, UseRemote, 30, ""}, {Malformed, 30, UseLocal, 30, ""},
        {Damaged, 30, UseRemote, 30, ""}, {Changed, -1, UseRemote, 20, ""}, {Changed, -1, UseLocal, 20, ""}};
    StorageTest game;
    for (const Case& given : cases) {
        CAPTURE(&given - cases);
        // Another device and an emptied account for each row, so that no file, sequence or
        // agreement of the row before plays a part.
        game.SwitchTo(int(&given - cases));
        game.User() = {};
        game.SignIn();
        game.Save(10);
        game.Restart();
        if (given.local == Ahead) game.Load()->sequence = 50;
        // The device isn't signed in again yet, so this save stays in its file, and the state
        // agreed on with the server is still 10.
        if (given.local == Changed || given.local == Ahead || given.local == SameAsRemote)
            game.Save(given.local == SameAsRemote ? 30 : 20);
        if (given.local == Missing) Files::Delete(game.Path());
        if (given.local == Malformed) game.WriteFile("{");
        // Unlike the row before, whose file can be read but holds no JSON, this puts raw bytes in
        // the file's place, so reading it fails already.
        if (given.local == Damaged) Files::Write(game.Path(), "torn");
        game.cloud.WriteAsOtherDevice(
            "user-1", "wallet", given.remote < 0 ? JsonValue::Object({{"coins", true}}) : game.Coins(given.remote));
        // One resolution answers for all conflicts of a synchronisation. UseLocal, given for
        // kvstore, must not be applied to a wallet that has no local copy to keep: it still has to
        // become 30.
        if (given.resolution == UseLocal && !*given.reason) {           // a conflict, so that the resolver is asked
            const auto values = game.Load<StorageKeyValueStore>();
            values->SetInt("mine", 1);
            game.cloud.WriteAsOtherDevice("user-1", "kvstore", JsonValue::Parse(R"({"i":{"theirs":1}})"));
        }
        game.witness->resolution = given.resolution;
        // The first sign-in or the row before may have left a reason, which would pass for one of
        // this row.
        game.witness->lastReason.clear();
        REQUIRE(game.SignIn() == SyncWaitResult::Synced);
        if (*given.reason) CHECK(game.witness->lastReason == given.reason);
        CHECK(game.Load()->coins == given.expected);
        // Where the server's copy can't be read, its coins are compared after the next save, which
        // has to replace it.
        if (given.remote >= 0) CHECK(game.CloudCoins() == given.expected);
        CHECK(game.Save(77) == Success);
        CHECK(game.CloudCoins() == 77);
    }
}

TEST_CASE("what was played before the first sign-in isn't lost to a record that the account has never used") {
    StorageTest game;
    game.SignIn();
    // The first device's sign-in alone has put a default wallet on the server. That is what the
    // second device's 5 will meet, and a default is no rival to it.
    REQUIRE(game.CloudCoins() == 0);
    game.SwitchTo(1);
    game.Save(5);
    game.SignIn();
    CHECK(game.witness->Heard() == "");
    CHECK(game.Load()->coins == 5);
    CHECK(game.CloudCoins() == 5);
}

TEST_CASE("an override reaches the shared instance and the server, and is acknowledged") {
    StorageTest game;
    game.SignIn();
    game.Save(10);
    // Taken before the override arrives: the gems have to show up in this very instance, which the
    // game goes on using.
    const auto wallet = game.Load();
    game.cloud.AddOverride("user-1", "wallet", JsonValue::Object({{"gems", 3}}));
    game.cloud.AddOverride("user-1", "diary", JsonValue::Object({{"days", 2}}));
    // Nothing is ever loaded for this key, but its override has to be acknowledged like the
    // others, as the check for an empty list demands.
    game.cloud.AddOverride("user-1", "unknown", JsonValue::Object());
    SUBCASE("of the master") {}
    SUBCASE("of a device that becomes it") { game.User().master = "tablet"; }
    // The put is answered with a demand to synchronise, and the flush does that itself. Both the
    // 11 coins and the 3 gems are on the server when it returns.
    CHECK(game.Save(11) == SuccessAfterSync);
    CHECK(wallet->coins == 11);
    CHECK(wallet->gems == 3);
    CHECK(game.Load<Diary>()->days == 2);
    CHECK(game.User().overrides.empty());
    CHECK(game.User().records["wallet"].data == JsonValue::Parse(R"({"coins":11.0,"gems":3.0})"));
    CHECK(game.Save(12) == Success);
    CHECK(game.CloudCoins() == 12);
}

TEST_CASE("an override of a record that this device has lost comes on top of the server's copy") {
    StorageTest game;
    game.SignIn();
    game.Save(10);
    game.Restart();
    Files::Delete(game.Path());
    SUBCASE("before anything is loaded") {}
    SUBCASE("whose file is damaged") { game.WriteFile("{"); }
    // This default stands for a lost file and not for anything played, so the 3 gems must not be
    // laid on it: that would give 0 coins instead of 10.
    SUBCASE("after the game got a default") { CHECK(game.Load()->IsDefault()); }
    game.cloud.AddOverride("user-1", "wallet", JsonValue::Object({{"gems", 3}}));
    SUBCASE("at the first try") {}
    SUBCASE("once the server answers") {
        // Without the server's copy there is nothing to put the override on. The sign-in has to
        // fail rather than acknowledge a gift that would then be lost.
        game.backend.Refuse(StandInStorage::get, StatusCode::Unavailable);
        CHECK(game.SignIn() == SyncWaitResult::Failed);
    }
    CHECK(game.SignIn() == SyncWaitResult::Synced);
    CHECK(game.Load()->coins == 10);
    CHECK(game.Load()->gems == 3);
    CHECK(game.Save(11) == Success);
    CHECK(game.CloudCoins() == 11);
    CHECK(game.Load()->gems == 3);
}

TEST_CASE("an override that can't be stored isn't acknowledged, and comes with the next synchronisation") {
    StorageTest game;
    game.SignIn();
    game.Save(10);
    game.cloud.AddOverride("user-1", "wallet", JsonValue::Object({{"gems", 3}}));
    SUBCASE("of the master") {}
    SUBCASE("of a device that becomes it") { game.User().master = "tablet"; }
    game.files->unwritable = game.Path();
    // A failed write of an override ends the synchronisation with an error. Going on would
    // acknowledge it, and the server would not send it again.
    CHECK_THROWS_AS(ResultOf(game.storage->ReSynchronizeAsync()), IOException);
    game.files->unwritable.clear();
    ResultOf(game.storage->SynchronizeAsync());
    CHECK(game.Load()->gems == 3);
    CHECK(game.User().overrides.empty());
}

TEST_CASE("however often an override comes again, a copy that another device wrote after it is the newer one") {
    StorageTest game;
    game.SignIn();
    game.Save(10);
    SUBCASE("for the master") {}
    SUBCASE("for a device that becomes it") { game.User().master = "tablet"; }
    game.cloud.AddOverride("user-1", "wallet", JsonValue::Object({{"gems", 3}}));
    // As many refusals as there are tries below: the override is applied each time but not
    // acknowledged, so it comes five times.
    game.backend.Refuse(StandInStorage::completeSync, StatusCode::Unavailable, "", 5);
    for (int tries = 0; tries < 5; tries++) CHECK_THROWS(ResultOf(game.storage->EnsureSyncedAsync()));
    CHECK(game.Load()->gems == 3);

    game.User().records["wallet"].sequence++;   // the other device counts its own copy of the override, too
    game.User().overrides.clear();
    game.cloud.WriteAsOtherDevice("user-1", "wallet", JsonValue::Object({{"coins", 10}, {"gems", 4}}));
    ResultOf(game.storage->EnsureSyncedAsync());
    // If each repeat raised this device's sequence, its copy would seem newer than the other
    // device's, and 3 would win over 4.
    CHECK(game.Load()->gems == 4);
}

TEST_CASE("a device that can't store the server's copy never puts its own older one in that place") {
    StorageTest game;
    game.SignIn();
    game.Save(10);
    game.cloud.WriteAsOtherDevice("user-1", "wallet", game.Coins(100));
    game.files->unwritable = game.Path();
    ResultOf(game.storage->ReSynchronizeAsync());
    // The key has to be left out of the completing call. Naming it would offer the old 10 as the
    // agreed state, in place of the 100 that couldn't be stored. Unlike an override, this doesn't
    // fail the synchronisation.
    CHECK_FALSE(Contains(game.backend.Calls(StandInStorage::completeSync).back().request, "wallet"));
    CHECK(game.CloudCoins() == 100);
}

TEST_CASE("a synchronisation waits for another device's lock, but not for ever") {
    StorageTest game;
    game.storage->onSynced.Add(game.witness, &Witness::OnSynced);
    game.storage->onSyncFailed.Add(game.witness, &Witness::OnSyncFailed);
    game.User().syncing = "tablet";
    // Longer than the device is willing to wait: three waits take 180 seconds, so the lock still
    // stands when it gives up, with about 70 seconds to go.
    game.User().syncDeadlineUnix = game.backend.Now().UnixSeconds() + 250;
    const double start = DelayClock::Now();
    CHECK(game.SignIn() == SyncWaitResult::Failed);
    CHECK(DelayClock::Now() - start == doctest::Approx(180).epsilon(0.01));
    CHECK(game.witness->Heard() == "SynchronizationFailed, failed");
    CHECK(Contains(game.Problems(), "Aborting synchronization after 3 OtherDeviceSyncing waits (limit 3)"));

    // Two refusals are within the retries of this call, and what is left of the tablet's lock is
    // over after two more waits. Three refusals, further down, are too many.
    game.backend.Refuse(StandInStorage::synchronize, StatusCode::Unavailable, "", 2);
    ResultOf(game.storage->SynchronizeAsync());
    CHECK(game.witness->Heard() == "2 waits for tablet, synced");
    // The event stays latched while the storage is synced, so a listener that comes late is called
    // at once.
    game.storage->onSynced.Add(game.witness, &Witness::OnSynced);
    CHECK(game.witness->Heard() == "synced");

    game.backend.Refuse(StandInStorage::synchronize, StatusCode::Unavailable, "", 3);
    CHECK_THROWS_AS(ResultOf(game.storage->ReSynchronizeAsync()), RpcException);
    // It had been synced before: starting anew takes that back, and a failure doesn't restore it.
    CHECK_FALSE(game.storage->IsSynced());
}

TEST_CASE("a disk that is full for a moment doesn't keep the storage from the server") {
    StorageTest game;
    game.SignIn();
    // Forgets the user of the last completed synchronisation, so that the next can't rely on it
    // while the disk is full.
    Preferences::DeleteKey(StorageService::userIdKey);
    DiskFaults::Begin(game.SaveFolder(), DiskFaults::Kind::Full, 1);
    ResultOf(game.storage->ReSynchronizeAsync());
    // Makes sure that the fault has really struck; otherwise the case would pass without testing
    // anything.
    CHECK(DiskFaults::End() > 0);
    CHECK(game.Save(5) == Success);
}

TEST_CASE("a decision is told once its synchronisation has completed, and never after one that failed") {
    StorageTest game;
    game.Save(1);
    game.cloud.WriteAsOtherDevice("user-1", "wallet", game.Coins(2));
    game.storage->onSynced.Add(game.witness, &Witness::OnSynced);
    game.backend.Hold(StandInStorage::completeSync);
    auto waiting = game.storage->WaitUntilSyncedAsync();
    ResultOf(game.api->InitializeAsync());
    REQUIRE(game.WaitsAtServer());
    // The conflict is already decided, but the server's lock runs out before the completing call
    // is handled, so the server refuses it.
    game.Pass(game.cloud.lockSeconds + 1);
    game.backend.Release();
    CHECK(ResultOf(waiting) == SyncWaitResult::Failed);
    CHECK(Contains(game.Problems(), "Complete sync failed with status: FailureNotSyncing"));
    // The decision for the remote wallet was dropped with its attempt. It isn't made up for later
    // either: the second part hears one UseRemote, for its own conflict, and hears it after the
    // synced event.
    CHECK(game.witness->Heard() == "SynchronizationFailed");

    game.Save(3);
    game.cloud.WriteAsOtherDevice("user-1", "wallet", game.Coins(4));
    ResultOf(game.storage->SynchronizeAsync());
    CHECK(game.witness->Heard() == "synced, UseRemote wallet");
}

TEST_CASE("decisions of flushes that follow each other are told once each, in their order") {
    StorageTest game;
    game.SignIn();
    game.Save(1);
    const auto wallet = game.Load();
    const auto values = game.Load<StorageKeyValueStore>();
    values->SetInt("mine", 1);
    game.Flush(values);
    // Higher numbers on the server make it refuse both puts below, and the changed contents turn
    // each refusal into a real conflict.
    for (auto& [key, record] : game.User().records) record.sequence += 5;
    game.User().records["wallet"].data = game.Coins(7);
    game.User().records["kvstore"].data = JsonValue::Parse(R"({"i":{"theirs":1}})");
    wallet->coins = 2;
    values->SetInt("mine", 2);
    // The second flush is queued while the first still runs, so its decision may be added while
    // the first one's is being told.
    auto first = game.storage->Flush(wallet), second = game.storage->Flush(values);
    CHECK(ResultOf(first).status == Skipped);
    CHECK(ResultOf(second).status == Skipped);
    // Notifications are delivered apart from the flush, so its end doesn't mean that they have
    // arrived.
    REQUIRE(RunUntil([&] { return game.witness->heard.size() == 2; }, 5));
    CHECK(game.witness->Heard() == "UseRemote wallet, UseRemote kvstore");
    CHECK(wallet->coins == 7);
    CHECK(values->GetInt("theirs") == 1);
}

TEST_CASE("a flush is not called saved until the server has it") {
    StorageTest game;
    game.SignIn();
    game.Save(1);
    const int puts = game.Count(StandInStorage::put);
    game.backend.Refuse(StandInStorage::put, StatusCode::Unavailable, "", 4);
    CHECK(game.Save(2) == LocalSavedRemoteFailed);
    // The first put and three retries. Four refusals therefore use up the whole flush, and the
    // next put gets through.
    CHECK(game.Count(StandInStorage::put) == puts + 4);

    // The file already holds 2 from the failed flush. Being equal to the file must not count as
    // being saved, or the server would stay at 1.
    SUBCASE("the caller tries again") { CHECK(game.Save(2) == Success); }
    SUBCASE("after a restart") {
        game.Kill();
        game.SignIn();
        CHECK(game.Save(2) == Success);
    }
    SUBCASE("the network is back within the retries") {
        StandIns::SetOnline(false);
        auto flushing = game.storage->Flush(game.Load());
        CHECK_FALSE(Ends(flushing, 8));
        StandIns::SetOnline(true);
        // The wait between tries ends as soon as the connection is back, instead of running its
        // full length.
        CHECK(Ends(flushing, 0.1));
    }
    SUBCASE("the synchronisation that is asked for carries nothing up") {
        game.User().syncing = "tablet";
        game.User().syncDeadlineUnix = game.backend.Now().UnixSeconds() + 5;
        CHECK(game.Save(2) == SuccessAfterSync);
    }
    SUBCASE("another record of its put is refused") {
        const auto values = game.Load<StorageKeyValueStore>();
        values->SetInt("a", 1);
        CHECK(ResultOf(game.storage->FlushMany({values, game.Load()})).status == Success);
    }
    CHECK(game.CloudCoins() == 2);
}

TEST_CASE("a put whose answer was lost is no conflict with what came after it") {
    // Without retries the lost answer ends the flush: the server has the 2, but the device doesn't
    // know it.
    StorageTest game([](CloudStorageSettings& settings) { settings.maxFlushRetries = 0; });
    game.SignIn();
    game.Save(1);
    game.backend.LoseAnswer(StandInStorage::put);
    CHECK(game.Save(2) == LocalSavedRemoteFailed);
    // Both saves meet an own copy on the server that was never confirmed. The 3 is new content,
    // while the 1 equals what was agreed on earlier and must still count as a change after the
    // unconfirmed 50.
    for (const int coins : {3, 1}) {
        CHECK(game.Save(coins) == Success);
        CHECK(game.CloudCoins() == coins);
        game.backend.LoseAnswer(StandInStorage::put);
        CHECK(game.Save(50) == LocalSavedRemoteFailed);
    }
    // What was sent without an answer has to be known after the process has ended, too, or the 50
    // on the server would look like another device's.
    game.Kill();
    game.SignIn();
    CHECK(game.Save(60) == Success);
    CHECK(game.CloudCoins() == 60);
}

TEST_CASE("what the game earns after a synchronisation whose end was lost isn't taken for another device's change") {
    StorageTest game;
    game.Save(5);
    game.backend.LoseAnswer(StandInStorage::completeSync);
    CHECK(game.SignIn() == SyncWaitResult::Failed);
    CHECK(game.CloudCoins() == 5);
    // Changed in memory alone, with no flush. The server's 5 is this device's own upload, so the 7
    // has to stay.
    game.Load()->coins = 7;
    ResultOf(game.storage->SynchronizeAsync());
    CHECK(game.Save(7) == Success);
    CHECK(game.CloudCoins() == 7);
}

TEST_CASE("a refused record takes the server's newer copy, and a default never replaces one unseen") {
    StorageTest game;
    game.SignIn();
    game.Save(10);
    Files::Delete(game.Path());
    game.Restart();
    const auto wallet = game.Load();
    game.SignIn();                              // as master: nothing comes down
    REQUIRE(wallet->IsDefault());

    // The refused put makes the device ask for the server's copy, which it doesn't get either. It
    // must then leave the server's 10 alone instead of forcing its 1 through with a higher
    // sequence.
    game.backend.Refuse(StandInStorage::get, StatusCode::Unavailable, "", 4);
    CHECK(game.Save(1) == SequenceOutOfOrder);
    CHECK(game.CloudCoins() == 10);
    // Gives the synchronisation something to do with another record; the wallet must not be sent
    // up along with it.
    game.cloud.AddOverride("user-1", "kvstore", JsonValue::Object());
    ResultOf(game.storage->ReSynchronizeAsync());
    CHECK(game.CloudCoins() == 10);

    CHECK(game.Save(1) == Skipped);
    CHECK(game.witness->Heard() == "UseRemote wallet");
    CHECK(wallet->coins == 10);

    // A copy with the sequence and agreed state of 10 coins. Once 11 is saved through the shared
    // instance, this one is outdated but unchanged, so it is brought forward without a conflict,
    // in the object that was passed to the flush.
    const auto stale = std::make_shared<Wallet>(*wallet);
    game.Save(11);
    CHECK(game.Flush(stale) == Skipped);
    CHECK(game.witness->lastReason == "AncestorFastForward");
    CHECK(stale->coins == 11);
    CHECK(game.CloudCoins() == 11);
}

TEST_CASE("a flush gives up on a server that refuses every sequence") {
    StorageTest game;
    game.SignIn();
    // This answer comes to each put, whatever its sequence, so no correction can ever succeed.
    game.backend.OnBytes(StandInStorage::put, [](const ReceivedCall&) { return std::string("\x08\x01"); });
    CHECK(game.Save(1) == SequenceOutOfOrder);
    // Pins down the limit of tries: a change to the retry rules shows here.
    CHECK(game.Count(StandInStorage::put) == 17);
}

TEST_CASE("a record that a damaged answer once gave the highest number can still be written") {
    StorageTest game;
    game.SignIn();
    game.Save(1);
    // This is 4611686018427387904, just above half of what the type holds. Counting on from it
    // must neither overflow nor leave the record refused for good.
    game.cloud.users["user-1"].records["wallet"].sequence = std::numeric_limits<int64_t>::max() / 2 + 1;
    // The second save shows that the device and the server agree on a usable number after the
    // first.
    for (const int coins : {2, 3}) {
        game.Save(coins);
        CHECK(game.CloudCoins() == coins);
    }
}

TEST_CASE("a flush gives up on a server that asks for a synchronisation again and again") {
    StorageTest game;
    game.SignIn();
    game.backend.OnBytes(StandInStorage::put, [](const ReceivedCall&) { return std::string("\x08\x02"); });
    // Synchronising doesn't change the answer, so the flush has to stop by itself and report that
    // just the local file is saved.
    CHECK(game.Save(1) == LocalSavedRemoteFailed);
}

TEST_CASE("what the game earns while a synchronisation writes a file comes on top of what the server has") {
    StorageTest game;
    game.SignIn();
    game.Save(10);
    const auto wallet = game.Load();
    game.User().records.erase("kvstore");       // the next file is the wallet's
    // Runs in the middle of the write, when the content of the file is already settled but the
    // shared instance can still change.
    game.files->onWrite = [&] {
        wallet->coins += 5;
        game.storage->MarkDirty(wallet);
    };
    int expected = 15;
    SUBCASE("of the same content") { game.cloud.WriteAsOtherDevice("user-1", "wallet", game.Coins(10)); }
    SUBCASE("of another device") {
        game.cloud.WriteAsOtherDevice("user-1", "wallet", game.Coins(30));
        // The server's 30 and the 5 earned meanwhile. Taking the server's copy as it is would give
        // 30, and keeping the local one 15.
        expected = 35;
    }
    SUBCASE("with a gift") { game.cloud.AddOverride("user-1", "wallet", JsonValue::Object({{"gems", 3}})); }
    // Read before the synchronisation, which empties the list of overrides.
    const int gems = game.User().overrides.empty() ? 0 : 3;
    ResultOf(game.storage->ReSynchronizeAsync());
    CHECK(wallet->coins == expected);
    CHECK(wallet->gems == gems);
    // The file that was written lacks the 5 coins. Clearing the mark with that write would keep
    // them from ever being flushed.
    CHECK(game.storage->IsDirty<Wallet>());
    ResultOf(game.storage->FlushDirtyNow());
    CHECK(game.CloudCoins() == expected);
    CHECK(wallet->gems == gems);
}

TEST_CASE("a shutdown wins over a synchronisation, and its waiters wait for the next") {
    StorageTest game;
    game.backend.Hold(StandInStorage::synchronize);
    const CancellationSource patience;
    auto waiting = game.storage->WaitUntilSyncedAsync(),
         impatient = game.storage->WaitUntilSyncedAsync(patience.Token());
    ResultOf(game.api->InitializeAsync());
    REQUIRE(game.WaitsAtServer());
    // Keeps the data, so those who wait are left for the next synchronisation. The shutdown that
    // clears it, at the end, cancels them instead.
    ResultOf(game.storage->ShutdownAsync(false));
    patience.Cancel();
    // The answer arrives after the shutdown and must not complete anything: the waiter is still
    // waiting five seconds later.
    game.backend.Release();
    CHECK_FALSE(Ends(waiting, 5));
    // A waiter can still give up by its own token, though no synchronisation is running.
    CHECK(impatient.IsCancelled());
    CHECK_THROWS_WITH(game.Load(), "Storage service has been shut down. Call SynchronizeAsync to re-initialize.");
    ResultOf(game.storage->EnsureSyncedAsync());
    CHECK(ResultOf(waiting) == SyncWaitResult::Synced);

    game.backend.Hold(StandInStorage::synchronize);
    auto again = game.storage->ReSynchronizeAsync();
    waiting = game.storage->WaitUntilSyncedAsync();
    ResultOf(game.storage->ShutdownAsync(true));
    game.Pass(1);
    CHECK(waiting.IsCancelled());
    CHECK(again.IsCancelled());
    CHECK_FALSE(game.storage->IsSynced());
}

TEST_CASE("a session that is recovered in the middle of a flush locks nothing") {
    StorageTest game;
    game.SignIn();
    game.Save(1);
    game.backend.RevokeTokens();
    const auto wallet = game.Load();
    wallet->coins = 2;
    const double start = DelayClock::Now();
    // The put is refused for its token, and the recovered session starts a synchronisation while
    // the flush still has the lock. If one waited for the other, neither would end.
    REQUIRE(Ends(game.storage->Flush(wallet)));
    CHECK(ResultOf(game.storage->WaitUntilSyncedAsync()) == SyncWaitResult::Synced);
    // Shows that no timeout had to break a deadlock.
    CHECK(DelayClock::Now() - start < 1);
    // The first flush was just required to end, not to succeed, so the coins are sent once more
    // before the server is checked.
    game.Flush(wallet);
    CHECK(game.CloudCoins() == 2);
}

TEST_CASE("a flush that another user's sign-in overtakes never reaches that user's account") {
    StorageTest game;
    game.SignIn();
    game.Save(5);
    const auto wallet = game.Load();
    wallet->coins = 6;
    game.accounts.state.accounts.clear();       // so that the recovery signs this device in as somebody else
    game.accounts.newDevicesJoin = "user-2";
    game.backend.RevokeTokens(StandInBackend::TokenUse::Any);
    // One flush is under way when the user changes, the other waits behind it with a copy of the
    // record. Both belong to the old user and have to be cancelled, not resumed in the new
    // session.
    auto retried = game.storage->Flush(wallet), queued = game.storage->Flush(std::make_shared<Wallet>(*wallet));
    game.Pass(2);
    CHECK(game.api->UserId() == "user-2");
    CHECK(game.storage->IsSynced());
    CHECK(retried.IsCancelled());
    CHECK(queued.IsCancelled());
    CHECK(game.Load()->coins == 0);
    // The new account has a default wallet: neither the 5 nor the 6 coins came over.
    CHECK(game.cloud.users["user-2"].records["wallet"].data["coins"].AsInt() == 0);
}

TEST_CASE("a logout wipes the device, even in the middle of a flush, and the next player begins anew") {
    bool isCached = true;
    SUBCASE("with the cache") {}
    // Without the cache the service doesn't hand out one shared instance, but records that the
    // game still holds have to be marked as deleted all the same.
    SUBCASE("without it") { isCached = false; }
    StorageTest game([isCached](CloudStorageSettings& settings) { settings.enableObjectCache = isCached; });
    game.SignIn();
    game.Save(5);
    const auto wallet = game.Load();
    wallet->coins = 6;
    game.backend.Hold(StandInStorage::put);
    auto flushing = game.storage->Flush(wallet);
    REQUIRE(game.WaitsAtServer());
    // Returns although the put is still held at the server: a logout can't wait for an answer that
    // may not come.
    ResultOf(game.api->LogoutAsync());
    game.backend.Release();
    CHECK(flushing.IsCancelled());
    CHECK(wallet->IsDeleted());
    CHECK(game.witness->Heard() == "1 invalidated");
    CHECK(Files::List(game.SaveFolder() + "/CloudStorage").empty());

    game.accounts.newDevicesJoin = "user-2";
    CHECK(game.SignIn() == SyncWaitResult::Synced);
    CHECK(game.Load()->coins == 0);
    game.Save(7);
    // The first player's account still has its 5: the cancelled flush of 6 and the next player's 7
    // both stayed out of it.
    CHECK(game.CloudCoins() == 5);

    ResultOf(game.api->ClearAllLocalDataAsync());
    CHECK(game.storage->IsSynced());
    // The files were wiped, so the 7 comes from the second player's account on the server.
    CHECK(game.Load()->coins == 7);
}

TEST_CASE("without the automatic start, sign-ins synchronise only once the game has") {
    StorageTest game([](CloudStorageSettings& settings) { settings.autoSyncOnAuth = false; });
    ResultOf(game.api->InitializeAsync());
    game.Pass(1);
    CHECK_FALSE(game.storage->IsSynced());
    ResultOf(game.storage->SynchronizeAsync());
    ResultOf(game.api->LogoutAsync());
    // The game's own call has switched the automatic start on, and the logout in between doesn't
    // undo that.
    CHECK(game.SignIn() == SyncWaitResult::Synced);
}
