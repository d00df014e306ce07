/*
 * Arranges the booster buttons, decides which of them can be pressed, and turns a press into a
 * shake, an offer or the use of a booster. The row is worked out anew each frame in
 * UpdateBoosterUI, so changes to the list or a tutorial show without a call. Whether a button can
 * be pressed changes only on events: tutorials, boosters that start or end, and buckets that come
 * or go. Those changes pass through SetInteractable, which keeps the exception for locked buttons.
 * A press runs through OnBoosterClicked, whose checks depend on their order.
 */
#include "game/flow/hud/BoosterPanel.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/EnumName.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Haptics.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Need.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/RectTransform.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/boosters/BoosterHelpers.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/boosters/StashBooster.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/coins/CoinPurchasePopup.h"
#include "game/flow/hud/AddBoosterPopupUI.h"
#include "game/flow/hud/BoosterButton.h"
#include "game/flow/hud/GamePanel.h"
#include "game/flow/tutorial/TutorialManager.h"
#include <algorithm>

TYPE_TABLE(BoosterPanel, Panel, FIELD(boosterButtons), OPTIONAL_FIELD(boosterPurchasePopup), FIELD(addBoosterPopup),
    FIELD(addBoosterPopupGroupB));

using enum BoosterTypes;

static constexpr float WidestRow = 812;         // from the first centre to the last: more than four move closer

static void CloseTargetPanels() {
    if (GamePanel* hud = UIManager::Hud()) hud->CloseTargetPanels();
}

void BoosterPanel::OnWake() {
    // A tutorial takes all presses away and its stages give them back one by one; when it is done,
    // the usual rules are applied afresh.
    BusSystem::OnTutorialStart->Add(this, &BoosterPanel::DisableAllButtons);
    BusSystem::OnTutorialDone->Add(this, &BoosterPanel::InitButtonsAndStatus);
    BusSystem::OnBoosterStarted->Add(this, &BoosterPanel::OnBoosterStarted);
    BusSystem::OnBoosterEnded->Add(this, &BoosterPanel::OnBoosterEnded);
}

void BoosterPanel::OnStart() {
    BoosterManager* boosters = BoosterManager::instance;
    if (!boosters) return;                      // the scene was opened directly, and gives way to the first one
    // First of all, since the steps below need each button's lock and look to be set. It runs for
    // hidden ones too, as the list may show them later.
    for (BoosterButton* button : boosterButtons) button->Initialize(this);
    UpdateBoosterUI();
    InitButtonsAndStatus();
    boosters->OnBoosterUsing.Add(this, &BoosterPanel::OnBoosterUsed);
    boosters->OnCheckBucketArea.Add(this, &BoosterPanel::CheckAreaBuckets);
}

BoosterButton* BoosterPanel::GetButton(BoosterTypes boosterType) const {
    for (BoosterButton* button : boosterButtons)
        if (button && button->boosterType == boosterType) return button;
    return nullptr;
}

// ---- the row

static float PlaceInRow(int index, int count) {
    // Centres the row on 0. Four buttons keep the full pitch of 250, as 812 / 3 is more: -375,
    // -125, 125, 375. Five move closer, to 812 / 4 = 203: -406, -203, 0, 203, 406. A single one
    // has no steps, and the test for that also avoids a division by zero.
    const float pitch = BoosterPanel::BOOSTER_WIDTH + BoosterPanel::BOOSTER_SPACE, steps = float(count - 1);
    return (float(index) - steps / 2) * (steps > 0 ? std::min(pitch, WidestRow / steps) : 0);
}

static bool IsTakenByTutorial() {
    if (!UIManager::IsTutorialShown()) return false;
    const TutorialManager* tutorial = TutorialManager::OfLevel();
    return tutorial && tutorial->takesPlaceOfBoosters;
}

void BoosterPanel::UpdateBoosterUI() {
    BoosterButton* shown[BoosterTypesCount];
    int count = 0;
    const bool isTaken = IsTakenByTutorial();
    // Collects the buttons in the order of the list. A type without a button, or one whose button
    // is on the board instead, takes no place, so the others close up. A type listed twice gets
    // one place, which also keeps the array within its size.
    for (BoosterTypes type : BoosterManager::Catalogue().Boosters())
        if (BoosterButton* button = isTaken ? nullptr : GetButton(type);
            button && !button->IsOnBoardInstead() && std::find(shown, shown + count, button) == shown + count)
            shown[count++] = button;
    for (BoosterButton* button : boosterButtons) {
        // A button that isn't found gets count as its index, and is hidden.
        const int index = int(std::find(shown, shown + count, button) - shown);
        button->object->SetActive(index < count);
        if (index == count) continue;
        button->UpdateCostTextColor();
        RectTransform* rect = RectTransform::Of(button->object);
        const Vector2 now = rect->AnchoredPosition();
        // This runs each frame, so a button that already stands right is left alone. The exact
        // comparison works because the same calculation has placed it.
        if (now.x == PlaceInRow(index, count)) continue;
        rect->SetAnchoredPosition({PlaceInRow(index, count), now.y});
        button->object->SetLocalScale(count > 5 ? 0.9f : 1);    // six would touch
    }
}

