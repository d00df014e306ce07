/*
 * Connects the pass to the bridge and drives it frame by frame. The local config is copied once,
 * before the first connection, and put back at each later one. While the bridge is ready and on
 * the timer's season, frames report new tokens and open a paid premium track, and claims and
 * purchases go to the server. Buying and the automatic opening share one task, so they don't run
 * side by side.
 */
#include "liveops/season_pass/server/PassServerMode.h"
#include "app/services/purchases/ProductCatalogue.h"
#include "app/startup/InitializeManager.h"
#include "backend/core/NakamaApi.h"
#include "engine/base/Format.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Time.h"
#include "game/flow/hud/TosoPanel.h"
#include "game/level/LevelData.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/server/SorvanBattlePassBridge.h"
#include "sdk/DravikServices.h"

TYPE_TABLE(GlimraPass::PassServerMode, Component);

namespace GlimraPass {

namespace {
using Bridge = SorvanBattlePassBridge;
using Journal = VroskTemplate::LiveOpsReceipts::LiveOpsLevelReceiptStore;
using ServerPassData::TrackId;

// The id is taken by value, since the coroutine can outlive the caller's string.
Task<void> UnlockAsync(std::string productId) {
    using enum Bridge::PremiumUnlockResult;
    auto unlocking = Bridge::TryUnlockPremiumAsync(productId);
    const auto result = co_await unlocking;
    // Unlocks started by OpenPaidTrack fail silently because they are tried again; only a purchase
    // by the player brings the message.
    if (productId != Bridge::PaidProductId && (result == OnlineRequired || result == NotReady))
        TosoPanel::Tell("Purchase Failed!");
}

// A premium track on the device belongs to the first account that is seen with it.
bool IsPremiumOfThisAccount() {
    Bridge::Identity player;
    // Without a known account nothing is recorded, so the track stays free for the first one that
    // is identified.
    if (!Journal::TryGetCurrentIdentity(player) || player.accountId.empty()) return false;
    const std::string key =
        Format("GlimraPass_SorvanPremiumOwner_{0}", PassPurchaseManager::instance->LoadedSeasonIndex());
    const std::string owner = Crypto::Hex(Crypto::Sha256(player.accountId));
    // The owner, kept as a hash for each season, is written just once. A second account on the
    // device finds the key and gets false.
    if (!PassStore::HasKey(key)) {
        PassStore::SetString(key, owner);
        SaveOrLog();
    }
    return PassStore::GetString(key) == owner;
}
}

PerRun<Ref<PassServerMode>> PassServerMode::instance;

// ---- driving the bridge

void PassServerMode::SwitchOn() {
    if (instance) return;
    Object* owner = Object::Create("PassServerMode");
    owner->KeepAcrossScenes();
    instance = owner->AddComponent<PassServerMode>();
}

void PassServerMode::OnSeasonAboutToInitialize() {
    if (!instance || instance->localConfig || !InitializeManager::instance) return;
    // Must come before Connect, which writes this copy back into the shared config.
    instance->localConfig = *InitializeManager::instance->passConfig;
    if (const auto account = DravikServices::TryGet<Nakama::INakamaApiService>())
        account->onLogout.Add(instance->Get<PassServerMode>(), &PassServerMode::OnLogout);
    instance->Connect();
    Bridge::ApplyReadySnapshotBeforeSeasonInitialization();
}

void PassServerMode::Connect() {
    const InitializeManager* hub = InitializeManager::instance;
    *hub->passConfig = *localConfig;
    // The bridge gets pointers to the hub's own objects, which is why the line above assigns into
    // the config instead of replacing it.
    Bridge::Initialize(hub->passConfig.get(), hub->passRewardTable.get());
}

Task<void> PassServerMode::OnLogout() {
    // Shut down first, so that Connect can initialize the bridge anew with the local config.
    Bridge::Shutdown();
    Connect();
    co_return;
}

void PassServerMode::OnFrame() {
    if (!localConfig) return;
    if (Bridge::IsDebugOperationInProgress()) return;  // half-way through, each side would restore the other
    Bridge::Tick();
    if (!FollowsServer()) return;
    ReportNewTokens();
    OpenPaidTrack();
}

bool PassServerMode::FollowsServer() { return IsOn() && Bridge::IsReady() && Bridge::IsSeasonOfTimer(); }

// ---- tokens

std::optional<int> PassServerMode::CountWin(int level, int difficulty) {
    const PassProgression* progression = PassProgression::instance;
    Bridge::Identity player;
    Bridge::Timing timing;
    int season = -1;
    // These checks come before the receipt is recorded. An empty result means that no receipt was
    // made, while 0 means that one was made for a level where the pass is still locked.
    if (!IsOn() || !progression || !Bridge::TryGetVerifiedReceiptBinding(player, timing, season) ||
        !progression->HasStableReceiptAwardConfig(season, Bridge::ActiveBackendInstanceId()))
        return std::nullopt;
    // Each call makes a receipt with a new id, so a win must be counted once.
    const auto receipt =
        Journal::RecordLevelOutcome(Crypto::NewGuid(), true, level, EnumName(LevelData::Difficulty(difficulty)));
    if (!receipt) return std::nullopt;
    Bridge::TryProcessLevelReceipt(*receipt);
    return progression->passConfig->IsUnlocked(level) ? Bridge::GetTokensForDifficulty(difficulty) : 0;
}

// A frame later, so that the server hears only of tokens that are saved.
void PassServerMode::ReportNewTokens() {
    const int tokens = PassProgression::instance->TotalTokens();
    // When the total goes from 10 to 14, this frame just remembers 14. The next frame finds it
    // unchanged and notifies the bridge, again in later frames until the cloud balance reaches 14.
    if (std::exchange(reportedTokens, tokens) != tokens && tokens > Bridge::CloudTokenBalance())
        Bridge::NotifyLocalTokensChanged();
}

// ---- claims

bool PassServerMode::MayClaim(int tier, bool isPremium) {
    // Outside the server's season a claim is refused only if there is a container and the bridge
    // isn't ready.
    if (!FollowsServer()) return !Bridge::HasContainer() || Bridge::IsReady();  // it may have been claimed elsewhere
    if (isPremium && !Bridge::IsPremiumUnlocked()) return true;  // paid for; the server hears of it when it has opened
    return Bridge::CanClaim(TrackId(isPremium), tier);
}

void PassServerMode::ReportClaim(int tier, bool isPremium) {
    if (FollowsServer()) Bridge::TryClaim(TrackId(isPremium), tier);
}

std::optional<int> PassServerMode::PremiumMaxLives() {
    return FollowsServer() ? Bridge::GetPremiumMaxLivesForClaim() : std::nullopt;
}

// ---- the premium track

bool PassServerMode::TryBuyPremium() {
    if (!FollowsServer()) return false;
    Task<void>& unlock = instance->unlock;
    // A second press while an unlock runs starts nothing, yet still returns true, as the purchase
    // is in hand.
    if (!unlock.IsSet() || unlock.IsCompleted()) unlock = UnlockAsync(ProductCatalogue::SeasonPass);
    return true;
}

// The store delivers a pass without the server too: restored, late, or just before the game was ended.
void PassServerMode::OpenPaidTrack() {
    if (!PassPurchaseManager::HasPremium() || Time::UnscaledNow() < nextPaidTrackAt) return;
    // Set before the checks below, so a failed attempt also waits for the full interval.
    nextPaidTrackAt = Time::UnscaledNow() + Bridge::ClaimSyncRetrySeconds;
    // The account check comes first because it also records the owner, even when the server's
    // track is already open.
    if (IsPremiumOfThisAccount() && !Bridge::IsPremiumUnlocked() && (!unlock.IsSet() || unlock.IsCompleted()))
        unlock = UnlockAsync(Bridge::PaidProductId);
}

}
