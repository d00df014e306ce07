#include "app/startup/StartupDiagnostics.h"

#include "engine/base/DateTime.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/PerRun.h"
#include "engine/base/Text.h"
#include "engine/platform/Device.h"
#include "engine/platform/Preferences.h"
#include "sdk/PlatformUtils.h"
#include <algorithm>

static constexpr const char* SaveKey = "Zubrik_StartupDiagnostics_v1";
static constexpr std::string_view Header = "SESSION |", OutcomeLine = "SESSION OUTCOME | ";
static constexpr size_t MaxSessions = 2, MaxSessionEntries = 32, MaxLoadedLines = MaxSessions * MaxSessionEntries;

using Entries = std::vector<std::string>;

static bool IsHeader(const std::string& entry) { return entry.starts_with(Header); }
static std::string Now() { return DateTime::UtcNow().ToText("yyyy-MM-ddTHH:mm:ss.fffffff") + "+00:00"; }
static Entries::iterator LastHeader(Entries& entries) {
    const auto found = std::find_if(entries.rbegin(), entries.rend(), IsHeader);
    return found == entries.rend() ? entries.end() : found.base() - 1;
}

static std::string Clean(std::string text) {
    if (text.empty()) return "unspecified";
    for (char& letter : text)
        if (letter == '\r' || letter == '\n') letter = ' ';
        else if (letter == '|') letter = '/';
    return text;
}

// Keeps the newest breadcrumbs of a session, its header and its outcome.
static void TrimSession(Entries& entries, size_t begin, size_t end) {
    if (end - begin <= MaxSessionEntries) return;
    const auto first = entries.begin() + ptrdiff_t(begin) + 2;
    entries.erase(first, first + ptrdiff_t(end - begin - MaxSessionEntries));
}

static void TrimSessions(Entries& entries) {
    std::vector<size_t> headers;
    for (size_t i = 0; i < entries.size(); i++)
        if (IsHeader(entries[i])) headers.push_back(i);
    size_t end = entries.size();
    for (size_t kept = 0; kept < MaxSessions && !headers.empty(); kept++) {     // from the last one backwards
        TrimSession(entries, headers.back(), end);
        end = headers.back();
        headers.pop_back();
    }
    if (!headers.empty()) entries.erase(entries.begin(), entries.begin() + ptrdiff_t(end));
}

static Entries& EnsureLoaded() {
    struct Log {
        Entries entries;
        Log() {
            Entries lines = Split(Preferences::GetText(SaveKey), "\n");
            if (lines.size() > MaxLoadedLines) lines.erase(lines.begin(), lines.end() - MaxLoadedLines);
            std::erase_if(lines, [](const std::string& line) { return IsBlank(line); });
            if (!lines.empty() && std::none_of(lines.begin(), lines.end(), IsHeader))
                lines.insert(lines.begin(), "SESSION | previous legacy history");
            entries = std::move(lines);
            TrimSessions(entries);
        }
    };
    static PerRun<Log> log;
    return log->entries;
}

static void AddSession(Entries& entries) {
    entries.push_back("SESSION | started " + Now());
    entries.push_back(std::string(OutcomeLine) + "in progress");
}
static void EnsureSessionExists(Entries& entries) {
    if (std::none_of(entries.begin(), entries.end(), IsHeader)) AddSession(entries);
}

static PerRun<bool> isBehind;                   // the last save failed, which one line tells

template <class Change> static void ChangeAndSave(Change change) {
    try {
        Entries& entries = EnsureLoaded();
        change(entries);
        TrimSessions(entries);
        Preferences::SetText(SaveKey, Join(entries, "\n"));
        Preferences::SaveLightly();
        isBehind = false;
    } catch (...) {
        if (!std::exchange(*isBehind, true))
            LogWarning("[StartupDiagnostics] Could not persist startup breadcrumb: {0}",
                TypeNameOfError(std::current_exception()));
    }
}

void StartupDiagnostics::BeginSession() { ChangeAndSave(&AddSession); }

void StartupDiagnostics::Record(const std::string& stage, const std::string& outcome, double elapsedSeconds) {
    ChangeAndSave([&](Entries& entries) {
        EnsureSessionExists(entries);
        entries.push_back(
            Format("{0} | {1} | {2} | {3:F2}s", Now(), Clean(stage), Clean(outcome), std::max(0.0, elapsedSeconds)));
    });
}

void StartupDiagnostics::SetSessionOutcome(const std::string& outcome) {
    ChangeAndSave([&](Entries& entries) {
        EnsureSessionExists(entries);
        const auto place = LastHeader(entries) + 1;
        const std::string line = std::string(OutcomeLine) + Clean(outcome);
        if (place != entries.end() && place->starts_with(OutcomeLine)) *place = line;
        else entries.insert(place, line);
    });
}

std::string StartupDiagnostics::GetReport() {
    try {
        std::string report = "Zubrik startup report (current and previous sessions)\n";
        report += "App " + PlatformUtils::Version() + " | Zubrik engine | Platform " + Device::System() + "\n";
        for (const std::string& entry : EnsureLoaded()) report += entry + "\n";
        return report;
    } catch (...) {
        return "Zubrik startup report unavailable (" + TypeNameOfError(std::current_exception()) + ")";
    }
}
