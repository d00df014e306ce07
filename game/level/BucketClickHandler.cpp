/*
 * Drops a press that comes while world input is blocked; any other starts a coroutine that raises
 * the event without asking again.
 */
#include "game/level/BucketClickHandler.h"
#include "engine/async/Routine.h"
#include "engine/base/TypeTable.h"
#include "game/conveyor/input/RaycastController.h"

TYPE_TABLE(BucketClickHandler, Component, FIELD(OnBucketClicked));

void BucketClickHandler::OnPointerDown(const PointerEvent&) {
    if (!RaycastController::IsWorldGameplayInputBlocked()) RaiseAtEndOfFrame();
}

Routine BucketClickHandler::RaiseAtEndOfFrame() {
    co_await EndOfFrame();
    OnBucketClicked.Raise();
}
