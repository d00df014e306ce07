#include "liveops/weekly_objectives/ui/WeeklyObjectivesWidget.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Haptics.h"
#include "game/flow/BusSystem.h"
#include "game/flow/TimeFormatter.h"
#include "liveops/foundation/LiveOpsOfflinePresentation.h"
#include "liveops/foundation/ui/EventButton.h"
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "liveops/weekly_objectives/ui/WeeklyObjectivesCanvasController.h"
#include "liveops/weekly_objectives/ui/WeeklyTexts.h"

TYPE_TABLE(WeeklyObjectives::WeeklyObjectivesWidget, Component, METHOD(OnClicked));

namespace WeeklyObjectives {

using Manager = WeeklyObjectivesManager;
using Widget = WeeklyObjectivesWidget;
using VroskTemplate::LiveOpsOfflinePresentation;

void Widget::OnEnable() {
    BusSystem::OnLocalizationChange->Add(this, &Widget::RefreshLocalizedText);
    LiveOpsOfflinePresentation::OnChanged->Add(this, &Widget::RefreshWidgetState);
    RefreshWidgetState();
    CountDown();
}

void Widget::OnDisable() {
    BusSystem::OnLocalizationChange->Remove(this, &Widget::RefreshLocalizedText);
    LiveOpsOfflinePresentation::OnChanged->Remove(this, &Widget::RefreshWidgetState);
}

// Hidden, it looks every five seconds whether there is a week by now.
Routine Widget::CountDown() {
    for (int second = 1;; second++) {
        co_await UnscaledSeconds(1);
        if (Manager::instance && !isReadOnlyPreview && EventButton::Of(this)->IsVisible()) ShowWeek();
        else if (second % 5 == 0 || Manager::instance.Get() != subscribedManager) RefreshWidgetState();
    }
}

void Widget::SubscribeTo(Manager* week) {
    if (subscribedManager == week) return;
    if (subscribedManager) subscribedManager->onDataUpdate.Remove(this, &Widget::OnDataUpdate);
    subscribedManager = week;
    if (week) week->onDataUpdate.Add(this, &Widget::OnDataUpdate);
}

void Widget::RefreshWidgetState() {
    Manager* week = Manager::instance;
    SubscribeTo(week);
    isReadOnlyPreview = false;
    if (!week || (Manager::UsesSorvanConfig() && !week->HasVerifiedSorvanConfig())) {
        int unlockLevel = 0;
        if (LiveOpsOfflinePresentation::TryGetPreview(VroskTemplate::LiveOpsPreviewFeature::Weekly, unlockLevel))
            return ShowReadOnlyPreview(unlockLevel);
        return EventButton::Of(this)->SetPresentation(false);
    }
    LogInfo("[WeeklyObjectivesWidget] RefreshWidgetState: isActive={0}", week->config->isActive);
    EventButton::Of(this)->SetPresentation(week->config->isActive);
    if (week->config->isActive) ShowWeek();
}

void Widget::ShowWeek() {
    const Manager* week = Manager::instance;
    const Ref look = EventButton::Of(this);
    if (week->IsLockedByLevel()) return look->ShowLocked(week->config->unlockLevel);
    const int claimable = week->GetClaimableCount();
    const bool isJoined = week->currentData.isStarted;
    const std::string ended = WeeklyText("Ended", "Ended");
    look->SetBadge(claimable);
    if (!isJoined) look->ShowCall(WeeklyText("Join", "Join"));
    else if (week->IsEventEnded()) look->ShowTimer(ended);
    else if (claimable > 0) look->ShowCall(WeeklyText("Open", "Open"));
    else look->ShowTimer(FormatterUtility::ToTimer(week->GetRemainTimeInSeconds(), ended));
}

void Widget::ShowReadOnlyPreview(int unlockLevel) {
    isReadOnlyPreview = true;
    const Ref look = EventButton::Of(this);
    look->SetPresentation(true, false);
    look->SetBadge(0);
    if (Manager::PlayerLevel() < unlockLevel) look->ShowLocked(unlockLevel);
    else look->ShowWaiting();
}

void Widget::OnClicked() {
    if (isReadOnlyPreview) return;
    LogInfo("[WeeklyObjectivesWidget] Widget clicked!");
    Haptics::Play(Haptic::Light);
    const Manager* week = Manager::instance;
    if (!week || !week->config->isActive)
        return LogWarning(
            "[WeeklyObjectivesWidget] Widget clicked, but WeeklyObjectivesManager.instance is null or feature is not active.");
    if (week->IsLockedByLevel()) {
        const int level = week->config->unlockLevel;
        LogInfo("[WeeklyObjectivesWidget] Widget is locked. Required level: {0}", level);
        return EventButton::Of(this)->Refuse(
            WeeklyText("Widget_Locked_Warning", "Weekly Missions will be activated at Level {0}", level));
    }
    LogInfo("[WeeklyObjectivesWidget] Widget is unlocked. Attempting to open WeeklyObjectivesCanvas...");
    if (auto* screen = WeeklyObjectivesCanvasController::Find()) screen->Open(OpenedBy::Manual);
    else LogError("[WeeklyObjectivesWidget] Could not find WeeklyObjectivesCanvasController in the active scene!");
}

}
