#include "game/conveyor/boosters/WaitAreaAddButton.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/TypeTable.h"
#include "engine/input/Input.h"
#include "engine/physics/Physics.h"
#include "engine/platform/Haptics.h"
#include "engine/platform/Preferences.h"
#include "engine/render/Camera.h"
#include "engine/tween/Tween.h"
#include "engine/ui/WorldText.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/boosters/BoosterHelpers.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/input/RaycastController.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/BoosterPanel.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/level/LevelManager.h"
#include <algorithm>

TYPE_TABLE(WaitAreaAddButton, Component, FIELD(coinRoot), FIELD(pointRoot), FIELD(coinText), FIELD(pointText));

static constexpr int MostAdditions = 2, MostSlotsBesideIt = 5;

void WaitAreaAddButton::OnWake() {
    if (!coinRoot) coinRoot = object->Find("Coin");
    if (!pointRoot) pointRoot = object->Find("Point");
    if (!coinText && coinRoot) coinText = coinRoot->GetInChildren<WorldText>(true);
    if (!pointText && pointRoot) pointText = pointRoot->GetInChildren<WorldText>(true);
    if (Get<Collider>()) return;
    auto* collider = object->AddComponent<Collider>();
    collider->size = {1.5f, 1, 1.5f};
    collider->center = {0, 0.5f, 0};
}

void WaitAreaAddButton::OnStart() {
    originalScale = object->LocalScale();
    UpdateUI();
}

void WaitAreaAddButton::RegisterBoosterListeners() {
    UnregisterBoosterListeners();
    if (BoosterManager::instance)
        BoosterManager::instance->OnBoosterUsing.Add(this, &WaitAreaAddButton::OnBoosterCountChanged);
}
void WaitAreaAddButton::UnregisterBoosterListeners() {
    if (BoosterManager::instance)
        BoosterManager::instance->OnBoosterUsing.Remove(this, &WaitAreaAddButton::OnBoosterCountChanged);
}

// ---- what it shows

static bool CanAddMore() {
    const BoosterManager* boosters = BoosterManager::instance;
    const InitializeManager* hub = InitializeManager::instance;
    if (IsQaReplayOver() || !hub || !hub->remoteNewAddSlot.isGroupB || !boosters || !BucketAreas::instance)
        return false;
    const int slots = int(BucketAreas::instance->waitingAreas.size()) + boosters->isExtraSlotAnimating;
    return boosters->extraSlotsAddedVia3DButtonThisLevel < MostAdditions && slots <= MostSlotsBesideIt;
}

// Where the bar has no such booster, another one lies in its place of the stock.
static bool CostsCoins() {
    return !GameManager::IsQaReplay() && (BoosterManager::Catalogue().GetBoosterIndex(BoosterTypes::ExtraSlot) < 0 ||
                                             BoosterManager::instance->GetBoosterCount(BoosterTypes::ExtraSlot) < 1);
}

void WaitAreaAddButton::UpdateUI() {
    object->SetActive(CanAddMore());
    if (!object->IsActiveSelf()) return;
    coinRoot->SetActive(CostsCoins());
    pointRoot->SetActive(!CostsCoins());
    coinText->SetText(std::to_string(GetCurrentPrice()));
    pointText->SetText(GameManager::IsQaReplay()
                           ? "QA"
                           : std::to_string(BoosterManager::instance->GetBoosterCount(BoosterTypes::ExtraSlot)));
}

int WaitAreaAddButton::GetCurrentPrice() const {
    const InitializeManager* hub = InitializeManager::instance;
    const RemoteNewAddSlotConfig prices = hub ? hub->remoteNewAddSlotConfig : RemoteNewAddSlotConfig();
    const bool hasBought =
        BoosterManager::instance && BoosterManager::instance->extraSlotsBoughtVia3DButtonThisLevel != 0;
    return std::max(hasBought ? prices.secPrice : prices.firstPrice, 0);
}

// ---- a tap

bool WaitAreaAddButton::IsWaitAreaButtonInputBlocked() {
    const TutorialManager* tutorial = UIManager::IsTutorialShown() ? TutorialManager::OfLevel() : nullptr;
    return BoosterManager::IsLevelClosed() || RaycastController::IsBoardCovered() ||
           (tutorial && !tutorial->PointsAtAddSlotButton());
}

// It looks for the finger itself: the layer that speeds the belts up lies over the board and takes all presses.
void WaitAreaAddButton::OnFrame() {
    for (Vector2 press : Input::Presses())
        if (IsUnder(press)) OnTap();
}

bool WaitAreaAddButton::IsUnder(Vector2 press) const {
    const Camera* camera = Camera::Main();
    RayHit hit;
    return camera && Physics::Raycast(camera->ScreenToRay(press), 1e6f, &hit) && hit.collider->object == object &&
           !LevelManager::instance->raycastController->ClickedOnUIButton(press);
}

void WaitAreaAddButton::OnTap() {
    BoosterManager* boosters = BoosterManager::instance;
    if (IsWaitAreaButtonInputBlocked() || !boosters || boosters->isExtraSlotAnimating) return;
    Haptics::Play(Haptic::Light);
    Tweens::Kill(object, true);
    object->SetLocalScale(originalScale);
    Tweens::PunchScale(object, Vector3(-0.15f), 0.25f, 10, 1);
    if (boosters->extraSlotsAddedVia3DButtonThisLevel >= MostAdditions) return;
    if (!(CostsCoins() ? BuySlot() : boosters->UseBooster(BoosterTypes::ExtraSlot))) return;
    boosters->extraSlotsAddedVia3DButtonThisLevel++;
    BucketAreas::instance->UpdateWaitingAreaPositions();
}

// Such a slot stays for the whole level, also where that of a booster serves only one bucket.
bool WaitAreaAddButton::BuySlot() {
    const int price = GetCurrentPrice();
    if (!GameManager::instance || !GameManager::instance->HasMoney(price)) {
        if (UIManager::instance && UIManager::instance->boosterPanel)
            UIManager::instance->boosterPanel->OpenCoinPurchasePopup();
        return false;
    }
    BoosterManager* boosters = BoosterManager::instance;
    if (!boosters->ApplyExtraSlotEffect(InitializeManager::instance->boosterValues.oneTimeAddSpace)) return false;
    boosters->extraSlotsBoughtVia3DButtonThisLevel++;
    const SavesTogether saves;
    GameManager::instance->AddMoney(-price, true);
    ReportItem(ItemIAP::Coins, -price, 1, Placement::in_game);
    if (PuzzleAnalytics::Instance) PuzzleAnalytics::Instance->AddSoftCurrencyUsed(price);
    boosters->CheckTutorialStageCompletion();  // a booster's use has done so
    return true;
}
