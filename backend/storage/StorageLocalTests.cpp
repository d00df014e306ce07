#include "backend/storage/StorageTest.h"
#include "engine/base/LogWatch.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "sdk/util/Extensions.h"

using namespace Nakama;
using namespace StorageSamples;
using enum FlushStatus;

// FIELD stores a member under its own name, so the JSON written by hand below has to spell coins
// and days the same way.
TYPE_TABLE(Wallet, StorageObject, FIELD(coins), FIELD(gems));
TYPE_TABLE(Diary, StorageObject, FIELD(days));

TEST_CASE("the game signs in by itself, and what it saves is there on a new phone") {
    AccountTest game;
    // Asks for the Api anew on each call, as it is used once before and once after the switch to
    // the second device.
    const auto load = [] {
        REQUIRE(ResultOf(StorageModule::Api()->WaitUntilSyncedAsync()) == SyncWaitResult::Synced);
        return ResultOf(StorageModule::Api()->LoadAsync<StorageKeyValueStore>());
    };
    const auto values = load();
    CHECK(values->IsDefault());
    values->SetInt("level", 7);
    CHECK(ResultOf(StorageModule::Api()->Flush(values)).status == Success);
    CHECK(Files::Exists(game.SaveFolder() + "/CloudStorage/" + HashExtensions::ToSha1("kvstore") + ".dat"));

    // Has to be set before the switch, so that the second device joins the first one's account.
    game.backend.Service<StandInAccounts>().newDevicesJoin = "user-1";
    game.SwitchTo(1);
    CHECK(load()->GetInt("level") == 7);
    CHECK_FALSE(Contains(game.Problems(), "CloudStorageLogger.Service: Failed"));
}

TEST_CASE("a record is saved without a network, shared by all, and written only when it has changed") {
    StorageTest game;
    CHECK(game.Save(5) == SuccessLocalOnly);
    CHECK(game.Load() == game.Load());
    CHECK(game.Load()->installationId == "");
    game.Kill();
    CHECK_FALSE(game.storage->IsLoaded<Wallet>());
    CHECK(game.Load()->coins == 5);
    // The kill has emptied the memory, so only the file can tell that 5 is nothing new. The write
    // count of 0 shows that neither the load nor this save wrote.
    CHECK(game.Save(5) == Skipped);
    CHECK(game.files->writes == 0);

    game.SignIn();
    CHECK(game.CloudCoins() == 5);
    const auto diary = game.Load<Diary>();
    diary->days = 3;
    // A diary belongs to this device: even signed in, its flush ends locally and the server gets
    // no such record.
    CHECK(game.Flush(diary) == SuccessLocalOnly);
    CHECK(game.Flush(diary) == Skipped);
    CHECK_FALSE(game.User().records.contains("diary"));

    game.Save(6);
    const int puts = game.Count(StandInStorage::put);
    CHECK(game.Save(6) == Skipped);
    CHECK(game.Count(StandInStorage::put) == puts);
    // The shared record already carries the number for its next save, one above the server's.
    CHECK(game.Load()->sequence == game.User().records["wallet"].sequence + 1);
}

TEST_CASE("what only this device needs is on the disk at once, though the server hasn't answered the last save") {
    StorageTest game;
    game.SignIn();
    const auto wallet = game.Load();
    const auto diary = game.Load<Diary>();
    // Holds the wallet's put, so its flush stays open while the diary is saved. A local flush that
    // queued behind it would hang here.
    game.backend.Hold(StandInStorage::put);
    wallet->coins = 5;
    const auto saving = game.storage->Flush(wallet);
    REQUIRE(game.WaitsAtServer());
    diary->days = 3;
    CHECK(game.Flush(diary) == SuccessLocalOnly);
    CHECK_FALSE(saving.IsCompleted());
    game.backend.Release();
    game.Kill();
    const auto again = game.Load<Diary>();
    CHECK(again->days == 3);
    std::vector<Task<FlushResult>> flushes;
    // The last value equals the first on purpose: if the third flush were compared with the first
    // and skipped, 3 would stay on the disk.
    for (const int days : {4, 3, 4}) {       // in one instant: the last one counts
        again->days = days;
        flushes.push_back(game.storage->Flush(again));
    }
    for (const auto& flush : flushes) ResultOf(flush);
    game.Kill();
    CHECK(game.Load<Diary>()->days == 4);
}

