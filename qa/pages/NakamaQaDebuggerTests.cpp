/*
 * Drives the account's page as a tester would, through its buttons and copied texts, from before
 * the sign-in to a finished reset. CloudSaveTest supplies the sign-in and the passing of time,
 * while Row and Copied read the results without colour tags or from the clipboard. The steps share
 * one game and depend on their order: the reset is first tried without a registered local
 * progression, then again after registration and a sync.
 */
#include "app/services/cloud_save/CloudSaveTest.h"
#include "app/services/cloud_save/NakamaProgressionBridge.h"
#include "app/startup/InitializeManager.h"
#include "backend/identity/IdentityService.h"
#include "engine/base/Text.h"
#include "engine/platform/Device.h"
#include "game/flow/DataManager.h"
#include "sdk/DravikServices.h"
#include "sdk/debugger/Debugger.h"
#include "sdk/debugger/Screen.h"
#include <doctest/doctest.h>

static std::string Row(const char* label) { return WithoutTags(Debugger::Shown()->Find(label)->text); }
// The press replaces the clipboard, so a later direct read of it sees the last text copied.
static std::string Copied(const char* label) {
    Debugger::Shown()->Find(label)->Press();
    return Device::Clipboard();
}

TEST_CASE("the account's page follows a sign-in, keeps the device's id to itself and resets only on its phrase") {
    CloudSaveTest game;
    REQUIRE(Debugger::Show("Sorvan QA"));
    CHECK(Row("Init result") == "Not started");
    CHECK(Row("Overall").starts_with("WAIT"));
    REQUIRE(game.SignInAndSave());
    Debugger::Press("Run server connection check");
    game.Pass(0.2);
    CHECK(Row("Server reachable") == "PASS");
    CHECK(Row("Economy backup confirmed") == "PASS");
    CHECK(Row("Coin accounting") == "Available | opening 500 + earned 0 - used 0 = balance 500");
    CHECK(Split(Copied("Copy QA guidance (TR)"), "\n").size() == 14);

    const std::string id = DravikServices::Get<Nakama::IIdentityService>()->GetStickyId();
    InitializeManager::instance->isDebuggerActive = false;
    CHECK(Copied("Sticky ID (private)") == Row("Sticky ID fingerprint"));
    InitializeManager::instance->isDebuggerActive = true;
    CHECK(Copied("Sticky ID (private)") == id);
    CHECK(Contains(Copied("Copy QA report"), "\nUser ID: user-1\n"));
    // The clipboard still holds the report from the line above, taken with the switch on: even
    // then the id stays out of it.
    CHECK_FALSE(Contains(Device::Clipboard(), id));

    const auto reset = [&](const char* typed) {
        Debugger::Shown()->Find("Reset Progression to Level 1")->Type(typed);
        game.Pass(0.5);
        return Row("Status");
    };
    // The phrase is right here, so the refusal comes from the bridge and not from the page.
    CHECK(reset("WIPE_STAGES_9") == "FAIL - Local progression is not registered yet.");
    DataManager::instance->SetLevel(30);
    VroskTemplate::NakamaIntegration::NakamaProgressionBridge::Get().RegisterLocalProgression(DataManager::instance);
    Debugger::Press("Synchronize progression now");
    game.Pass(0.5);
    CHECK(Row("Overall").starts_with("PASS"));
    CHECK(reset("wipe_stages_9").starts_with("BLOCKED"));
    CHECK(Row("Cloud Level") == "30");
    CHECK(reset(" WIPE_STAGES_9 ").starts_with("PASS"));
    CHECK(DataManager::instance->level == 1);
}
