// When the next run may start: the cycle's end, and the cooldown after a loss as device and server reckon it.
#include "backend/liveops/lava_quest/LavaQuestContainerHandler.h"

namespace Nakama::LavaQuest {

using Handler = LavaQuestContainerHandler;
using enum LavaQuestRunState;

// ---- The gates

std::optional<LavaQuestRunFailuresConfig> Handler::FailureConfig() const {
    // Holds the data in a local, so the config is copied out of one consistent set. None covers
    // missing data, missing info and a missing config alike.
    const DataPtr data = CurrentData();
    return data && data->info ? data->info->failureConfig : std::nullopt;
}

// lostAt is when the estimate was last written, not the loss itself. Written at 12:00:00 with 90
// seconds left, it ends at 12:01:30. Both entries are needed; with either missing there is no end.
std::optional<DateTime> Handler::CooldownEnd() const {
    const double seconds = EntryOf(cache->cooldownSecondsByContainerId, containerId).value_or(0);
    const std::optional<DateTime> lostAt = EntryOf(cache->lostAtUtcByContainerId, containerId);
    return seconds > 0 && lostAt ? std::optional(lostAt->AddSeconds(seconds)) : std::nullopt;
}

std::optional<DateTime> Handler::LossTime() const {
    if (!RunIn(Lost)) return std::nullopt;
    // Preferred because it stays put, while lostAt moves each time a new remainder is adopted.
    const std::optional<DateTime> trueLossAt = EntryOf(cache->trueLossAtUtcByContainerId, containerId);
    return trueLossAt ? trueLossAt : EntryOf(cache->lostAtUtcByContainerId, containerId);
}

TimeSpan Handler::TimeUntilCooldownElapsed() const {
    const double seconds = EntryOf(cache->cooldownSecondsByContainerId, containerId).value_or(0);
    if (!RunIn(Lost) || seconds <= 0) return {};
    const std::optional<DateTime> end = CooldownEnd();
    // Zero once the end has passed, never negative. If the duration is known but not its start,
    // the full duration counts, so the gate stays shut rather than opening early.
    return end ? std::max(*end - Now(), TimeSpan()) : TimeSpan::FromSeconds(seconds);
}

bool Handler::ShouldConfirmCooldownSoon() const {
    const TimeSpan left = TimeUntilCooldownElapsed();
    // True in the last stretch of the device's own estimate, when the server should be asked. An
    // estimate that came from the server needs no such confirmation.
    return !cooldownEstimateIsServerAuthoritative && left > TimeSpan() && left <= CooldownConfirmationTolerance;
}

TimeSpan Handler::TimeUntilCurrentCycleEnds() const {
    const DataPtr data = CurrentData();
    return data && data->info ? TimeUntilEndOf(data->info->currentCycleTiming) : TimeSpan();
}

// Who has taken the prize waits for the next cycle; so does who has lost, unless the quest counts no failures.
TimeSpan Handler::TimeUntilCycleGateOpens() const {
    const LavaQuestRunPtr run = CurrentRun();
    if (!run) return {};
    const auto failures = FailureConfig();
    // After a loss, a missing config counts as one that blocks, and just an explicit maxFailures
    // of 0 lifts the wait. A win waits once its prize is claimed; before that, the unclaimed prize
    // blocks the start instead.
    const bool applies = run->state == Lost ? !failures || failures->maxFailures != 0
                                            : run->state == Claimed || (run->state == Won && run->claimed);
    return applies ? TimeUntilCurrentCycleEnds() : TimeSpan();
}

LavaQuestNextStartTimeGate Handler::DominantNextStartTimeGate() const {
    using Gate = LavaQuestNextStartTimeGate;
    const TimeSpan cooldown = TimeUntilCooldownElapsed(), cycle = TimeUntilCycleGateOpens();
    // Equal waits are either both zero, so nothing blocks, or both running. Otherwise the longer
    // one decides: 30 seconds of cooldown against 2 hours of cycle gives CurrentCycleEnd.
    if (cooldown == cycle) return cycle > TimeSpan() ? Gate::Both : Gate::None;
    return cooldown > cycle ? Gate::PostDefeatCooldown : Gate::CurrentCycleEnd;
}

bool Handler::CanStartLocal() const {
    const LavaQuestRunPtr won = RunIn(Won);
    // Three things block: a run under way, a win with its prize unclaimed, and a time gate still
    // shut.
    return !IsRunActive() && !(won && !won->claimed) && IsNextStartTimeGateElapsed();
}

std::optional<LavaQuestStartResult> Handler::TryCreateClientStartBlockResult(bool allowActiveRunForDebug) const {
    using Status = LavaQuestStartStatus;
    const LavaQuestRunPtr run = CurrentRun();
    // No result means that the device has no objection and the server decides. Without a run it
    // doesn't object at all, and a tester may start over an active run.
    if (!run || CanStartLocal() || (allowActiveRunForDebug && run->state == Active)) return std::nullopt;
    Status status = Status::Cooldown;
    // The order matters: a won run whose prize is claimed must be caught as AlreadyClaimed before
    // the test for Won, which would call it unclaimed. A lost run whose prize isn't claimed falls
    // through to Cooldown.
    if (run->state == Active) status = Status::RunInProgress;
    else if (run->state == Claimed || run->claimed) status = Status::AlreadyClaimed;
    else if (run->state == Won) status = Status::BlockedUnclaimedPrize;
    Log().InfoFormat(
        "StartAsync: client gate '{0}' on '{1}' (CanStartLocal=false). No RPC issued.", EnumName(status), containerId);
    return LavaQuestStartResult{status, CurrentData()};
}

// ---- The estimate

void Handler::SeedCooldown(const char* label) {
    // For a loss the device sees first: the configured length stands in until the server gives its
    // own remainder.
    const auto failures = FailureConfig();
    if (failures && failures->failureCooldownSeconds > 0)
        return WriteCooldown(failures->failureCooldownSeconds, false, true);
    // An old remainder would otherwise be taken for this loss's.
    ClearCooldown();
    Log().WarnFormat(
        "{0} on '{1}': FailureConfig.FailureCooldownSeconds missing or zero; cleared cooldown sidecars to avoid reusing a stale server residual duration.{2}",
        label, containerId,
        failures && failures->maxFailures == 0
            ? " max_failures is 0, so no local Start gate remains on Lost; Start now relies on the server verdict."
            : "");
}

void Handler::WriteCooldown(double remainingSeconds, bool isServerAuthoritative, bool isNewLoss) {
    const DateTime now = Now();
    // A new loss sets its time afresh. For a known one, emplace leaves an existing time alone and
    // fills a gap with the previous lostAt, which is why this must run before lostAt is
    // overwritten below.
    if (isNewLoss) cache->trueLossAtUtcByContainerId[containerId] = now;
    else
        cache->trueLossAtUtcByContainerId.emplace(
            containerId, EntryOf(cache->lostAtUtcByContainerId, containerId).value_or(now));
    cache->lostAtUtcByContainerId[containerId] = now;
    cache->cooldownSecondsByContainerId[containerId] = remainingSeconds;
    // A new wait has begun, so an earlier confirmation that it was over no longer holds.
    postDefeatCooldownElapsedConfirmed = false;
    cooldownEstimateIsServerAuthoritative = isServerAuthoritative;
}

// Drops the countdown but keeps the time of the true loss and the confirmation flag, which the
// full clearing below resets too.
void Handler::ClearCooldownEstimate() {
    cache->lostAtUtcByContainerId.erase(containerId);
    cache->cooldownSecondsByContainerId.erase(containerId);
    cooldownEstimateIsServerAuthoritative = false;
}

bool Handler::ClearCooldown() {
    // Read before the erasing, as the result tells the caller whether anything was there to
    // remove.
    const bool hadEstimate = cache->lostAtUtcByContainerId.contains(containerId) ||
                             cache->cooldownSecondsByContainerId.contains(containerId);
    ClearCooldownEstimate();
    postDefeatCooldownElapsedConfirmed = false;
    // The erase stands on the left so that it runs in each case; after a true hadEstimate the ||
    // would skip it.
    return cache->trueLossAtUtcByContainerId.erase(containerId) || hadEstimate;
}

// ---- The server's word

void Handler::FollowServerCooldown(const LavaQuestData& data, const LavaQuestRunPtr& prior) {
    // No cooldown counts as 0, so a lost run without one is treated as having waited long enough.
    const int endDelta = data.cooldown ? data.cooldown->endDeltaSeconds : 0;
    if (!data.run || data.run->state != Lost) ClearCooldown();
    else if (endDelta < 0) TryAdoptCooldown(data, prior, false);
    else {
        if (endDelta > 0)
            Log().WarnFormat(
                "ApplyServerSnapshot on '{0}': Lost Cooldown.EndDeltaSeconds={1} is positive. Wire convention is serverNow−endUtc (negative while counting down). Treating as elapsed and clearing the estimate sidecars (TrueLossAt kept while still Lost) — if the server still encodes remaining seconds as a positive value, CanStartLocal will read Ready incorrectly.",
                containerId, endDelta);
        ClearCooldownEstimate();
        // Remembered so that a late answer with time still left doesn't start the wait again for
        // the same loss.
        postDefeatCooldownElapsedConfirmed = true;
    }
}

bool Handler::TryAdoptCooldown(const LavaQuestData& data, const LavaQuestRunPtr& prior, bool fromStartRejection) {
    if (!data.run || data.run->state != Lost || !data.cooldown || data.cooldown->endDeltaSeconds >= 0) return false;
    // Negative while counting down, so -90 means 90 seconds left. Widened before negating because
    // the lowest int has no positive counterpart; the clamp then brings 2147483648 down to
    // 2147483647.
    const double remaining = ClampToInt(-int64_t(data.cooldown->endDeltaSeconds));
    // A different run id is a new loss even if the previous state was Lost too. A new loss takes
    // the server's remainder without further checks.
    const bool isNewLoss = !prior || prior->state != Lost || prior->runId != data.run->runId;
    if (!isNewLoss && !ShouldAdoptCooldownRemainder(TimeSpan::FromSeconds(remaining), fromStartRejection)) return false;
    WriteCooldown(remaining, true, isNewLoss);
    return true;
}

// For a loss that the device knows: the wait may shrink, but neither grows nor begins again by more than the tolerance,
// unless all that has run out is the device's own estimate.
bool Handler::ShouldAdoptCooldownRemainder(TimeSpan remaining, bool fromStartRejection) const {
    const bool isLastMoment = fromStartRejection && remaining <= CooldownConfirmationTolerance;
    const std::optional<DateTime> end = CooldownEnd();
    // No estimate to compare with: adopt, unless the wait was already confirmed over. Even then a
    // refused start may bring back a last moment within the tolerance.
    if (!end) return !postDefeatCooldownElapsedConfirmed || isLastMoment;
    // Say the end is 12:01:30, the tolerance 2 seconds and the time 12:01:00. A remainder of 20
    // ends at 12:01:20 and is taken, 31 is within the tolerance, and 60 goes on to the checks
    // below.
    if (Now() + remaining <= *end + CooldownConfirmationTolerance) return true;
    // The estimate still runs and the server's end is later than it allows, so the shown countdown
    // stays.
    if (*end > Now()) return false;
    // The estimate has run out. A refused start may add a last moment and no more; any other
    // answer may begin the wait again just if the estimate was the device's guess.
    return fromStartRejection ? isLastMoment : !cooldownEstimateIsServerAuthoritative;
}

}
