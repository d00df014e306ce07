/*
 * Counts the holds alive at once and switches input only at the edges: off when the count rises
 * from 0 to 1, on when it is back at 0.
 */
#include "game/conveyor/boosters/InputHold.h"
#include "engine/input/Input.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/input/RaycastController.h"
#include "game/level/LevelManager.h"

static PerRun<int> holds;

static void SetInput(bool canTakeInput) {
    RaycastController* taps = LevelManager::instance ? LevelManager::instance->raycastController.Get() : nullptr;
    if (taps) taps->SetInput(canTakeInput);
    else Input::SetInterfaceEnabled(canTakeInput);              // the level has gone in the middle of a show
}

InputHold::InputHold() {
    if (++*holds == 1) SetInput(false);
}

InputHold::~InputHold() {
    // Of two overlapping shows, the first to end leaves the count at 1 and input stays off.
    if (--*holds > 0) return;
    SetInput(true);
    BoosterManager::CheckFailSoon();
}

bool InputHold::IsHeld() { return *holds > 0; }