TEST_CASE("what only this device needs is read at once, though the server hangs, and all share one instance") {
    StorageTest game;
    game.SignIn();
    game.Load<Diary>()->days = 3;
    game.Flush(game.Load<Diary>());
    // Empties the memory, so the diary's 3 days must come from the file and not from the instance
    // above.
    game.Restart();
    game.SignIn();
    const auto wallet = game.Load();
    wallet->coins = 5;
    game.backend.Hold(StandInStorage::put);
    const auto saving = game.storage->Flush(wallet);
    REQUIRE(game.WaitsAtServer());
    // Both loads start before either is awaited; they still have to end with the same instance.
    const auto first = game.storage->LoadAsync<Diary>(), second = game.storage->LoadAsync<Diary>();
    // This one asks for the wallet too, whose save is held, so its result is taken only after the
    // Release.
    const auto both = game.storage->LoadsAsync({StorageTypeOf<Wallet>(), StorageTypeOf<Diary>()});
    CHECK(ResultOf(first)->days == 3);
    CHECK(ResultOf(second) == ResultOf(first));
    CHECK_FALSE(saving.IsCompleted());
    game.backend.Release();
    CHECK(ResultOf(both).Get<Diary>() == ResultOf(first));
}

TEST_CASE("a file that is missing, blank or corrupt gives the server's copy or a default, an unreadable one fails") {
    // Without the object cache a Load goes back to the file, so each damage is really met.
    StorageTest game([](CloudStorageSettings& settings) { settings.enableObjectCache = false; });
    // In order: no file, blank text, JSON cut off, a bare null, values of the wrong type, and
    // bytes put on the disk past WriteFile.
    const Callback<void(const char*)> damages[] = {
        [&](const char* key) { Files::Delete(game.Path(key)); },
        [&](const char* key) { game.WriteFile(" \n", key); },
        [&](const char* key) { game.WriteFile("{\"coins\":", key); },
        [&](const char* key) { game.WriteFile("null", key); },
        [&](const char* key) { game.WriteFile(R"({"coins":true,"days":[]})", key); },
        [&](const char* key) { Files::Write(game.Path(key), "no packed file"); },
    };
    // The first pass has no server copy and expects the default 0, the second expects the server's
    // 9.
    for (const bool isSynced : {false, true}) {
        if (isSynced) {
            Files::Delete(game.Path());
            game.cloud.WriteAsOtherDevice("user-1", "wallet", game.Coins(9));
            game.cloud.WriteAsOtherDevice("user-1", "diary", JsonValue::Object({{"days", 9}}));
            game.SignIn();
        }
        for (const auto& damage : damages) {
            damage("wallet");
            damage("diary");
            CHECK(game.Load()->coins == (isSynced ? 9 : 0));
            // The server holds a diary with 9 days, yet the default comes back, because a diary is
            // never fetched.
            CHECK(game.Load<Diary>()->IsDefault());
            const int gets = game.Count(StandInStorage::get);
            // Without a server copy the next number is 1; with one it is the server's plus 1.
            CHECK(game.Load()->sequence == (isSynced ? game.User().records["wallet"].sequence + 1 : 1));
            CHECK(game.Count(StandInStorage::get) == gets);             // the copy went into the file

            damage("wallet");
            const StorageObjects both =
                ResultOf(game.storage->LoadsAsync({StorageTypeOf<Wallet>(), StorageTypeOf<Diary>()}));
            CHECK(both.Get<Wallet>()->coins == (isSynced ? 9 : 0));
            CHECK(both.Get<Diary>()->IsDefault());
        }
        // Drops what was heard so far, so that the check below sees the read error alone.
        game.witness->Heard();
        game.files->unreadable = game.Path();
        // Here the content may be fine and only the access fails. A default in its place could be
        // saved over the good file, so Load throws and keeps no instance.
        CHECK_THROWS_WITH(game.Load(), "Unrecoverable I/O error: Access is denied.");
        CHECK(game.witness->Heard() == "UnrecoverableLocalError");
        CHECK_FALSE(game.storage->IsLoaded<Wallet>());
        // The load of several types doesn't fail on the same file, but gives the server's copy or
        // the default.
        CHECK(ResultOf(game.storage->LoadsAsync({StorageTypeOf<Wallet>()})).Get<Wallet>()->coins == (isSynced ? 9 : 0));
        game.files->unreadable.clear();
    }
}

