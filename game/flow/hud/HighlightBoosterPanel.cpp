#include "game/flow/hud/HighlightBoosterPanel.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Time.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/UiMoves.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/boosters/BoosterHelpers.h"
#include "game/flow/BusSystem.h"
#include <algorithm>

TYPE_TABLE(HighlightBoosterPanel, Component, FIELD(arrowImage), FIELD(lockedObject), FIELD(boosterButton),
    FIELD(addBoosterButton));
TYPE_TABLE(HighlightHelperUI, Component);

static constexpr double IdleSeconds = 2;

static float Interval() {
    return InitializeManager::instance ? InitializeManager::instance->remoteInGameHighlight.highlightDuration : -1;
}

void HighlightHelperUI::OnEnable() { BusSystem::CallOnUIShown(); }

void HighlightBoosterPanel::OnStart() {
    if (Interval() <= 0) return;
    for (Event<>* action : {&*BusSystem::OnUIShown, &*BusSystem::OnBucketJump, &*BusSystem::OnDestroyBucket,
             &*BusSystem::OnBallsJump, &*BusSystem::OnBallsMoveToMain})
        action->Add(this, &HighlightBoosterPanel::OnActions);
}

void HighlightBoosterPanel::OnEnable() {
    OnActions();
    if (Interval() > 0) watching = ShowAnimation();
}

void HighlightBoosterPanel::OnDisable() {
    watching.Stop();
    HideArrow();
}

void HighlightBoosterPanel::OnActions() {
    lastAction = Time::Now();
    HideArrow();
}

Routine HighlightBoosterPanel::ShowAnimation() {
    while (true) {
        co_await Seconds(Interval());
        const bool canBePressed = boosterButton->interactable || addBoosterButton->object->IsActive();
        if (lockedObject->IsActiveSelf() || CheckUIEnabled() || !canBePressed) HideArrow();
        else if (CheckBucketArea() && Time::Now() - lastAction >= IdleSeconds) ShowArrow();
    }
}

bool HighlightBoosterPanel::CheckBucketArea() {
    return BucketAreas::instance && BucketAreas::instance->waitingAreas.size() == SlotBuckets().size() + 1;
}

bool HighlightBoosterPanel::CheckUIEnabled() {
    const std::vector<HighlightHelperUI*> shown = FindAll<HighlightHelperUI>();
    return std::any_of(shown.begin(), shown.end(), [](const HighlightHelperUI* marker) {
        const auto* group = marker->Get<CanvasGroup>();
        return !group || group->alpha > 0;
    });
}

void HighlightBoosterPanel::ShowArrow() {
    lastAction = Time::Now();
    if (arrowTween) return;
    arrowImage->SetActive(true);
    RectTransform* rect = RectTransform::Of(arrowImage);
    rect->SetAnchoredPosition(Vector2(0));
    arrowTween = &UiMoves::AnchoredMove(rect, {0, 15}, 0.3f).SetEase(Ease::InOutSine).SetLoops(-1, Loop::Yoyo);
}

void HighlightBoosterPanel::HideArrow() {
    if (arrowTween) arrowTween->Kill();
    if (arrowImage) arrowImage->SetActive(false);
}
