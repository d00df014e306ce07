#pragma once
#include "app/menu/MainMenu.h"
#include "engine/base/DateTime.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Time.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "tests/play/TestGame.h"
#include "tests/play/UnsavedEvents.h"
#include <doctest/doctest.h>

// The game on its main menu, for the tests of live events: a clock to move, levels that end at once, and restarts.
// It begins on Monday, 5 January 2026, at 8:00 UTC.
struct EventTest : TestGame {
    explicit EventTest(const std::string& remote, int level) {
        Do("remote " + remote);
        Do("set \"level\" " + std::to_string(level));
        Do("set GlimraPass_SeasonStartOnboardingDone_0 1");  // from level 60 the pass would come first
        Start();
        Arrive();
    }

    void Arrive() {
        REQUIRE(RunUntil([] { return Scenes::ActiveName() == "MainMenu" && MainMenu::instance; }, 5));
        Wait(0.1f);
    }
    void Reopen(bool killed = true) {
        CHECK(UnsavedEvents() == "");
        End(killed);
        Start();
        Arrive();
    }

    // The clock jumps, also for later starts; then the events' timers tick once.
    void Skip(double minutes, bool ticks = true) {
        const DateTime then = DateTime::UtcNow().AddSeconds(minutes * 60);
        Do("now " + then.ToText("yyyy-MM-ddTHH:mm:ss") + "Z");
        if (ticks) Wait(1.1f);
    }

    // Only the news of a result, without a level.
    static void Win(int times = 1) {
        while (times-- > 0) BusSystem::CallOnLevelComplete(true);
    }
    static void Lose() { BusSystem::CallOnLevelComplete(false); }

    void EnterLevel() {
        CHECK(UnsavedEvents() == "");
        Scenes::Load("SampleScene");
        REQUIRE(RunUntil("playing", 10));
    }
    void ReturnToMenu() {
        CHECK(UnsavedEvents() == "");
        Scenes::Load("MainMenu");
        Frame();
        Arrive();
    }

    static int Coins() { return GameManager::instance->money; }
    int Sent(const std::string& event) { return std::stoi(Print("sent " + event)); }
    void Press(const std::string& name) { Do("press \"" + name + "\""); }
    PlayAnswer Sees(const std::string& name, float within = 0) { return RunUntil("visible \"" + name + "\"", within); }
    std::string TextOf(const std::string& name) { return Print("text \"" + name + "\""); }
};