TEST_CASE("a cancelled load gives no default") {
    StorageTest game;
    game.SignIn();
    game.Save(5);
    game.Restart();
    game.SignIn();
    // Without the file the load must ask the server, where the get is held.
    Files::Delete(game.Path());
    game.backend.Hold(StandInStorage::get);
    // Only the first load has this token and must end while the server still holds the call. The
    // second has none and is cancelled by ReSynchronizeAsync.
    const CancellationSource budget(30);
    const AnyTask loads[] = {
        game.storage->LoadAsync<Wallet>(budget.Token()), game.storage->LoadsAsync({StorageTypeOf<Wallet>()})};
    REQUIRE(Ends(loads[0]));
    REQUIRE(game.WaitsAtServer());
    ResultOf(game.storage->ReSynchronizeAsync());
    // A default here would show 0 coins and could be saved over the 5 that the server still has.
    for (const AnyTask& load : loads) CHECK(load.IsCancelled());
    CHECK_FALSE(game.storage->IsLoaded<Wallet>());
    game.backend.Release();
    CHECK(game.Load()->coins == 5);
}

TEST_CASE("what another user left is wiped before anybody sees it") {
    StorageTest game;
    game.SignIn();
    game.Save(5);
    const std::string marker = game.SaveFolder() + "/CloudStorage/.owner";
    // The case runs from the top for each SUBCASE, so either sign of a foreign owner alone must be
    // enough for the wipe.
    SUBCASE("by the preference") {
        Preferences::SetText(StorageService::userIdKey, "somebody");
        Preferences::Save();
    }
    SUBCASE("by the marker") {
        ResultOf(game.files->WriteTextAsync(marker, "somebody", CompressionAlgo::None, false, {}));
    }
    // With the account emptied as well, old coins could come only from the local files.
    game.User() = {};
    game.Restart();
    // Loaded before the sign-in finds the foreign owner. The wipe marks this instance deleted, and
    // flushing it must throw, or the old coins would reach the new account.
    const auto theirs = game.Load();
    game.SignIn();
    CHECK(game.witness->Heard() == "1 invalidated");
    CHECK(game.Load()->coins == 0);
    CHECK(game.CloudCoins() == 0);
    CHECK_THROWS_WITH(game.Flush(theirs), "Cannot flush deleted object: Wallet");
    CHECK(ResultOf(game.files->ReadTextAsync(marker, {})) == "user-1");

    game.Save(6);
    Files::Write(marker, "torn");               // counts as no owner
    game.Restart();
    game.SignIn();
    // A torn marker wipes nothing, and the sign-in writes a whole one again.
    CHECK(game.witness->Heard() == "");
    CHECK(ResultOf(game.files->ReadTextAsync(marker, {})) == "user-1");
}

TEST_CASE("a logout that can't delete the files leaves no record that nobody can save") {
    StorageTest game;
    game.SignIn();
    game.Save(5);
    const auto before = game.Load();
    // Makes the deletion at logout fail. The instance in memory must be marked deleted all the
    // same.
    game.files->unwritable = game.Path();
    ResultOf(game.api->LogoutAsync());
    CHECK(Contains(game.Problems(), "ShutdownAsync failed during logout"));
    CHECK(before->IsDeleted());
    CHECK(game.witness->Heard() == "1 invalidated");
    game.files->unwritable.clear();
    SUBCASE("the same player comes back") {
        game.SignIn();
        CHECK(game.Load()->coins == 5);
        CHECK(game.Save(6) == Success);
    }
    SUBCASE("another player comes") {
        // The file with 5 coins has survived the logout, so the 0 shows that it isn't handed to
        // user-2.
        game.accounts.newDevicesJoin = "user-2";
        game.SignIn();
        CHECK(game.api->UserId() == "user-2");
        CHECK(game.Load()->coins == 0);
    }
}

