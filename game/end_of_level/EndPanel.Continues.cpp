// A lost level and the ways to go on with it. Whatever pays for one, it is chosen first: nothing is charged for
// nothing.
#include "game/end_of_level/EndPanel.h"
#include "app/services/ads/AdsManager.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/services/purchases/IAPManager.h"
#include "app/services/shop_ui/ProductItemUI.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/AddCount.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/board/obstacles/Curtain.h"
#include "game/board/obstacles/NumberBox.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/boosters/BoosterHelpers.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/boosters/ExtraSlotIconOverrideUtility.h"
#include "game/conveyor/boosters/FillABucketManager.h"
#include "game/conveyor/boosters/LooseUnit.h"
#include "game/end_of_level/Blockers.h"
#include "game/end_of_level/EGPController.h"
#include "game/end_of_level/EventsAtStake.h"
#include "game/end_of_level/PaymentRow.h"
#include "game/flow/GameManager.h"
#include "game/flow/SoundManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/coins/CoinPanelPolishBinder.h"
#include "game/flow/coins/CoinPurchasePopup.h"
#include "game/flow/hud/GamePanel.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include <algorithm>
#include <climits>

static constexpr float SlideDistance = 1600, SlideSeconds = 0.5f;

static int SlotCount() { return BucketAreas::instance ? int(BucketAreas::instance->waitingAreas.size()) : 0; }
static bool CanAddSlot() {
    return BoosterManager::instance && !BoosterManager::instance->isExtraSlotAnimating && SlotCount() > 0;
}

// None where no ball would move.
static Bucket* BucketWorthFilling() {
    Bucket* bucket = nullptr;
    if (!BoosterManager::instance || !FillABucketManager::TryGetBestFillableBucket(bucket)) return nullptr;
    return FillABucketManager::HasAvailableBallsForFill(BucketToFill(bucket)) ? bucket : nullptr;
}

// Where nothing can be tapped: balls that land melt ice, and a cleared box counts for curtains and number boxes. It
// must be enough for one of them, for nothing else goes on there.
static bool DoesFillingOpenAny(Bucket* filled) {
    if (!filled) return false;
    Bucket* bucket = BucketToFill(filled);
    const int units = LooseUnit::OfBall * int(BallsToTakeFor(bucket).size());
    const int cleared = RoundToInt(bucket->fakePercent) + units >= 100 ? 1 : 0;
    const auto opens = [cleared](const IBucketBlocker* holder) {
        if (const auto* curtain = dynamic_cast<const Curtain*>(holder)) return curtain->count <= cleared;
        const auto* box = dynamic_cast<const NumberBox*>(holder);
        return box && box->OrbsNeeded() <= cleared;
    };
    return std::ranges::any_of(LevelBase::instance->buckets, [&](const Bucket* one) {
        return one && !one->area &&
               ((one->ice.isIce && one->ice.iceCount <= units) || std::ranges::any_of(one->BlockedByFeatures(), opens));
    });
}

static ContinueKind SlotOrFill(bool prefersFill) {
    if (CanAddSlot() && !prefersFill) return ContinueKind::ExtraSlot;
    if (BucketWorthFilling()) return ContinueKind::FillABox;
    return CanAddSlot() ? ContinueKind::ExtraSlot : ContinueKind::None;
}

static void ClearFailed() {
    if (LevelManager::instance) LevelManager::instance->isFailed = false;
}

static std::string Ui(const char* key) { return Texts::Find("UIs", key, key); }

// ---- the loss

bool EndPanel::UseNewEgpFlow() {
    const InitializeManager* hub = InitializeManager::instance;
    return hub && (EventsAtStake::IsRaceDay() || hub->newEGPFlow228.groupB);
}

bool EndPanel::IsFailRVEnabled() {
    const InitializeManager* hub = InitializeManager::instance;
    return hub && AdsManager::MayOffer(hub->remoteValues.failBoosterRV, hub->remoteValues.failBoosterRVStartLevel,
                      &AdsManager::CanShowFailBoosterRV);
}

void EndPanel::Fail(FailType failType) {
    isOneTimeFailButton = false;
    lastFailType = failType;
    if (GameManager::instance) GameManager::instance->levelLoseCount++;
    if (failType > FailType::NoBalls) LogError("This fail type text is not implemented yet!");
    SyncAddSpaceCostWithRemoteBaseEconomy();
    if (UseNewEgpFlow() || !fail.self) OpenPopupChain();
    else OpenFailScreen();
}

