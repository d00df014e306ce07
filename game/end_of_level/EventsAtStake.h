#pragma once
#include <vector>

// What a lost level means to the live events, as far as the screens after it ask and tell.
struct EventsAtStake {
    struct RaceProgress {
        int completedLevels = 0, totalLevels = 0;
    };

    static bool IsRaceDay();
    static bool IsRaceRunning();  // joined, and not yet through
    static RaceProgress Race();
    static bool IsStreakRunning();
    static bool IsTournamentShown();  // beside the heart of the last warning
    static bool IsJourneyStageRunning();
    static std::vector<const char*> All();  // that a lost level would end, by the names that a question has for them

    static void TellLevelLeft();
    static void TellLevelRetried();
};
