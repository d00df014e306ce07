/*
 * Keeps the record of the last recovery and the last replay, and copies it out as a snapshot. A
 * recovery takes its number from RecordRecoveryStarted and hands it back when it finishes; a
 * report whose number is no longer the newest changes nothing.
 */
#include "backend/session/RecoveryDiagnostics.h"

#include "engine/base/Text.h"

namespace Nakama {

int64_t RecoveryDiagnostics::RecordRecoveryStarted() {
    record.recoveryInProgress = true;
    record.lastRecoveryPath = SessionRecoveryDebugPath::None;
    record.lastRecoveryFailure.clear();
    return ++recoverySequence;
}

void RecoveryDiagnostics::RecordRecoveryFinished(int64_t sequence, SessionRecoveryDebugPath path, std::string failure) {
    // If flight 1 reports after flight 2 began, 1 differs from 2 and the report is dropped, so the
    // record goes on showing flight 2 as running.
    if (sequence != recoverySequence) return;
    record.recoveryInProgress = false;
    record.lastRecoveryPath = path;
    record.lastRecoveryFailure = std::move(failure);
}

void RecoveryDiagnostics::RecordReplay(
    int64_t sequence, std::string method, SessionReplayDebugResult result, std::string failure) {
    if (sequence != replaySequence) return;
    record.lastReplayMethod = std::move(method);
    record.lastReplayResult = result;
    record.lastReplayFailure = std::move(failure);
}

void RecoveryDiagnostics::Clear() {
    record = {.accessTokenInvalidated = record.accessTokenInvalidated};  // broken tokens stay broken
    // Raising both numbers makes reports of work begun before the clearing come too late to write
    // into the emptied record.
    recoverySequence++;
    replaySequence++;
}

SessionRecoveryDebugSnapshot RecoveryDiagnostics::Snapshot(const SessionPtr& installed) const {
    SessionRecoveryDebugSnapshot snapshot = record;
    // The mark outlives a session in the record, but is shown only while one is installed.
    snapshot.accessTokenInvalidated = installed && record.accessTokenInvalidated;
    if (!installed) return snapshot;
    snapshot.accessTokenExpirationUnixTimeSeconds = installed->TryGetExpirationUnixTimeSeconds();
    snapshot.refreshTokenExpirationUnixTimeSeconds =
        JwtTokenExpiry::TryGetExpirationUnixTimeSeconds(installed->refreshToken);
    return snapshot;
}

bool RecoveryDiagnostics::TryBreakJwtSignature(std::string& jwt) {
    const std::vector<std::string> parts = Split(jwt, ".");
    if (parts.size() != 3 || parts[2].empty()) return false;
    // "a.b.c" becomes "a.b.cx": the signature no longer fits, while header and payload stay as
    // they were.
    jwt += 'x';
    return true;
}

}
