/*
 * Sells more of one booster type, either a pack for coins or a single one for a watched video.
 * Initalize fixes the type, and with it the texts, icons, count and price that a later purchase
 * relies on, so it has to run before the popup can sell anything. Both purchases credit the
 * booster through BoosterManager, report it, close the card and let PointAtCount hop the count in
 * the bar. Both refuse to start while the card isn't open, and that is what makes a second press
 * harmless.
 */
#include "game/flow/hud/AddBoosterPopupUI.h"
#include "app/services/ads/AdsManager.h"
#include "app/services/ads/MavrinAdButtonController.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Need.h"
#include "engine/ui/Button.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Popup.h"
#include "engine/ui/Sprite.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "game/conveyor/boosters/BoosterHelpers.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/SoundManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/BoosterButton.h"
#include "game/flow/hud/BoosterPanel.h"

RECORD_TABLE(BoosterInfo, FIELD(boosterTitle), FIELD(type), FIELD(boosterSprite), FIELD(boosterDescription));
TYPE_TABLE(AddBoosterPopupUI, Component, FIELD(rewardAdsButton), FIELD(boosterIcon), FIELD(tileIcons),
    FIELD(boosterCountText), FIELD(priceText), FIELD(titleText), FIELD(descriptionText), FIELD(newMoveBlockedSprite),
    FIELD(boosterInfos), FIELD(count), FIELD(price), METHOD(OnClick_BuyBooster), METHOD(OnClick_BuyBoosterByAds));

using enum BoosterTypes;

// Asked of the Popup each time, so there is no second flag here to keep in step with it.
bool AddBoosterPopupUI::IsOpen() const { return Need<Popup>(this).IsOpen(); }

void AddBoosterPopupUI::SetActivePopopSmoothly(bool isActive) {
    if (isActive) Need<Popup>(this).Open();
    else Need<Popup>(this).Close();
}

// ---- what it offers

void AddBoosterPopupUI::Initalize(BoosterTypes type) {
    // Set before LookUpPack, which reads it, and kept for both purchases, which sell this type.
    boosterType = type;
    // The loop runs to the end: of two entries with the same type the last one shows, and without
    // an entry the texts and icons stay as they were.
    for (const BoosterInfo& info : boosterInfos)
        if (info.type == type) Present(info);
    LookUpPack();
    boosterCountText->SetText("x" + std::to_string(count));
    priceText->SetText("<sprite=coin 70><space=8>" + ThousandsApart(price));
    RefreshRewardedButton();
    // The popup is set up anew for each offer, so the controller is added only if the button has
    // none yet.
    if (!rewardAdsButton->Get<MavrinAdButtonController>())
        rewardAdsButton->object->AddComponent<MavrinAdButtonController>();
}

// Takes its own copy, because the texts of MoveBlockedBucket are changed here while boosterInfos
// must keep its entries. With useNewMove the title, picture and description are all replaced,
// otherwise only the description.
void AddBoosterPopupUI::Present(BoosterInfo info) {
    if (info.type == MoveBlockedBucket && BoosterManager::Catalogue().useNewMove)
        info = {"Picker", info.type, newMoveBlockedSprite, "Tap a blocked box to send it to the dock."};
    else if (info.type == MoveBlockedBucket) info.boosterDescription = "Pick a blocked box and send it to the dock";
    // The English text is itself the key into "UIs", so rewording one here also changes which
    // entry is looked up.
    titleText->SetKey("UIs", info.boosterTitle);
    descriptionText->SetKey("UIs", info.boosterDescription);
    boosterIcon->sprite = info.boosterSprite;
    for (const Ref<Image>& icon : tileIcons) icon->sprite = info.boosterSprite;
}

// Packs belong to places in the bar, as counts do.
void AddBoosterPopupUI::LookUpPack() {
    const BaseEconomy218& economy = InitializeManager::instance->baseEconomy;
    // The key chooses the pack: 0 is the extra slot, 1 and 3 share the move pack, and whatever is
    // left gets the fill pack. So key 3 sells addMoveBlockedInGame boosters for
    // addMoveBlockedPriceInGame.
    const int key = int(BoosterManager::Catalogue().ToSaveBoosterType(boosterType));
    const bool isAsMove = key == 1 || key == 3;
    count = key == 0   ? economy.addExtraSlotInGame
            : isAsMove ? economy.addMoveBlockedInGame
                       : economy.addFillABackInGame;
    // Splits the keys just as the count does; change both together, or one pack is sold at
    // another's price.
    price = key == 0   ? economy.addExtraSlotPriceInGame
            : isAsMove ? economy.addMoveBlockedPriceInGame
                       : economy.addFillABackPriceInGame;
}

