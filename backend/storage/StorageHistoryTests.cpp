// Two devices and one server go through random histories. ZUBRIK_HISTORIES=FIRST-LAST tries other seeds.
#include "backend/storage/StorageTest.h"
#include "engine/base/Random.h"
#include "tests/HistorySeeds.h"

using namespace Nakama;
using namespace StorageSamples;

namespace {
// Every change makes a new state of the wallet, known by its number of gems, which descends from the one it changed.
class History {
public:
    // Even and odd seeds run with a different wantsNextSequence, so two neighbouring seeds cover
    // both.
    explicit History(int seed) : random(uint64_t(seed)) { game.cloud.wantsNextSequence = seed % 2; }

    void Step() {
        // The thresholds add up: 45 of 100 steps earn, 5 count, 12 disturb, and the last 2 switch
        // devices.
        const int choice = random.Range(0, 100);
        if (choice < 45) Earn();
        else if (choice < 50) Count();
        else if (choice < 62) Disturb();
        else if (choice < 70) Synchronize();
        else if (choice < 76) StandIns::SetOnline(random.Range(0, 3) > 0);
        else if (choice < 82) TakeOver();
        else if (choice < 88) KillAtWrite();
        else if (choice < 92) CancelAtServer();
        else if (choice < 94) game.backend.RevokeTokens();
        else if (choice < 96) DamageFile();
        else if (choice < 97) FillDisk();
        else if (choice < 98) Give();
        else Begin([&] { game.SwitchTo(device = 1 - device); });
        CheckServer();
    }

    // With a healthy network both devices end with what the server has.
    void Settle() {
        game.backend.Heal();
        // Device 0 comes twice, as device 1 may still bring a change of its own that device 0 has
        // to fetch.
        for (const int last : {0, 1, 0}) {
            game.SwitchTo(last);
            REQUIRE(game.SignIn() == SyncWaitResult::Synced);
            game.Flush(game.Load());
            CheckServer();
            CHECK(game.Load()->gems == onServer);
            CHECK(game.Load<StorageKeyValueStore>()->GetString("gifts", "0") == std::to_string(gifts));
        }
        // A history in which hardly a save reached the server would pass the other checks without
        // proving much.
        CHECK(confirmed > 20);
    }

private:
    // The index in states is the number of gems; parent is the index of the state it was made
    // from, -1 for the first.
    struct State {
        int coins, parent;
    };
    // A parent has a smaller index than its child, so the walk can stop at or below from. If 1 and
    // 2 both come from 0, Descends(2, 1) goes to 0 and is false.
    bool Descends(int state, int from) const {
        while (state > from) state = states[size_t(state)].parent;
        return state == from;
    }
    // Moves onServer along to what the server has now, provided that it descends from the last
    // state seen there. Call it after whatever may have written to the server.
    void CheckServer() {
        if (!game.User().records.contains("wallet")) return;
        const int state = game.User().records["wallet"].data["gems"].AsInt();
        REQUIRE(game.CloudCoins() == states.at(size_t(state)).coins);
        REQUIRE_MESSAGE(Descends(state, onServer), "the server went from ", onServer, " to ", state);
        onServer = state;
    }

    // None while the storage is between two synchronisations.
    std::shared_ptr<Wallet> Change() {
        std::shared_ptr<Wallet> wallet;
        try {
            wallet = game.Load();
        } catch (const OperationCanceledException&) {
            return nullptr;
        }
        REQUIRE(wallet->coins == states.at(size_t(wallet->gems)).coins);
        // Takes at most what the wallet has, so the balance can't fall below zero.
        wallet->coins += random.Range(-std::min(wallet->coins, 50), 100);
        // With 8 states and gems at 3, the new state gets parent 3 and gems become 8, its index.
        states.push_back({wallet->coins, std::exchange(wallet->gems, int(states.size()))});
        return wallet;
    }
    void Earn() {
        const std::shared_ptr<Wallet> wallet = Change();
        if (!wallet) return;
        const int changed = wallet->gems;
        CheckServer();
        // Must be read before the flush, which may sync and move onServer. False if the wallet was
        // changed from another state than the server's.
        const bool wasUpToDate = states.back().parent == onServer;
        auto flushing = game.storage->Flush(wallet);
        REQUIRE(Ends(flushing));
        if (!flushing.IsSucceeded()) return;
        CheckServer();
        const FlushStatus status = flushing.Result().status;
        if (status != FlushStatus::Success && status != FlushStatus::SuccessAfterSync && status != FlushStatus::Skipped)
            return;
        REQUIRE(onServer == wallet->gems);
        // A change is lost only to a copy that the server has and the wallet hadn't seen.
        if (wasUpToDate) REQUIRE(onServer == changed);
        // Adds 1 only if this very change arrived, not if the server's copy won.
        confirmed += onServer == changed;
    }