float BoosterPanel::XShift(BoosterTypes boosterType) const {
    RemoteBoosterConfig& list = BoosterManager::Catalogue();
    const BoosterButton* button = GetButton(boosterType);
    if (!button || !button->object->IsActiveSelf()) return 0;
    // The usual place counts the whole list, the present one only what is shown. If the first of
    // four has moved to the board, the second stands at -250 instead of -125: a shift of -125,
    // times the scale of the canvas.
    const float usual = PlaceInRow(list.GetBoosterIndex(boosterType), int(list.Boosters().size()));
    return (Need<RectTransform>(button).AnchoredPosition().x - usual) * Canvas::Scale();
}

void BoosterPanel::Outline(BoosterTypes boosterType) const {
    if (BoosterButton* button = GetButton(boosterType)) button->SetChosen(true);
}
void BoosterPanel::DisableOutlines() {
    for (BoosterButton* button : boosterButtons) button->SetChosen(false);
}

// ---- which buttons can be pressed. A locked one always can: it shakes.

void BoosterPanel::SetInteractable(BoosterTypes boosterType, bool isInteractable) const {
    BoosterButton* button = GetButton(boosterType);
    if (!button || !BoosterManager::instance) return;
    button->SetInteractable(isInteractable || !BoosterManager::instance->IsBoosterUnlocked(boosterType));
}

void BoosterPanel::InitButtonsAndStatus() {
    // These two depend on nothing that is checked here; the others each have a condition of their
    // own below.
    for (BoosterTypes type : {MoveBlockedBucket, Shuffle}) SetInteractable(type, true);
    SetInteractable(Stash, !StashBooster::IsActive());
    CheckAreaBuckets();
    UpdateExtraSlotButtonState();
}

void BoosterPanel::DisableAllButtons() {
    // Passes through SetInteractable and not straight to the button, so locked ones can still
    // shake.
    for (const BoosterButton* button : boosterButtons) SetInteractable(button->boosterType, false);
}

// During a tutorial its stages alone say what can be pressed.
void BoosterPanel::CheckAreaBuckets() {
    if (!BucketAreas::instance || UIManager::IsTutorialShown()) return;
    // Both boosters work on a bucket in a slot, so they go on and off together with the first and
    // the last one.
    const bool hasBucket = !SlotBuckets().empty();
    for (BoosterTypes type : {FillABucket, Mania}) SetInteractable(type, hasBucket);
    if (GamePanel* hud = UIManager::Hud(); hud && !hasBucket) hud->CloseFillABucketPanel();  // the last target has gone
}

void BoosterPanel::UpdateExtraSlotButtonState() {
    const BoosterManager& boosters = **BoosterManager::instance;
    // Off while the slot is being added, and then for the rest of the level once it has been used.
    SetExtraSlotActiveness(!boosters.isExtraSlotAnimating && !boosters.isExtraSlotUsedThisLevel);
}
void BoosterPanel::SetExtraSlotActiveness(bool isActive) { SetInteractable(ExtraSlot, isActive); }

// Boosters may also come from the shop while a stage waits for its target, and nothing would ask for that again.
void BoosterPanel::OnBoosterUsed(BoosterTypes) {
    if (!UIManager::IsTutorialShown()) CloseTargetPanels();
}
void BoosterPanel::OnBoosterStarted(BoosterTypes type) {
    // A running Stash can't be started a second time; its end gives the button back.
    if (type == Stash) SetInteractable(Stash, false);
}
void BoosterPanel::OnBoosterEnded(BoosterTypes type) {
    // The end may also be reported while the scene is taken down, when the buttons must not be
    // touched any more.
    if (type == Stash && !object->IsBeingDestroyed()) SetInteractable(Stash, true);
}

// ---- a press

