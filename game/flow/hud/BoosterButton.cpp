/*
 * Shows one booster as locked, in stock or sold out, and passes each press on to BoosterPanel,
 * which decides what it does. Initialize comes first: it stores the panel, chooses between the
 * locked and the unlocked look, and lets an unlocked button follow OnBoosterUsing so that its
 * count stays current. How pale the button is depends on both btn's interactable and isChosen, so
 * SetInteractable and SetChosen each work it out anew. The colour of the price follows the
 * player's money, and the panel asks for it again and again.
 */
#include "game/flow/hud/BoosterButton.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Plate.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/BoosterPanel.h"

TYPE_TABLE(BoosterButton, Component, FIELD(boosterType), FIELD(btn), FIELD(addBtn), OPTIONAL_FIELD(arrowBtn),
    FIELD(countText), FIELD(costText), FIELD(levelText), FIELD(coinParent), FIELD(coinAdd), FIELD(countParent),
    FIELD(lockedObj), FIELD(unlockedObj), FIELD(lockIcon), FIELD(lockBG), FIELD(fadeGroup), FIELD(icon));

bool BoosterButton::IsOnBoardInstead() const {
    return boosterType == BoosterTypes::ExtraSlot && InitializeManager::instance &&
           InitializeManager::instance->remoteNewAddSlot.isGroupB;
}

void BoosterButton::Initialize(BoosterPanel* panel) {
    // Leaves before the panel is stored and the clicks are connected: a button replaced by the one
    // on the board just stays hidden.
    if (IsOnBoardInstead()) return object->SetActive(false);
    bar = panel;
    BoosterManager& boosters = **BoosterManager::instance;
    const bool isUnlocked = boosters.IsBoosterUnlocked(boosterType);
    // Before SetChosen below, which reads from lockedObj whether to use the locked style.
    lockedObj->SetActive(!isUnlocked);
    unlockedObj->SetActive(isUnlocked);
    // All of them do the same, and they are connected for a locked button too, because its press
    // has to reach the panel to shake the lock.
    for (Button* button : {btn.Get(), arrowBtn.Get(), addBtn.Get()})
        if (button) button->onClick.Add(this, &BoosterButton::OnClicked);
    if (arrowBtn) arrowBtn->object->SetActive(isUnlocked);
    SetChosen(false);
    if (!isUnlocked) {
        // UpdateBoosterCount would show one of these badges again, so a locked button returns
        // before that call and before it listens for used boosters.
        for (const Ref<Object>& badge : {coinParent, coinAdd, countParent}) badge->SetActive(false);
        return Need<LocalizedText>(levelText).SetVariable(boosters.GetBoosterUnlockLevel(boosterType));
    }
    UpdateBoosterCount();
    boosters.OnBoosterUsing.Add(this, &BoosterButton::OnBoosterUsed);
    icon->sprite = BoosterManager::Catalogue().GetBoosteerIcon(boosterType);
}

void BoosterButton::OnClicked() { bar->OnBoosterClicked(boosterType); }

// ---- what it shows

bool BoosterButton::IsInteractable() const { return btn->interactable; }

void BoosterButton::SetInteractable(bool isInteractable) {
    btn->interactable = isInteractable;
    if (arrowBtn) arrowBtn->interactable = isInteractable;
    addBtn->interactable = isInteractable || !UIManager::IsTutorialShown();  // more can be had before it can be used
    // A chosen button stays bright even while it can't be pressed.
    SetFade(isInteractable || isChosen);
}

void BoosterButton::SetFade(bool isActive) {
    // An older fade would go on pulling towards its own target, for example to 0.3 while the
    // button should return to 1.
    Tweens::Kill(fadeGroup);
    const float alpha = isActive ? 1 : DISABLE_ALPHA;
    if (fadeGroup->alpha != alpha) UiMoves::Fade(fadeGroup, alpha, 0.2f);
}

void BoosterButton::SetChosen(bool chosen) {
    isChosen = chosen;
    // The lock wins over the choice, so a locked button never turns gold.
    const char* style = lockedObj->IsActiveSelf() ? "booster.locked" : isChosen ? "booster.chosen" : "booster";
    if (auto* disc = btn->Get<Plate>(); disc->style != style) disc->SetStyle(style);
    SetFade(btn->interactable || isChosen);
}

void BoosterButton::SetCoinAdd(bool isActive) { coinAdd->SetActive(isActive); }

void BoosterButton::UpdateBoosterCount() {
    const BoosterManager& boosters = **BoosterManager::instance;
    const int count = boosters.GetBoosterCount(boosterType);
    // A replay counts as never out, so it shows "QA" in the count badge and no price.
    const bool isOut = count < 1 && !GameManager::IsQaReplay();
    const bool hasPopup = InitializeManager::instance->baseEconomy.enableBoosterAddInGame;
    countText->SetText(GameManager::IsQaReplay() ? "QA" : std::to_string(count));
    costText->SetText(isOut ? "<sprite=coin 44><space=8>" + std::to_string(boosters.GetBoosterCost(boosterType)) : "");
    // Exactly one of the three badges shows. With 3 in stock it is the count; with 0 it is the
    // plus if the popup sells boosters, and otherwise the price.
    countParent->SetActive(!isOut);
    SetCoinAdd(isOut && hasPopup);
    coinParent->SetActive(isOut && !hasPopup);
}

void BoosterButton::UpdateCostTextColor() {
    if (!coinParent->IsActive()) return;
    // Having exactly the price is enough: 100 coins pay for a cost of 100.
    const bool canPay = GameManager::instance->money >= BoosterManager::instance->GetBoosterCost(boosterType);
    costText->look.color = canPay ? ColorFromStyle : Color(1, 0, 0);
}

void BoosterButton::Shake() {
    // A shake that still runs is brought to its end first. Otherwise quick presses would start the
    // next one from a displaced lock, and it would come to rest there.
    for (Tween* running : {shakeSeq.Get(), shakeBG.Get()})
        if (running) running->Complete();
    Sequence& swings = Tweens::NewSequence();
    swings.Append(Tweens::LocalRotate(lockIcon, {0, 0, -16}, 0.1f));
    // Three legs between -16 and 16 end at 16, and the last step turns the lock upright. Together
    // that is 0.1 + 0.3 + 0.1 = 0.5 seconds, as long as the background shakes.
    swings.Append(Tweens::LocalRotate(lockIcon, {0, 0, 16}, 0.1f).SetEase(Ease::Linear).SetLoops(3, Loop::Yoyo));
    swings.Append(Tweens::LocalRotate(lockIcon, {0, 0, 0}, 0.1f));
    shakeSeq = &swings.LinkTo(lockIcon);
    shakeBG = &Tweens::ShakePosition(lockBG, 0.5f, {10, 10, 0}, 20, 90).SetEase(Ease::Linear);
}
