#include "liveops/season_pass/ui/PassOnboarding.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Format.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Need.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Likeness.h"
#include "engine/ui/ScrollView.h"
#include "game/conveyor/boosters/BoosterIconsData.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/MenuTurn.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/ui/PassCanvasController.h"
#include "liveops/season_pass/ui/PassLayerSpawner.h"
#include "liveops/season_pass/ui/PopupVariants.h"

TYPE_TABLE(GlimraPass::SeasonStartOnboarding, Component, FIELD(startButton));
TYPE_TABLE(GlimraPass::ShopInfoClosedOnboarding, Component, FIELD(shopScrollRect), FIELD(litParts), FIELD(arrow),
    FIELD(showEveryTimeForDebug), FIELD(firstTapClaimTier));
TYPE_TABLE(GlimraPass::PassOnboardingManager, Component, FIELD(seasonStartOnboarding), FIELD(shopOnboarding),
    FIELD(autoShowSeasonStartOnLoad), FIELD(autoShowDelaySeconds));
TYPE_TABLE(GlimraPass::InfoPopupLayerSequence, LayerSequence, FIELD(unlockRewardsIcon), FIELD(delayBetweenLayers));

namespace GlimraPass {

static int Season() { return PassTimer::instance ? PassTimer::instance->CurrentSeasonIndex() : -1; }
static bool IsMarked(const char* key, int season) { return season >= 0 && PassStore::GetInt(Format(key, season)) == 1; }

static bool Mark(const char* key, int season) {
    if (season < 0) return false;
    PassStore::SetInt(Format(key, season), 1);
    SaveOrLog();
    return true;
}

// ---- the start of a season

bool SeasonStartOnboarding::IsCompleteForSeason(int season) { return IsMarked(KEY_DONE, season); }
bool SeasonStartOnboarding::MarkCompleteForCurrentSeason() { return PersistCompleteForSeason(Season()); }
bool SeasonStartOnboarding::PersistCompleteForSeason(int season, const std::string&) { return Mark(KEY_DONE, season); }

void SeasonStartOnboarding::OnWake() { startButton->onClick.Add(this, &SeasonStartOnboarding::OnStartClicked); }

void SeasonStartOnboarding::OnStartClicked() {
    MarkCompleteForCurrentSeason();
    LeaveFadingLikeness(object, 0.15f);
    Hide();
    if (PassOnboardingManager::instance) PassOnboardingManager::instance->NotifySeasonStartOnboardingCompleted();
    if (PassCanvasController::instance) PassCanvasController::instance->OpenShopFromSeasonStartOnboarding();
}

// ---- the steps

bool ShopInfoClosedOnboarding::IsCompleteForSeason(int season) { return IsMarked(KEY_DISMISSED, season); }
bool ShopInfoClosedOnboarding::HasShownForSeason(int season) { return IsMarked(KEY_SHOWN, season); }

bool ShopInfoClosedOnboarding::IsShowingFirstClaimStepForTier(int tier) {
    const ShopInfoClosedOnboarding* steps =
        PassOnboardingManager::instance ? PassOnboardingManager::instance->shopOnboarding.Get() : nullptr;
    return steps && steps->IsShowing() && Need<StepOverlay>(steps).CurrentStep() == 0 &&
           tier == steps->firstTapClaimTier;
}

void ShopInfoClosedOnboarding::OnWake() {
    const Ref steps = Get<StepOverlay>();
    steps->onStepShown.Add(this, &ShopInfoClosedOnboarding::OnStepShown);
    steps->onStepTapped.Add(this, &ShopInfoClosedOnboarding::OnTapToContinueClicked);
    steps->onFinished.Add(this, &ShopInfoClosedOnboarding::Dismiss);
}

bool ShopInfoClosedOnboarding::IsDue() const {
    return Season() >= 0 && (showEveryTimeForDebug || !IsCompleteForSeason(Season()));
}

void ShopInfoClosedOnboarding::ShowRootDuringPassShopIntroScroll() {
    if (!IsDue()) return RestoreCompletedFromLocal();
    SetRaycastBlockerVisible(true);
    Need<StepOverlay>(this).BlockTouches();
}

void ShopInfoClosedOnboarding::TryShowAfterInfoClosed() {
    if (!IsDue()) return RestoreCompletedFromLocal();
    RectTransform::LayOutAll();
    shopScrollRect->SetVerticalPosition(1);  // the steps point at the first rows
    shopScrollRect->SetEnabled(false);
    SetRaycastBlockerVisible(true);
    Need<StepOverlay>(this).Begin();
    if (PassLayerSpawner::instance) PassLayerSpawner::instance->ForceTierFreeVisualUnclaimed(firstTapClaimTier);
}

void ShopInfoClosedOnboarding::SetRaycastBlockerVisible(bool isVisible) {
    Need<CanvasGroup>(this).blocksTouches = isVisible;
}

void ShopInfoClosedOnboarding::OnStepShown(int step) {
    Object* part = litParts.at(size_t(step));
    Need<StepOverlay>(this).Light(part);
    RectTransform::LayOutAll();
    pointedAt = part;
    OnLateFrame();
}

// The display may change its shape meanwhile.
void ShopInfoClosedOnboarding::OnLateFrame() {
    if (pointedAt)
        arrow->SetPosition(pointedAt->PointToWorld({0, Need<RectTransform>(pointedAt).Size().y / 2 + 100, 0}));
}

void ShopInfoClosedOnboarding::OnTapToContinueClicked(int step) {
    if (step == 0 && PassLayerSpawner::instance) PassLayerSpawner::instance->TryClaimTier(firstTapClaimTier, false);
}

void ShopInfoClosedOnboarding::Dismiss() {
    RestoreCompletedFromLocal();
    Mark(KEY_DISMISSED, Season());
    if (PassOnboardingManager::instance) PassOnboardingManager::instance->NotifyShopOnboardingDismissed();
    if (PassCanvasController::instance) PassCanvasController::instance->OpenInfoIfFirstTimeAfterShopOnboarding();
}

void ShopInfoClosedOnboarding::RestoreCompletedFromLocal() {
    Need<StepOverlay>(this).Hide();
    shopScrollRect->SetEnabled(true);
}

// ---- which is due

PerRun<Ref<PassOnboardingManager>> PassOnboardingManager::instance;

void PassOnboardingManager::OnStart() {
    ResolveSeasonStartVariantReference();
    if (autoShowSeasonStartOnLoad) TryAutoShowSeasonStartAfterDelay();
}

void PassOnboardingManager::ResolveSeasonStartVariantReference() {
    seasonStartOnboarding = PopupVariants::ResolvePopupVariant(object, seasonStartOnboarding->object)
                                ->GetInChildren<SeasonStartOnboarding>(true);
}

bool PassOnboardingManager::IsSeasonStartOnboardingComplete() const {
    return SeasonStartOnboarding::IsCompleteForSeason(Season());
}
bool PassOnboardingManager::IsShopOnboardingComplete() const {
    return ShopInfoClosedOnboarding::IsCompleteForSeason(Season());
}

bool PassOnboardingManager::IsSeasonStartStatePending() const {
    return seasonStartOnboarding->object->IsActive() && !IsSeasonStartOnboardingComplete();
}

bool PassOnboardingManager::IsOnboardingComplete() const {
    if (!PassTimer::instance) return false;
    return !PassTimer::instance->IsCurrentSeasonUserFirstSeason() ||
           (IsSeasonStartOnboardingComplete() && IsShopOnboardingComplete());
}

bool PassOnboardingManager::IsSeasonStartDue() const {
    const PassTimer* timer = PassTimer::instance.Get();
    return timer && GameManager::instance && timer->IsOpenTo(GameManager::instance->level) &&
           timer->IsFirstUnlockDone() && !timer->IsSeasonExpired() && !timer->SeasonAdvancedOnLoad &&
           !IsSeasonStartOnboardingComplete();
}

bool PassOnboardingManager::TryShowSeasonStartOnboarding() {
    ResolveSeasonStartVariantReference();
    if (!IsSeasonStartDue() || MainMenuPopupCollision::ShouldDeferBattlePassAndOtherMainMenuPopups()) return false;
    seasonStartOnboarding->Show();
    if (PassCanvasController::instance) PassCanvasController::instance->RevealSeasonStartOnboarding();
    return true;
}

void PassOnboardingManager::TryShowNextIncompleteStep() {
    if (!IsOnboardingComplete() && IsSeasonStartOnboardingComplete()) TryShowShopOnboarding();
}

void PassOnboardingManager::TryShowShopOnboarding() { shopOnboarding->TryShowAfterInfoClosed(); }

Routine PassOnboardingManager::TryAutoShowSeasonStartAfterDelay() {
    if (autoShowDelaySeconds > 0) co_await Seconds(autoShowDelaySeconds);
    co_await Until(MenuTurn(&MainMenuPopupCollision::ShouldDeferBattlePassAndOtherMainMenuPopups));
    if (IsSeasonStartOnboardingComplete()) co_return;
    TryShowSeasonStartOnboarding();
    PassCanvasController::TryScheduleBattlePassChainIfMainMenu();
}

void InfoPopupLayerSequence::OnEnable() {
    interval = layerAnimDuration + delayBetweenLayers;
    LayerSequence::OnEnable();
    const InitializeManager* hub = InitializeManager::instance;
    if (hub && hub->boosterIcons && hub->remoteBoosterConfig && hub->remoteBoosterConfig->IsConfigB())
        unlockRewardsIcon->sprite = hub->boosterIcons->passRewardIcon;
}

}