void EndPanel::OpenPopupChain() {
    Show({});
    EGPController* chain = EGPController::GetOrFind(this);
    if (!chain) LogWarning("[EndPanel] groupB aktif ama EGPController bulunamadı.");
    else if (IsRemoveBlockerMode()) chain->OpenPopup(EGPPopupId::BlockerFailPopup);
    else if (IsExtraSpaceMode()) chain->OpenPopup();
    else chain->OpenLevelFailedOutcomePopup();
}

// ---- the panel's own screen

void EndPanel::OpenFailScreen() {
    const ContinueKind kind = NextContinue();
    const bool fills = kind == ContinueKind::FillABox;
    fail.failText->SetText(Ui(IsExtraSpaceMode() ? "NO SPACE!!!" : "BLOCKED!!!"));
    failExtraSpace->SetActive(fills || kind == ContinueKind::ExtraSlot);
    failRemoveBlocker->SetActive(kind == ContinueKind::RemoveBlockers);
    fillABucketImage->SetActive(fills);
    addSpaceButtonImage->object->SetActive(!fills);
    ExtraSlotIconOverrideUtility::TryReplaceImage(addSpaceButtonImage);
    addSpaceButtonText->SetText(Ui(fills ? "Fill" : "Add Slot"));
    addSpaceDescriptionText->SetText(Ui(fills ? "Fill a Box" : "Add one more slot and play on?"));
    SetFailBlockerActiveness();
    SlideIn(fail);
    ShowFailOffers();
}

void EndPanel::SetFailBlockerActiveness() {
    const Blockers found = Blockers::OnBoard();
    const bool isShown[] = {found.barrier, found.compass, found.switchBox, found.rainbow, found.cage};
    for (size_t i = 0; i < std::min(removeBlockerFeatures.size(), std::size(isShown)); i++)
        removeBlockerFeatures[i]->SetActive(isShown[i]);
    removeBlockerFeatures[0]->Parent()->SetActive(found.HasPicture());
    failRemoveBlockerText->SetText(Ui(found.Caption()));
}

void EndPanel::ShowFailOffers() {
    SyncAddSpaceCostWithRemoteBaseEconomy();
    if (!fail.self || !fail.self->IsActive() || isOneTimeFailButton) return;
    failPayments->Show(NextContinue(), addSpaceCost, 0);
    failOffer->object->SetActive(CanContinue());
}

void EndPanel::SlideIn(const EndPanelContainer& screen) {
    Show(screen);
    RectTransform* rect = RectTransform::Of(screen.self);
    Tweens::Kill(rect);
    rect->SetAnchoredPosition({-SlideDistance, 0});
    UiMoves::AnchoredMove(rect, {0, 0}, SlideSeconds).SetEase(Ease::OutCubic).SetUnscaled().SetTarget(rect);
}

void EndPanel::SlideOut(Callback<void()> then) {
    RectTransform* rect = RectTransform::Of(ResolveFailAnimRect());
    Tweens::Kill(rect);
    UiMoves::AnchoredMove(rect, {SlideDistance, 0}, SlideSeconds)
        .SetEase(Ease::InCubic)
        .SetUnscaled()
        .SetTarget(rect)
        .OnComplete(then);
}

Object* EndPanel::ResolveFailAnimRect() {
    if (fail.self) return fail.self;
    if (failPanelAnimOverride) return failPanelAnimOverride;
    if (!_runtimeFailAnimProxy) {
        _runtimeFailAnimProxy = Object::Create("FailAnimProxy", object);
        _runtimeFailAnimProxy->AddComponent<RectTransform>();
        _runtimeFailAnimProxy->SetActive(false);
    }
    return _runtimeFailAnimProxy;
}

EndPanelContainer EndPanel::GetFailContainerForAnim() {
    EndPanelContainer screen = fail;
    screen.self = ResolveFailAnimRect();
    return screen;
}

void EndPanel::LeaveFailScreen() {
    activePanel = GetFailContainerForAnim();
    if (activePanel.self->IsActive()) SlideOut([this] { ReturnToLevel(SlideSeconds); });
    else ReturnToLevel(SlideSeconds);
}

// The continue may have won the level meanwhile; or it wasn't enough, and the board must say so again.
void EndPanel::ReturnToLevel(float seconds) {
    if (LevelManager::instance && LevelManager::instance->isSuccess) return;
    if (seconds > 0) ActiveSmooth(false, seconds);
    else Active(false);
    BoosterManager::CheckFailSoon();
}

