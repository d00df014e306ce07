// Users come and go on one device while calls of all kinds overlap. ZUBRIK_HISTORIES=FIRST-LAST tries other seeds.
#include "backend/storage/StorageTest.h"
#include "engine/base/Random.h"
#include "tests/HistorySeeds.h"
#include <deque>

using namespace Nakama;
using namespace StorageSamples;

namespace {
// Each wallet is marked with its user's number, as its gems.
class Household {
public:
    // Starts from a synchronised user-1, so the first steps already have a storage to work with.
    explicit Household(int seed) : random(uint64_t(seed)) { game.SignIn(); }

    void Step() {
        // One draw from 0 to 99 picks the step, and the distance between two limits is its chance
        // in percent: 18 for Change, from 22 to 39. A new branch or an extra draw changes the
        // history that a seed stands for.
        const int choice = random.Range(0, 100);
        if (choice < 22) Load();
        else if (choice < 40) Change();
        else if (choice < 44) Start([&] { return game.storage->FlushDirtyNow(); });
        else if (choice < 47)
            Start([&] { return game.storage->GetObjectsAsync({StorageTypeOf<Wallet>()}, false, true, Patience()); });
        else if (choice < 49)
            Start([&] { return game.storage->LoadsAsync({StorageTypeOf<StorageKeyValueStore>()}, Patience()); });
        else if (choice < 53) Start([&] { return game.storage->EnsureSyncedAsync(); });
        else if (choice < 54) Start([&] { return game.storage->DeleteAsync<Wallet>(); });
        else if (choice < 56) Start([&] { return game.api->LogoutAsync(); });
        else if (choice < 57) Start([&] { return game.api->ClearAllLocalDataAsync(); });
        else if (choice < 64) Start([&] { return game.api->InitializeAsync(); });
        else if (choice < 66) game.accounts.newDevicesJoin = random.Range(0, 2) ? "user-1" : "user-2";
        else if (choice < 67) ForgetDevices();
        else if (choice < 74) Disturb();
        else if (choice < 82) game.backend.Release();
        else if (choice < 84) StandIns::SetOnline(random.Range(0, 3) > 0);
        else if (choice < 86) Reopen();
        else game.Pass(random.Range(0, 4) ? random.Range(0.0f, 1.0f) : 20);
        Look();
    }

    // With a healthy network every call ends, and who is signed in can save.
    void Settle() {
        // The network is mended before the waiting, or calls that are held or offline might never
        // end. Only their ending is checked; they may well have failed.
        game.backend.Heal();
        StandIns::SetOnline(true);
        for (const AnyTask& call : calls) CHECK(Ends(call, 600));
        // The history may have ended signed out, so somebody is signed in before the saving.
        REQUIRE(ResultOf(game.api->InitializeAsync())->IsSuccess());
        if (!game.storage->IsSynced()) REQUIRE(Ends(game.storage->WaitUntilSyncedAsync(), 600));
        while (!Save()) game.Pass(1);
        Look();
    }

private:
    // False only means that a sign-in cancelled the save, and Settle tries again. Other exceptions
    // fail the test.
    bool Save() try {
        const auto wallet = game.Load();
        wallet->coins++;
        game.Flush(wallet);
        // The proof is the cloud's record of the user signed in now, not the status of the flush.
        CHECK(game.cloud.users[game.api->UserId()].records["wallet"].data["coins"].AsInt() == wallet->coins);
        return true;
    } catch (const OperationCanceledException&) {  // by a last sign-in
        return false;
    }

