// Won levels come from the journal of receipts. Whatever can't be proven to lie in the season stays there for later.
#include "liveops/season_pass/server/SorvanBattlePassBridge.h"
#include "backend/core/NakamaSettings.h"
#include "backend/liveops/instances/FeatureInstanceModule.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/server/PassSeasonTimingSave.h"

namespace GlimraPass {

namespace {
using Bridge = SorvanBattlePassBridge;
using Journal = VroskTemplate::LiveOpsReceipts::LiveOpsLevelReceiptStore;
using namespace Nakama;

constexpr auto consumer = VroskTemplate::LiveOpsReceipts::LiveOpsReceiptConsumer::Pass;
constexpr int64_t SeasonBoundToleranceTicks = 2 * TimeSpan::TicksPerSecond;
constexpr double BindingTimeoutSeconds = 12;

// Limited to this account, environment, device and the active instance. The list is a copy, so
// receipts can be acknowledged while it is walked.
std::vector<Bridge::Receipt> PendingOf(const Bridge::Identity& player) {
    return Journal::GetPending(
        consumer, player.accountId, player.environment, player.deviceFingerprint, Bridge::ActiveBackendInstanceId());
}

// The timing must be present because the caller reads it without asking again. The pointer leads
// into the list and lasts only as long as that does.
const FeatureInstance* FindRunning(
    const FeatureInstanceListResult& list, const std::string& instanceId, const std::string& containerId) {
    for (const FeatureInstance& each : list.instances)
        if (each.state == FeatureState::Running && each.timingData && each.instanceId == instanceId &&
            each.containerId == containerId)
            return &each;
    return nullptr;
}
}

// ---- binding the journal to the season

bool Bridge::TryGetVerifiedReceiptBinding(Identity& identity, Timing& timing, int& season) {
    // Gathers who plays and which season runs, and agrees only if the journal, the settings, the
    // container, the timer and the saved season all fit together. After a false the outputs may be
    // half filled and must not be used.
    identity = {};
    timing = {};
    season = -1;
    if (!IsReady() || !PassTimer::instance || ActiveBackendInstanceId().empty() || !IsSeasonOfTimer()) return false;
    if (!Journal::TryGetCurrentIdentity(identity) || !identity.IsWhole()) return false;
    const auto settings = NakamaSettings::Load();
    // A journal identity from another backend environment must not be bound to this season.
    if (!settings || identity.environment != EnumName(settings->environment)) return false;
    if (!TryGetTiming(timing) || !timing.isValid || timing.endUtc <= timing.startUtc) return false;
    season = PassTimer::instance->CurrentSeasonIndex();
    PassSeasonTimingSave::Record saved;
    // The saved record has to name the same instance, container, start and end. The bounds are
    // compared in whole Unix seconds.
    return PassSeasonTimingSave::TryLoad(season, saved) &&
           saved.Matches(ActiveBackendInstanceId(), ActiveContainerId(), timing.startUtc.UnixSeconds(),
               timing.endUtc.UnixSeconds());
}

// Leaves a binding made from the server's own list alone, so the container's timing can't replace
// it. Seasons that aren't running are not published.
void Bridge::PublishVerifiedReceiptBinding() {
    Identity identity;
    Timing timing;
    if (int season; TryGetVerifiedReceiptBinding(identity, timing, season) && timing.state == FeatureState::Running &&
                    !IsServerReceiptBindingFor(identity))
        Journal::SetVerifiedInstance(consumer, identity, ActiveBackendInstanceId(), timing.startUtc.Ticks(),
            timing.endUtc.Ticks(), timing.endUtc.Ticks() - timing.remaining.Ticks());
}

// Tied to both player and instance, so after a change of either the old binding no longer counts,
// without anyone having to clear it.
bool Bridge::IsServerReceiptBindingFor(const Identity& identity) {
    return identity.IsWhole() && state->serverReceiptBoundIdentity == identity &&
           state->_serverReceiptBoundInstanceId == ActiveBackendInstanceId();
}

bool Bridge::HasServerReceiptBindingForCurrentIdentity() {
    Identity identity;
    return Journal::TryGetCurrentIdentity(identity) && IsServerReceiptBindingFor(identity);
}

Task<void> Bridge::TryPublishServerAnchoredReceiptBindingAsync() {
    // Shutdown raises this number, and kept outlives the reset of state. A different number after
    // a wait means that state now belongs to a later start and must be left alone.
    const int generation = kept->_serverReceiptBindingGeneration;
    OfferPopupTime::EnsureTrustedServerSyncStarted();
    Identity identity;
    Timing timing;
    int season = -1;
    // Without trusted time or a verified season nothing is sent, and BindReceiptsWhenDue tries
    // again at its next turn.
    if (int64_t now;
        !OfferPopupTime::TryGetTrustedUnixNowSeconds(now) || !TryGetVerifiedReceiptBinding(identity, timing, season))
        co_return;
    const CancellationSource timeout(BindingTimeoutSeconds);
    // Stored so that Shutdown can end the request early. The timeout ends it after 12 seconds in
    // any case.
    state->_serverReceiptBindingCancellation = timeout;
    try {
        auto binding = BindToFreshListAsync(identity, season, timeout.Token());
        co_await binding;
    } catch (const OperationCanceledException&) {
    } catch (const std::exception& error) {
        if (generation == kept->_serverReceiptBindingGeneration)
            LogWarning("[GlimraPass] Offline receipt season verification will retry: {0}", error.what());
    }
    // An attempt from before a Shutdown must not drop the cancellation of a newer one.
    if (generation == kept->_serverReceiptBindingGeneration) state->_serverReceiptBindingCancellation.reset();
}

Task<void> Bridge::BindToFreshListAsync(Identity identity, int season, CancellationToken token) {
    std::shared_ptr<IFeatureInstanceService> directory;
    if (!FeatureInstanceModule::TryGetApi(directory)) co_return;
    const int generation = kept->_serverReceiptBindingGeneration;
    // Copies, to be compared with the active ids after the wait.
    const std::string instanceId = ActiveBackendInstanceId(), containerId = ActiveContainerId();
    directory->InvalidateListCache();
    auto listing = directory->List(token);
    const FeatureInstanceListOutcome listed = co_await listing;
    // Read directly after the answer, because the season's bounds come as seconds relative to it.
    // A later reading would shift the whole season by the delay.
    const int64_t responseMs = Journal::GetCurrentSessionMonotonicMilliseconds();

    Identity present;
    // The player, the container or the whole run may have changed during the wait. Any difference
    // drops the answer, which would otherwise bind receipts to the wrong player or season.
    if (generation != kept->_serverReceiptBindingGeneration || listed.IsFailure() || !listed.Value() || !IsReady() ||
        ActiveBackendInstanceId() != instanceId || ActiveContainerId() != containerId ||
        !Journal::TryGetCurrentIdentity(present) || present != identity)
        co_return;
    const FeatureInstance* running = FindRunning(*listed.Value(), instanceId, containerId);
    int64_t now = 0;
    if (!running || !OfferPopupTime::TryGetTrustedUnixNowSeconds(now) ||
        !Journal::SetVerifiedInstanceFromServerRelativeTiming(consumer, identity, instanceId, true,
            running->timingData->startDeltaSeconds, running->timingData->endDeltaSeconds, responseMs, now))
        co_return;
    // Noted only once the journal has accepted the timing, as PublishVerifiedReceiptBinding holds
    // back from here on. Receipts that waited for these bounds are then counted at once.
    state->_serverReceiptBoundInstanceId = instanceId;
    state->serverReceiptBoundIdentity = identity;
    ReplayPendingPassReceipts(PassProgression::instance, season);
}

// ---- counting

bool Bridge::IsReceiptForTiming(const Receipt& receipt, const std::string& instanceId, const Timing& timing) {
    const auto& bound = receipt.pass;
    if (bound.instanceId != instanceId) return false;
    // True for a level won earlier in the same session than the binding, say at 40000 ms with the
    // binding verified at 55000 ms. Such a receipt needn't match the container's bounds.
    const bool wasBoundAfterwards = bound.sessionId == receipt.sessionId &&
                                    receipt.sessionElapsedMilliseconds < bound.verifiedMonotonicMilliseconds;
    // The larger gap decides: a start that is 1 second off and an end that is 3 seconds off make
    // 3, which is over the tolerance of 2. In either case the win must lie within the receipt's
    // own bounds.
    const int64_t apart = std::max(
        std::abs(bound.startsUtcTicks - timing.startUtc.Ticks()), std::abs(bound.endsUtcTicks - timing.endUtc.Ticks()));
    return (wasBoundAfterwards || apart <= SeasonBoundToleranceTicks) && bound.Covers(receipt.trustedOccurredUtcTicks);
}

bool Bridge::TryCount(PassProgression& progression, const Receipt& pending, const Timing& timing, int season) {
    SavesTogether together;  // the tokens, and that they were given
    // The order matters: a receipt is acknowledged only after its tokens were applied, so one that
    // doesn't fit or can't be applied stays in the journal.
    return IsReceiptForTiming(pending, ActiveBackendInstanceId(), timing) &&
           progression.TryApplyLevelWinReceipt(pending, season, false) &&
           Journal::Acknowledge(pending.attemptId, consumer);
}

void Bridge::ReplayPendingPassReceipts(PassProgression* progression, int season) {
    Identity identity;
    Timing timing;
    int verifiedSeason = -1;
    // The caller's season must be the verified one, and the award config must be stable for it, or
    // the tokens could be counted by the wrong rules. Until then the receipts simply wait.
    if (!progression || !TryGetVerifiedReceiptBinding(identity, timing, verifiedSeason) || verifiedSeason != season ||
        !progression->HasStableReceiptAwardConfig(season, ActiveBackendInstanceId()))
        return;
    for (const Receipt& pending : PendingOf(identity)) TryCount(*progression, pending, timing, season);
}

bool Bridge::TryProcessLevelReceipt(const Receipt& receipt) {
    // Already counted, so success is reported without giving the tokens again.
    if (receipt.passAcknowledged) return true;
    PassProgression* progression = PassProgression::instance;
    Identity identity;
    Timing timing;
    int season = -1;
    if (!progression || !TryGetVerifiedReceiptBinding(identity, timing, season)) return false;
    // The journal's own entry is counted, not the receipt passed in. If it isn't pending for this
    // player and instance, the answer is false and nothing is given.
    for (const Receipt& pending : PendingOf(identity))
        if (pending.attemptId == receipt.attemptId) return TryCount(*progression, pending, timing, season);
    return false;
}

}