// ---- which continue, at what price

bool EndPanel::ShouldUseFillABoxForEgp() const { return SlotCount() > 5 || hasFailedOnce; }

// A slot is of no use where nothing can be tapped.
ContinueKind EndPanel::NextContinue() const {
    if (!LevelBase::instance) return ContinueKind::None;
    if (LevelBase::instance->isExplosionActive) return ContinueKind::RestoreBuckets;
    if (lastFailType == FailType::NoBalls) return ContinueKind::None;
    if (!IsRemoveBlockerMode()) return SlotOrFill(ShouldUseFillABoxForEgp());
    if (Blockers::OnBoard().Any() && Blockers::WouldFreeAny()) return ContinueKind::RemoveBlockers;
    return DoesFillingOpenAny(BucketWorthFilling()) ? ContinueKind::FillABox : ContinueKind::None;
}

Placement EndPanel::GetPlacementForEgpTrySpendAddSpace() const {
    switch (NextContinue()) {
        case ContinueKind::RemoveBlockers: return Placement::play_on_remove_blocker;
        case ContinueKind::FillABox: return Placement::play_on_fill_A_bucket;
        default: return Placement::play_on_space;
    }
}

void EndPanel::SyncAddSpaceCostWithRemoteBaseEconomy() {
    if (const InitializeManager* hub = InitializeManager::instance)
        addSpaceCost = std::max({addSpaceCost, hub->baseEconomy.playOn, 0});
}

void EndPanel::RaisePrice(bool mayDouble) {
    const InitializeManager* hub = InitializeManager::instance;
    if (!hub) return;
    const int64_t factor = mayDouble && hub->baseEconomy.enableMultiplierplayOn ? 2 : 1;
    addSpaceCost =
        int(std::min<int64_t>(addSpaceCost * factor + std::max(hub->baseEconomy.increasesPlayOn, 0), INT_MAX));
}

// ---- the continue itself

void EndPanel::GoOnWith(ContinueKind kind) {
    ClearFailed();
    if (LevelBase* level = LevelBase::instance)
        level->isPlayerNext = kind == ContinueKind::ExtraSlot || kind == ContinueKind::FillABox;
    if (kind != ContinueKind::FillABox) SoundManager::Play("Booster Use");  // which is heard by itself
    switch (kind) {
        case ContinueKind::RestoreBuckets: RestoreExplodedBuckets(); break;
        case ContinueKind::ExtraSlot: BoosterManager::instance->ApplyExtraSlotEffect(false); break;
        case ContinueKind::FillABox: BoosterManager::instance->FillABucket(BucketWorthFilling(), false); break;
        case ContinueKind::RemoveBlockers: Blockers::RemoveAll(); break;
        case ContinueKind::None: break;
    }
}

void EndPanel::AddSpaceInner(ContinueKind kind) {
    const bool addsSlot = kind == ContinueKind::ExtraSlot;
    isOneTimeFailButton = true;
    if (addsSlot) hasFailedOnce = hasFailedOnce || !BoosterManager::Catalogue().IsConfigB() || SlotCount() > 4;
    GoOnWith(kind);
    if (addsSlot || kind == ContinueKind::FillABox) RaisePrice(addsSlot);
    LeaveFailScreen();
}

// Back onto their cells, which for one that a belt or a loop has moved is not where it began.
void EndPanel::RestoreExplodedBuckets() {
    const Ref<LevelBase> level = LevelBase::instance;
    for (Bucket* bucket : level->buckets) {
        if (!bucket || bucket->isOnArea || !bucket->grid || bucket->grid->bucket() != bucket) continue;
        Tweens::Move(bucket->object, StandingPlace(bucket->grid), 0.5f);
        Tweens::Rotate(bucket->object, EulerAngles(bucket->originalRotation), 0.5f);
    }
    level->CallLater(0.5f, [level, panel = Ref(this)] {
        level->isExplosionActive = false;
        level->UpdateAllBucketsAroundCheck();
        ClearFailed();
        BoosterManager::CheckFailSoon();
        if (panel) panel->RaisePrice(false);
    });
}

void EndPanel::ApplyRemoveBlockersGameplayForEgp() {
    if (LevelBase::instance) AddSpaceInner(ContinueKind::RemoveBlockers);
}

// ---- for coins

