// The rules of a run, and what is reported of it.
#include "backend/liveops/lava_quest/LavaQuestContainerHandler.h"

#include "backend/liveops/lava_quest/LavaQuestAnalytics.h"
#include "engine/base/Text.h"

namespace Nakama::LavaQuest {

using Handler = LavaQuestContainerHandler;
using enum LavaQuestRunState;

void Handler::EnsureInitialized() const {
    if (IsInitialized()) return;
    throw InvalidOperationException(
        "Container '" + containerId +
        "' has no snapshot (bind after storage load, StartAsync, SyncAsync, or hydrated cache).");
}

void Handler::Shutdown() {
    // The handler is retired before its subscribers are removed.
    Retire();
    onDataUpdated.Clear();
    for (auto* event : {&onRunStarted, &onRunWon, &onRunLost, &onRunResurrected, &onRewardClaimed}) event->Clear();
}

LavaQuestRunPtr Handler::CurrentRun() const {
    const DataPtr data = CurrentData();
    return data ? data->run : nullptr;
}

LavaQuestRunPtr Handler::RunIn(LavaQuestRunState state) const {
    const LavaQuestRunPtr run = CurrentRun();
    return run && run->state == state ? run : nullptr;
}

bool Handler::CanResurrect() const {
    const LavaQuestRunPtr run = RunIn(Lost);
    if (!run) return false;
    const std::optional<LavaQuestInfo>& info = CurrentData()->info;
    // Without info or resurrect settings the limit is 0, which means no resurrects. With a limit
    // of 1, a run with count 0 may come back and one with count 1 may not.
    const int limit = info && info->resurrectSettings ? info->resurrectSettings->maxResurrect : 0;
    return limit > 0 && run->resurrectCount < limit;
}

// 0 when nothing tells.
int Handler::EffectiveTotalLevels(const LavaQuestData& data) {
    if (!data.run) return 0;
    // The server's own number goes first; the length of the survivor curve is a substitute for
    // when it is missing.
    if (data.info && data.info->totalLevels > 0) return data.info->totalLevels;
    const int length = int(data.run->survivorsPerStep.size());
    // The exchange sets the flag and returns its old value, so the warning comes once until Adopt
    // clears the flag. The length is tested first, so that the flag isn't set for nothing.
    if (length == 0 && !std::exchange(warnedUnresolvableQuestLength, true))
        Log().WarnFormat(
            "Container '{0}': Info.TotalLevels is 0 and SurvivorsPerStep is empty; the quest cannot complete locally until Sync provides authoritative metadata.",
            containerId);
    // Warns only when the inferred length decides something, that is, when the step has reached
    // the curve's end.
    if (length > 0 && data.run->currentStep >= length && !std::exchange(warnedInferredQuestLengthFromCurve, true))
        Log().WarnFormat(
            "Container '{0}': Info.TotalLevels is 0; inferring quest length {1} from SurvivorsPerStep.Count to complete the run locally.",
            containerId, length);
    return length;
}

// ---- Rules

LavaQuestLevelWinResult Handler::LevelWin() {
    const LavaQuestRunPtr run = CurrentRun();
    // The sum is made in 64 bits, so that the largest int doesn't overflow; clamped, it equals the
    // current step and ProgressTo refuses it. Without a run the 0 doesn't matter, since ProgressTo
    // answers NoActiveRun before reading it.
    return ProgressTo(run ? ClampToInt(int64_t(run->currentStep) + 1) : 0);
}

// Jumps to the given step, which may be several ahead. The run is changed in place, then analytics
// are marked, the data saved, and the win told last.
LavaQuestLevelWinResult Handler::ProgressTo(int targetStepNum) {
    using Status = LavaQuestLevelWinStatus;
    const DataPtr data = CurrentData();
    const LavaQuestRunPtr run = RunIn(Active);
    if (!run) return {Status::NoActiveRun};
    if (targetStepNum <= run->currentStep) {
        Log().WarnFormat(
            "ProgressTo refused: target={0} is not strictly greater than current={1} (container '{2}', run {3}). Progress can only move forward; call is ignored.",
            targetStepNum, run->currentStep, containerId, run->runId);
        return {Status::InvalidProgress, data};
    }

    // Set before the two calls below, which both read it.
    run->currentStep = targetStepNum;
    run->RefreshSurvivors();
    const int total = EffectiveTotalLevels(*data);
    // With 7 levels, step 6 gives Ok and step 7 completes the quest; so does a jump to 9, and the
    // step stays 9. An unknown total of 0 completes nothing.
    const bool isComplete = total > 0 && targetStepNum >= total;
    if (total == 0)
        Log().WarnFormat(
            "ProgressTo: cannot determine total levels for container '{0}'. Ensure the server always returns Info.TotalLevels. Completion deferred to next Sync.",
            containerId);
    if (isComplete) {
        run->SetState(Won);                     // with the run's own prize, for where the quest names none
        if (data->info && !data->info->prize.empty()) run->earnedReward = data->info->prize;
    }
    // Comes after the state is set, so that the last step is reported from a run that is already
    // Won.
    EmitStepReached(*data, total);
    Persist(data);
    if (isComplete) onRunWon(*run);
    return {isComplete ? Status::QuestComplete : total == 0 ? Status::IndeterminateTotal : Status::Ok, data};
}

LavaQuestLevelLoseResult Handler::LevelLose() {
    const DataPtr data = CurrentData();
    const LavaQuestRunPtr run = RunIn(Active);
    if (!run) return {LavaQuestLevelLoseStatus::NoActiveRun};

    run->state = Lost;
    // A step outside the curve, or an empty curve, leaves the counts alone.
    if (run->currentStep >= 0 && run->currentStep < int(run->survivorsPerStep.size())) {
        int& survivors = run->survivorsPerStep[run->currentStep];
        // Takes the player out of this step's survivors without going below zero: 5 becomes 4, 1
        // becomes 0, and 0 stays 0.
        survivors = std::max(survivors, 1) - 1;
    }
    // Must follow the change to the curve, or the run would still show the count from before the
    // loss.
    run->RefreshSurvivors();
    SeedCooldown("LevelLose");
    EmitStreakBroken(*data);
    Persist(data);
    // Raised after Persist, so the loss is in the cache and its save asked for even if a
    // subscriber throws.
    onRunLost(*run);
    return {LavaQuestLevelLoseStatus::Ok, data};
}

LavaQuestResurrectResult Handler::Resurrect() {
    using Status = LavaQuestResurrectStatus;
    const DataPtr data = CurrentData();
    const LavaQuestRunPtr run = CurrentRun();
    if (!run) return {Status::NoActiveRun};
    if (run->state != Lost) return {Status::NoLostRun};
    // The run is known to be Lost by now, so a false here comes from the limit.
    if (!CanResurrect()) return {Status::LimitReached};

    run->state = Active;
    // Raised before EmitStreakResurrected, which tells one resurrect from the next by this count.
    run->resurrectCount++;
    // The loss is undone, so both records of when it happened go, and with them what was known
    // about its cooldown.
    cache->lostAtUtcByContainerId.erase(containerId);
    cache->trueLossAtUtcByContainerId.erase(containerId);
    cooldownEstimateIsServerAuthoritative = postDefeatCooldownElapsedConfirmed = false;
    run->RefreshSurvivors();
    EmitStreakResurrected(*data);
    Persist(data);
    onRunResurrected(*run);
    return {Status::Ok, data};
}

LavaQuestClaimResult Handler::Claim() {
    const DataPtr data = CurrentData();
    const LavaQuestRunPtr run = CurrentRun();
    // Tested before the state, because a claimed run is no longer Won and would otherwise be
    // answered with NoWonRun.
    if (run && run->claimed) return {LavaQuestClaimStatus::Already};
    // A won run is also refused while AreClaimsKnown says no; it stays Won and can be claimed
    // later.
    if (!run || run->state != Won || !AreClaimsKnown()) return {LavaQuestClaimStatus::NoWonRun};

    // Both marks are set before anyone is told, so a subscriber that calls Claim again gets
    // Already and no second prize.
    run->claimed = true;
    run->state = Claimed;
    Persist(data);
    // Built before onRewardClaimed, so the caller's result is settled before those subscribers
    // run.
    const LavaQuestClaimResult result{LavaQuestClaimStatus::Ok, run->earnedReward, data};
    onRewardClaimed(*run);
    return result;
}

// ---- Telling

void Handler::Persist(const DataPtr& data) {
    cache->dataByContainerId[containerId] = data;
    // The save is asked for before subscribers are called, so a failure in one of them can't
    // prevent it.
    RequestFlush();
    onDataUpdated(data);
}

void Handler::DiffRunTransitions(const LavaQuestRun& previous, const LavaQuestRun& run) const {
    // One comparison raises at most one event. Won and Lost count only when the run was Active
    // before, and an unchanged state with no new resurrect raises nothing.
    if (run.state == Active && previous.state != Active) onRunStarted(run);
    else if (run.state == Active && previous.resurrectCount < run.resurrectCount) onRunResurrected(run);
    else if (run.state == Won && previous.state == Active) onRunWon(run);
    else if (run.state == Lost && previous.state == Active) onRunLost(run);
    else if (run.state == Claimed && previous.state == Won) onRewardClaimed(run);
}

// ---- Analytics: each fact is marked before the change is saved, and so saved with it

static constexpr const char* liveOpsName = LavaQuestImpressionApi::AnalyticsNameLavaQuest;

LavaQuestAnalyticsEmitState& Handler::GetOrCreateEmitState() {
    // Indexing makes an empty entry for a new container, which is then filled. Callers write their
    // marks through the returned reference, straight into the cache that gets saved.
    std::optional<LavaQuestAnalyticsEmitState>& state = cache->analyticsEmitStateByContainerId[containerId];
    if (!state) state.emplace();
    return *state;
}

std::string Handler::FeatureInstanceId() const {
    std::string instanceId;
    // The return value isn't needed: if nothing is found, the id is left blank and becomes an
    // empty string below.
    if (parts.featureInstanceCache) parts.featureInstanceCache->TryGetInstanceId(containerId, instanceId);
    return IsBlank(instanceId) ? "" : instanceId;
}

void Handler::EmitStepReached(const LavaQuestData& data, int totalLevels) {
    // Without a known length the step can't be placed, so nothing is sent or marked; a later call
    // with a total can still report it.
    if (!parts.trackerRegistry || !data.run || totalLevels < 1) return;
    const LavaQuestRun& run = *data.run;
    const int step = LavaQuestStepReachedPayloadBuilder::ToLiveOpsCurrentStep0Based(run, totalLevels);
    if (step < 0 || (run.state != Active && !run.HasWon())) return;
    LavaQuestAnalyticsEmitState& emitted = GetOrCreateEmitState();
    // Adopt comes here with every snapshot it takes, so repeats must be stopped. After step 4 of
    // run 7, steps 3 and 4 are silent and step 5 is sent; another run id starts afresh.
    if (emitted.stepReachedRunId == run.runId && emitted.stepReachedLiveOpsStep >= step) return;
    // Marked before the tracker is called, so a tracker that throws doesn't get the same step
    // again.
    emitted.stepReachedRunId = run.runId;
    emitted.stepReachedLiveOpsStep = step;
    parts.trackerRegistry->NotifyLiveOpsStepReachedLavaQuest(LavaQuestStepReachedPayloadBuilder::CreateEvent(
        data, run, FeatureInstanceId(), liveOpsName, liveOpsName, totalLevels));
}

void Handler::EmitStreakBroken(const LavaQuestData& data) {
    if (!parts.trackerRegistry) return;
    // Needs a run in the data; LevelLose has checked for one.
    const LavaQuestRun& run = *data.run;
    LavaQuestAnalyticsEmitState& emitted = GetOrCreateEmitState();
    // All three must match for a repeat. Run 7 lost at step 3, resurrected, and lost at step 3
    // again is a new fact, because the resurrect count went from 0 to 1.
    if (emitted.streakBrokenRunId == run.runId && emitted.streakBrokenResurrectCount == run.resurrectCount &&
        emitted.streakBrokenFailedAtStep == run.currentStep)
        return;
    emitted.streakBrokenRunId = run.runId;
    emitted.streakBrokenResurrectCount = run.resurrectCount;
    emitted.streakBrokenFailedAtStep = run.currentStep;
    parts.trackerRegistry->NotifyLiveOpsStreakBrokenLavaQuest(
        LavaQuestStreakBrokenPayloadBuilder::CreateEvent(data, run, FeatureInstanceId(), liveOpsName, liveOpsName));
}

void Handler::EmitStreakResurrected(const LavaQuestData& data) {
    if (!parts.trackerRegistry) return;
    const LavaQuestRun& run = *data.run;
    LavaQuestAnalyticsEmitState& emitted = GetOrCreateEmitState();
    // Run and count are enough here: the first and second resurrects of run 7 carry counts 1 and
    // 2, and each is sent once.
    if (emitted.streakResurrectedRunId == run.runId && emitted.streakResurrectedResurrectCount == run.resurrectCount)
        return;
    emitted.streakResurrectedRunId = run.runId;
    emitted.streakResurrectedResurrectCount = run.resurrectCount;
    parts.trackerRegistry->NotifyLiveOpsStreakResurrected(LavaQuestStreakResurrectedPayloadBuilder::CreateEvent(
        data, run, FeatureInstanceId(), liveOpsName, liveOpsName));
}

}
