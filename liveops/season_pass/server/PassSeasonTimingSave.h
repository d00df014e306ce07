#pragma once
#include <cstdint>
#include <string>

namespace GlimraPass {

// Which of the server's seasons a local season is, and when it runs. Times are Unix seconds.
class PassSeasonTimingSave {
public:
    static constexpr int64_t MaxValidUnixSeconds = 253402300799;  // the end of the year 9999
    static constexpr int64_t ToleranceSeconds = 2;  // each list of the server gives the times a little differently

    struct Record {
        int version = 0, seasonIndex = 0;
        std::string backendInstanceId, containerId;
        int64_t startUtcSeconds = 0, endUtcSeconds = 0, recordedUtcSeconds = 0;

        bool IsValid() const;
        double RemainingSeconds(int64_t now) const;
        bool Matches(const std::string& instanceId, const std::string& container, int64_t start, int64_t end) const;
    };

    static bool TryLoad(int season, Record& record);  // a damaged one counts as absent
    // False when the values are unsound, or stored already.
    static bool Save(
        int season, const std::string& instanceId, const std::string& containerId, int64_t start, int64_t end);
    static void Clear(int season);  // durable with the next save
    static void ResetCache();
};

// For testers: what the saved season, the server and the game's countdown each say is left, in seconds.
struct PassSeasonTimingDiagnostics {
    static constexpr double CountdownToleranceSeconds = 3;
    static PassSeasonTimingDiagnostics Capture();
    static double GetCountdownDrift(double saved, double sdk, double game);

    bool CanCompare() const { return HasLocalRecord && HasSdkTiming; }
    bool TimerMatches() const {
        return CanCompare() && TimelineMatches && CountdownDriftSeconds <= CountdownToleranceSeconds;
    }

    bool HasLocalRecord = false;
    PassSeasonTimingSave::Record Local;
    bool HasSdkTiming = false, TimelineMatches = false;
    double SavedRemainingSeconds = 0, SdkRemainingSeconds = 0, GameRemainingSeconds = 0, CountdownDriftSeconds = 0;
};

}
