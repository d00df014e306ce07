/*
 * Shows the weekly missions and lets testers move their clock, edit their record and send the game
 * events that missions may count. Build fetches the manager first and stops without it, since the
 * other builders and their callbacks use it unchecked. Changes to the record's fields mostly go
 * through Edit, which saves after the change; Action is for calls that leave the work to the
 * manager, the clock or the event bus. Each Section closes the foldout before it, so Build closes
 * the last one itself.
 */
#include "engine/base/EnumName.h"
#include "engine/base/Format.h"
#include "game/flow/BusSystem.h"
#include "game/flow/DataManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "qa/pages/GamePage.h"
#include <climits>

namespace {

using namespace WeeklyObjectives;

// Adds in 64 bits and then cuts to the range of int, since overflow of a signed int is undefined.
// INT_MAX shifted by 100 stays INT_MAX.
int Shifted(int value, int by) { return int(std::clamp<int64_t>(int64_t(value) + by, INT_MIN, INT_MAX)); }

// Stores a new total rather than a difference, and never one below zero: 200 coins with -300 give
// -100, which becomes 0. The bus is called afterwards, so its listeners can read the new total.
void ChangeCoins(int by) {
    if (!DataManager::instance) return;
    DataManager::instance->SetMoney(std::max(Shifted(DataManager::instance->money, by), 0));
    BusSystem::CallCoinAdded();
}

// The page of the weekly missions: their state, the clock, and edits of the week's record.
class WeeklyObjectivesDebugger final : public GamePage {
public:
    WeeklyObjectivesDebugger() : GamePage("Weekly Objectives", 102, "weekly_objectives") {}

private:
    void Build() override {
        // Fetched again at each build, so that the page does not hold on to a manager from an
        // earlier one.
        week = WeeklyObjectivesManager::instance.Get();
        if (!week) {
            screen->Label("WeeklyObjectivesManager instance is null");
            return;
        }
        screen->Label(
            "Event Status", [this]() -> std::string { return Data().isStarted ? "Active/Started" : "Not Started"; });
        screen->Label("Total Tokens", [this] { return std::to_string(Data().totalTokens); });
        screen->Label("Current Day Index", [this] { return std::to_string(week->GetCurrentDayIndex()); });
        // Each part is padded to two digits: 90061 seconds read "01d 01h 01m 01s".
        screen->Label("Time Remaining", [this] {
            const TimeSpan left = TimeSpan::FromSeconds(week->GetRemainTimeInSeconds());
            return Format("{0:D2}d {1:D2}h {2:D2}m {3:D2}s", left.Days(), left.Hours(), left.Minutes(), left.Seconds());
        });
        BuildState();
        BuildClock();
        BuildTokens();
        BuildMissions();
        BuildSimulators();
        screen->CloseFoldout();
    }

    void BuildState() {
        Section("Ombrel / Local QA");
        screen->Label("Config source / Config kaynağı", std::string("Ombrel remote config"));
        screen->Label("Progress source / İlerleme kaynağı", std::string("PlayerPrefs local save / Yerel kayıt"));
        screen->Label("Config active / Config etkin",
            [this]() -> std::string { return week->config->isActive ? "Yes / Evet" : "No / Hayır"; });
        screen->Label("Unlock level / Açılma seviyesi", [this] { return std::to_string(week->config->unlockLevel); });
        screen->Label("Cycle start UTC / Dönem başlangıcı", [this] { return SortableText(week->cycleStartUtc); });
        // A default DateTime stands for a cycle without a start, which would otherwise show a
        // meaningless end date. A cycle lasts seven days.
        screen->Label("Cycle end UTC / Dönem bitişi",
            [this] { return week->cycleStartUtc == DateTime() ? "-" : SortableText(week->cycleStartUtc.AddDays(7)); });
        screen->Label(
            "Current participation / Katılım sayısı", [this] { return std::to_string(Data().participationCount); });
        screen->Label(
            "Old-week reward delivery / Eski hafta ödülleri", [this] { return week->LocalRewardDeliveryStatus(); });
        screen->Label("Review required / İnceleme gerekli",
            std::string(
                "An interrupted grant is not retried automatically. Copy the receipt report and verify the wallet before manual compensation."));
        screen->CopyToClipboard("Copy weekly reward receipt report", "Tap to copy", [this] { return ReceiptReport(); });
        Action("Check local cycle reset / Yerel dönem yenilemesini kontrol et", [this] { week->CheckCycleReset(); });
    }

    void BuildClock() {
        Section("Time Skip Controls");
        screen->Label("Warning",
            std::string(
                "Time skip advances the real Weekly clock. Expired rewards are journaled before reset; resetting the clock does not restore progress."));
        const std::pair<const char*, int> skips[] = {{"Skip 1 Minute", 1}, {"Skip 15 Minutes", 15},
            {"Skip 30 Minutes", 30}, {"Skip 1 Hour", 60}, {"Skip 6 Hours", 6 * 60}, {"Skip 12 Hours", 12 * 60},
            {"Skip 24 Hours (1 Day)", 24 * 60}};
        // The number is copied into the callback, because the array ends with this method and the
        // buttons do not.
        for (const auto& [label, minutes] : skips)
            Action(label, [minutes = minutes] { OfferPopupTime::DebugSkipMinutes(minutes); });
        MinutesInput(&OfferPopupTime::DebugSkipMinutes);
        Action("<color=red>Reset Time Offset</color>", &OfferPopupTime::DebugResetTimeOffset);
        // Adds one day, the latest that is missing among the last 100, so repeated presses reach
        // further back.
        Action("Add 1 Login Day", [this] { AddLoginDays(1, 100); });
        // Looks at seven days only, so afterwards today and the six days before it are all
        // present.
        Action("Fill 7 Login Days", [this] { AddLoginDays(7, 7); });
    }

