#include "game/flow/hud/BoosterTargetPanel.h"
#include "app/startup/remote/BoosterRecords.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/boosters/FillABucketManager.h"
#include "game/flow/BusSystem.h"
#include "game/flow/UIManager.h"

#define BANNER_FIELDS                                                                                   \
    FIELD(isNew), FIELD(animationDuration), FIELD(animationEase), FIELD(closeButton), FIELD(titleText), \
        FIELD(descriptionText)
TYPE_TABLE(MoveBlockedBucketPanel, Component, BANNER_FIELDS);
TYPE_TABLE(FillABucketPanel, Component, BANNER_FIELDS);

void BoosterTargetPanel::OnStart() {
    panelRect = RectTransform::Of(object);
    originalPosition = panelRect->AnchoredPosition();
    object->SetActive(false);
    closeButton->onClick.Add(this, &BoosterTargetPanel::OnCloseClicked);
    if (GamePanel* hud = UIManager::Hud()) Toggled(*hud).Add(this, &BoosterTargetPanel::OnPanelToggled);
    BusSystem::OnTutorialDone->Add(this, &BoosterTargetPanel::OnTutorialDone);
}

void BoosterTargetPanel::OnCloseClicked() { UIManager::Hud()->CloseTargetPanels(); }

void BoosterTargetPanel::OnPanelToggled(bool isOpen) {
    if (isNew != IsNewInUse()) return;
    KillTweens();
    waitsForTutorial = isOpen && UIManager::IsTutorialShown();
    if (!isOpen) ClosePanel();
    else if (waitsForTutorial) object->SetActive(false);
    else OpenPanel();
}

void BoosterTargetPanel::OnTutorialDone() {
    if (std::exchange(waitsForTutorial, false)) OpenPanel();
}

void BoosterTargetPanel::KillTweens() {
    for (Tween* running : {fade.Get(), slide.Get()})
        if (running) running->Kill();
}

Vector2 BoosterTargetPanel::AboveScreen() const { return originalPosition + Vector2(0, 2 * panelRect->Size().y); }

void BoosterTargetPanel::OpenPanel() {
    object->SetActive(true);
    if (auto* group = Get<CanvasGroup>()) {
        group->alpha = 0;
        group->blocksTouches = true;
        fade = &UiMoves::Fade(group, 1, 0.3f);
    }
    panelRect->SetAnchoredPosition(AboveScreen());
    slide = &UiMoves::AnchoredMove(panelRect, originalPosition, animationDuration).SetEase(animationEase);
    UpdateUITexts();
}

void BoosterTargetPanel::UpdateUITexts() {
    const PanelTexts texts = TextsOf(*UIManager::Hud());
    titleText->SetKey("UIs", texts.title);
    descriptionText->SetKey("UIs", texts.description);
}

void BoosterTargetPanel::ClosePanel() {
    DisablePopopSmoothly(false);
    StopHighlights();
}

void BoosterTargetPanel::DisablePopopSmoothly(bool isActive) {
    if (auto* group = Get<CanvasGroup>()) {
        group->blocksTouches = false;
        fade = &UiMoves::Fade(group, 0, animationDuration).SetEase(animationEase).OnComplete([this, isActive] {
            object->SetActive(isActive);
        });
    }
    panelRect->SetAnchoredPosition(originalPosition);
    slide = &UiMoves::AnchoredMove(panelRect, AboveScreen(), animationDuration).SetEase(animationEase);
}

// ---- what tells the two apart

bool MoveBlockedBucketPanel::IsNewInUse() const { return BoosterManager::Catalogue().useNewMove; }
PanelTexts MoveBlockedBucketPanel::TextsOf(const GamePanel& hud) const {
    return isNew ? PanelTexts{"Picker", "Tap a blocked box to send it to the dock."} : hud.moveBlockedBucketTexts;
}
void MoveBlockedBucketPanel::StopHighlights() const {
    if (BoosterManager::instance) BoosterManager::instance->DeactivateClickableBoosterParticles();
}

bool FillABucketPanel::IsNewInUse() const { return BoosterManager::Catalogue().useNewFill; }
void FillABucketPanel::StopHighlights() const {
    if (FillABucketManager::instance) FillABucketManager::instance->DeactivateFillBoosterParticles();
}
