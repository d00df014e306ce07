#pragma once
#include "engine/base/JsonValue.h"
#include "engine/platform/Files.h"
#include "engine/ui/UiTest.h"
#include "game/flow/GameManager.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassTimer.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

// A game on its menu with the season pass and no other event. It begins on 5 January 2026 at eight o'clock.
struct PassGame : TestGame {
    static constexpr int64_t Begin = 1767600000, Day = 86400;

    // The fields of the pass's remote record, and other records. The tutorial of the first season counts as seen.
    explicit PassGame(
        const std::string& pass = "", int level = 60, bool knowsThePass = true, const std::string& others = "") {
        const std::string remote =
            R"({ "GrivletConfig": { "Boolean": false }, "RemotePassv225": {)" + pass + "}," + others + "}";
        Files::Write(SaveFolder() + "/remote.json", JsonValue::ParseContent(remote).ToText());
        Do("remote " + SaveFolder() + "/remote.json");
        Do("set level " + std::to_string(level));
        for (const char* seen : {"SeasonStartOnboardingDone", "ShopInfoClosedOnboardingDismissed", "InfoShown"})
            if (knowsThePass) Do(std::string("set GlimraPass_") + seen + "_0 1");
        Arrive();
    }

    void Arrive() {
        Do("until scene MainMenu within 3");
        Wait(0.2f);
    }
    void ComeBack() {  // after a kill
        Kill();
        Arrive();
    }
    void SetClock(int64_t unixSeconds) {
        Do("now " + DateTime::FromUnixSeconds(unixSeconds).ToText("yyyy-MM-dd'T'HH:mm:ss'Z'"));
    }
    void ComeBackOnDay(int day) {
        SetClock(Begin + day * Day);
        ComeBack();
    }
    void Press(const std::string& name) {
        Do("press \"" + name + "\"");
        Wait(0.5f);
    }
    PlayAnswer Shows(const std::string& popup, float within = 1) {
        return RunUntil("visible \"Pass/" + popup + "/Card/Title\"", within);
    }

    static GlimraPass::PassTimer& Timer() { return **GlimraPass::PassTimer::instance; }
    static GlimraPass::PassProgression& Tokens() { return **GlimraPass::PassProgression::instance; }
    static GlimraPass::PassPurchaseManager& Premium() { return **GlimraPass::PassPurchaseManager::instance; }
    static int Coins() { return GameManager::instance->money; }
};
