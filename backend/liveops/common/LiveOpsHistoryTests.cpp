// Players go through weeks by chance, with lost calls, full disks and kills. ZUBRIK_HISTORIES=FIRST-LAST tries other
// seeds.
#include "backend/liveops/battle_pass/BattlePassModule.h"
#include "backend/liveops/daily_rewards/DailyRewardsModule.h"
#include "backend/liveops/lava_quest/LavaQuestModule.h"
#include "backend/standin/StandInBattlePass.h"
#include "backend/standin/StandInDailyRewards.h"
#include "backend/standin/StandInQuest.h"
#include "engine/base/Random.h"
#include "sdk/standin/StandIns.h"
#include "tests/HistorySeeds.h"
#include "tests/backend/LiveOpsTest.h"
#include <doctest/doctest.h>

using namespace Nakama;

namespace {
class LiveOpsHistory : public LiveOpsTest {
public:
    LiveOpsHistory(int seed, Callback<void()> switchOn) : LiveOpsTest(switchOn), random(uint64_t(seed)) {
        // Tokens last 999 days, longer than the steps of a history can move the clock at one day a
        // step.
        backend.tokenSeconds = 999 * 86400;
    }
    void Step() {
        // Range() leaves out its upper end, so this is 0 to 19: 9 of the 20 values disturb the
        // surroundings, let time pass or restart, and the other 11 go to Act(). Of 150 steps about
        // 82 are thus the player's own.
        const int choice = random.Range(0, 20);
        if (choice < 2) backend.Disturb(methods[size_t(random.Range(0, 2))], random);
        else if (choice < 3) (random.Range(0, 2) ? quirks->epicFailures : quirks->answersWithoutData)++;
        else if (choice < 4) disk->unwritable = disk->unwritable.empty() ? "ContainerId" : "";
        else if (choice < 5) StandIns::SetOnline(random.Range(0, 3) > 0);
        else if (choice < 6) backend.Release();
        else if (choice < 8) Pass(random.Range(0, 4));
        else if (choice < 9) Leave();
        else Act();
    }
    // Trouble ends first, so that the restart in Leave() and the sync after it meet a backend that
    // answers. Only then can Check() demand that game and server agree.
    void Settle() {
        Heal();
        Leave();
        Ends(Sync());
        Check();
    }

protected:
    void Heal() {
        backend.Heal();
        backend.Release();
        *quirks = {};
        StandIns::SetOnline(true);
    }
    // The disk becomes writable and gets time before the kill, as progress that never reached it
    // would be lost by rights and the checks couldn't tell that from a fault. The result of the
    // sync is ignored, since calls may still be failing in mid-history.
    void Leave() {                              // once the disk has what happened
        disk->unwritable = "";
        Pass(1);
        Ends(Sync(), 20);
        Pass(1);
        // One start in three can't read some of its records. The text must be cleared again after
        // the entry, or later reads would fail too.
        disk->unreadable = random.Range(0, 3) ? "" : busyAtStart[size_t(random.Range(0, int(busyAtStart.size())))];
        KillAndEnter();
        disk->unreadable = "";
    }
    virtual void Act() = 0;
    virtual AnyTask Sync() = 0;
    virtual void Check() = 0;

    RandomStream random;
    const char* methods[2] = {};
    StandInQuirks* quirks = nullptr;
    std::vector<const char*> busyAtStart;       // the disk fails to read records with one of these texts
};

// Each seed gets a history of its own. CAPTURE puts the seed into the report of a failed check,
// which is enough to play the same steps again.
template <class History> void Live() {
    for (const int seed : HistorySeeds(1, 3)) {
        CAPTURE(seed);
        History history(seed);
        for (int step = 0; step < 150; step++) history.Step();
        history.Settle();
    }
}
}

// ---- The battle pass

namespace {
using namespace BattlePass;

class PassHistory final : public LiveOpsHistory {
public:
    // Restart() and Enter() are called here and not left to the base, because virtual calls made
    // in a base constructor don't reach the overrides of this class. By now the member server is
    // set as well.
    explicit PassHistory(int seed)
        : LiveOpsHistory(seed, [] { BattlePassSettingsAsset::Load()->autoInitializeOnAuth = true; }) {
        methods[0] = server.sync;
        methods[1] = server.unlock;
        busyAtStart = {"ContainerId"};
        quirks = &server;
        // Odd seeds get a server that refuses open tracks, even ones a server that doesn't.
        server.refusesOpenTracks = seed % 2;
        Restart();
        Enter();
    }
    // Ends the game while this class is still whole; in the base's destructor OnEnding() would no
    // longer reach the override that lets go of the service.
    ~PassHistory() override { End(); }

private:
    static constexpr const char* premium = "battlepass_premium";
    // Takes the money in three of four attempts and notes the season before the answer goes back.
    // Whatever fails afterwards, the season counts as paid, and a second payment for it fails the
    // test at once.
    struct Till final : IBattlePassPaymentProvider {
        explicit Till(PassHistory& history) : history(history) {}
        Task<bool> ProcessPaymentAsync(std::string, CancellationToken) override {
            const bool isPaid = history.random.Range(0, 4) > 0;
            if (isPaid) REQUIRE_MESSAGE(history.paid.insert(history.Season()).second, "paid twice");
            return Task<bool>::FromResult(isPaid);
        }
        PassHistory& history;
    };
    void OnStarted() override {
        LiveOpsHistory::OnStarted();
        pass = BattlePassModule::Api();
        pass->SetPaymentProvider(std::make_shared<Till>(*this));
        pass->onRewardClaimed.Add(this, &PassHistory::OnClaimed);
    }
    // The pointer is dropped before the base goes on, so that the test doesn't keep the old
    // service alive past its game.
    void OnEnding() override {
        pass = nullptr;
        LiveOpsHistory::OnEnding();
    }
    std::string Season() const { return pass->GetContainer("pass")->BackendInstanceId(); }
    // The sets belong to the history and not to a game, so a claim that is told again after a
    // restart is caught too.
    void OnClaimed(const std::string& track, int milestone, const BattlePassClaimResult&) {
        REQUIRE_MESSAGE(claimed[Season()][track].insert(milestone).second, "claimed twice");
    }

