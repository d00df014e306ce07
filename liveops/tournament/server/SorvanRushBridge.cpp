// Following account and container, showing the race, and playing it.
#include "liveops/tournament/server/SorvanRushBridge.h"
#include "app/services/cloud_save/NakamaProgressionBridge.h"
#include "backend/liveops/streak_tournament/StreakTournamentModule.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Time.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/tournament/GlimraRushManager.h"
#include "liveops/tournament/server/SorvanStreakTournamentConfigMigration.h"
#include <climits>

namespace GlimraRush {

using namespace Nakama::StreakTournament;
using Bridge = SorvanRushBridge;

constexpr double SecondsBetweenSyncs = 30;

static Cloud::NakamaProgressionBridge& Markers() { return Cloud::NakamaProgressionBridge::Get(); }

Bridge::SorvanRushBridge(GlimraRushManager* owner) : owner(owner) {}

// Dereferences owner and ledger without a test, so SameSession, Current or Ready must have held
// before the call.
SorvanRushRewardLedger& Bridge::Ledger() const { return *owner->SorvanRewards; }

// The cycle is part of the key, so a new race starts without the joined, tutorial and level flags
// of the one before.
std::string Bridge::ScopeKey(const Cloud::Identity& account, const std::string& containerId, int cycleId) {
    return Format("SorvanRushUi.{0}.{1}.{2}.{3}", account.environment, account.userId, containerId, cycleId);
}

// ---- questions

bool Bridge::SameSession() const {
    return !lifetime.IsCancelled() && owner && owner->SorvanRewards && Cloud::SignedInIdentity() == account;
}

std::string Bridge::ContainerId() const { return container ? container->ContainerId() : ""; }

// A finished race held by the server goes before the container's data, so the player keeps seeing
// it until it is paid and left.
StreakTournamentDataPtr Bridge::DisplayData() const {
    return finishedSnapshot ? finishedSnapshot : container ? container->CurrentData() : nullptr;
}

bool Bridge::CanMap() const {
    const StreakTournamentDataPtr shown = DisplayData();
    // SameSession must stand before Ledger(), because it is what proves that owner and ledger
    // exist.
    return isSelected && duration > 0 && shown && shown->race && SameSession() && Ledger().IsReady();
}

bool Bridge::Running() const { return Remaining() > 0 && !owner->currentData.isFinishedPendingClaim; }

int Bridge::Remaining() const {
    // A held finished race counts as over, whatever the container itself is running.
    if (!Ready() || finishedSnapshot || !container->IsRaceRunning()) return 0;
    // Fractions are dropped, so 0.9 seconds left is already 0 and the race counts as ended. The
    // cap keeps a very long time within an int.
    return int(std::min<double>(container->TimeUntilCurrentCycleEnds().TotalSeconds(), INT_MAX));
}

int Bridge::Rank() const {
    if (!Ready()) return 0;
    // The rank in an owed receipt is final, so it goes before the leaderboard on display.
    if (const Receipt owed = Ledger().GetLeaderboardForClaim(ContainerId(), false)) return owed->leaderboardRank;
    const StreakTournamentDataPtr shown = DisplayData();
    for (const Nakama::PlayerData& player : shown->race->leaderboard)
        if (player.id == account.userId) return player.positionInRanking;
    return 0;
}

std::string Bridge::LastSeenTokensKey() const {
    return (key.empty() ? "SorvanRushUi.Unavailable" : key) + ".lastSeenTokens";
}

std::string Bridge::SyncStatus() const {
    // An unconfirmed win or loss hides lastError until the server has confirmed it.
    return HasUnconfirmedMutation() ? "Rush result waiting for server confirmation" : lastError;
}

int Bridge::TutorialCompletionRevision() { return Markers().ParticipationRevision(); }

bool Bridge::IsTutorialStateResolved() const {
    bool isCompleted = false;
    return Markers().TryGetRushTutorialCompleted(ContainerId(), cycle, isCompleted);
}

bool Bridge::TryGetServerVerifiedCycleWindow(DateTime& start, DateTime& end) const {
    start = end = DateTime();
    const int remaining = Remaining();
    int64_t now = 0;
    // The time left is added to a trusted clock, not the device's own, and only for a cycle that
    // an Ok from the server has confirmed.
    if (remaining < 1 || cycle != serverSyncedCycle || !OfferPopupTime::TryGetTrustedUnixNowSeconds(now)) return false;
    end = DateTime::FromUnixSeconds(now + remaining);
    start = end.AddSeconds(-duration);
    // With a duration of 3600 and 600 left, the start lies 3000 seconds back. With 3600 or more
    // left it would not lie in the past, and the answer is false although both times are filled
    // in, so a caller must go by the return value.
    return remaining < duration;
}

// ---- the tick

void Bridge::Tick() {
    if (lifetime.IsCancelled() || !owner) return;
    try {
        // Cleared first, so that an exception in SelectContainer leaves CanMap and Ready false.
        isSelected = false;
        isSelected = SelectContainer();
        if (isSelected) KeepInStep();
    } catch (const std::exception& error) {  // as from a full disk: the next tick tries again
        lastError = error.what();
    }
}

bool Bridge::SelectContainer() {
    const std::optional<Cloud::Identity> signedIn = Cloud::SignedInIdentity();
    if (!signedIn) {
        SetUnavailable();
        return false;
    }
    if (account != *signedIn) {
        // Detach comes before the new account is stored, and the manager's data is emptied so that
        // nothing of the previous player stays on the screens.
        Detach();
        account = *signedIn;
        owner->currentData = {};
        GlimraRushManager::ClearPendingTokenGain();
    }
    std::shared_ptr<IStreakTournamentService> service;
    // While the module is not there the mapping is kept, but isSelected stays false and closes
    // Ready.
    if (!StreakTournamentModule::TryGetApi(service)) return false;
    const auto containers = service->Containers();
    if (containers.size() != 1) {
        SetUnavailable();
        if (!containers.empty()) lastError = "Multiple Rush containers; selection is ambiguous.";
        return false;
    }
    // Compared by pointer, so a container that the service has made anew is followed too, with
    // duration, revisions and cycle starting over.
    if (containers.front().second != container) {
        Detach();
        container = containers.front().second;
        container->onDataUpdated.Add(shared_from_this(), &Bridge::OnDataUpdated);
        nextSync = 0;
        isDirty = true;
    }
    return true;
}

void Bridge::KeepInStep() {
    const int revision = Markers().ParticipationRevision();
    // Markers can change without any change in the race, so a new revision is enough to map again.
    if (std::exchange(participationRevision, revision) != revision) isDirty = true;
    if (!IsRunning(sync) && !isBusy && Time::RealSinceStart() >= nextSync) {
        // Set before the exchange starts, because the exchange may put nextSync back to 0 and that
        // must not be overwritten. A failed one also waits the full 30 seconds.
        nextSync = Time::RealSinceStart() + SecondsBetweenSyncs;
        sync = SynchronizeAsync();
        Markers().TryFlushPendingParticipationMarkers();  // nobody else repeats a write that has failed
    }
    if (!CanMap()) return;
    const bool isOver = Remaining() < 1;
    // A race can end by the clock alone, with no update from the container, so each mapped tick
    // compares hasElapsed as well.
    if (isDirty || !isMapped || cycle != CycleOf(DisplayData()) || hasElapsed != isOver) {
        hasElapsed = isOver;
        Apply();
    }
    // Tries again after a marker that was not accepted; once it is, the flag makes this do
    // nothing.
    if (hasJoined && cycle == CycleOf(DisplayData())) QueueJoinedMarker();
    RetryQueuedClaimsIfReady();
}

void Bridge::SetUnavailable() {
    // Once the manager is inactive and nothing is mapped this returns at once, so listeners hear
    // of the change once and not on each tick.
    if (!owner->config.isActive && !isMapped) return;
    owner->config.isActive = isMapped = false;
    owner->onDataUpdate(owner->currentData);
}

void Bridge::Detach() {
    if (container) container->onDataUpdated.Remove(this, &Bridge::OnDataUpdated);
    container = nullptr;
    finishedSnapshot = nullptr;
    isMapped = false;
    duration = mutationRevision = confirmedRevision = 0;
    // With cycle at -1 the next Apply goes through EnterCycle and builds a new key, even if the
    // next race has the same number.
    cycle = serverSyncedCycle = -1;
}

void Bridge::Dispose() {
    Detach();
    lifetime.Cancel();
}

// ---- into the manager

void Bridge::Apply() {
    if (!CanMap()) return;
    const StreakTournamentDataPtr shown = DisplayData();
    std::string error;
    isMapped = SorvanStreakTournamentConfigMigration::TryMapSnapshot(*shown, duration, owner->config, error);
    // With isMapped false Ready is false, and KeepInStep calls Apply again on each tick until the
    // snapshot can be mapped.
    if (!isMapped) {
        lastError = error;
        owner->config.isActive = false;
        return;
    }
    // The order matters: EnterCycle sets the key that both mappings read, and MapRace needs the
    // hasJoined that MapMarkers works out.
    if (cycle != shown->race->cycleId) EnterCycle(shown->race->cycleId);
    MapMarkers(*shown->race);
    MapRace(*shown);
    // Cleared only after the mapping, so an exception on the way leaves it set and the next tick
    // repeats the work.
    isDirty = false;
    owner->onDataUpdate(owner->currentData);
}

void Bridge::EnterCycle(int cycleId) {
    // The revisions count the wins and losses of one cycle, so none may carry over into the next.
    mutationRevision = confirmedRevision = 0;
    cycle = cycleId;
    key = ScopeKey(account, ContainerId(), cycle);
    isJoinedMarkerQueued = isTutorialMarkerQueued = false;
    if (Preferences::GetInt(key + ".level") != 1) return;
    // The loss is recorded before the flag is cleared; the other way round, a kill in between
    // could lose it.
    container->RecordStreakLoss();  // the game was closed in the middle of a level
    Preferences::SetInt(key + ".level", 0);
    Preferences::SetInt(key + ".lastMultiplier", 0);
    SaveOrLog();
}

// What the player has done on any device counts on this one.
void Bridge::MapMarkers(const StreakTournamentRaceData& race) {
    bool joinedInCloud = false, taughtInCloud = false;
    Markers().TryGetRushJoined(ContainerId(), cycle, joinedInCloud);
    // Progress in the race proves that the player has joined, even when neither the cloud nor this
    // device has a marker.
    hasJoined = joinedInCloud || Preferences::GetInt(key + ".joined") == 1 || race.progress > 0;
    if (joinedInCloud) isJoinedMarkerQueued = true;
    else if (hasJoined) QueueJoinedMarker();

    Markers().TryGetRushTutorialCompleted(ContainerId(), cycle, taughtInCloud);
    const bool taughtHere = Preferences::GetInt(key + ".tutorial") == 1;
    owner->currentData.hasSeenTutorial = taughtHere || taughtInCloud;
    // The flag takes the answer of the call, so a marker that is not accepted is offered again by
    // the next Apply.
    if (taughtHere && !taughtInCloud && !isTutorialMarkerQueued)
        isTutorialMarkerQueued = Markers().MarkRushTutorialCompleted(ContainerId(), cycle);
}

static std::vector<GlimraRushPlayer> RowsOf(std::vector<Nakama::PlayerData> players, const std::string& userId) {
    // The players come by value, so sorting leaves the shared race data alone. The stable sort
    // keeps the order among equal ranks.
    std::ranges::stable_sort(players, {}, &Nakama::PlayerData::positionInRanking);
    std::vector<GlimraRushPlayer> rows;
    for (const Nakama::PlayerData& player : players) {
        const bool isOwn = player.id == userId;
        const std::string name = player.displayName.empty() ? "Player" : player.displayName;
        // Points of -5 show as 0, and 3000000000 as 2147483647.
        rows.push_back({isOwn ? "You" : name, int(std::clamp<int64_t>(player.points, 0, INT_MAX)), isOwn});
    }
    return rows;
}

void Bridge::MapRace(const StreakTournamentData& shown) {
    const StreakTournamentRaceData& race = *shown.race;
    GlimraRushData& data = owner->currentData;
    data.tokens = race.progress;
    data.inCooldown = false;
    data.endTime = GlimraRushManager::CurrentTimeStampUTCNow() + Remaining();
    // Without a stored value the server's step, counted from 1, becomes an index from 0: step 3
    // gives 2, and step 0 gives 0. The clamp that follows keeps it within the mapped config.
    data.currentMultiplierIndex =
        Preferences::GetInt(key + ".lastMultiplier", std::max(race.currentMultiplierStep, 1) - 1);
    owner->ClampMultiplierIndexToConfig();

    // Covers the time before the ledger has a receipt; once this cycle's prize is in the wallet it
    // is false.
    const bool isPrizeOwed =
        (hasJoined || finishedSnapshot) && shown.IsFinished() && !Ledger().IsLeaderboardDelivered(ContainerId(), cycle);
    // A pending leaderboard receipt is enough here, and its cycle is not compared with the one on
    // display. Running and isStarted both depend on this value, so it is set before them.
    data.isFinishedPendingClaim =
        isPrizeOwed || std::ranges::any_of(Ledger().GetPending(true), &RushPendingReward::IsLeaderboard);
    data.isStarted = hasJoined && shown.status == StreakTournamentRaceStatus::Running && !data.isFinishedPendingClaim;
    data.claimedMilestones.clear();
    // A milestone shows as claimed only when the service has it claimed and the ledger has paid
    // it.
    for (const StreakTournamentMilestone& milestone : race.milestones)
        if (milestone.milestoneNum <= race.lastClaimedMilestoneNum &&
            Ledger().IsMilestoneDelivered(ContainerId(), cycle, milestone.milestoneNum))
            data.claimedMilestones.push_back(milestone.milestoneNum);
    data.leaderboard = RowsOf(race.leaderboard, account.userId);
}

void Bridge::QueueJoinedMarker() {
    if (!isJoinedMarkerQueued && SameSession()) isJoinedMarkerQueued = Markers().MarkRushJoined(ContainerId(), cycle);
}

// ---- playing

bool Bridge::Join() {
    if (!Running() || isBusy || owner->IsLockedByLevel()) return false;
    hasJoined = true;
    // The join is saved on the device before the cloud is asked, so it survives a restart even if
    // the marker is not accepted.
    Preferences::SetInt(key + ".joined", 1);
    SaveOrLog();
    QueueJoinedMarker();
    Apply();
    return true;
}

int Bridge::Win(int& usedMultiplier) {
    usedMultiplier = 0;
    if (!Running() || !hasJoined || owner->IsLockedByLevel()) return 0;
    // Read before anything is recorded, since this is the step that gives the tokens and
    // RecordStreakWin below moves the streak on.
    usedMultiplier = DisplayData()->race->currentMultiplierStep;
    const auto recorded = container->RecordProgressItem(SorvanStreakTournamentConfigMigration::WinItem, 1);
    if (recorded.status != StreakTournamentRecordProgressItemStatus::Ok) {
        lastError = EnumName(recorded.status);
        return 0;
    }
    // The win is already recorded here, so a failure of the ledger is noted but must not undo it
    // or stop the streak.
    try {
        Ledger().CaptureEarned();
    } catch (const std::exception& error) {
        lastError = std::string("Reward capture failed: ") + error.what();
    }
    container->RecordStreakWin();
    RequestMutationSync();
    // Steps count from 1 and the stored index from 0, so a win on step 2 stores 2, the index of
    // the next step up. MapRace clamps it at the end of the ladder.
    Preferences::SetInt(key + ".lastMultiplier", usedMultiplier);
    // Its save also writes the multiplier set just above, so that needs no save of its own.
    SetLevelSession(false);
    return recorded.earnedScore;
}

bool Bridge::Lose() {
    // Asks for Ready and not Running, so a level that ends after the time is up can still count as
    // lost if the container accepts it.
    if (!Ready() || !hasJoined || container->RecordStreakLoss().status != StreakTournamentStreakLossStatus::Ok)
        return false;
    RequestMutationSync();
    Preferences::SetInt(key + ".lastMultiplier", 0);
    SetLevelSession(false);
    Apply();
    return true;
}

void Bridge::SetLevelSession(bool active) {
    if (!Ready() || !hasJoined) return;
    Preferences::SetInt(key + ".level", active);
    SaveOrLog();
}

void Bridge::SaveUi() {
    if (!Ready()) return;
    Preferences::SetInt(key + ".tutorial", owner->currentData.hasSeenTutorial);
    SaveOrLog();
}

void Bridge::RequestMutationSync() {
    // From here until ConfirmMutations catches up, HasUnconfirmedMutation is true and SyncStatus
    // says that the result is waiting.
    mutationRevision++;
    if (!IsRunning(sync)) nextSync = 0;  // one that runs asks for the next itself
    isDirty = true;
}

}
