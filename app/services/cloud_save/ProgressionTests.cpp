#include "app/services/cloud_save/CloudSaveTest.h"
#include "app/services/cloud_save/NakamaProgressionBridge.h"
#include "app/startup/InitializeManager.h"
#include "game/flow/DataManager.h"
#include <doctest/doctest.h>

using namespace VroskTemplate::NakamaIntegration;
using Nakama::ResultOf;
using Nakama::RunUntil;
using Nakama::StandInStorage;

static constexpr const char* Key = ZubrikProgressionStorage::Key;
static NakamaProgressionBridge& Bridge() { return NakamaProgressionBridge::Get(); }
// Compares only the beginning, because "Synchronized" is followed by the flush status in brackets.
static bool StatusBecomes(std::string text) {
    return RunUntil([&] { return Bridge().GetDiagnostics().lastSyncStatus.starts_with(text); }, 60);
}

static void MeetCloudLevel(CloudSaveTest& game, int level, int nonLoopLevel) {
    game.server.WriteAsOtherDevice(
        "user-1", Key, JsonValue::Object({{"Level", level}, {"NonLoopLevel", nonLoopLevel}}));
    DataManager::instance->SetLevel(57);
    REQUIRE(game.SignInAndSave());
}

TEST_CASE("the higher level wins on both sides") {
    const struct {
        int cloud, cloudNonLoop, level, nonLoop;
    } cases[] = {{120, 118, 120, 120}, {10, 10, 57, 57}, {400, 150, 400, 150}};
    for (const auto& given : cases) {
        CloudSaveTest game;
        MeetCloudLevel(game, given.cloud, given.cloudNonLoop);
        CHECK(DataManager::instance->level == 57);      // nothing happens until a store is registered
        Bridge().RegisterLocalProgression(DataManager::instance);
        CHECK(Bridge().IsGameplayStartBlocked());
        REQUIRE(StatusBecomes("Synchronized"));
        CHECK(DataManager::instance->level == given.level);
        CHECK(DataManager::instance->nonLoopLevel == given.nonLoop);
        CHECK(game.Stored(Key)["NonLoopLevel"].AsInt() == given.nonLoop);
        CHECK(Bridge().GetDiagnostics().gameplayGateResult == "Synced before timeout");
        CHECK(Bridge().GetDiagnostics().playerClassification == "Returning");
    }
}

TEST_CASE("a level from the cloud waits for the menu, and a refused write for its back-off") {
    CloudSaveTest game;
    MeetCloudLevel(game, 120, 120);
    Scenes::Load("SampleScene");
    game.Pass(0.2);
    Bridge().RegisterLocalProgression(DataManager::instance);
    REQUIRE(StatusBecomes("Synchronized"));
    // The sync has ended, but the gameplay scene is still active, so the store keeps 57 until the
    // menu is loaded.
    CHECK(DataManager::instance->level == 57);
    Scenes::Load("MainMenu");
    game.Pass(0.2);
    CHECK(DataManager::instance->level == 120);

    game.backend.Refuse(StandInStorage::put, Nakama::StatusCode::PermissionDenied, "", 1000);
    Bridge().NotifyLocalProgressionChanged(121, 121);
    REQUIRE(StatusBecomes("Cloud save deferred"));
    game.backend.Heal();
    // The first pause is 5 seconds: after 4 the retry must not start a flush, after 5.5 it must.
    game.Pass(4);
    Bridge().RetryFailedSyncIfNeeded();
    CHECK_FALSE(Bridge().GetDiagnostics().flushInProgress);
    game.Pass(1.5);
    Bridge().RetryFailedSyncIfNeeded();
    REQUIRE(StatusBecomes("Progression saved"));
    CHECK(game.Stored(Key)["Level"].AsInt() == 121);
}