    void Act() override {
        // Of 20 draws one moves the season's start back by 28 days, six claim a milestone from 1
        // to 30, one claims everything, five try to buy the premium track and seven sync 0 to 399
        // tokens. Nobody awaits the calls, so several can overlap, and a kill can come in between.
        const int choice = random.Range(0, 20);
        if (choice < 1) instances.state.timed[0].startUnix -= 28 * 86400;
        else if (pass->ActiveContainerId().empty()) Pass(1);
        else if (choice < 7) pass->ClaimReward(random.Range(0, 2) ? "free" : premium, random.Range(1, 31));
        else if (choice < 8) pass->ClaimAllUnclaimed();
        else if (choice < 13) pass->TryUnlockTrackAsync(premium, "pass_product").Forget();
        else pass->SyncAsync({{"tokens", random.Range(0, 400)}}).Forget();
    }
    AnyTask Sync() override { return pass->SyncAllAsync(); }
    void Check() override {
        // Each discarded unlock must belong to a paid season and be reported once. With seasons A
        // and B paid and A reported, A is made good, while B must have its premium track open on
        // the server.
        std::set<std::string> lost;
        for (const auto& unlock : ResultOf(pass->GetDiscardedPaidUnlocksAsync()))
            CHECK((paid.contains(unlock.instanceId) && lost.insert(unlock.instanceId).second));
        auto& seasons = server.users[api->UserId()];
        for (const std::string& season : paid) {
            const auto& locked = seasons[season].locked;
            CHECK((lost.contains(season) || (locked.contains(premium) && !locked.at(premium))));
        }
        // For the season now running the game itself must agree: premium is open exactly if it was
        // paid for. The claims it was told of must be the server's, no more and no fewer.
        CHECK(pass->CurrentData()->FindTrack(premium)->locked == !paid.contains(Season()));
        for (const char* track : {"free", premium}) CHECK(seasons[Season()].claimed[track] == claimed[Season()][track]);
    }

    std::shared_ptr<IBattlePassService> pass;
    StandInBattlePass& server = backend.Service<StandInBattlePass>();
    std::set<std::string> paid;                 // seasons
    std::map<std::string, std::map<std::string, std::set<int>>> claimed;  // by season and track
};
}

TEST_CASE("in any history of a battle pass, what was paid for is open or made good, and nothing is paid twice") {
    Live<PassHistory>();
}

// ---- The daily rewards

namespace {
using namespace DailyRewards;

class RewardsHistory final : public LiveOpsHistory {
public:
    explicit RewardsHistory(int seed)
        : LiveOpsHistory(seed, [] { DailyRewardsSettingsAsset::Load()->autoInitializeOnAuth = true; }) {
        methods[0] = server.sync;
        methods[1] = server.claim;
        busyAtStart = {"\"Claims\"", "DataByContainerId", "ContainerId"};
        quirks = &server;
        server.usualTracks["free"].resize(trackLength);
        Restart();
        Enter();
    }
    ~RewardsHistory() override { End(); }

private:
    static constexpr int trackLength = 40;
    void OnStarted() override {
        LiveOpsHistory::OnStarted();
        rewards = DailyRewardsModule::Api();
        rewards->onContainersChanged.Add(this, &RewardsHistory::Subscribe);
    }
    void OnEnding() override {
        rewards = nullptr;
        LiveOpsHistory::OnEnding();
    }
    // Runs whenever the set of containers changes, as claims are announced by the container and
    // not by the service.
    void Subscribe() {
        for (const auto& [id, container] : rewards->Containers())
            container->onGoalClaimed.Add(this, &RewardsHistory::OnClaimed);
    }
    void OnClaimed(const std::string&, const DailyRewardTrackGoal& goal) {
        REQUIRE_MESSAGE(claimed.insert(goal.stepNum).second, "told twice");
    }

