// Random histories of the cloud save. ZUBRIK_HISTORIES=FIRST-LAST tries other seeds.
#include "app/services/cloud_save/CloudSaveTest.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/Random.h"
#include "engine/base/Text.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Time.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/GivenOnce.h"
#include "game/flow/PlayerChanges.h"
#include "game/flow/lives/LifeSystem.h"
#include "tests/HistorySeeds.h"
#include <doctest/doctest.h>
#include <filesystem>
#include <fstream>

using namespace VroskTemplate::NakamaIntegration;
using Nakama::RunUntil;
using Nakama::StandInStorage;

namespace {
// Three phones, which two players share, with one server. They are copied, restored and lose files. All that a player was
// shown is owed to the account, once.
class EconomyHistory {
public:
    explicit EconomyHistory(uint64_t seed) : chance(seed) {
        for (int phone = 0; phone < Phones; phone++) {
            GoTo(phone);
            const bool isFirst = !owed.contains(Player());
            REQUIRE(game.SignInAndSave());
            if (!isFirst) continue;
            BoosterManager::instance->AddBooster(BoosterTypes::ExtraSlot, 1000);
            LifeSystem::Instance->AddEndlessMinute(100'000);  // more than the history lasts
            game.Earn(20000);
            Mine() = {game.Coins(), Slots(), EndlessUntil()};
            REQUIRE(game.IsSaved());
        }
    }

    void Step() {
        static constexpr void (EconomyHistory::* steps[])() = {&EconomyHistory::Disturb, &EconomyHistory::Disturb,
            &EconomyHistory::Buy, &EconomyHistory::BuyOnTwoPhones, &EconomyHistory::Kill,
            &EconomyHistory::KillWhileASaveIsUnderWay, &EconomyHistory::TakeAnotherPhone,
            &EconomyHistory::TakeAnotherPhone, &EconomyHistory::OtherPhoneEarns, &EconomyHistory::Give,
            &EconomyHistory::ChangePlayer, &EconomyHistory::MeetUnreadablePlayer, &EconomyHistory::Reinstall,
            &EconomyHistory::LoseIds, &EconomyHistory::MergeAccounts, &EconomyHistory::ChangeClock,
            &EconomyHistory::TakeBackup, &EconomyHistory::RestoreBackup, &EconomyHistory::CopyToAnotherPhone,
            &EconomyHistory::SpoilFile, &EconomyHistory::SpoilFile};
        const int choice = chance.Range(0, 2 * int(std::size(steps)));
        if (choice < int(std::size(steps))) (this->*steps[choice])();
        else if (choice % 2) Earn();
        else game.BeginSignIn();
        game.Pass(chance.Range(0, 3) ? 0.1 : 1.5);
        if (late && chance.Range(0, 3) == 0) ArriveLate();
        CheckServer();
    }

    void Settle() {
        for (int visit = 0; visit < 3 * Phones; visit++) {
            GoTo(visit % Phones);
            SettleBothPlayers();
        }
        for (const char* user : {"user-1", "user-2"}) {
            CAPTURE(std::string(user));
            const JsonValue& record = game.Stored("zubrikeconomy", user);
            CHECK(record["Coins"].AsInt() == owed[user].coins);
            CHECK(record["ExtraSlot"].AsInt() == owed[user].slots);
            CHECK(record["StarterBundlePurchased"].AsBool() == owed[user].hasStarterBundle);
            CHECK(IsUntil(record["InfiniteLivesExpiryUnixSeconds"].AsInt64(), user));
        }
        CHECK(game.Coins() == Mine().coins);
    }

private:
    static constexpr int Phones = 3, Backup = Phones;
    struct Owed {
        int coins = 0, slots = 0;
        int64_t endlessUntil = 0;
        bool hasStarterBundle = false;
    };
    struct LateSave {
        std::string user, master;
        StandInStorage::Record record;
    };

    std::string& Player() { return players[size_t(phone)]; }
    std::string OtherPlayer() { return Player() == "user-1" ? "user-2" : "user-1"; }
    Owed& Mine() { return owed[Player()]; }
    StandInStorage::User& User() { return game.server.users[Player()]; }
    static int Slots() { return BoosterManager::instance->GetBoosterCount(BoosterTypes::ExtraSlot); }
    static int64_t EndlessUntil() { return DateTime::UtcNow().UnixSeconds() + LifeSystem::Instance->RestOfTime(); }
    // What a guest buys runs out at once, even where it comes after other endless lives in the end.
    bool IsUntil(int64_t time, const std::string& user) { return std::abs(time - owed[user].endlessUntil) < 5 * 60; }

    // ---- the player

    void Earn() { Earn(chance.Range(-200, 300), Player()); }
    void Earn(int amount, const std::string& owner) {
        const int coinsBefore = game.Coins(), slotsBefore = Slots();
        game.Earn(amount);
        owed[owner].coins += game.Coins() - coinsBefore;
        if (amount % 3 == 0) LifeSystem::Instance->AddEndlessMinute(7);
        if (amount % 3 == 0) owed[owner].endlessUntil += 7 * 60;
        if (amount % 5 == 0) BoosterManager::instance->AddBooster(BoosterTypes::ExtraSlot, amount < 0 ? -1 : 2);
        owed[owner].slots += Slots() - slotsBefore;
    }
    void BuyPack(const std::string& transaction = Crypto::NewGuid()) {
        const SavesTogether saves;
        const GivenOnce purchase(transaction);
        game.Earn(1000);
        BoosterManager::instance->AddBooster(BoosterTypes::ExtraSlot, 3);
        LifeSystem::Instance->AddEndlessMinute(60);
    }
    void Owe(const std::string& owner, int packs) {
        owed[owner].coins += packs * 1000;
        owed[owner].slots += packs * 3;
        owed[owner].endlessUntil += packs * 60 * 60;
    }
    void Buy() {
        BuyPack();
        Owe(Player(), 1);
        if (chance.Range(0, 4) || Preferences::HasKey(IAPManager::FirstPurchaseDoneKey)) return;
        const SavesTogether saves;
        const GivenOnce purchase(Crypto::NewGuid());
        for (PreferenceFile* file : {&Preferences::File(), &Preferences::Backup()})
            file->SetInt(IAPManager::FirstPurchaseDoneKey, 1);
        PlayerChanges::Tell(PlayerValue::StarterBundle);
        Mine().hasStarterBundle = true;
    }
    // The game ends before the store has heard of the delivery, so it delivers to the player's other phone, too.
    void BuyOnTwoPhones() {
        const std::string transaction = Crypto::NewGuid(), player = Player();
        BuyPack(transaction);
        Owe(player, 1);
        if (chance.Range(0, 2)) game.Pass(1);
        TakeAnotherPhone();
        if (chance.Range(0, 2)) game.BeginSignIn(), game.Pass(1);
        if (Player() == player && !Coordinator().HasGiven(transaction)) BuyPack(transaction);
    }
    void PlayALittle() {
        for (int step = 0; step < 3; step++) chance.Range(0, 3) ? Earn(chance.Range(0, 300), Player()) : Buy();
    }

    // ---- phones and their files

    void GoTo(int newPhone) {
        game.End();
        phone = newPhone;
        KnowPhone();
        game.SwitchTo(phone);
    }
    void TakeAnotherPhone() { GoTo((phone + chance.Range(1, Phones)) % Phones); }
    void Kill() {
        const int before = game.Coins();
        game.Kill();
        REQUIRE(game.Coins() == before);
    }
    void ChangeClock() { Time::SetDeviceUtc(DateTime::UtcNow().AddHours(chance.Range(-100, 100))); }
    void TakeBackup() {
        game.CopyPhone(phone, Backup);
        playerOfBackup = Player();
    }
    // The data that go may have been the only ones to know of something.
    void RestoreBackup() {
        if (playerOfBackup.empty()) return;
        SettleBothPlayers();
        game.End();
        game.CopyPhone(Backup, phone);
        Player() = playerOfBackup;
        GoTo(phone);
    }
    void CopyToAnotherPhone() {
        const int from = phone;
        TakeAnotherPhone();
        SettleBothPlayers();
        const int to = phone;
        GoTo(from);
        Earn();
        game.CopyPhone(from, to);
        players[size_t(to)] = Player();
        if (chance.Range(0, 2)) GoTo(to);
    }
    // One of the two files that hold the economy is lost, damaged or an older one. What the other player hasn't sent is in
    // the first one alone.
    void SpoilFile() {
        SettleBothPlayers();
        const std::string file = game.SaveFolder() + (chance.Range(0, 3) ? "/preferences.db" : "/backup.db");
        const std::string older = file + ".older";
        game.End();
        std::filesystem::copy_file(file, older);
        game.Start();
        if (chance.Range(0, 2)) game.BeginSignIn();
        for (int step = chance.Range(0, 4); step > 0; step--) Earn(), game.Pass(0.5);
        game.End(chance.Range(0, 2));
        std::filesystem::remove(file);
        if (const int fate = chance.Range(0, 3); fate == 0) std::ofstream(file) << std::string(600, '#');
        else if (fate == 1) std::filesystem::copy_file(older, file);
        std::filesystem::remove(older);
        if (chance.Range(0, 2)) OtherPhoneEarns();
        game.Start();
        Earn();
    }
    void Reinstall() {
        SettleBothPlayers();
        game.End();
        std::filesystem::remove_all(game.SaveFolder());
        game.Start();
        PlayALittle();
        SignIn();
        WaitForEconomy();
    }

    // ---- the server

    void Disturb() {
        const char* method = chance.Range(0, 2) ? StandInStorage::get : StandInStorage::put;
        if (chance.Range(0, 2)) game.backend.Refuse(method, Nakama::StatusCode::Unavailable, "", 3);
        else game.backend.LoseAnswer(method);
    }
    // The network delivers it when the next run has long begun.
    void KillWhileASaveIsUnderWay() {
        if (!User().records.contains("zubrikeconomy")) return;
        const StandInStorage::Record before = User().records["zubrikeconomy"];
        game.backend.LoseAnswer(StandInStorage::put, 100);
        Earn(25, Player());
        game.Pass(0.5);
        game.End(true);
        game.backend.Heal();
        StandInStorage::Record& now = User().records["zubrikeconomy"];
        if (now.sequence == before.sequence + 1) {
            late = {Player(), User().master, std::exchange(now, before)};
            checkpoints.erase(Player());
        }
        game.Start();
    }
    // The server takes what comes in order from the device that may write.
    void ArriveLate() {
        StandInStorage::User& user = game.server.users[late->user];
        StandInStorage::Record& record = user.records["zubrikeconomy"];
        if (user.master == late->master && late->record.sequence == record.sequence + 1) record = late->record;
        late.reset();
    }
    // By a game that doesn't tell its changes, and maybe while this one is writing.
    void OtherPhoneEarns() {
        if (!User().records.contains("zubrikeconomy")) return;
        const bool isQuicker = game.run && chance.Range(0, 2);
        if (isQuicker) game.backend.Hold(StandInStorage::put), Earn(), game.Pass(0.3);
        JsonValue record = game.Stored("zubrikeconomy", Player().c_str());
        for (const char* key : {"Coins", "CoinOpeningBalance"}) record.Set(key, record[key].AsInt() + 50);
        record.Set("Checkpoint", record["Checkpoint"].AsInt() + chance.Range(1, 4));
        game.server.WriteAsOtherDevice(Player(), "zubrikeconomy", record);
        Mine().coins += 50;
        if (isQuicker) game.backend.Release();
    }
    // The support has told the player to be online.
    void Give() {
        game.backend.Heal();
        REQUIRE(game.SignInAndSave());
        const JsonValue& record = game.Stored("zubrikeconomy", Player().c_str());
        game.server.AddOverride(Player(), "zubrikeconomy",
            JsonValue::Object({{"Coins", record["Coins"].AsInt() + 500},
                {"CoinOpeningBalance", record["CoinOpeningBalance"].AsInt() + 500}}));
        REQUIRE(Nakama::Ends(FindStorage()->EnsureSyncedAsync()));
        Mine().coins += 500;
        // A phone that was restored applies it to an older record, and brings all changes with the next save.
        checkpoints.erase(Player());
    }
    void CheckServer() {
        int64_t& last = checkpoints[Player()];
        const int64_t now = game.Stored("zubrikeconomy", Player().c_str())["Checkpoint"].AsInt64();
        REQUIRE(now >= std::exchange(last, now));
    }

    // ---- accounts

    // Copies have one id, and the server would take all of them for the player whom the last one has signed in as.
    void KnowPhone() {
        for (auto& [user, account] : game.accounts.state.accounts) account.logins.clear();
        game.accounts.newDevicesJoin = Player();
    }
    void SignIn() {
        KnowPhone();
        game.BeginSignIn();
        REQUIRE(RunUntil([] { return SignedInIdentity().has_value(); }));
    }
    void SignInAs(const std::string& player) {
        SignIn();
        Nakama::ResultOf(Nakama::NakamaPackage::ApiService()->LogoutAsync({}, true));
        game.backend.Heal();
        Player() = player;
        SignIn();
    }
    static ZubrikEconomyCoordinator& Coordinator() { return ZubrikEconomyCoordinator::Get(); }
    void WaitForEconomy() {
        REQUIRE(RunUntil(
            [&] { return Coordinator().CanMutateEconomy() && Coordinator().Owner()->userId == Player(); }, 90));
    }
    void ChangePlayer() {
        SignInAs(OtherPlayer());
        WaitForEconomy();
    }
    void SettleBothPlayers() {
        for (int visit = 0; visit < 2 || Player().starts_with("anew"); visit++) {
            game.backend.Heal();
            SignIn();
            WaitForEconomy();
            REQUIRE(game.IsSaved());
            ChangePlayer();
            REQUIRE(game.IsSaved());
        }
    }
    // The phone makes itself another account, which has all that the old one had.
    void LoseIds() {
        SettleBothPlayers();
        const Owed before = Mine();
        std::filesystem::remove_all(game.SaveFolder());
        game.End();
        Player() = Format("anew-{0}", ++guests);
        KnowPhone();
        Mine() = before;
        game.Start();
        PlayALittle();
        SignIn();
        WaitForEconomy();
    }
    // Elsewhere the phone's account goes into another one of the player's, who keeps what that has. Here they play on
    // before the phone hears of it.
    void MergeAccounts() {
        LoseIds();
        REQUIRE(game.IsSaved());
        const std::string past = std::exchange(Player(), "user-1");
        game.backend.TellAccountDeleted(past);
        PlayALittle();
        Kill();
        SignIn();
        WaitForEconomy();
    }
    // Until the server can say what a guest has whom the phone doesn't know, the coins on it are its player's. But what
    // is bought goes to the one who comes to have it.
    void MeetUnreadablePlayer() {
        game.backend.Heal();
        SignIn();
        WaitForEconomy();
        const std::string player = Player();
        std::string guest = OtherPlayer();
        if (chance.Range(0, 3)) {
            guest = Format("guest-{0}", ++guests);
            game.server.users[guest].records = User().records;
            JsonValue& record = game.Stored("zubrikeconomy", guest.c_str());
            record.Set("OwnerUserId", guest);
            owed[guest] = {record["Coins"].AsInt(), record["ExtraSlot"].AsInt(),
                record["InfiniteLivesExpiryUnixSeconds"].AsInt64()};
        }
        const bool isNew = guest.starts_with("guest") && guests % 2;  // has nothing that could come
        if (isNew) game.server.users[guest].records.clear();
        SignInAs(guest);
        game.backend.SpoilAnswers([](const Nakama::ReceivedCall& call, auto&, std::optional<std::string>& answer) {
            if (answer && call.method == Nakama::StandInBackend::FullMethod(StandInStorage::get))
                answer = Replace(*answer, "OwnerUserId", "OwnerNobody");
        });
        int packs = 0;
        for (int step = chance.Range(2, 6); step > 0; step--) {
            if (chance.Range(0, 3) == 0) {
                BuyPack();
                packs++;
            } else Earn(chance.Range(-200, 300), Coordinator().Owner().value().userId);
            game.Pass(chance.Range(0, 2) ? 0.1 : 5.0);
            if (chance.Range(0, 3)) continue;
            Kill();
            SignIn();
        }
        game.Pass(5);
        const bool isKnown = Coordinator().Owner().value().userId == guest;
        const bool comesToHaveIt = chance.Range(0, 2) && !isNew;
        Owe(isKnown || comesToHaveIt ? guest : player, packs);
        if (comesToHaveIt) game.backend.Heal();
        else SignInAs(player);
        if (isKnown) Kill();  // until then it keeps to its own backup
        SignIn();
        WaitForEconomy();
        if (!Player().starts_with("guest")) return;
        CHECK(game.Coins() == Mine().coins);
        CHECK(Slots() == Mine().slots);
        CHECK(IsUntil(EndlessUntil(), guest));
        SignInAs(player);
        WaitForEconomy();
    }

    CloudSaveTest game;
    RandomStream chance;
    int phone = 0, guests = 0;
    std::string players[Phones] = {"user-2", "user-1", "user-1"}, playerOfBackup;
    std::map<std::string, Owed> owed;
    std::map<std::string, int64_t> checkpoints;
    std::optional<LateSave> late;
};
}

TEST_CASE("in any history of phones, copies and accounts, nothing is lost or counted twice") {
    for (const int seed : HistorySeeds(7, 7)) {
        CAPTURE(seed);
        EconomyHistory history{uint64_t(seed)};
        for (int step = 0; step < 100; step++) {
            CAPTURE(step);
            history.Step();
        }
        history.Settle();
    }
}
