#pragma once
#include "backend/liveops/instances/FeatureInstance.h"
#include "liveops/weekly_objectives/WeeklyObjectivesConfig.h"
#include "liveops/weekly_objectives/server/WeeklyStorage.h"

namespace WeeklyObjectives {

// The week that the server has given to a player.
struct SorvanAssignment {
    WeeklyScope scope;
    std::string containerId, instanceId, version;
    Nakama::FeatureInstanceTiming timing;
    WeeklyObjectivesConfig table;
    std::string rawConfigJson;
};

// Beside the device's copy of a week lies the last one that the server was seen to hold.
inline std::string ConfirmedKeyOf(const std::string& progressKey) { return progressKey + ".confirmed"; }

// One state of that week, made from all its copies: the server's, the device's, and a week that began on the device
// alone. Making it reads the preferences, changes nothing, and throws when a copy can't be trusted.
struct SorvanBinding {
    SorvanBinding(
        const SorvanAssignment& week, const WeeklyProgress& loadedProgress, const WeeklyJournal& loadedJournal);
    void SaveLocalCopies() const;               // once the server has confirmed it

    std::string progressKey, journalKey, tableKey;
    WeeklyProgress progress;
    WeeklyJournal journal;
    WeeklyObjectivesData merged;
    bool hasPreviousWeekToReserve = false;
    bool isUnchanged = false;                   // from the records as they were loaded
    std::string importedWeek;                   // start of the device's own week; none: it isn't taken over
    bool legacyNeedsReview = false, isLegacyConfigUnavailable = false;

private:
    void ReservePreviousWeeks(const std::string& instanceId, const std::optional<WeeklyObjectivesData>& local);
    void ImportLegacy(const SorvanAssignment& week, bool preserveExistingWinRows);
};

}
