// What the server says of a season becomes the pass's rules, tokens, claims and cap of lives.
#include "liveops/season_pass/server/SorvanBattlePassBridge.h"
#include "app/services/purchases/ProductCatalogue.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassScreens.h"
#include "liveops/season_pass/PassSeasonUnclaimedLedger.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/server/PassLegacyUpgradeMigration.h"
#include "liveops/season_pass/ui/PassLayerSpawner.h"
#include "liveops/season_pass/ui/SeasonButtonUI.h"
#include <algorithm>
#include <cmath>

namespace GlimraPass {

using Bridge = SorvanBattlePassBridge;
using Migration = PassLegacyUpgradeMigration;
using namespace ServerPassData;

// Empty means that the data isn't ready, which is not the same as a balance of 0.
std::optional<int> Bridge::CloudTokenBalance() {
    return IsReady() ? std::optional(ReadBalance(*CurrentData(), TokenBalanceKey)) : std::nullopt;
}

std::string Bridge::ReadTag(const std::string& key) {
    return IsReady() && CurrentData()->tags.contains(key) ? CurrentData()->tags.at(key) : "";
}

std::optional<int> Bridge::ConfiguredPremiumMaxLives() {
    return IsReady() ? ReadPremiumMaxLives(*CurrentData()) : std::nullopt;
}

void Bridge::ApplyReadySnapshotBeforeSeasonInitialization() {
    // The dirty flag is left as it is, so a Tick that finds it raised applies the snapshot once
    // more.
    if (IsReady()) ApplySnapshot();
}

// Turns the current data into local state in a fixed order: rules, season, migration, tokens,
// claims, lives and purchase. Later steps read what earlier ones wrote, so they can't be swapped
// freely.
void Bridge::ApplySnapshot() {
    const DataPtr data = CurrentData();
    if (!data) return;
    PassTimer* timer = PassTimer::instance;
    const std::string instanceId = ActiveBackendInstanceId();
    Timing timing;
    const bool isTimed = TryGetTiming(timing) && timing.isValid;
    // A snapshot of a past season is dropped whole, before it can overwrite rules or progress.
    // Without valid timing the timer is asked with start 0 and not running.
    if (timer && timer->IsHistoricalSorvanInstance(instanceId, isTimed ? timing.startUtc.UnixSeconds() : 0,
                     isTimed && timing.state == Nakama::FeatureState::Running))
        return;

    const bool configChanged = ApplyServerConfig(*data);
    // Bound before the season index is read below, so that migration, ledger and receipts work
    // with the season of this instance.
    const bool timerBound = timer && timer->BindSorvanInstance(instanceId);
    const bool migrated =
        Migration::TryMigrate(state->_passConfig, instanceId, timer ? timer->CurrentSeasonIndex() : -1,
            state->_tokensEasy, state->_tokensMedium, state->_tokensHard, state->_tokensVeryHard);
    // Loaded again so that the merge below starts from the migrated progress and not from what was
    // in memory before.
    if (migrated && timer && PassProgression::instance)
        PassProgression::instance->LoadSeason(timer->CurrentSeasonIndex());
    if (timer && configChanged) PassSeasonUnclaimedLedger::RebuildForSeasonFromProgression(timer->CurrentSeasonIndex());
    // Must precede MergeTokens, which replays the pending receipts and needs them bound to the
    // season.
    if (timer) PublishVerifiedReceiptBinding();
    MergeTokens(*data);
    ApplyClaimState(*data);
    if (migrated && PassLayerSpawner::instance) PassLayerSpawner::instance->ReloadClaimState();
    else PassScreens::RefreshTierRows();
    // Raised before the attempt, which lowers it once the lives could be settled. If LifeSystem
    // doesn't exist yet the flag stays up and Tick tries again.
    state->_livesSnapshotPending = true;
    TryApplySnapshotMaxLives();
    if (IsPremiumOpen(*data) && PassPurchaseManager::instance) PassPurchaseManager::instance->ApplySorvanEntitlement();

    // A full rebuild is kept for a new season or new tiers; an ordinary snapshot only refreshes
    // the button.
    if (timerBound || configChanged) RebuildScreens();
    else if (SeasonButtonUI::instance) SeasonButtonUI::instance->RefreshAfterSnapshot();
}

void Bridge::RebuildScreens() {
    if (PassLayerSpawner::instance) PassLayerSpawner::instance->Build(false);
    PassScreens::ActivateSeasonButton();
    PassScreens::RefreshPurchaseButtons();
}

// ---- rules

bool Bridge::ApplyServerConfig(const Data& data) {
    // Lowered first, so that data without tracks can't leave the mark of an earlier snapshot
    // standing. It rises again only if all five tags are positive.
    state->_hasCompleteReceiptAwardConfig = false;
    if (!state->_passConfig || !state->rewardTable || data.tracks.empty()) return false;
    state->_hasCompleteReceiptAwardConfig = std::ranges::all_of(
        std::array{UnlockLevelTag, TokensEasyTag, TokensMediumTag, TokensHardTag, TokensVeryHardTag},
        [&](const char* tag) { return HasPositiveTag(data.tags, tag); });
    ReadPositiveTag(data.tags, TokensEasyTag, state->_tokensEasy);
    ReadPositiveTag(data.tags, TokensMediumTag, state->_tokensMedium);
    ReadPositiveTag(data.tags, TokensHardTag, state->_tokensHard);
    ReadPositiveTag(data.tags, TokensVeryHardTag, state->_tokensVeryHard);
    if (HasPositiveTag(data.tags, UnlockLevelTag))
        ReadPositiveTag(data.tags, UnlockLevelTag, state->_passConfig->unlockLevel);
    ApplyServerTiming();

    // Tags and timing are taken from each snapshot, but the tiers only once per backend instance.
    // True therefore means that the tiers were replaced.
    if (state->_appliedConfigBackendInstanceId == ActiveBackendInstanceId()) return false;
    std::vector<PassTierData> tiers = BuildTiers(data);
    // The instance isn't marked as applied here, so the next snapshot tries to build the tiers
    // again.
    if (tiers.empty()) return false;
    // A mismatch is only logged and the tiers are still applied. A blank id isn't reported.
    if (const std::string product = ConfiguredProductId();
        !IsBlank(product) && Trim(product) != ProductCatalogue::SeasonPass)
        LogError(
            "[GlimraPass] Sorvan ProductId '{0}' does not match the store-configured SKU 'glimrapass_zubrik'. Update both together before release.",
            product);
    state->rewardTable->tiers = std::move(tiers);
    state->_appliedConfigBackendInstanceId = ActiveBackendInstanceId();
    if (PassProgression* progression = PassProgression::instance) {
        progression->Recalculate();
        progression->UpdateUI();
    }
    return true;
}

void Bridge::ApplyServerTiming() {
    Timing timing;
    if (!TryGetTiming(timing)) return;
    PassConfig& config = *state->_passConfig;
    const int64_t start = timing.startUtc.UnixSeconds();
    // The config holds a 32-bit number, so a start outside its range leaves the old one in place.
    if (start >= 1 && start <= INT32_MAX) config.firstRunStartTimestamp = int(start);
    const int64_t seconds = std::max<int64_t>(int64_t((timing.endUtc - timing.startUtc).TotalSeconds()), 1);
    // Part days are rounded up: 36 hours are 129600 seconds, or 1.5 days, and become 2. An empty
    // or negative span becomes one day.
    config.firstDuration = config.duration = std::max(int(std::ceil(float(seconds) / 86400)), 1);
}

// ---- tokens and claims

void Bridge::MergeTokens(const Data& data) {
    PassProgression* progression = PassProgression::instance;
    // Without a loaded season there is nothing to merge into, and the tokens could end up in the
    // wrong one.
    if (!progression || progression->LoadedSeasonIndex() < 0) return;
    const int cloud = ReadBalance(data, TokenBalanceKey);
    progression->MergeSorvanTokens(cloud);
    // Compared after the merge: a cloud balance of 100 against a total of 140 leaves the server
    // behind, and ReportTokensWhenDue then sends the total.
    state->isServerBehind = cloud < progression->TotalTokens();
    ReplayPendingPassReceipts(progression, progression->LoadedSeasonIndex());
}

void Bridge::ApplyClaimState(const Data& data) {
    // The timer's season comes first and the loaded one second. With neither, the claims are left
    // alone.
    const int season = PassTimer::instance         ? PassTimer::instance->CurrentSeasonIndex()
                       : PassProgression::instance ? PassProgression::instance->LoadedSeasonIndex()
                                                   : -1;
    if (season < 0) return;
    bool freeReported = false, premiumReported = false;
    // Both tracks are handled before anything is decided, so they share one rebuild of the ledger
    // and one sync.
    const bool freeChanged = ApplyTrackClaims(data, FreeTrackId, season, false, freeReported);
    const bool premiumChanged = ApplyTrackClaims(data, PremiumTrackId, season, true, premiumReported);
    if (freeChanged || premiumChanged) {
        PassSeasonUnclaimedLedger::RebuildForSeasonFromProgression(season);
        if (PassLayerSpawner::instance) PassLayerSpawner::instance->ReloadClaimState();
    }
    if (freeReported || premiumReported) RequestSync();
}

// Brings both sides together without ever taking a claim back: a claim known only to the server is
// saved on the device, one known only to the device is sent to the container. The return value
// tells of the former, reported of the latter.
bool Bridge::ApplyTrackClaims(const Data& data, const std::string& trackId, int season, bool premium, bool& reported) {
    reported = false;
    const auto* track = data.FindTrack(trackId);
    if (!track) return false;
    const PassNumberSet local = (premium ? PassClaimSave::LoadPremiumClaimed : PassClaimSave::LoadFreeClaimed)(season);
    bool changed = false;
    for (const auto& [tier, milestone] : track->milestones) {
        if (milestone.IsClaimed() == local.Has(tier)) continue;
        if (milestone.IsClaimed()) {
            (premium ? PassClaimSave::SavePremiumClaim : PassClaimSave::SaveFreeClaim)(season, tier);
            changed = true;
        } else if (state->_container->CanClaim(trackId, tier) &&
                   !IsLegacyClaimReviewRequiredFor(ActiveBackendInstanceId()) &&
                   !Migration::IsLegacyClaimSuppressed(season, trackId, tier))
            reported |= state->_container->ClaimReward(trackId, tier).success;
    }
    return changed;
}

bool Bridge::IsLegacyClaimReviewRequiredFor(const std::string& instanceId) {
    return Migration::RequiresClaimReview(instanceId, state->_passConfig);
}

// ---- lives

void Bridge::TryApplySnapshotMaxLives() {
    LifeSystem* lives = LifeSystem::Instance;
    // Returns with the pending flag still raised, so Tick tries again in a later frame.
    if (!IsReady() || !lives) return;
    const DateTime now = DateTime::UtcNow();
    Timing timing;
    const bool isTimed = TryGetTiming(timing) && timing.isValid;
    // Missing timing alone doesn't prove that the season is over. The cap stays as it is until the
    // last known end has passed; if no end is known, it waits too.
    if (!isTimed && (!state->_lastKnownSeasonEndUtc || now < *state->_lastKnownSeasonEndUtc)) return;

    const PassTimer* timer = PassTimer::instance.Get();
    // The start belongs to the season and the end doesn't, so at the very second of the end it no
    // longer counts as active.
    const bool seasonActive = isTimed && now >= timing.startUtc && now < timing.endUtc;
    const bool locallyClaimed = timer && PassClaimSave::LoadPremiumClaimed(timer->CurrentSeasonIndex()).Has(1);
    const std::optional<int> cap = ResolveMaxLivesForSnapshot(*CurrentData(), seasonActive, locallyClaimed);
    // Lowered even if no cap is found, so the error below is logged once per snapshot and not in
    // each frame.
    state->_livesSnapshotPending = false;
    if (!cap) LogError("[GlimraPass] Claimed premium tier 1 has no positive Sorvan max_lives reward.");
    else if (*cap != lives->GetMaxLives()) lives->SetMaxLives(*cap);
}

}