bool EndPanel::TryBuyContinue(int price) {
    GameManager* game = GameManager::instance;
    price = std::max(price, 0);
    if (!game || !CanContinue() || !game->HasMoney(price)) return false;
    const ContinueKind kind = NextContinue();
    const SavesTogether saves;  // the coins with their report
    game->AddMoney(-price, true);
    if (PuzzleAnalytics* analytics = PuzzleAnalytics::Instance) {
        analytics->OnItemTransaction(ItemIAP::Coins, -price, 1, GetPlacementForEgpTrySpendAddSpace(), ItemIAP::Coins);
        analytics->AddSoftCurrencyUsed(price);
        analytics->AddEgpsUsed(1);
    }
    if (kind == ContinueKind::RemoveBlockers) hasFailedOnce = true;
    AddSpaceInner(kind);
    return true;
}

void EndPanel::OnPressAddSpace() {
    SyncAddSpaceCostWithRemoteBaseEconomy();
    if (CanContinue() && !TryBuyContinue(addSpaceCost)) OpenCoinPurchasePopup();
}

bool EndPanel::TrySpendAndApplyAddSpaceFromEgp(int) {
    SyncAddSpaceCostWithRemoteBaseEconomy();
    int discount = 0;
    EGPController::IsEGPDiscountAvailable(discount);
    return TryBuyContinue(addSpaceCost - discount);
}

bool EndPanel::TrySpendAndApplyRemoveBlockersFromEgp(int cost) { return TryBuyContinue(cost); }

void EndPanel::OpenCoinPurchasePopup() {
    CoinPurchasePopup* popup = UIManager::instance ? UIManager::instance->GetActiveCoinPurchasePopup() : nullptr;
    if (!popup) popup = endPanelCoinPurchasePopup;
    if (!popup) return LogWarning("Coin Purchase Popup bulunamadı!");
    popup->OpenPopup();
    LogInfo("Coin satın alma popup'ı açıldı!");
}

// ---- for a video

void EndPanel::ShowAddSpaceRewarded(Callback<void(bool)> onComplete) {
    if (!AdsManager::Instance || !CanContinue()) return;
    AdsManager::Instance->ShowRewardedVideo(
        [panel = Ref(this), onComplete](bool wasSeen) {
            if (!panel) return;
            const bool goesOn = wasSeen && panel->CanContinue();
            if (goesOn) {
                panel->AddSpaceInner(panel->NextContinue());
                AdsManager::Instance->shownFailBoosterRVCount++;
                AdsManager::Instance->SaveRVCounts();
            }
            if (onComplete) onComplete(goesOn);
        },
        "FailBoosterReward");
}

// ---- with an offer of the store, which leaves the price as it is

void EndPanel::OnClickedOffer() {
    if (failOffer && CanContinue() && AwaitedPurchase::CanStart())
        offerPurchase.Start(this, failOffer->productID, [this](bool isSuccess) { OnOfferResult(isSuccess, ""); });
}

void EndPanel::OnOfferResult(bool isSuccess, const std::string& iapProductIdOverride) {
    const bool isOnCard = failOffer && !failOffer->productID.empty();
    const std::string& productId = isOnCard ? failOffer->productID : iapProductIdOverride;
    if (!isSuccess || productId.empty() || std::exchange(isOneTimeFailButton, true)) return;
    if (GamePanel* hud = UIManager::Hud()) hud->SyncCoinHudWithGameState(true);
    CoinPanelPolishBinder::RefreshAllFromGameManagerInstant();
    const auto bought = IAPManager::Instance ? IAPManager::Instance->GetProductReward(productId) : std::nullopt;
    if (const int money = GameManager::instance ? GameManager::instance->money : 0; bought && bought->coinAmount > 0)
        CoinPanelPolishBinder::QueueFlyCoinHudRange(AddCount(money, -bought->coinAmount), money);

    const BoosterManager* boosters = BoosterManager::instance;
    const ContinueKind kind =
        IsRemoveBlockerMode() ? NextContinue() : SlotOrFill(boosters && boosters->isExtraSlotUsedThisLevel);
    GoOnWith(kind);
    SpawnMultipleCoinsAndAnimate(coinFailSpawnPoint, coinTargetPoint, 4, [this] {
        if (EGPController* chain = EGPController::GetOrFind(this)) {
            chain->FadeOutPopups();
            chain->EndEgpPurchaseInputLock();
        }
        ClearFailed();
        ReturnToLevel(0);
    });
}