    CancellationToken Patience() {
        // Two calls in three wait without limit; the third gets a token limited to between 0 and
        // 2. A deque doesn't move its elements as it grows, and the sources are kept as long as
        // the test.
        return random.Range(0, 3) ? CancellationToken() : patience.emplace_back(random.Range(0.0f, 2.0f)).Token();
    }
    // Swallows only what the call throws at once. A task that fails later stays in calls, for
    // Settle to see that it ended.
    template <class Call> void Start(Call call) {
        try {
            calls.push_back(call());
        } catch (const Exception&) {            // between two synchronisations, or signed out
        }
    }
    void Load() {
        Start([&] {
            const auto loading = game.storage->LoadAsync<Wallet>(Patience());
            // Notes the user at the moment of the load, so that Look can tell whether somebody
            // else has signed in since.
            loads.emplace_back(loading, game.api->UserId());
            return loading;
        });
    }
    void Change() {
        if (wallets.empty()) return;
        // May pick a wallet loaded for an earlier user; the storage has to keep its contents from
        // the present one.
        const auto wallet = wallets[size_t(random.Range(0, int(wallets.size())))];
        wallet->coins++;
        Start([&] {
            if (random.Range(0, 3)) return game.storage->Flush(wallet, Patience());
            game.storage->MarkDirty(wallet);
            return game.storage->FlushDirty();
        });
    }
    void ForgetDevices() {                      // the next recovery may sign this one in as somebody else
        game.accounts.state.accounts.clear();
        // With its tokens still valid, the device wouldn't soon find out that its account is gone.
        game.backend.RevokeTokens(StandInBackend::TokenUse::Any);
    }
    void Disturb() {
        static constexpr const char* methods[] = {StandInStorage::put, StandInStorage::get, StandInStorage::synchronize,
            StandInStorage::completeSync, "AuthenticateDevice", "SessionRefresh"};
        const char* method = methods[random.Range(0, int(std::size(methods)))];
        switch (random.Range(0, 5)) {
            case 0: return game.backend.Refuse(method, StatusCode::Unavailable, "", random.Range(1, 5));
            case 1: return game.backend.Refuse(method, StatusCode::Unauthenticated);
            case 2: return game.backend.LoseAnswer(method);
            // What is held here stays so until a later step calls Release, or Settle mends the
            // network.
            case 3: return game.backend.Hold(method);
            default: return game.backend.HoldAnswer(method);
        }
    }
    void Reopen() {
        // Tasks and wallets of the old run go first, so that none of them reaches into the next
        // one.
        calls.clear();
        loads.clear();
        wallets.clear();
        if (random.Range(0, 2)) game.Kill();
        else game.Restart();
        Start([&] { return game.api->InitializeAsync(); });
    }

    static void CheckOwner(int mark, const std::string& user) {
        // Mark 0 is a wallet that nobody has marked yet, and fits any user. Mark 2 under user-1
        // stops the test.
        if (mark) REQUIRE_MESSAGE(user == "user-" + std::to_string(mark), user, " has a record of user ", mark);
    }
    void Look() {
        std::erase_if(loads, [&](const auto& load) {
            const auto& [loading, user] = load;
            if (!loading.IsCompleted()) return false;
            // Drops failed loads, those begun signed out, and those whose user has changed since:
            // their wallet can't be held against the present user.
            if (!loading.IsSucceeded() || user.empty() || user != game.api->UserId()) return true;
            const std::shared_ptr<Wallet> wallet = loading.Result();
            if (wallet->IsDeleted()) return true;
            CheckOwner(wallet->gems, user);
            // Marked only after the check, or a foreign wallet would be relabelled unseen. The
            // mark reaches the cloud with a later save.
            wallet->gems = user == "user-1" ? 1 : 2;
            wallets.push_back(wallet);
            return true;
        });
        std::erase_if(wallets, [](const auto& wallet) { return wallet->IsDeleted(); });
        // Looks at all users in the cloud, not just the present one, because a late write could
        // land with somebody who has already left.
        for (auto& [user, state] : game.cloud.users)
            if (state.records.contains("wallet")) CheckOwner(state.records["wallet"].data["gems"].AsInt(), user);
    }

    // Declared first, thus destroyed last: the tasks, wallets and cancellation sources below are
    // gone before the game ends.
    StorageTest game;
    RandomStream random;
    std::deque<CancellationSource> patience;
    std::vector<AnyTask> calls;
    std::vector<std::pair<Task<std::shared_ptr<Wallet>>, std::string>> loads;  // with the user who was signed in
    std::vector<std::shared_ptr<Wallet>> wallets;  // that a careless game still holds
};
}

TEST_CASE("however calls overlap, no user's record reaches another, and who is signed in can save in the end") {
    for (const int seed : HistorySeeds(150, 151)) {
        CAPTURE(seed);
        // A new household for each seed, so a failure can be replayed from its seed alone; the
        // captured step tells how far it got.
        Household household(seed);
        for (int step = 0; step < 300; step++) {
            CAPTURE(step);
            household.Step();
        }
        household.Settle();
    }
}