TEST_CASE("a file that can't be written sends nothing and leaves the shared instance") {
    StorageTest game;
    game.SignIn();
    const auto values = game.Load<StorageKeyValueStore>();
    // other is a wallet that the storage didn't hand out; it may replace the shared one only if
    // the flush succeeds.
    const auto shared = game.Load(), other = std::make_shared<Wallet>();
    values->SetInt("a", 1);
    game.files->unwritable = game.Path();
    CHECK_THROWS_AS(ResultOf(game.storage->FlushMany({values, other})), FailedToSaveLocalError);
    CHECK(game.witness->Heard() == "FailedToSaveLocal");
    // The values come first and their file is written, but nothing is sent until the wallet's file
    // is saved too.
    CHECK(game.Count(StandInStorage::put) == 0);
    CHECK(game.Load() == shared);
    CHECK(game.Flush(values) == Success);       // its file was written, but the server still lacks it
}

TEST_CASE("more than thirty records go in batches, or not at all") {
    StorageTest game;
    game.SignIn();
    // 29 times the diary, then the values and the wallet make 31. The first 30 form one batch and
    // the wallet is alone in the second.
    std::vector<StorageObjectPtr> records(29, game.Load<Diary>());
    records.insert(records.end(), {game.Load<StorageKeyValueStore>(), game.Load()});
    game.Load()->coins = 3;
    game.backend.Refuse(StandInStorage::put, StatusCode::Unavailable, "", 4);  // the first batch, with its retries
    CHECK(ResultOf(game.storage->FlushMany(records)).status == LocalSavedRemoteFailed);
    // The values were in the refused batch and stay at sequence 1, while the wallet's batch still
    // goes out with its 3 coins.
    CHECK(game.User().records["kvstore"].sequence == 1);
    CHECK(game.CloudCoins() == 3);

    CloudStorageSettings::Load()->enableFlushBatching = false;
    CHECK_THROWS_WITH(game.storage->FlushMany(records).Forget(), "Can not flush more than 30 objects at once");
}

TEST_CASE("a mark made during a flush outlives it, and calls that come meanwhile share one more pass") {
    StorageTest game([](CloudStorageSettings& settings) { settings.enableAutomaticBacking = true; });
    game.SignIn();
    game.Save(1);
    const auto wallet = game.Load();
    const auto earn = [&] {
        wallet->coins++;
        game.storage->MarkDirty(wallet);
    };
    // Only the shared instance can be marked; this one was never loaded.
    CHECK_THROWS_AS(game.storage->MarkDirty(std::make_shared<Wallet>()), InvalidOperationException);
    const int puts = game.Count(StandInStorage::put);
    // The coins go from 1 to 2 here and are held in the first put. The next earn makes 3, which
    // the repeated pass brings, and the third makes 4 for the late flush: 3 puts in all.
    earn();
    game.backend.Hold(StandInStorage::put);
    auto first = game.storage->FlushDirtyNow();
    REQUIRE(game.WaitsAtServer());
    earn();
    CHECK(game.storage->FlushDirtyNow() == first);
    CHECK(game.storage->FlushDirtyNow() == first);
    game.backend.Release();
    // Held again at once, so that the repeated pass stops at its own put.
    game.backend.Hold(StandInStorage::put);
    REQUIRE(game.WaitsAtServer());
    CHECK(game.storage->IsDirty<Wallet>());
    earn();
    auto late = game.storage->FlushDirtyNow();
    // The repeated pass is already at the server without the newest coin, so this call can't share
    // its task.
    CHECK_FALSE(late == first);
    game.backend.Release();
    CHECK(ResultOf(late).status == Success);
    CHECK(first.Result().status == Success);
    CHECK(game.Count(StandInStorage::put) == puts + 3);
    CHECK(game.CloudCoins() == 4);
    CHECK_FALSE(game.storage->IsDirty<Wallet>());

    earn();
    game.files->unwritable = game.Path();
    // The failed flush keeps the mark, so the pause can save the fifth coin without another
    // MarkDirty.
    CHECK(ResultOf(game.storage->FlushDirtyNow()).status == Failed);
    game.files->unwritable.clear();
    game.run->Pause(true);
    game.run->Pause(false);
    CHECK(RunUntil([&] { return game.CloudCoins() == 5; }, 1));
}

