/*
 * Gives a test a weekly event in a known state and short ways to read and change it. By default
 * the constructor joins the week and completes the tutorial; with joins false, the test starts
 * before both. The helpers all go through the one manager instance.
 */
#pragma once
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "tests/play/EventTest.h"

namespace WeeklyObjectives {

// The main menu on a Monday morning, with the built-in table of weekly missions.
struct WeeklyTest : EventTest {
    explicit WeeklyTest(bool joins = true, int level = 30, const std::string& remote = "built_in")
        : EventTest(remote, level) {
        if (!joins) return;
        Week().JoinEvent();
        Week().CompleteTutorial();
    }

    static WeeklyObjectivesManager& Week() { return *WeeklyObjectivesManager::instance.Get(); }
    static WeeklyObjectivesData& Data() { return Week().currentData; }
    static int Progress(int day, int mission) { return Week().GetMissionProgress(day, mission).currentProgress; }
    static void Complete(int day, int mission) {
        Week().SetMissionProgress(day, mission, Week().config->FindMission(day, mission)->target);
    }
    static void SetTokens(int tokens) {
        Data().totalTokens = tokens;
        Week().SaveData();
    }
    // Skip counts in minutes, so 1.5 days become 2160.
    void SkipDays(double days) { Skip(days * 24 * 60); }
};

}
