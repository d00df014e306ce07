/*
 * Makes one state of a player's week out of the server's records, the device's preferences and the
 * save of a week that ran on the device alone. The constructor first turns what earlier weeks owe
 * into journal entries, then merges or creates the current week, takes over the device's own week
 * where that is allowed, and reconciles the tokens last. It only reads the preferences;
 * SaveLocalCopies writes them, and must wait until the server has confirmed the result.
 */
#include "liveops/weekly_objectives/server/SorvanBinding.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Json.h"
#include "engine/base/ParseOrNone.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "liveops/weekly_objectives/server/WeeklyObjectivesSorvanConfig.h"
#include "liveops/weekly_objectives/server/WeeklyObjectivesSorvanState.h"

namespace WeeklyObjectives {

using namespace WeeklyObjectivesSorvanState;
using Manager = WeeklyObjectivesManager;

namespace {

// Environment and user are part of the key, so players who share a device keep separate copies.
// The prefix "WeeklyObjectivesSorvan.v1." with environment "live" and user "u1" gives
// "WeeklyObjectivesSorvan.v1.live.u1".
std::string KeyOf(const char* prefix, const WeeklyScope& scope) {
    return prefix + scope.environment + "." + scope.userId;
}

std::string LegacyMigrationMarkerKey(const WeeklyScope& scope, const std::string& instanceId) {
    return KeyOf("WeeklyObjectivesSorvanLegacyMigration.v1.", scope) + "." + instanceId;
}

// The table that the device's own week was played with. A blank remote text means the built-in
// one; a text that doesn't parse, or a table without days or milestones, gives none, and then
// nothing is taken over.
std::optional<Table> GetLegacyConfigSnapshot() {
    const InitializeManager* hub = InitializeManager::instance;
    if (!hub) return std::nullopt;
    const std::string& json = hub->remoteWeeklyObjectives.jsonWeeklyObjectivesConfig;
    const std::optional<Table> table = IsBlank(json) ? *hub->weeklyObjectives : ParseOrNone<Table>(json);
    return table && !table->days.empty() && !table->milestones.empty() ? table : std::nullopt;
}

Week CreateNewSorvanCycle(
    const std::optional<Week>& previous, const std::string& instanceId, const DateTime& startUtc) {
    Week week;
    week.sorvanInstanceId = instanceId;
    week.cycleStartDateStr = startUtc.ToText();
    // Both flags follow the earlier week: who has seen the tutorial starts at once, and a first
    // week leaves both false.
    week.hasSeenTutorial = week.isStarted = previous && previous->hasSeenTutorial;
    // A negative stored count is read as 0: after -2 or no week at all this is week 1, after 3 it
    // is week 4.
    week.participationCount = std::max(0, previous ? previous->participationCount : 0) + 1;
    week.ResetProgress();
    return week;
}

}

SorvanBinding::SorvanBinding(
    const SorvanAssignment& week, const WeeklyProgress& loadedProgress, const WeeklyJournal& loadedJournal)
    : progressKey(KeyOf("WeeklyObjectivesSorvan.v1.", week.scope)),
      journalKey(KeyOf("WeeklyObjectivesRewards.v1.", week.scope)),
      tableKey(KeyOf("WeeklyObjectivesSorvanConfig.v1.", week.scope)),
      progress(loadedProgress),
      journal(loadedJournal) {
    ValidateSorvanScope(progress, week.scope);
    ValidateSorvanScope(journal, week.scope);
    const std::optional<Week> local = FromJson<Week>(Preferences::GetText(progressKey));
    // Progress of another instance isn't this week's; ReservePreviousWeeks deals with it.
    const std::optional<Week> cloud =
        progress.instanceId == week.instanceId ? FromJson<Week>(progress.dataJson) : std::nullopt;

    // Has to run while progress still holds the earlier week, since its id, data and table are
    // replaced further down.
    ReservePreviousWeeks(week.instanceId, local);
    const WeeklyJournal localJournal = ReadJournal(Preferences::GetText(journalKey));
    ValidateSorvanScope(localJournal, week.scope);
    for (const WeeklyPendingReward& reward : localJournal.rewards) AddPendingReward(journal, reward);

    const bool goesOn = cloud || (local && local->sorvanInstanceId == week.instanceId);
    merged = goesOn ? Merge(cloud ? &*cloud : nullptr, local ? &*local : nullptr, week.instanceId, week.timing.startUtc,
                          &week.table)
                    : CreateNewSorvanCycle(local, week.instanceId, week.timing.startUtc);
    ImportLegacy(week, goesOn);
    // Follows the import, which may have changed the missions that the total is reconciled with.
    ReconcileTokens(merged, week.table);

    static_cast<WeeklyScope&>(progress) = static_cast<WeeklyScope&>(journal) = week.scope;
    progress.instanceId = week.instanceId;
    progress.dataJson = ToJson(merged);
    progress.configJson = week.rawConfigJson;
    // Lets the manager look at the server before it writes. An earlier week always counts as a
    // change, because its rewards have to reach the server's journal first.
    isUnchanged =
        !hasPreviousWeekToReserve && progress == loadedProgress && JournalText(journal) == JournalText(loadedJournal);
}

// What an earlier week owes, by the server's copy and by the device's, becomes one entry under that week's id.
// Copies of the same week are merged first: either may lack a claim, or progress, that the other has.
void SorvanBinding::ReservePreviousWeeks(const std::string& instanceId, const std::optional<Week>& local) {
    Table table;
    std::string error;
    const auto reserve = [&](const std::string& id, const Week& week) {
        if (const auto owed = CaptureUnclaimed(id, week, table)) AddPendingReward(journal, *owed);
    };
    if (!progress.instanceId.empty() && progress.instanceId != instanceId && !progress.dataJson.empty()) {
        hasPreviousWeekToReserve = true;
        // What is owed can't be worked out without that week's table. Throwing keeps the server's
        // progress as it is, where going on would replace it and lose the rewards.
        if (progress.configJson.empty())
            throw InvalidOperationException("Previous Weekly Missions config is unavailable.");
        if (!WeeklyObjectivesSorvanConfig::TryParse(progress.configJson, table, error))
            throw InvalidOperationException("Previous Weekly Missions config is unavailable: " + error);
        const std::optional<Week> previous = ParseOrNone<Week>(progress.dataJson);
        if (!previous) throw InvalidOperationException("Previous Weekly Missions progress is invalid.");
        if (local && local->sorvanInstanceId == progress.instanceId) {
            const DateTime start = ParseCycleStart(previous->cycleStartDateStr).value_or(DateTime());
            Week both = Merge(&*previous, &*local, progress.instanceId, start, &table);
            ReconcileTokens(both, table);
            // The device's copy is already part of the merged one, so the block below must not
            // reserve it a second time.
            return reserve(progress.instanceId, both);
        }
        reserve(progress.instanceId, *previous);
    }
    // Here the device is left with a week that the server's progress doesn't name as its earlier
    // one, as when another device has moved on. The table under tableKey was stored together with
    // that week.
    if (local && local->sorvanInstanceId != instanceId && Preferences::HasKey(tableKey)) {
        hasPreviousWeekToReserve = true;
        // The device that closed this week knew all of a confirmed copy, and also what was claimed since.
        const bool isSettled =
            !progress.instanceId.empty() && ToJson(*local) == Preferences::GetText(ConfirmedKeyOf(progressKey));
        if (!isSettled && WeeklyObjectivesSorvanConfig::TryParse(Preferences::GetText(tableKey), table, error))
            reserve(local->sorvanInstanceId, *local);
    }
}

// Once for each week, and only for the player who took the local save over first.
void SorvanBinding::ImportLegacy(const SorvanAssignment& week, bool preserveExistingWinRows) {
    // An empty owner means that the save is still free for any player. The owner holds for the
    // whole device, the marker for one player and one week.
    const std::string owner = Preferences::GetText(Manager::LegacyMigrationOwnerKey);
    if ((!owner.empty() && owner != week.scope.userId) ||
        Preferences::HasKey(LegacyMigrationMarkerKey(week.scope, week.instanceId)))
        return;
    const std::optional<Week> legacy = ParseOrNone<Week>(Preferences::GetText(Manager::SAVE_KEY));
    if (!HasEligibleLegacySave(legacy, week.timing.startUtc)) return;
    const std::optional<Table> legacyTable = GetLegacyConfigSnapshot();
    isLegacyConfigUnavailable = !legacyTable;
    legacyNeedsReview = !legacyTable || !ConfigurationsEquivalent(*legacyTable, week.table);
    // With importedWeek still empty, SaveLocalCopies writes no marker, so a later binding tries
    // the import again.
    if (legacyNeedsReview) return;
    importedWeek = legacy->cycleStartDateStr;
    MergeLegacyProgress(merged, *legacy, week.table, preserveExistingWinRows);
}

void SorvanBinding::SaveLocalCopies() const {
    Preferences::SetText(progressKey, progress.dataJson);
    // Same text as the line above: the device's copy equals the confirmed one until progress is
    // made, and that is how ReservePreviousWeeks tells whether the server knew everything.
    Preferences::SetText(ConfirmedKeyOf(progressKey), progress.dataJson);
    Preferences::SetText(tableKey, progress.configJson);
    Preferences::SetText(journalKey, JournalText(journal));
    // The takeover is recorded only now. A binding that failed before the server's confirmation
    // leaves no trace and can import again.
    if (!importedWeek.empty()) {
        Preferences::SetText(
            LegacyMigrationMarkerKey(progress, progress.instanceId), progress.userId + "|" + progress.instanceId);
        Preferences::SetText(Manager::LegacyMigrationOwnerKey, progress.userId);
        Preferences::SetText(Manager::LegacyWeekKey, importedWeek);
    }
    SaveOrLog();
}

}