TEST_CASE("with the batches off each marked record is flushed by itself, and every second flush sums up") {
    StorageTest game([](CloudStorageSettings& settings) {
        settings.enableFlushBatching = false;
        settings.enableFlushMetrics = true;
        // A summary is logged after each second flush: the two marked records make total=2, and
        // two flushes of an unchanged wallet make total=4 with 2 hash skips.
        settings.captureRate = 2;
        settings.compression = CompressionAlgo::Brotli;
    });
    LogWatch log(LogLevel::Info);
    const auto values = game.Load<StorageKeyValueStore>();
    const auto wallet = game.Load();
    values->SetInt("a", 1);
    wallet->coins = 4;
    game.storage->MarkDirty(wallet);
    game.storage->MarkDirty<StorageKeyValueStore>();
    CHECK(ResultOf(game.storage->FlushDirty()).status == SuccessLocalOnly);
    // doctest can't take an expression with || apart, hence the second pair of parentheses.
    CHECK_FALSE((game.storage->IsDirty<Wallet>() || game.storage->IsDirty<StorageKeyValueStore>()));
    CHECK(log.Has("Flush summary: total=2, avgMs=0.00, opCacheSkips=0, hashSkips=0, diskSkips=0"));
    game.Flush(wallet);
    game.Flush(wallet);
    CHECK(log.Has("Flush summary: total=4, avgMs=0.00, opCacheSkips=0, hashSkips=2, diskSkips=0"));
    CHECK(ResultOf(game.storage->FlushDirty()).status == Skipped);
    // After the kill the wallet is read back from its Brotli file.
    game.Kill();
    CHECK(game.Load()->coins == 4);
}

TEST_CASE("the server's copies are read beside the shared instance, or in its place") {
    StorageTest game;
    const StorageTypes wallet{StorageTypeOf<Wallet>()};
    CHECK_THROWS_WITH(game.storage->GetObjectsAsync(wallet).Forget(),
        "IStorageService is not synced. Call SynchronizeAsync() first.");
    game.SignIn();
    game.Save(5);
    const auto shared = game.Load();
    // Not saved, so a copy with 5 can't have come from the shared instance.
    shared->coins = 99;
    const auto copy = ResultOf(game.storage->GetObjectsAsync(wallet)).Get<Wallet>();
    CHECK(copy->coins == 5);
    CHECK(copy->sequence == shared->sequence);
    CHECK(copy->ancestorHash == shared->ancestorHash);
    CHECK(game.Load() == shared);
    // With true the copy becomes the shared instance, and the unsaved 99 is gone.
    const auto kept = ResultOf(game.storage->GetObjectsAsync(wallet, true)).Get<Wallet>();
    CHECK(game.Load() == kept);

    game.cloud.WriteAsOtherDevice("bob", "wallet", game.Coins(8));
    const auto bobs =
        ResultOf(game.storage->GetRemoteObjectsAsync(game.backend.MakeToken("bob", 60), wallet)).Get<Wallet>();
    CHECK(bobs->coins == 8);
    // Another user's record gets neither the next sequence nor an ancestor, unlike the player's
    // own copy above.
    CHECK(bobs->sequence == 0);
    CHECK_FALSE(bobs->ancestorHash);
    CHECK_FALSE(ResultOf(game.storage->GetUserObjectAsync<Wallet>("bob")));
    game.cloud.publicReadKeys = {"wallet"};
    game.cloud.WriteAsOtherDevice("eve", "wallet", JsonValue::Object({{"coins", "plenty"}}));
    CHECK(ResultOf(game.storage->GetUserObjectAsync<Wallet>("bob"))->coins == 8);
    // Only bob's wallet counts: one name is empty, eve's coins are no number and nobody has no
    // record.
    CHECK(ResultOf(game.storage->GetUserObjectsAsync({"bob", "", "eve", "nobody"}, wallet[0])).size() == 1);
    CHECK(ResultOf(game.storage->GetUserObjectsAsync({std::pair(std::string("bob"), wallet)})).at("bob").size() == 1);

    ResultOf(game.storage->DeleteAsync<Wallet>());
    CHECK(kept->IsDeleted());
    CHECK_FALSE(Files::Exists(game.Path()));
    // The last argument, false, turns a missing record into an exception; left out, it gives a
    // default.
    CHECK_THROWS_WITH_AS(ResultOf(game.storage->GetObjectsAsync(wallet, false, false)),
        "No cloud object found for type Wallet", KeyNotFoundException);
    CHECK(ResultOf(game.storage->GetObjectsAsync(wallet)).Get<Wallet>()->IsDefault());
}
