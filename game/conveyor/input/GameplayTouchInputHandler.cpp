#include "game/conveyor/input/GameplayTouchInputHandler.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/input/Input.h"
#include "engine/platform/Haptics.h"
#include "engine/scene/Time.h"
#include "engine/ui/Image.h"
#include "game/conveyor/Conveyor.h"
#include "game/conveyor/input/RaycastController.h"
#include "game/flow/BusSystem.h"

TYPE_TABLE(GameplayTouchInputHandler, Component);

// ---- the layer

GameplayTouchInputHandler* GameplayTouchInputHandler::EnsureOnCanvas(Object* canvasRoot) {
    if (!canvasRoot) {
        LogWarning("[ConveyorHoldDebug] EnsureOnCanvas called with null canvasRoot.");
        return nullptr;
    }
    if (auto* existing = canvasRoot->GetInChildren<GameplayTouchInputHandler>(true)) {
        LogInfo("[ConveyorHoldDebug] EnsureOnCanvas: reusing existing handler on '{0}'.", existing->object->name);
        return existing;
    }
    Object* layer = Object::Create("GameplayTouchInputLayer", canvasRoot);
    auto* rect = layer->AddComponent<RectTransform>();
    rect->SetAnchors(Vector2(0), Vector2(1));
    rect->SetSizeDelta(Vector2(0));
    rect->SetAnchoredPosition(Vector2(0));
    auto* image = layer->AddComponent<Image>();
    image->color = Color(0, 0, 0, 0);
    image->takesTouches = true;
    layer->SetAsFirstSibling();                 // so that all else in the panel hears touches first
    LogInfo(
        "[ConveyorHoldDebug] EnsureOnCanvas: created full-screen layer under '{0}' (SetAsFirstSibling — UI üstünde başka Graphic varsa PointerDown buraya "
        "düşmeyebilir; mouse/touch fallback Update'te).",
        canvasRoot->name);
    return layer->AddComponent<GameplayTouchInputHandler>();
}

void GameplayTouchInputHandler::OnStart() {
    if (InitializeManager::instance && InitializeManager::instance->IsConveyorHoldFeatureActive())
        return LogInfo("[ConveyorHoldDebug] Start on '{0}' below '{1}'. {2}", object->name,
            object->Parent() ? object->Parent()->name : "", DescribeHoldGate());
    if (auto* image = Get<Image>()) image->takesTouches = false;
    LogInfo("[ConveyorHoldDebug] Start on '{0}': Hold feature is disabled. Disabling handler script and raycastTarget.",
        object->name);
    SetEnabled(false);
}

void GameplayTouchInputHandler::OnEnable() {
    BusSystem::OnLevelComplete->Add(this, &GameplayTouchInputHandler::OnLevelComplete);
}

void GameplayTouchInputHandler::OnDisable() {
    BusSystem::OnLevelComplete->Remove(this, &GameplayTouchInputHandler::OnLevelComplete);
    ForceResetBoost();
}

void GameplayTouchInputHandler::OnPause(bool paused) {
    if (paused) ForceResetBoost();
}

// ---- when holding counts

bool GameplayTouchInputHandler::IsGameplayInputBlocked() { return RaycastController::IsWorldGameplayInputBlocked(); }

bool GameplayTouchInputHandler::TryEvaluateHoldGate(std::string& reason) {
    if (!InitializeManager::instance) {
        reason = "InitializeManager.instance is null";
        return false;
    }
    std::string detail;
    if (!InitializeManager::instance->ResolveChangeConveyorSpeedOnTapEnabled(detail)) {
        reason = "changeConveyorSpeedOnTap resolved false. " + detail;
        return false;
    }
    if (IsGameplayInputBlocked()) {
        reason = "Gameplay input blocked (end panel / offer popup / speed tutorial)";
        return false;
    }
    reason = "gate open. " + detail;
    return true;
}

std::string GameplayTouchInputHandler::DescribeHoldGate() {
    std::string reason;
    TryEvaluateHoldGate(reason);
    return reason;
}

// ---- a finger comes and goes; the same press may arrive both ways, and counts once

void GameplayTouchInputHandler::OnFrame() {
    if (Input::PointerWentDown()) {
        std::string reason;
        if (!TryEvaluateHoldGate(reason)) LogInfo("[ConveyorHoldDebug] Press ignored: {0}", reason);
        else if (isScreenHoldActive && Approximately(Time::Scale(), 0)) ForceResetBoost();
        else TryActivateBoost();
    }
    TryDeactivateBoost();
    if (Time::UnscaledNow() < nextIdleGateLogTime) return;
    nextIdleGateLogTime = Time::UnscaledNow() + 15;
    LogInfo("[ConveyorHoldDebug] Idle heartbeat. Handler alive. Gate: {0}", DescribeHoldGate());
}

void GameplayTouchInputHandler::OnPointerDown(const PointerEvent&) { TryActivateBoost(); }

void GameplayTouchInputHandler::OnPointerUp(const PointerEvent&) { TryDeactivateBoost(); }

void GameplayTouchInputHandler::TryActivateBoost() {
    if (isScreenHoldActive) return;
    std::string reason;
    if (!TryEvaluateHoldGate(reason)) return LogWarning("[ConveyorHoldDebug] Boost refused: {0}", reason);
    isScreenHoldActive = true;
    ApplyBoost(true);
}

void GameplayTouchInputHandler::TryDeactivateBoost() {
    if (!isScreenHoldActive || Input::PointersDown() > 0) return;   // one thumb may hold while the other one taps
    isScreenHoldActive = false;
    ApplyBoost(false);
}

void GameplayTouchInputHandler::ApplyBoost(bool isActive) {
    for (Conveyor* belt : Conveyor::OfLevel())
        if (belt) belt->SetSpeedBoostActive(isActive);
    BusSystem::CallHold(isActive);
    if (isActive) Haptics::Play(Haptic::Light);
}

void GameplayTouchInputHandler::ForceResetBoost() {
    isScreenHoldActive = false;
    Conveyor::ResetAllSpeedBoosts();
    BusSystem::CallHold(false);
}
