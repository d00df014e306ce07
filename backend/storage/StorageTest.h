// What the tests of this folder share: sample records, and the storage behind the real sign-in.
#pragma once
#include "backend/core/NakamaApi.h"
#include "backend/standin/StandInAccounts.h"
#include "backend/standin/StandInStorage.h"
#include "backend/storage/StorageKeyValueStore.h"
#include "backend/storage/StorageModule.h"
#include "backend/storage/StorageService.h"
#include "engine/base/EnumName.h"
#include "engine/base/Text.h"
#include "sdk/standin/StandIns.h"
#include "tests/backend/AccountTest.h"
#include <doctest/doctest.h>

namespace Nakama::StorageSamples {

struct Wallet : StorageObject {                 // "wallet"; other players may read it too
    int coins = 0, gems = 0;
};
struct Diary : StorageObject {                  // "diary": local-only and encrypted
    int days = 0;
};

// The device's files, which go wrong as they are told to.
struct MoodyFiles final : ICompressedFileSystem {
    bool Exists(const std::string& path) override { return real->Exists(path); }
    void CreateDirectory(const std::string& path) override { real->CreateDirectory(path); }
    void DeleteDirectoryIfExists(const std::string& path, bool recursive) override {
        real->DeleteDirectoryIfExists(path, recursive);
    }
    void DeleteIfExists(const std::string& path) override {
        if (path == unwritable) throw IOException("The disk is read-only.");
        real->DeleteIfExists(path);
    }
    Task<void> WriteTextAsync(
        std::string path, std::string text, CompressionAlgo algo, bool encrypts, CancellationToken token) override {
        if (path == unwritable) return Task<void>::FromException(IOException("The disk is full."));
        // With writesUntilFreeze at 2, two writes pass and the third finds 0 and gets a task that
        // nothing completes. The default of -1 only moves further from 0, so nothing freezes. A
        // write refused above isn't counted.
        if (writesUntilFreeze-- == 0) return TaskSource<void>().Task();
        // The hook is taken out before it runs, so a write made from inside it doesn't call it
        // again. It runs before the real write, while the file still has its old content.
        if (onWrite) std::exchange(onWrite, nullptr)();
        writes++;
        return real->WriteTextAsync(path, text, algo, encrypts, token);
    }
    Task<std::string> ReadTextAsync(std::string path, CancellationToken token) override {
        if (path == unreadable)
            return Task<std::string>::FromException(UnauthorizedAccessException("Access is denied."));
        return real->ReadTextAsync(path, token);
    }

    // Fetched while this object is being made, before the test puts it in the same place. Fetched
    // later, it would be this object, and every call would forward to itself.
    std::shared_ptr<ICompressedFileSystem> real = DravikServices::Get<ICompressedFileSystem>();
    std::string unreadable, unwritable;
    int writes = 0, writesUntilFreeze = -1;     // the process then stands still, to be killed
    Callback<void()> onWrite;                   // of the next one
};

// Decides conflicts, and writes down what it, the trackers and the events are told.
struct Witness final : IConflictResolver,
                       IConflictResolutionObserver,
                       IStorageEventTracker,
                       IStorageConflictEventTracker {
    // Empties the list as it reads it, so each call gives just what was heard since the last one,
    // in order: "synced, 2 invalidated".
    std::string Heard() { return Join(std::exchange(heard, {}), ", "); }

    // Gives the same preset answer to whatever conflicts come in, already completed.
    Task<ConflictResolution> Resolve(std::vector<ConflictInfo>, CancellationToken) override {
        return Task<ConflictResolution>::FromResult(resolution);
    }
    Task<void> OnConflictResolutionApplied(
        ConflictResolution applied, std::vector<std::string> keys, CancellationToken) override {
        // The entry is written only after this load ends, so a storage that can't serve its
        // observer leaves nothing in heard.
        auto loading = StorageModule::Api()->LoadAsync<Wallet>();       // an observer may call the storage
        co_await loading;
        heard.push_back(EnumName(applied) + " " + Join(keys, " "));
    }
    void TrackReadResult(const std::string&, int, int, bool, bool) override {}
    void TrackWriteResult(const std::string&, int, int, bool) override {}
    void TrackConflictOnWrite(const std::string&, int64_t, int64_t, int) override {}
    void TrackCriticalError(const std::string& type, const std::string&, const std::string&, bool) override {
        heard.push_back(type);
    }
    // The count goes first in the text: device "a" with 2 waits becomes "2 waits for a".
    void TrackSyncWaitCompleted(const std::string& device, int waits, int) override {
        heard.push_back(Format("{0} waits for {1}", waits, device));
    }
    void TrackConflictAutoResolved(const std::string& key, const std::string& reason, int) override {
        if (key == "wallet") lastReason = reason;
    }
    // Put down for any key, while the automatic ones above count for the wallet alone. Each
    // overwrites the last.
    void TrackConflictResolved(const std::string&, ConflictResolution, int) override { lastReason = "RealConflict"; }
    // OnStarted attaches OnInvalidated but not this or OnSyncFailed; a test that wants to hear
    // them attaches them itself.
    void OnSynced() { heard.push_back("synced"); }
    void OnSyncFailed(const std::exception_ptr&) { heard.push_back("failed"); }
    void OnInvalidated(const StorageTypes& types) { heard.push_back(Format("{0} invalidated", types.size())); }

    ConflictResolution resolution = ConflictResolution::UseRemote;
    std::vector<std::string> heard;
    std::string lastReason;
};

struct SampleRegistry final : IStorageTypeRegistry {
    explicit SampleRegistry(std::shared_ptr<Witness> witness) : witness(std::move(witness)) {}
    std::vector<StorageObjectDefinition> GetTypes() const override {
        // The diary's two flags are encryption and localOnly, in this order. The row without a
        // type is like one whose type wasn't found.
        return {{"wallet", StorageTypeOf<Wallet>()}, {"diary", StorageTypeOf<Diary>(), true, true}, {"typeless"},
            {"kvstore", StorageTypeOf<StorageKeyValueStore>()}};
    }
    std::vector<UserObjectDefinition> GetUserTypes() const override { return {{"wallet", StorageTypeOf<Wallet>()}}; }
    // The same object that hears the events, so a test steers the next decision through
    // witness->resolution.
    std::shared_ptr<IConflictResolver> ConflictResolver() const override { return witness; }
    std::shared_ptr<Witness> witness;
};

// The game signs in when the test says so; every device is one of "user-1", unless the test changes that.
class StorageTest : public AccountTest {
public:
    using Adjust = Callback<void(CloudStorageSettings&)>;
    // The base is told not to start, because its constructor couldn't reach this class's
    // OnStarted, nor members that don't exist yet. Start comes last, when options.prepare is set.
    explicit StorageTest(Adjust adjust = nullptr) : AccountTest({.starts = false}) {
        accounts.newDevicesJoin = "user-1";
        // Makes new MoodyFiles whenever it runs, so faults and counters don't pass from one run to
        // the next. The witness stays the same, and keeps what it has heard.
        options.prepare = [this, adjust] {
            NakamaSettings::Load()->autoAuth = false;
            if (adjust) adjust(*CloudStorageSettings::Load());
            DravikServices::Add<ICompressedFileSystem>(files = std::make_shared<MoodyFiles>());
            DravikServices::Add<IStorageTypeRegistry>(std::make_shared<SampleRegistry>(witness));
        };
        Start();
    }
    // Ended here rather than in the base's destructor, where OnEnding would no longer reach this
    // class and the members would be gone.
    ~StorageTest() override { End(); }

