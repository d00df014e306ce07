/*
 * Keeps whether the premium track of the loaded season is bought, and decides whether the shop
 * shows the pass pack. The purchase is stored per season, so when PassTimer announces a new season
 * its own value is loaded. A purchase is stored first, then reported to analytics, and then opens
 * the track on the screens. The pack's visibility is a chain of checks from the feature switch to
 * the onboarding, and the first that fails supplies the reason for the log.
 */
#include "liveops/season_pass/PassPurchaseManager.h"
#include "app/services/purchases/IAPManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "game/flow/GameManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "liveops/season_pass/GlimraPassLiveOpsAnalytics.h"
#include "liveops/season_pass/PassScreens.h"
#include "liveops/season_pass/PassSeasonUnclaimedLedger.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/server/PassServerMode.h"

TYPE_TABLE(GlimraPass::PassPurchaseManager, Component);

namespace GlimraPass {

static std::string PurchasedKey(int season) { return Format("GlimraPass_PremiumPurchased_{0}", season); }

PerRun<Ref<PassPurchaseManager>> PassPurchaseManager::instance;

void PassPurchaseManager::OnWake() {
    if (!instance) instance = this;
}

void PassPurchaseManager::OnEnable() {
    // Seasons that begin later arrive through this event; one already known is loaded in OnStart.
    if (PassTimer::instance) PassTimer::instance->OnNewSeason.Add(this, &PassPurchaseManager::OnSeasonChanged);
}

void PassPurchaseManager::OnDisable() {
    if (PassTimer::instance) PassTimer::instance->OnNewSeason.Remove(this, &PassPurchaseManager::OnSeasonChanged);
}

void PassPurchaseManager::OnStart() {
    const PassTimer* timer = PassTimer::instance.Get();
    if (timer && timer->IsSeasonKnown()) LoadSeason(timer->CurrentSeasonIndex());
}

// Reads the store and not the flag, so it answers for any season, loaded or not.
bool PassPurchaseManager::GetPurchasedForSeason(int season) { return PassStore::GetInt(PurchasedKey(season)) == 1; }

bool PassPurchaseManager::PersistPurchasedForSeason(int season) {
    if (season < 0) return false;
    PassStore::SetInt(PurchasedKey(season), 1);
    SaveOrLog();                                // a purchase is confirmed only after a save of its own
    return true;
}

void PassPurchaseManager::LoadSeason(int season) {
    loadedSeasonIndex = season;
    isPurchased = GetPurchasedForSeason(season);
    PassScreens::RefreshPurchaseButtons();
    RefreshPremiumItems();
    // Last, because the retry may deliver at once through TrySetPurchased, which stores under
    // loadedSeasonIndex. Before the index is set, the purchase would go to the previous season or
    // be refused.
    if (IAPManager::Instance) IAPManager::Instance->RetryPendingGlimraPassPurchaseIfReady();
}

bool PassPurchaseManager::TrySetPurchased(const std::string& placement) {
    // With no season loaded it stops here: no flag, no analytics event, and the caller learns from
    // false that the purchase isn't delivered.
    if (!PersistPurchasedForSeason(loadedSeasonIndex)) return false;
    isPurchased = true;
    GlimraPassLiveOpsAnalytics::TrackIAPRewarded(placement);
    OpenPremiumTrack();
    return true;
}

void PassPurchaseManager::OpenPremiumTrack() {
    // Set before the screens and the ledger are refreshed, since HasPremium answers from this
    // flag.
    isPurchased = true;
    PassScreens::OnPremiumPurchased();
    RefreshPremiumItems();
    RefreshNotification();
    PassSeasonUnclaimedLedger::RebuildForSeasonFromProgression(loadedSeasonIndex);
}

void PassPurchaseManager::RaiseMaxLives() {
    LifeSystem* lives = LifeSystem::Instance;
    // The server's value goes first; without one it is PremiumLives.
    const int most = PassServerMode::PremiumMaxLives().value_or(PremiumLives);
    // Only ever raises: with a limit of 8, a maximum of 5 becomes 8 and one of 10 stays.
    if (lives && lives->GetMaxLives() < most) lives->SetMaxLives(most);
}

void PassPurchaseManager::RefreshPremiumItems() { PassScreens::RefreshTierRows(); }
void PassPurchaseManager::RefreshNotification() { PassScreens::RefreshBadge(); }

// Clears the purchase of the loaded season alone; a maximum of lives already raised stays.
void PassPurchaseManager::DebugResetPurchase() {
    isPurchased = false;
    PassStore::DeleteKey(PurchasedKey(loadedSeasonIndex));
    Preferences::Save();
    RefreshPremiumItems();
}

// ---- the pack in the shop

// Empty: nothing speaks against it.
static std::string WhyPackIsHidden() {
    // The order matters: the early checks allow for a null timer, the expiry check then rules it
    // out, and the one after it rules out a null config or game, so the later lines use them
    // freely.
    PassTimer* timer = PassTimer::instance;
    const GameManager* game = GameManager::instance;
    if (!PassTimer::IsOffered()) return "The pass is switched off.";
    if (timer && timer->IsRunNotStarted()) return "Run henüz başlamadı (global run start tarihinden önce).";
    if (PassPurchaseManager::HasPremium()) return "Pass zaten satın alınmış (IsPurchased=true).";
    if (!timer || timer->IsSeasonExpired())
        return Format("PassTimer null veya sezon süresi dolmuş. PassTimer={0}, IsSeasonExpired={1}", timer != nullptr,
            timer ? "True" : "");
    if (!timer->passConfig || !game)
        return Format("passConfig veya GameManager null. passConfig={0}, GameManager={1}", timer->passConfig != nullptr,
            game != nullptr);
    if (!timer->IsOpenTo(game->level))
        return Format("Seviye yetersiz (pass henüz unlock değil). playerLevel={0}", game->level);
    // The player may have reached the level without the unlock being recorded yet. This call may
    // record it, so the same question is asked again below.
    if (!timer->IsFirstUnlockDone()) timer->CheckAndActivate(game->level);
    if (!timer->IsFirstUnlockDone())
        return Format(
            "First unlock henüz yapılmadı (CheckAndActivate sonrası hala false). playerLevel={0}", game->level);
    // If there is an answer here it decides alone. Otherwise the shop onboarding of the current
    // season does.
    if (const std::optional<bool> isComplete = PassScreens::IsOnboardingComplete())
        return *isComplete ? "" : "Onboarding tamamlanmamış (PassOnboardingManager.IsOnboardingComplete=false).";
    if (PassScreens::IsShopOnboardingComplete(timer->CurrentSeasonIndex())) return "";
    return Format(
        "Bu sezon için ShopInfoClosedOnboarding tamamlanmamış. CurrentSeasonIndex={0}", timer->CurrentSeasonIndex());
}

bool GlimraPassPackVisibility::ShouldShowGlimraPassPack() {
    constexpr const char* tag = "[GlimraPassPackVisibility]";
    if (const std::string reason = WhyPackIsHidden(); !reason.empty()) {
        LogWarning("{0} return false: {1}", tag, reason);
        return false;
    }
    // An empty reason means that the game was found, so its level can be read here without another
    // check.
    LogInfo(
        "{0} return true: Tüm koşullar sağlandı. Satın alınmamış, sezon aktif, level={1}, firstUnlock done, onboarding complete.",
        tag, GameManager::instance->level);
    return true;
}

}
