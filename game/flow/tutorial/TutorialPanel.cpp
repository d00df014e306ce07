/*
 * Brings a lesson's card, ring and hand in over the level and takes them away again. Enabling the
 * panel starts a routine that shows the parts in turn and reports the tutorial's start; disabling
 * it takes the ring back, pops the card out and reports the end. Say and RingOn change the text
 * and the ring's holder in between.
 */
#include "game/flow/tutorial/TutorialPanel.h"
#include "app/startup/InitializeManager.h"
#include "engine/async/Routine.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Label.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/BusSystem.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/level/LevelBase.h"

TYPE_TABLE(TutorialPanelDisableHandler, Component);
TYPE_TABLE(TutorialPanel, Panel, FIELD(card), FIELD(instruction), FIELD(hand), FIELD(handVisual), FIELD(circleVisual));

// Both tweens take half a second each way with the same ease, so hand and ring shrink and grow in
// step.
Tween& TutorialPanel::Pulse(Object* handVisual, Object* circleVisual) {
    Tweens::Scale(handVisual, 0.8f, 0.5f).SetEase(Ease::InOutCubic).SetLoops(-1, Loop::Yoyo);
    return Tweens::Scale(circleVisual, 0.5f, 0.5f).SetEase(Ease::InOutCubic).SetLoops(-1, Loop::Yoyo);
}

void TutorialPanel::Say(std::string_view key, Vector2 place) {
    Need<LocalizedText>(instruction).SetKey("UIs", key);
    RectTransform::Of(card)->SetAnchoredPosition(place);
    // While Enter still holds the card back, the text is just set, and Enter pops the card in
    // later.
    if (card->IsActiveSelf()) UiMoves::PopIn(card);
}

void TutorialPanel::RingOn(Object* newHolder) {
    Object *ring = circleVisual->object, *holder = newHolder ? newHolder : object;
    // Asking again for the same holder leaves the ring's position and order alone.
    if (ring->Parent() == holder) return;
    ring->SetParent(holder, false);
    circleVisual->SetAnchoredPosition({0, 0});
    if (holder == object) ring->SetAsFirstSibling();            // below the hand
}

// First the level's cover lifts, then the text comes, then the hand.
Routine TutorialPanel::Enter() {
    for (Object* part : {card.Get(), hand->object, circleVisual->object}) part->SetActive(false);
    co_await Seconds(0.35f);
    UiMoves::PopIn(card);
    co_await Seconds(0.2f);
    circleVisual->object->SetActive(true);
    UiMoves::PopIn(hand->object);
}

void TutorialPanel::OnEnable() {
    Enter();
    if (InitializeManager::instance) BusSystem::CallTutorialStart();
}

void TutorialPanel::OnDisable() {
    Panel::OnDisable();
    if (!LevelBase::InPlay()) return;
    // The ring may hang on a button that outlives the panel, so it comes home first.
    RingOn(nullptr);
    if (card->IsActiveSelf()) UiMoves::PopOut(card);
    if (LevelBase::instance->Get<TutorialManager>()) BusSystem::CallTutorialDone();
}

void TutorialPanelDisableHandler::Initialize(TutorialManager* manager) { tutorialManager = manager; }
void TutorialPanelDisableHandler::OnDisable() {
    if (tutorialManager && LevelBase::InPlay()) tutorialManager->DisableAllHiddenBallOutlines();
}