void BoosterPanel::OnBoosterClicked(BoosterTypes boosterType) {
    BoosterManager* boosters = BoosterManager::instance;
    GamePanel* hud = UIManager::Hud();
    if (!boosters || !hud || BoosterManager::IsLevelClosed()) return;
    // Before the count is looked at: a locked booster is neither used, even with some in stock,
    // nor offered for sale.
    if (!boosters->IsBoosterUnlocked(boosterType)) {
        ShowLockedBoosterInfo(boosterType);
        if (BoosterButton* button = GetButton(boosterType)) button->Shake();
        return;
    }
    // A replay goes on without stock, so it never ends up in a purchase.
    if (!GameManager::IsQaReplay() && boosters->GetBoosterCount(boosterType) < 1) return OfferBooster(boosterType);

    // Read before the panels close, as afterwards the answer would be lost. A second press on this
    // booster thus only calls off the choice of a box.
    const bool callsOff = boosterType == MoveBlockedBucket && hud->isMoveBlockedBucketPanelOpen;
    hud->CloseTargetPanels();
    if (callsOff) return;
    if (!boosters->UseBooster(boosterType)) return boosters->CheckTutorialStageCompletion();  // no stage waits in vain
    // Here the press has only begun the choice of a box, so the buzz and the log entry are left to
    // the other boosters.
    if (boosterType == MoveBlockedBucket) return;
    Haptics::Play(Haptic::Medium);
    LogInfo("{0} booster kullanıldı!", EnumName(boosterType));
}

void BoosterPanel::ShowLockedBoosterInfo(BoosterTypes boosterType) const {
    const int level = BoosterManager::instance->GetBoosterUnlockLevel(boosterType);
    // For a booster of level 8, a player on level 5 reads that 3 more are needed.
    LogInfo("Bu booster {0}. seviyede açılacak!\n{1} seviye daha ilerlemen gerekiyor.", level,
        level - GamePanel::GetDisplayedLevel());
}

// ---- getting more. A purchase doesn't use the booster; the next press does.

void BoosterPanel::OfferBooster(BoosterTypes boosterType) {
    BoosterManager& boosters = **BoosterManager::instance;
    // The popup opens whatever the player owns, since it checks the money itself when its button
    // is pressed. Only the direct purchase needs the check here.
    if (InitializeManager::instance->baseEconomy.enableBoosterAddInGame) OpenAddBoosterPopup(boosterType);
    else if (GameManager::instance->HasMoney(boosters.GetBoosterCost(boosterType))) boosters.BuyBooster(boosterType);
    else OpenCoinPurchasePopup();
}

AddBoosterPopupUI* BoosterPanel::ResolveAddBoosterPopupForVariant(bool isGroupB) const {
    // Each variant stands in for the other if one isn't set: group B gets the ordinary popup when
    // its own is missing, and the other way round. The result is null only without either.
    return (isGroupB && addBoosterPopupGroupB) || !addBoosterPopup ? addBoosterPopupGroupB : addBoosterPopup;
}

void BoosterPanel::OpenAddBoosterPopup(BoosterTypes boosterType) {
    // A booster that still waits for its target would otherwise go on waiting behind the card.
    CloseTargetPanels();
    const bool isGroupB = GamePanel::IsRemotePolishGroupB();
    AddBoosterPopupUI* popup = ResolveAddBoosterPopupForVariant(isGroupB);
    if (!popup) return LogWarning("Add Booster Popup atanmamış! isGroupB={0}", isGroupB);
    popup->SetActivePopopSmoothly(true);
    // In the same call as the opening, so no press can come in between and buy the type that was
    // shown before.
    popup->Initalize(boosterType);
}

void BoosterPanel::OpenCoinPurchasePopup() {
    CoinPurchasePopup* popup = UIManager::instance ? UIManager::instance->GetActiveCoinPurchasePopup() : nullptr;
    // The scene's own popup goes first; this one only fills in.
    if (!popup) popup = boosterPurchasePopup;
    if (!popup) return LogWarning("Coin Purchase Popup atanmamış!");
    popup->OpenPopup();
    UpdateIAPPrice();
    LogInfo("Coin satın alma popup'ı açıldı!");
}

void BoosterPanel::UpdateIAPPrice() {
    if (BoosterManager::instance) BoosterManager::instance->UpdateIAPPrice();
}

void BoosterPanel::AddBooster(BoosterTypes boosterType, int amount) {
    const SavesTogether saves;  // the gift and its report
    BoosterManager::instance->AddBooster(boosterType, amount);
    // The 0 is the price: the boosters are reported as a gift, with no coins on the other side.
    ReportItem(BoosterManager::Catalogue().GetBoosterIAP(boosterType), amount, 0, Placement::booster_shop_panel);
}
