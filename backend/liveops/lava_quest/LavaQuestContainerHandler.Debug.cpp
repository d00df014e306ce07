// What testers do to a run on the device.
#include "backend/liveops/lava_quest/LavaQuestContainerHandler.h"

namespace Nakama::LavaQuest {

using Handler = LavaQuestContainerHandler;

// The assignment writes through the shared object, so whoever holds this data sees it emptied of
// everything but its info.
void Handler::DebugApplyLocalReset() {
    const DataPtr data = CurrentData();
    *data = {.info = data->info};
    // Loss times and cooldown length sit in cache maps of their own, out of reach of the
    // assignment above.
    ClearCooldown();
    Persist(data);
}

void Handler::DebugApplyLocalSetState(LavaQuestRunState state) {
    const LavaQuestRunPtr run = CurrentRun();
    if (!run) return;
    // A copy, because SetState changes the object that run points to and DiffRunTransitions needs
    // the state from before.
    const LavaQuestRun previous = *run;
    run->SetState(state);
    if (state == LavaQuestRunState::Lost) SeedCooldown("DebugApplyLocalSetState");
    Persist(CurrentData());
    DiffRunTransitions(previous, *run);
}

void Handler::DebugApplyLocalSetSurvivors(const std::vector<int>& survivorsPerStep) {
    const LavaQuestRunPtr run = CurrentRun();
    if (!run) return;
    run->survivorsPerStep = survivorsPerStep;
    // The current survivors follow from the curve, so they are worked out again before the save.
    run->RefreshSurvivors();
    Persist(CurrentData());
}

// Clears what may hold back the next start: the cooldown, a run that is over and the current
// cycle. An active run stays.
void Handler::DebugPrepareForceStart() {
    const DataPtr data = CurrentData();
    const bool dropsRun = data->run && !IsRunActive(), hasCycle = data->info && data->info->currentCycleTiming;
    // ClearCooldown stands on the left so that it runs even when the data holds a cooldown; the
    // other way round, the short circuit would skip it.
    const bool hadCooldown = ClearCooldown() || data->cooldown;
    data->cooldown.reset();
    if (dropsRun) data->run = nullptr;
    if (hasCycle) {
        data->info->currentCycleTiming->endDeltaSeconds = 86400;  // it ended a day ago
        SetSyncAnchor();
    }
    if (hadCooldown || dropsRun || hasCycle) Persist(data);
}

void Handler::DebugClearCooldown() {
    // The order matters: unless the run is Lost, ClearCooldown isn't reached and the cooldown
    // stays.
    if (!RunIn(LavaQuestRunState::Lost) || !ClearCooldown()) return;
    const DataPtr data = CurrentData();
    data->run = nullptr;
    Persist(data);
}

LavaQuestCooldownDebugInfo Handler::GetCooldownDebugInfo() const {
    LavaQuestCooldownDebugInfo info{.trueLossAtUtc = EntryOf(cache->trueLossAtUtcByContainerId, containerId),
        .estimateLostAtUtc = EntryOf(cache->lostAtUtcByContainerId, containerId),
        .cooldownSeconds = EntryOf(cache->cooldownSecondsByContainerId, containerId),
        .estimateEndUtc = CooldownEnd(),
        .isServerAuthoritative = cooldownEstimateIsServerAuthoritative,
        .shouldConfirmSoon = ShouldConfirmCooldownSoon()};
    if (const auto lostAt = LossTime()) info.syncUpdatedAtUnix = lostAt->UnixSeconds();
    // Positive when the estimate is later than the true loss: 12:00:03 against 12:00:00 gives 3.
    if (info.trueLossAtUtc && info.estimateLostAtUtc)
        info.estimateAnchorDriftSeconds = (*info.estimateLostAtUtc - *info.trueLossAtUtc).TotalSeconds();
    if (const auto cooldown = CurrentData()->cooldown) info.serverCooldownEndDeltaSeconds = cooldown->endDeltaSeconds;
    return info;
}

// Goes straight to the call, past Refusal and the client's start block; the connectivity check in
// StartAsyncCoreAsync still holds.
Task<Handler::StartOutcome> Handler::StartAsyncForceForDebugAsync(CancellationToken token) {
    LavaQuestRpcTrace::Log("StartAsyncForceForDebugAsync ContainerId=" + containerId);
    return StartAsyncCoreAsync(std::move(token));
}

// Skips Refusal, but still asks TryCreateClientStartBlockResult, telling it to allow an active
// run.
Task<Handler::StartOutcome> Handler::StartAsyncIgnoringCanStartLocalForDebugAsync(CancellationToken token) {
    LavaQuestRpcTrace::Log("StartAsyncIgnoringCanStartLocalForDebugAsync ContainerId=" + containerId);
    return StartUnlessBlocked(true, std::move(token));
}

}
