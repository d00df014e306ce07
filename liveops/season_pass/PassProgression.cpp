/*
 * Turns the tokens collected in a season into a tier and a progress window, and keeps tokens,
 * start level and highest claimed tier in PassStore under keys per season. LoadSeason has to come
 * first: until then the season index is −1 and AddTokens does nothing. A gain is stored, then
 * Recalculate derives the standing from the total and raises the events, UpdateUI writes it to the
 * widgets, and the unclaimed ledger is rebuilt. The standing itself isn't stored, so it follows
 * the reward table in use.
 */
#include "liveops/season_pass/PassProgression.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/AddCount.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/ui/Label.h"
#include "engine/ui/ProgressBar.h"
#include "game/flow/GameManager.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassScreens.h"
#include "liveops/season_pass/PassSeasonUnclaimedLedger.h"
#include "liveops/season_pass/PassTimer.h"
#include <algorithm>

TYPE_TABLE(GlimraPass::PassProgression, Component);

namespace GlimraPass {

namespace {
// Has no season in it: queued tokens go to whichever season is loaded when they are applied.
constexpr const char* DeferredTokensKey = "GlimraPass_DeferredTokens";
std::string StartLevelKey(int season) { return Format("GlimraPass_StartLevel_{0}", season); }
std::string TokensKey(int season) { return Format("GlimraPass_SeasonTokens_{0}", season); }
std::string ClaimedTierKey(int season) { return Format("GlimraPass_ClaimedTier_{0}", season); }
}

PerRun<Ref<PassProgression>> PassProgression::instance;
PerRun<int> PassProgression::PendingTokenGainToShow;

void PassProgression::OnWake() {
    if (instance) return;
    instance = this;
    if (InitializeManager::instance) passConfig = InitializeManager::instance->passConfig.get();
}

// ---- from tokens to tiers

std::vector<int> PassProgression::GetCumulativeBoundaries(const PassRewardTable* table) {
    std::vector<int> boundaries;
    if (!table) return boundaries;
    int total = 0;
    // Tiers that need 5, 10 and 15 tokens give the boundaries 5, 15 and 30.
    for (const PassTierData& tier : table->tiers) boundaries.push_back(total = AddCount(total, tier.tokensRequired));
    return boundaries;
}

// The index counts from 0. One past the end gets the last boundary; a negative one, or an empty
// table, gets 0.
int PassProgression::GetCumulativeBoundary(const PassRewardTable* table, int index) {
    const std::vector<int> boundaries = GetCumulativeBoundaries(table);
    return index < 0 || boundaries.empty() ? 0 : boundaries[std::min(size_t(index), boundaries.size() - 1)];
}

// With boundaries 5, 15 and 30, 8 tokens pass the first and stand at tier 1 with 3 of 10. Exactly
// 15 tokens complete tier 2 and start the next window at 0 of 15.
PassStanding PassStanding::Of(const PassRewardTable* table, int tokens) {
    const std::vector<int> boundaries = PassProgression::GetCumulativeBoundaries(table);
    if (boundaries.empty()) return {};
    int tier = 0, reached = 0;
    for (int boundary : boundaries) {
        if (tokens < boundary) return {tier, std::max(tokens - reached, 0), std::max(boundary - reached, 1)};
        reached = boundary;
        tier++;
    }
    // Past the last boundary the window is that of the last tier, shown full: 30 tokens or more
    // give tier 3 with 15 of 15.
    const int last = std::max(table->tiers.back().tokensRequired, 1);
    return {tier, last, last};
}

// The table is checked here because PassStanding::Of answers an empty one with its default tier of
// 1, while nothing is complete.
int PassProgression::CompletedAt(int tokens) const {
    return Table() && Table()->TierCount() > 0 ? PassStanding::Of(Table(), tokens).tier : 0;
}

int PassProgression::ReachedTierOf(int season) const { return CompletedAt(StoredTokens(season)); }
int PassProgression::StoredTokens(int season) { return std::max(PassStore::GetInt(TokensKey(season)), 0); }
int PassProgression::StoredClaimedTier(int season) { return PassStore::GetInt(ClaimedTierKey(season)); }

// With three tiers the label goes 0, 1, 2 and stays at 2 when all three are complete.
int PassProgression::TierForDisplay() const {
    const int count = Table() ? Table()->TierCount() : 0;
    return count > 0 && standing.tier == count ? count - 1 : standing.tier;
}

// Measured from the highest claimed tier, so rewards left behind below it don't count;
// GetUnclaimedCountForTokenCount looks at the saved claims of both tracks instead.
int PassProgression::UnclaimedTierCount() const { return std::max(GetCompletedTierCount() - highestClaimedTier, 0); }
int PassProgression::UnlockedUnclaimedTierCount() const { return std::max(standing.tier - highestClaimedTier, 0); }

int PassProgression::GetUnclaimedCountForTokenCount(int tokens) const {
    const int season = PassTimer::instance ? PassTimer::instance->CurrentSeasonIndex() : loadedSeasonIndex;
    const int reached = CompletedAt(tokens);
    size_t count = UnclaimedTiers(Table(), reached, false, PassClaimSave::LoadFreeClaimed(season)).size();
    if (PassPurchaseManager::HasPremium())
        count += UnclaimedTiers(Table(), reached, true, PassClaimSave::LoadPremiumClaimed(season)).size();
    return int(count);
}

// ---- changes

void PassProgression::LoadSeason(int season) {
    SavesTogether together;
    loadedSeasonIndex = season;
    totalTokens = StoredTokens(season);
    // The first load of a season fixes the player's level as its start level; later loads read
    // that value back, however far the player has come since.
    if (!PassStore::HasKey(StartLevelKey(season))) {
        PassStore::SetInt(StartLevelKey(season), GameManager::PlayerLevel());
        PassStore::SetInt(TokensKey(season), totalTokens);
        SaveOrLog();
    }
    seasonStartLevel = PassStore::GetInt(StartLevelKey(season));
    highestClaimedTier = StoredClaimedTier(season);
    Recalculate();
    UpdateUI();
    PassSeasonUnclaimedLedger::RebuildForSeasonFromProgression(season);
}

void PassProgression::AddTokens(int amount) {
    if (amount <= 0 || loadedSeasonIndex < 0) return;
    PassScreens::CompleteTokenFlight();
    SavesTogether together;
    // Taken before the total changes, for Recalculate to compare with. Going from 4 to 16 tokens
    // with boundaries 5 and 15 raises OnTierCompleted once, with 2.
    const int completedBefore = GetCompletedTierCount();
    totalTokens = AddCount(totalTokens, amount);
    PendingTokenGainToShow = amount;
    // Stored before the events go out, so a listener that reads the store finds the new total.
    PassStore::SetInt(TokensKey(loadedSeasonIndex), totalTokens);
    SaveOrLog();
    Recalculate(completedBefore);
    UpdateUI();
    PassSeasonUnclaimedLedger::RebuildForSeasonFromProgression(loadedSeasonIndex);
}

void PassProgression::QueueDeferredTokensFromFirstUnlockWin(int amount) {
    if (amount <= 0) return;
    PassStore::SetInt(DeferredTokensKey, AddCount(PassStore::GetInt(DeferredTokensKey), amount));
    SaveOrLog();
}

void PassProgression::ApplyDeferredTokensFromFirstUnlockWin() {
    // Without a season the queue stays as it is, to be applied later.
    if (loadedSeasonIndex < 0) return;
    SavesTogether together;
    const int deferred = PassStore::GetInt(DeferredTokensKey);
    // Removed before the tokens are added, so a repeated call finds nothing to add twice.
    PassStore::DeleteKey(DeferredTokensKey);
    AddTokens(deferred);
}

// The total is the same before and after, so this overload doesn't raise OnTierCompleted; loading
// a season therefore doesn't announce its old tiers again.
void PassProgression::Recalculate() { Recalculate(GetCompletedTierCount()); }

void PassProgression::Recalculate(int completedBefore) {
    // Comes first, because the rows and the listeners may read the standing.
    RecalculateTier();
    PassScreens::RefreshTierRows();
    if (GetCompletedTierCount() > completedBefore) OnTierCompleted(GetCompletedTierCount());
    OnProgressUpdated(totalTokens);
}

void PassProgression::UpdateUI() {
    if (fillBar) fillBar->Set(standing.Fill());
    if (tierText) tierText->SetText(Format("{0}", TierForDisplay()));
    if (progressText) progressText->SetText(Format("{0}/{1}", standing.tokensInWindow, standing.windowSize));
}

void PassProgression::ClaimTier(int tier) {
    // The mark only moves up, and not past what is complete. Claiming tier 3 after tier 1 moves it
    // to 3, and tier 2 is then ignored here.
    if (tier <= highestClaimedTier || tier > GetCompletedTierCount()) return;
    highestClaimedTier = tier;
    SaveClaimedTier();
    UpdateUI();
}

void PassProgression::SaveClaimedTier() {
    if (loadedSeasonIndex < 0) return;
    PassStore::SetInt(ClaimedTierKey(loadedSeasonIndex), highestClaimedTier);
    SaveOrLog();
}

// ---- for testers

void PassProgression::DebugRecalculate() {
    Recalculate();
    UpdateUI();
    LogInfo("[PassProgression] Recalculate: Tokens={0}, Tier={1}, Progress={2}/{3}", totalTokens, standing.tier,
        standing.tokensInWindow, standing.windowSize);
}

void PassProgression::DebugResetProgress() {
    if (loadedSeasonIndex < 0) return;
    for (auto key : {StartLevelKey, TokensKey, ClaimedTierKey}) PassStore::DeleteKey(key(loadedSeasonIndex));
    SaveOrLog();
    seasonStartLevel = totalTokens = highestClaimedTier = 0;
    // Only the standing is derived again, so a reset raises no events. With its key gone, the next
    // LoadSeason records the start level anew.
    RecalculateTier();
    UpdateUI();
}

void PassProgression::DebugSetStartLevel(int level) {
    if (loadedSeasonIndex < 0) return;
    seasonStartLevel = level;
    PassStore::SetInt(StartLevelKey(loadedSeasonIndex), level);
    SaveOrLog();
    Recalculate();
    UpdateUI();
}

void PassProgression::DebugAddTokens(int amount) {
    if (amount <= 0) return;
    // AddTokens ignores a gain without a season, so testers get season 0.
    if (loadedSeasonIndex < 0) LoadSeason(0);
    AddTokens(amount);
}

}