    const char* AnyMethod() {
        const char* methods[] = {StandInStorage::put, StandInStorage::put, StandInStorage::get,
            StandInStorage::synchronize, StandInStorage::completeSync};
        return methods[random.Range(0, 5)];
    }
    void Disturb() {
        const char* method = AnyMethod();
        const int times = random.Range(1, 6);
        if (random.Range(0, 2)) game.backend.LoseAnswer(method, times);
        else game.backend.Refuse(method, StatusCode::Unavailable, "", times);
    }
    void Count() {
        try {
            const auto values = game.Load<StorageKeyValueStore>();
            values->SetInt("count", values->GetInt("count") + 1);
            Ends(game.storage->Flush(values));
        } catch (const OperationCanceledException&) {
        }
    }
    void Synchronize() {
        if (game.api->IsUserAuthenticated()) REQUIRE(Ends(game.storage->EnsureSyncedAsync()));
        else if (StandIns::IsOnline()) game.SignIn();
    }
    // In one of three starts the player earns before signing in, so a local change meets whatever
    // the server got meanwhile.
    template <class Start> void Begin(Start start) {
        start();
        if (random.Range(0, 3) == 0) Earn();
        game.SignIn();
    }
    // The other device comes and goes while this one runs on.
    void TakeOver() {
        if (!game.User().records.contains("wallet")) return;
        states.push_back({states[size_t(onServer)].coins + 7, onServer});
        game.cloud.WriteAsOtherDevice(
            "user-1", "wallet", JsonValue::Object({{"coins", states.back().coins}, {"gems", int(states.size()) - 1}}));
    }
    void KillAtWrite() {
        const std::shared_ptr<Wallet> wallet = Change();
        if (!wallet) return;
        game.files->writesUntilFreeze = random.Range(0, 4);
        // The result is ignored: with the writes frozen the flush may never end, and the kill
        // follows anyway.
        Ends(game.storage->Flush(wallet), 0.3);
        Begin([&] { game.Kill(); });
    }
    void CancelAtServer() {
        const std::shared_ptr<Wallet> wallet = Change();
        if (!wallet) return;
        const char* method = AnyMethod();
        random.Range(0, 2) ? game.backend.Hold(method) : game.backend.HoldAnswer(method);
        const CancellationSource budget(0.3);
        // The flush must end by its budget even if the server still holds the call, so Release
        // comes only afterwards.
        REQUIRE(Ends(game.storage->Flush(wallet, budget.Token())));
        game.backend.Release();
    }
    // The support gives something, and the game goes on to write into the same record.
    void Give() {
        // The doubled braces are Format's escape: the first gift gives {"s":{"gifts":"1"}}. Count
        // writes its number into the same record.
        game.cloud.AddOverride("user-1", "kvstore", JsonValue::Parse(Format(R"({{"s":{{"gifts":"{0}"}}}})", ++gifts)));
    }
    std::string AnyPath() { return game.Path(random.Range(0, 2) ? "kvstore" : "wallet"); }
    void FillDisk() { game.files->unwritable = game.files->unwritable.empty() ? AnyPath() : ""; }
    // The game is ended first, so the damage meets no running write and shows at the next start.
    void DamageFile() {
        const std::string path = AnyPath();
        game.End();
        if (random.Range(0, 2)) Files::Delete(path);
        else Files::Write(path, "torn");
        Begin([&] { game.Start(); });
    }

    StorageTest game;
    RandomStream random;
    int device = 0;
    std::vector<State> states{{0, -1}};
    int onServer = 0, confirmed = 0, gifts = 0;
};
}

TEST_CASE("no balance appears that no device had, and what the server holds never goes back") {
    for (const int seed : HistorySeeds(1, 2)) {
        CAPTURE(seed);
        History history(seed);
        for (int step = 0; step < 1000; step++) {
            CAPTURE(step);
            history.Step();
        }
        history.Settle();
    }
}
