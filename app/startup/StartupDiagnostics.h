#pragma once
#include <string>

// Breadcrumbs of this start of the game and the one before. Each is saved at once, so that a player whose start
// never ended can copy a report that tells a stuck start from a slow one. Never throws.
class StartupDiagnostics {
public:
    static void BeginSession();
    static void Record(const std::string& stage, const std::string& outcome, double elapsedSeconds);
    static void SetSessionOutcome(const std::string& outcome);
    static std::string GetReport();
};