bool AddBoosterPopupUI::RefreshRewardedButton() {
    const bool canShow = AdsManager::Instance && AdsManager::Instance->CanShowBoosterRV();
    // The parent is switched, so the whole tile goes and not just the button on it.
    rewardAdsButton->object->Parent()->SetActive(canShow);
    return canShow;
}

// The new count in the bar, which the card uncovers as it closes.
static void PointAtCount(BoosterTypes type) {
    BoosterPanel* bar = UIManager::BoosterBar();
    if (!bar) return;
    // The button may be gone when the delay ends, so the Ref is tested inside the call and not
    // here.
    bar->CallLater(0.15f, [button = Ref(bar->GetButton(type))] {
        if (!button) return;
        UiMoves::Hop(button->countParent);
        SoundManager::Play("Collect");
    });
}

// ---- for coins

void AddBoosterPopupUI::OnClick_BuyBooster() {
    if (GameManager::IsQaReplay() || !IsOpen()) return;
    // Closed before anything is paid: the second press of a double press then fails the IsOpen
    // test and costs nothing.
    SetActivePopopSmoothly(false);
    // Too few coins: the card is closed already, nothing has been taken, and the coin popup comes
    // in its place.
    if (!GameManager::instance->HasMoney(price)) return UIManager::instance->boosterPanel->OpenCoinPurchasePopup();
    const RemoteBoosterConfig& list = BoosterManager::Catalogue();
    // Lives until the function returns, so it spans the coins taken, the boosters given and both
    // reports.
    SavesTogether saves;
    GameManager::instance->AddMoney(-price, true);
    // One purchase makes two reports, one for each side of the trade. A pack of 2 for 100 reports
    // -100 coins here, and below 2 boosters with 100 as their price.
    ReportItem(ItemIAP::Coins, -price, 1, list.GetBoosterAddPopupPlacement(boosterType));
    if (PuzzleAnalytics::Instance) PuzzleAnalytics::Instance->AddSoftCurrencyUsed(price);
    BoosterManager::instance->AddBooster(boosterType, count);
    ReportItem(list.GetBoosterIAP(boosterType), count, price, list.GetBoosterBuyPlacement(boosterType));
    PointAtCount(boosterType);
}

// ---- for a video

std::string AddBoosterPopupUI::RewardedPlacementOf(BoosterTypes type) {
    // There is no default case: a type that isn't listed leaves the switch, logs an error and
    // still gets a usable placement.
    switch (type) {
        case ExtraSlot: return "AddSlotAds";
        case MoveBlockedBucket: return BoosterManager::Catalogue().useNewMove ? "PickerAds" : "MoveblockAds";
        case FillABucket: return "FillABoxAds";
        case Shuffle: return "ShuffleAds";
        case Stash: return "StashAds";
        case Mania: return "ManiaAds";
    }
    LogError("This booster type's rewarded type is not implemented yet! Type will be \"BoosterRewardedAd\"");
    return "BoosterRewardedAd";
}

// Also when the level has gone meanwhile.
static void PayForVideo(BoosterTypes type) {
    const RemoteBoosterConfig& list = BoosterManager::Catalogue();
    SavesTogether saves;
    if (BoosterManager::instance) BoosterManager::instance->AddBooster(type, 1);
    ReportItem(list.GetBoosterIAP(type), 1, 1, list.GetBoosterRVPopupPlacement(type));
    // Only a completed video gets here, so one that was broken off doesn't count.
    AdsManager::Instance->shownBoosterRVCount++;
    AdsManager::Instance->SaveRVCounts();
}

void AddBoosterPopupUI::OnClick_BuyBoosterByAds() {
    // The refresh comes first, so a press on an outdated tile also hides it. Its true result
    // guarantees that AdsManager::Instance exists for the next statement.
    if (!RefreshRewardedButton() || GameManager::IsQaReplay() || !IsOpen()) return;
    // The type is copied and the popup held by a Ref, since by the end of the video the popup may
    // be gone or offer something else. The reward is paid before the popup is tested, so it
    // doesn't depend on the card.
    AdsManager::Instance->ShowRewardedVideo(
        [popup = Ref<AddBoosterPopupUI>(this), type = boosterType](bool isCompleted) {
            if (!isCompleted) return;
            PayForVideo(type);
            if (!popup) return;
            popup->SetActivePopopSmoothly(false);
            PointAtCount(type);
        },
        RewardedPlacementOf(boosterType));
}