    void Act() override {
        // The clock moves one day at a time from 1 to 39, which with the first day makes the 40
        // days of the track. After that the draws 1 to 3 fall through to claiming, which then has
        // nine chances in 20 instead of six.
        const int choice = random.Range(0, 20);
        if (choice < 1) rewards->BindContainerIds({"daily"}).Forget();
        else if (choice < 4 && day < trackLength) backend.clockOffset = TimeSpan::FromDays(day++);
        else if (choice < 10) rewards->ClaimAsync("free", random.Range(1, trackLength)).Forget();
        else if (choice < 11) rewards->ClaimAllPendingRewardsAsync().Forget();
        else if (choice < 13) rewards->ResurrectAsync().Forget();
        else rewards->SyncAllAsync().Forget();
    }
    AnyTask Sync() override { return rewards->SyncAllAsync(); }
    // A claim whose answer was lost must have been told by now, and none may be told that the
    // server doesn't have. The sets hide repeats, but OnClaimed() has already refused those.
    void Check() override {
        const auto& onServer = server.users[api->UserId()]["daily"].claimedDays["free"];
        CHECK(claimed == std::set<int>(onServer.begin(), onServer.end()));
    }

    std::shared_ptr<IDailyRewardsService> rewards;
    StandInDailyRewards& server = backend.Service<StandInDailyRewards>();
    int day = 1;
    std::set<int> claimed;                      // as the game was told
};
}

TEST_CASE("in any history of daily rewards, the game is told of each claimed step once") { Live<RewardsHistory>(); }

// ---- The lava quest

namespace {
using namespace LavaQuest;

class QuestHistory final : public LiveOpsHistory {
    using State = StandInQuest::State;

public:
    explicit QuestHistory(int seed)
        : LiveOpsHistory(seed, [] { LavaQuestSettingsAsset::Load()->autoInitializeOnAuth = true; }) {
        // The base keeps bare pointers into the two strings, so these are members that nothing
        // changes, not temporaries.
        methods[0] = sync.c_str();
        methods[1] = start.c_str();
        busyAtStart = {"DataByContainerId", "ContainerId"};
        quirks = &server.quirks;
        server.rules.maxFailures = 1;           // no start overtakes a resurrect
        Restart();
        Enter();
    }
    ~QuestHistory() override { End(); }

private:
    void OnStarted() override {
        LiveOpsHistory::OnStarted();
        quest = LavaQuestModule::Api();
    }
    void OnEnding() override {
        quest = nullptr;
        LiveOpsHistory::OnEnding();
    }
    // Only a claim that gives Ok counts as a payment; any other status leaves the set as it is, so
    // claiming too early or again does no harm to the check.
    void Claim() {
        const LavaQuestClaimResult result = quest->Claim();
        if (result.status == LavaQuestClaimStatus::Ok)
            REQUIRE_MESSAGE(paid.insert(result.data->run->runId).second, "paid twice");
    }

    void Act() override {
        const int choice = random.Range(0, 24);
        if (quest->Containers().size() != 1) return Pass(1);
        if (choice < 1) NextDay();
        else if (choice < 5) quest->StartAsync().Forget();
        else if (choice < 14) {
            // A win is recorded only if the server holds the same run in the current cycle. Others
            // may still pay, but the test doesn't insist on it.
            if (quest->LevelWin().status == LavaQuestLevelWinStatus::QuestComplete &&
                IsKnown(*quest->CurrentData()->run))
                won.insert(quest->CurrentData()->run->runId);
        } else if (choice < 16) quest->LevelLose();
        else if (choice < 17) quest->Resurrect();
        else if (choice < 19) Claim();
        else quest->SyncAllAsync().Forget();
    }
    // The server may have ended it, or begun another with an answer that was lost.
    bool IsKnown(const LavaQuestRun& run) {
        const int64_t cycle = backend.Now().UnixSeconds() / StandInQuest::cycleSeconds;
        return Remote().state != State::NotJoined && Remote().id == run.runId && Remote().cycle == cycle;
    }
    // Healing and syncing come before the clock moves, so that a finished run reaches the server
    // while its day lasts.
    void NextDay() {                            // what the server doesn't know of ends with the day
        Heal();
        Ends(Sync());
        backend.clockOffset = TimeSpan::FromDays(++day);
    }
    AnyTask Sync() override { return quest->SyncAllAsync(); }
    // Takes the first run of the signed-in user and needs there to be one.
    StandInQuest::Run& Remote() { return server.runs[api->UserId()].begin()->second; }
    // Claims first, since the last run may have been won without a draw for its prize. Paid may
    // hold more than won, as IsKnown() leaves some wins out; includes() needs both in order, which
    // std::set gives. The start on the next day shows that nothing old blocks a new run.
    void Check() override {
        Claim();
        CHECK(std::ranges::includes(paid, won));
        NextDay();
        Leave();
        CHECK(ResultOf(quest->StartAsync()).Value().status == LavaQuestStartStatus::Ok);
    }

    std::shared_ptr<ILavaQuestService> quest;
    StandInQuest& server = backend.Service<StandInQuest>();
    const std::string sync = StandInQuest::Method("Sync"), start = StandInQuest::Method("Start");
    int day = 0;
    std::set<int> won, paid;                    // runs
};
}

TEST_CASE("in any history of a lava quest, each run that was won pays its prize once") { Live<QuestHistory>(); }