TEST_CASE("without an account the gate opens by itself") {
    CloudSaveTest game;
    Bridge().RegisterLocalProgression(DataManager::instance);
    // A store still at level 1 gets the 10-second timeout, so the gate is shut at 9.5 and open at
    // 10.5.
    game.Pass(9.5);
    CHECK(Bridge().IsGameplayStartBlocked());
    game.Pass(1);
    CHECK(Bridge().GetDiagnostics().gameplayGateResult == "Released after timeout or sync failure");
    // A sync after the gate has opened still changes the readiness text, through
    // MarkLateGameplayReadinessSynced.
    REQUIRE(game.SignInAndSave());
    CHECK(Bridge().GetDiagnostics().gameplayReadinessStatus == "Synced; gameplay enabled");
}

TEST_CASE("a marker outlasts a refused write, a kill and another account") {
    CloudSaveTest game;
    bool joined = true;
    CHECK_FALSE(Bridge().MarkRushJoined("c", 7));
    REQUIRE(game.SignInAndSave());
    CHECK_FALSE(Bridge().MarkRushJoined("c", -1));
    CHECK_FALSE(Bridge().TryGetRushJoined("c", 7, joined));     // not known yet
    game.backend.Refuse(StandInStorage::put, Nakama::StatusCode::PermissionDenied, "", 1000);
    // Accepted although the server refuses writes: the answer means that the mark was taken, not
    // that it was saved.
    CHECK(Bridge().MarkRushJoined("c", 7));
    game.Pass(1);
    game.Kill();
    game.backend.Heal();
    REQUIRE(game.SignInAndSave());
    const auto become = [&](const char* user) {
        ResultOf(Nakama::NakamaPackage::ApiService()->LogoutAsync({}, true));
        game.accounts.newDevicesJoin = user;
        ResultOf(Nakama::NakamaPackage::ApiService()->InitializeAsync());
        Bridge().TryGetRushJoined("c", 7, joined);
    };
    become("user-2");
    CHECK_FALSE(joined);
    become("user-1");
    CHECK(joined);

    CHECK(Bridge().MarkRushTutorialCompleted("c", 7));
    game.Pass(1);
    // Each part is preceded by its length: 11 for "Development", 6 for "user-1", 1 for "c" and 1
    // for "7". In the tutorial key below, "1:c1:7" is itself one part of 6 characters.
    CHECK(game.Stored(Key)["RushJoinedSeasonKeys"].ToText() == R"(["R11:Development6:user-11:c1:7"])");
    CHECK(game.Stored(Key)["TutorialCompletionKeys"].ToText() == R"(["TR11:Development6:user-16:1:c1:7"])");
    // True with joined false means known and not marked; an unknown answer would return false.
    CHECK(Bridge().TryGetPassStartCompleted("p9", joined));
    CHECK_FALSE(joined);
}

TEST_CASE("testers reset the level only where that is safe, and the markers stay") {
    CloudSaveTest game;
    const auto refusal = [] {
        const Task<bool> reset = Bridge().ResetProgressionToLevelOneForQaAsync();
        // Some refusals are there at once, while a real reset has to be run to its end. An empty
        // text stands for success.
        if (!reset.IsCompleted()) Nakama::Ends(reset);
        return reset.Result() ? "" : Bridge().GetDiagnostics().lastSyncError;
    };
    MeetCloudLevel(game, 120, 120);
    CHECK(refusal() == "Local progression is not registered yet.");
    Bridge().RegisterLocalProgression(DataManager::instance);
    InitializeManager::instance->isDebuggerActive = false;
    CHECK(refusal() == "Mavrin Debugger is not enabled.");
    InitializeManager::instance->isDebuggerActive = true;
    // No time has passed since the registration, so the first sync is still under way.
    CHECK(refusal() == "Progression synchronization is still running.");
    Bridge().MarkPassStartCompleted("p9");
    game.Pass(2);
    CHECK(game.Stored(Key)["PassStartedSeasonKeys"].Count() == 1);
    CHECK(refusal() == "");
    // A merge would keep the higher 120, so level 1 on both sides shows that the reset replaced
    // it; the marker count stays at 1.
    CHECK(DataManager::instance->level == 1);
    CHECK(game.Stored(Key)["Level"].AsInt() == 1);
    CHECK(game.Stored(Key)["PassStartedSeasonKeys"].Count() == 1);
}