    void BuildTokens() {
        Section("Token & Milestone Controls");
        // Shifted keeps repeated presses from overflowing the total.
        for (int tokens : {100, 500, 1000})
            Edit(Format("Add {0} Tokens", tokens),
                [=, this] { Data().totalTokens = Shifted(Data().totalTokens, tokens); });
        // The field starts with the total as it was at build time. It is no Edit, so it has to
        // save for itself.
        NumberInput("Set Total Tokens", std::to_string(Data().totalTokens), [this](int tokens) {
            Data().totalTokens = tokens;
            week->SaveData();
        });
        Edit("<color=green>Complete All Milestones (2000 Tokens)</color>", [this] { Data().totalTokens = 2000; });
        // The tokens stay as they are, unlike in the full reset below.
        Edit("Reset Claimed Milestones List", [this] { Data().claimedMilestones.clear(); });
        Action("<color=red>Reset Event Data (All progress & claims)</color>", [this] {
            Data().totalTokens = 0;
            Data().claimedMilestones.clear();
            week->InitializeMissionProgress();
        });
    }

    void BuildMissions() {
        Section("Mission Progress Controls");
        // The manager counts days from 0 and CompleteDay from 1, so index 0 completes day 1.
        Edit("Complete Current Day's Missions", [this] { CompleteDay(week->GetCurrentDayIndex() + 1); });
        // Goes by the number of configured days, whatever the label says: a list of five completes
        // five.
        Edit("Complete ALL 7 Days' Missions", [this] {
            for (int day = 1; day <= int(week->config->days.size()); day++) CompleteDay(day);
        });
        Action("<color=red>Reset All Mission Progress</color>", [this] { week->InitializeMissionProgress(); });
    }

    void BuildSimulators() {
        Section("Test Event Simulators");
        // Wins, losses and coins travel over the bus as events; the ad multiplier further down is
        // given to the manager directly, by its mission key.
        Action("Simulate Level Win", [] { BusSystem::CallOnLevelComplete(true); });
        Action("Simulate Level Lose", [] { BusSystem::CallOnLevelComplete(false); });
        Action("Earn 250 Coins", [] { ChangeCoins(250); });
        Action("Spend 300 Coins", [] { ChangeCoins(-300); });
        Action("Simulate Multiply Coins by Ads", [this] { week->UpdateMissionProgress("MULTIPLY_COINS", 1); });
    }

    // Closing comes first so that sections stand side by side instead of inside each other. The
    // first call finds no foldout opened by this page.
    void Section(const std::string& title) {
        screen->CloseFoldout();
        screen->Separator(10);
        screen->OpenFoldout(title, true);
    }
    // Saves only after the change has run, so that the stored record includes it.
    void Edit(const std::string& label, Callback<void()> change) {
        Action(label, [this, change] {
            change();
            week->SaveData();
        });
    }

    // Returns a reference into the manager, asked for at each use, so callbacks change the live
    // record and not a copy.
    WeeklyObjectivesData& Data() const { return week->currentData; }

    // The day must be 1 or higher, as day - 1 is the index. A day past the configured ones is
    // ignored, which covers a current day beyond the list. Progress is set to the target exactly,
    // so a higher value comes down to it.
    void CompleteDay(int day) {
        if (day > int(week->config->days.size())) return;
        for (const WeeklyMissionConfigData& mission : week->config->days[size_t(day - 1)].missions)
            week->GetMissionProgress(day, mission.missionIndex).currentProgress = mission.target;
    }

    // The latest days that are missing, from today back.
    void AddLoginDays(int count, int daysBack) {
        // Only an added day uses up the count. With today and yesterday present, a count of 1
        // skips back 0 and 1, adds the day two back and ends. Dates follow the events' own UTC
        // clock, so a time skip moves "today" as well.
        for (int back = 0; back < daysBack && count > 0; back++) {
            const std::string date = OfferPopupTime::UtcNow().AddDays(-back).ToText("yyyy-MM-dd");
            // Compared as text, so the format must be the one in which the stored dates are
            // written.
            if (std::ranges::count(Data().loginDates, date) > 0) continue;
            Data().loginDates.push_back(date);
            count--;
        }
        week->SaveData();
        // Comes last, so that the manager finds the new dates in the record.
        week->TrackDailyLogin();
    }

    // One line for each pending reward, with the amount after an x, as in "x50". With none, the
    // heading is followed by "None", so the copied text is never just a heading.
    std::string ReceiptReport() const {
        std::string report = "Weekly Objectives local reward receipts\n";
        for (const WeeklyLocalPendingReward& owed : Data().localPendingRewards)
            report += Format("{0} | {1} | {2} x{3} | {4}\n", owed.sourceCycleStartDateStr, owed.id, owed.rewardType,
                owed.amount, EnumName(owed.delivery));
        return Data().localPendingRewards.empty() ? report + "None" : report;
    }

    Ref<WeeklyObjectivesManager> week;
};
DebuggerPage<WeeklyObjectivesDebugger> page;

}
