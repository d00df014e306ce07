#pragma once
#include "backend/core/NakamaApi.h"

namespace Nakama {

// What session recovery and replay did last, for the testers' pages. Each flight and each replayed call
// gets a number, and only the newest may write: late reports of older ones are dropped.
class RecoveryDiagnostics {
public:
    int64_t RecordRecoveryStarted();
    void RecordRecoveryFinished(int64_t sequence, SessionRecoveryDebugPath path, std::string failure);
    void RecordRecoveryDropped() { record.recoveryInProgress = false; }
    int64_t BeginReplay() { return ++replaySequence; }
    void RecordReplay(int64_t sequence, std::string method, SessionReplayDebugResult result, std::string failure);
    void SetAccessTokenInvalidated(bool invalidated) { record.accessTokenInvalidated = invalidated; }
    void Clear();

    bool IsRecoveryRunning() const { return record.recoveryInProgress; }
    SessionRecoveryDebugSnapshot Snapshot(const SessionPtr& installed) const;

    static bool TryBreakJwtSignature(std::string& jwt);  // false, and unchanged, unless it has three parts

private:
    SessionRecoveryDebugSnapshot record;
    int64_t recoverySequence = 0, replaySequence = 0;
};

}