    SyncWaitResult SignIn() {
        // The wait begins before the sign-in, so it spans the synchronisation that the sign-in
        // sets off.
        const auto synced = storage->WaitUntilSyncedAsync();
        ResultOf(api->InitializeAsync());
        return ResultOf(synced);
    }
    template <class T = Wallet> std::shared_ptr<T> Load() { return ResultOf(storage->LoadAsync<T>()); }
    FlushStatus Flush(StorageObjectPtr record) { return ResultOf(storage->Flush(std::move(record))).status; }
    // Changes only the coins of the loaded wallet and hands back the status unchecked, so that a
    // test can expect a save to fail.
    FlushStatus Save(int coins) {
        const std::shared_ptr<Wallet> wallet = Load();
        wallet->coins = coins;
        return Flush(wallet);
    }
    StandInStorage::User& User() { return cloud.users["user-1"]; }
    // Asks contains first, since looking up a missing key in a map would add an empty record to
    // the cloud. The -1 tells a missing wallet from one with 0 coins.
    int CloudCoins() { return User().records.contains("wallet") ? User().records["wallet"].data["coins"].AsInt() : -1; }
    static JsonValue Coins(int coins) { return JsonValue::Object({{"coins", coins}, {"gems", 0}}); }
    std::string Path(const char* key = "wallet") const { return storage->GetLocalPath(key); }
    void WriteFile(const std::string& text, const char* key = "wallet") {
        // Goes to the real files, past the faults, the hook and the count of writes. The text is
        // zipped but not encrypted, whatever the key. The path comes from the storage, so this
        // needs a run in progress.
        ResultOf(files->real->WriteTextAsync(Path(key), text, CompressionAlgo::GZip, false, {}));
    }
    int Count(const char* method) const { return int(backend.Calls(method).size()); }
    bool WaitsAtServer() {
        return RunUntil([&] { return backend.WaitingCalls() > 0; });
    }

    StandInStorage& cloud = backend.Service<StandInStorage>();
    StandInAccounts& accounts = backend.Service<StandInAccounts>();
    std::shared_ptr<Witness> witness = std::make_shared<Witness>();
    std::shared_ptr<MoodyFiles> files;          // these three are of the present run
    std::shared_ptr<INakamaApiService> api;
    std::shared_ptr<StorageService> storage;

protected:
    void OnStarted() override {
        api = DravikServices::Get<INakamaApiService>();
        // The cast gives access to what only the concrete service has, such as GetLocalPath.
        storage = std::dynamic_pointer_cast<StorageService>(StorageModule::Api());
        DravikServices::Get<IStorageTrackerRegistry>()->Register(witness);
        storage->onStorageInvalidated.Add(witness, &Witness::OnInvalidated);
    }
    // Lets go of the ended run's services; these pointers would otherwise keep them alive beside
    // those of the next run.
    void OnEnding() override {
        api = nullptr;
        storage = nullptr;
    }
};

}
